import { asked, withoutProject } from "../../../content/asked";
import type { ChatReply } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { summary } from "../../../run/feed";
import { ended, isAction, type RunEnd } from "../../../run/run";
import { closeQuestion, runById, startRun, unread } from "../../../run/runs";
import { tell, tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { type Conversation, conversationOf, type Message } from "../chat/conversation";
import { projectOf } from "../projects/choice";
import { inProject } from "../projects/projects";
import { changeTab, openTabs, runOf, watchTabs } from "../tabs";
import { keepLine } from "./kept-lines";
import { savedAnswer } from "./saved-answer";
import { interruptedTask, keptMeanwhile, showInterrupted, takeUnanswered, typeAgain } from "./unanswered";

// Tabs in which the agent is at work.
export const working = new Store<readonly number[]>([]);
export const isWorking = (tab: number): boolean => working.get().includes(tab);

function stopsWorking(tab: number) {
    working.set(working.get().filter((other) => other !== tab));
}

const isWishToContinue = (text: string) => /^continue\W*$/i.test(text);

type Ask = (message: Message, source: string) => Promise<ChatReply>;

// The program knows "/live" only at the very beginning.
const agentIn =
    (project: string | null, resume = false): Ask =>
    ({ text, picture }, source) =>
        invoke("agent_run", {
            task: /^\/live\b/i.test(text) ? text : inProject(project, text),
            source,
            imageDataUrl: picture,
            resume,
        });

// Has the agent carry out what is typed, or the given text.
export async function giveTask(
    conversation: Conversation,
    tab: number,
    text?: string,
    { ask = agentIn(projectOf(tab)), run = startRun(runOf(tab)), files = [] as readonly string[] } = {},
): Promise<void> {
    const interrupted = interruptedTask(conversation);
    const finish = (end: RunEnd) => run.set(ended(run.get(), end, Date.now()));
    const carryOut = (message: Message) => {
        // The same task again goes on just as well, and gives the conversation its name.
        const task = interrupted && isWishToContinue(message.text) ? interrupted : message.text;
        const answer = ask({ ...message, text: task }, runOf(tab));
        answer.then(
            () => finish("done"),
            () => finish("failed"),
        );
        return keptMeanwhile(conversation, tab, task, answer);
    };
    changeTab(tab, { mode: "agent" });
    working.set([...working.get(), tab]);
    await conversation.send({ run, ask: carryOut, files }, text);
    stopsWorking(tab);

    const { request, answer } = conversation.turns.get().at(-1) ?? {};
    if (!run.get().end) finish("stopped"); // before it had begun
    const { end, log } = run.get();
    if (answer && log.some(isAction)) keepLine(asked(request!).text, answer, summary(run.get()), end!);
    if (end === "unfinished") changeTab(tab, { lamp: "failed" });
    const { told, stopping } = run.get();
    const left = unread(told);
    if (left && !stopping && (end === "done" || end === "answered")) return giveTask(conversation, tab, left);
    typeAgain(conversation, tab, told);
}

// From the card of a job that was interrupted. When the program has no record of it any more, all of it begins anew.
export function goOn(conversation: Conversation, tab: number, isKnown: boolean) {
    const { turns, draft } = conversation;
    const last = turns.get().at(-1)!;
    const isFiled = last.run!.get().again === undefined;
    const tasks = turns.get().filter(({ request }) => request && !isWishToContinue(request));
    const { request, files, picture } = (isFiled && tasks.at(-1)) || last;
    const again = agentIn(projectOf(tab), isKnown);
    // The program's record of a run holds no picture.
    const ask: Ask = (message, source) => again({ ...message, picture: picture?.picture ?? null }, source);
    if (isFiled && isKnown) return void giveTask(conversation, tab, "continue", { ask });
    if (!isKnown && files.length > 0) {
        if (!draft.get().startsWith(request!)) draft.set([request, draft.get()].filter(Boolean).join("\n\n"));
        return tell(`Attach ${files.join(", ")} again.`);
    }
    // It stands there once, as it will in the history.
    if (!isFiled) turns.set(turns.get().filter((turn) => turn !== last));
    void giveTask(conversation, tab, withoutProject(request!), { ask, files });
}

// When the page is loaded anew, runs go on. When the whole program was, they can be continued.
export async function pickUpRuns() {
    const active = await invoke("agent_active_runs").catch(tellFailure);
    if (!active) return;
    closeQuestion(({ source }) => !active.includes(source));
    for (const id of active) if (!id.startsWith("sub:")) runById(id);
    for (const { id, view, subject } of openTabs()) {
        if (view !== "chat" || isWorking(id)) continue;
        const conversation = conversationOf(id);
        const task = takeUnanswered(conversation, id);
        if (active.includes(runOf(id))) {
            const run = startRun(runOf(id));
            if (task) run.set({ ...run.get(), began: task.began, steps: task.steps, told: task.told ?? [] });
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
