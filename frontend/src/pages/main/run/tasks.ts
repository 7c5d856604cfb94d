import type { ChatReply } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { ended, type RunEnd } from "../../../run/run";
import { closeQuestion, startRun, unread } from "../../../run/runs";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { type Conversation, conversationOf, type Message } from "../chat/conversation";
import { changeTab, openTabs, watchTabs } from "../tabs";
import { savedAnswer } from "./saved-answer";
import { interruptedTask, keptMeanwhile, showInterrupted, takeUnanswered } from "./unanswered";

export type Mode = "chat" | "agent";

const key = "vedid-av-mode";
const mode = new Store<Mode>(localStorage.getItem(key) === "agent" ? "agent" : "chat");
export const useMode = (): Mode => mode.use();

// Whether the next message is answered, or carried out.
export function chooseMode(wanted: Mode) {
    localStorage.setItem(key, wanted);
    mode.set(wanted);
}

export const runOf = (tab: number): string => `main:${tab}`;

// Tabs in which the agent is at work.
export const working = new Store<readonly number[]>([]);
export const isWorking = (tab: number): boolean => working.get().includes(tab);

function stopsWorking(tab: number) {
    working.set(working.get().filter((other) => other !== tab));
}

type Ask = (message: Message, source: string) => Promise<ChatReply>;

const runAgent: Ask = ({ text, picture }, source) =>
    invoke("agent_run", { task: text, source, imageDataUrl: picture });

// Has the agent carry out what is typed, or the given text.
export async function giveTask(
    conversation: Conversation,
    tab: number,
    text?: string,
    { ask = runAgent, run = startRun(runOf(tab)) } = {},
): Promise<void> {
    const interrupted = interruptedTask(conversation);
    const finish = (end: RunEnd) => run.set(ended(run.get(), end, Date.now()));
    const carryOut = (message: Message) => {
        // The same task again goes on just as well, and gives the conversation its name.
        const task = interrupted && /^continue\W*$/i.test(message.text) ? interrupted : message.text;
        const answer = ask({ ...message, text: task }, runOf(tab));
        answer.then(
            () => finish("done"),
            () => finish("failed"),
        );
        return keptMeanwhile(conversation, tab, task, answer);
    };
    working.set([...working.get(), tab]);
    await conversation.send({ run, ask: carryOut }, text);
    stopsWorking(tab);

    const { end } = run.get();
    if (end === "unfinished") changeTab(tab, { lamp: "failed" });
    const left = unread(run.get());
    if (left && end === "done") return giveTask(conversation, tab, left);
    if (left) conversation.draft.set([left, conversation.draft.get()].filter(Boolean).join("\n\n"));
}

// When the page is loaded anew, runs go on. When the whole program was, they can be continued.
export async function pickUpRuns() {
    const active = await invoke("agent_active_runs").catch(tellFailure);
    if (!active) return;
    closeQuestion(({ source }) => !active.includes(source));
    for (const { id, view, subject } of openTabs()) {
        if (view !== "chat" || isWorking(id)) continue;
        const conversation = conversationOf(id);
        const task = takeUnanswered(conversation, id);
        if (active.includes(runOf(id))) {
            const run = startRun(runOf(id));
            if (task) run.set({ ...run.get(), began: task.began, steps: task.steps });
            const ask: Ask = ({ text }, source) => savedAnswer(source, subject, text);
            void giveTask(conversation, id, task?.request, { ask, run });
        } else if (task) showInterrupted(conversation, id, runOf(id), task);
    }
}

// Nobody could see, answer or stop a run whose tab is gone.
watchTabs(() => {
    for (const tab of working.get()) {
        if (openTabs().some(({ id }) => id === tab)) continue;
        stopsWorking(tab);
        invoke("agent_cancel", { source: runOf(tab) }).catch(tellFailure);
    }
});
