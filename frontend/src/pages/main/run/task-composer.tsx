import type { Run } from "../../../run/run";
import { steer, stop } from "../../../run/runs";
import { Segment } from "../../../ui/controls";
import type { Store } from "../../../ui/store";
import { messageWith } from "../chat/attachments";
import { Composer } from "../chat/composer";
import type { Conversation } from "../chat/conversation";
import { chooseMode, giveTask, type Mode, useMode } from "./tasks";

const modes: { value: Mode; name: string }[] = [
    { value: "chat", name: "Chat" },
    { value: "agent", name: "Agent" },
];

interface TaskComposerProps {
    conversation: Conversation;
    tab: number;
    placeholder: string;
    shown: boolean;
    busy: boolean;
    run?: Store<Run>; // that works here now: it is told what is typed
}

export function TaskComposer({ conversation, tab, placeholder, busy, run, ...rest }: TaskComposerProps) {
    const mode = useMode();
    const tellRun = (run: Store<Run>) => {
        const { draft, attachments } = conversation;
        const pictures = attachments.get().filter(({ picture }) => picture); // only a new task can take one
        const text = messageWith(attachments.get(), draft.get().trim());
        draft.set("");
        attachments.set(pictures);
        if (text) void steer(run, text);
    };
    const send = () => {
        if (run) tellRun(run);
        else if (mode === "agent") void giveTask(conversation, tab);
        else void conversation.send();
    };
    return (
        <Composer
            conversation={conversation}
            placeholder={run ? "Change something while Zizo works" : placeholder}
            busy={busy && !run}
            onSend={send}
            onStop={run && (() => stop(run))}
            tools={<Segment label="What to do" options={modes} value={mode} onChange={chooseMode} />}
            {...rest}
        />
    );
}
