import type { Run } from "../../../run/run";
import { steer, stop } from "../../../run/runs";
import { Segment } from "../../../ui/controls";
import type { Store } from "../../../ui/store";
import { chooseUsualMode, type Mode } from "../chat-setup";
import { asItIsNow, messageWith } from "../chat/attachments";
import { Composer } from "../chat/composer";
import type { Conversation } from "../chat/conversation";
import { ModelChoice } from "../own-model/model-choice";
import { ProjectChoice } from "../projects/choice";
import { changeTab, type Tab } from "../tabs";
import { giveTask, isWorking } from "./tasks";

const modes: { value: Mode; name: string }[] = [
    { value: "chat", name: "Chat" },
    { value: "agent", name: "Agent" },
];

interface TaskComposerProps {
    conversation: Conversation;
    tab: Tab;
    placeholder: string;
    shown: boolean;
    busy: boolean;
    waits: boolean; // for the answer of a chat
    run?: Store<Run>; // that works here now: it is told what is typed
}

export function TaskComposer({
    conversation,
    tab,
    placeholder,
    busy,
    waits,
    run,
    ...rest
}: TaskComposerProps) {
    const { mode = "chat" } = tab;
    const chooseMode = (mode: Mode) => {
        chooseUsualMode(mode);
        changeTab(tab.id, { mode });
    };
    const tellRun = (run: Store<Run>) => {
        const { draft, attachments } = conversation;
        const pictures = attachments.get().filter(({ picture }) => picture); // only a new task can take one
        const files = attachments.get();
        const typed = draft.get().trim();
        draft.set("");
        attachments.set(pictures);
        if (!messageWith(files, typed)) return;
        void Promise.all(files.map(asItIsNow)).then((now) => {
            if (isWorking(tab.id)) return steer(run, messageWith(now, typed));
            draft.set([typed, draft.get()].filter(Boolean).join("\n\n")); // it has ended meanwhile
            attachments.set([...new Set([...files, ...attachments.get()])]);
        });
    };
    const send = () => {
        if (run) tellRun(run);
        else if (mode === "agent") void giveTask(conversation, tab.id);
        else void conversation.send();
    };
    return (
        <Composer
            conversation={conversation}
            placeholder={run ? "Change something while Zizo works" : placeholder}
            busy={busy && !run}
            onSend={send}
            onStop={run ? () => stop(run) : waits ? () => conversation.giveUp() : undefined}
            tools={
                <>
                    <ProjectChoice tab={tab.id} disabled={run !== undefined} />
                    <Segment label="What to do" options={modes} value={mode} onChange={chooseMode} />
                    <ModelChoice />
                </>
            }
            {...rest}
        />
    );
}
