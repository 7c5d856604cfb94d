import type { ChatReply } from "../../../native/records";
import { ended, newRun, type Run, type Step, type Told } from "../../../run/run";
import { unread } from "../../../run/runs";
import { keepText, keptText } from "../../../ui/kept-text";
import { Store } from "../../../ui/store";
import type { Conversation } from "../chat/conversation";
import { changeTab, openTabs, runOf, watchTabs } from "../tabs";
import { isRequestFor } from "./saved-answer";

// A task that has no answer yet. The history learns of it only at its end, so this is all that its tab has of it
// when the program was ended in between.
export interface Unanswered {
    request: string;
    files: readonly string[];
    again?: string; // what gives the same task once more, but for its files, which are not kept
    began: number;
    heard: number; // of the run, for the last time
    steps: readonly Step[];
    told?: readonly Told[]; // what the user has said meanwhile
    filed?: Pick<Run, "end" | "reason" | "hasNoReport">; // it has its answer in the history, but can go on
}

const key = "vedid-av-unanswered";

const tasks: Record<number, Unanswered> = JSON.parse(keptText(key) ?? "{}");
const save = () => keepText(key, JSON.stringify(tasks));

function forget(tab: number) {
    delete tasks[tab];
    save();
}

watchTabs(() => {
    for (const tab of Object.keys(tasks).map(Number))
        if (!openTabs().some(({ id }) => id === tab)) forget(tab);
});

function forgetWithNextTurn({ turns }: Conversation, tab: number) {
    const { id } = turns.get().at(-1)!;
    const stopWatching = turns.watch(() => {
        if (turns.get().at(-1)?.id === id) return;
        stopWatching();
        forget(tab);
    });
}

// The task of the last turn, until it has its answer. When the program ends, or the network is gone, the answer
// is only that it has stopped, and reaches no history.
export async function keptMeanwhile(
    conversation: Conversation,
    tab: number,
    task: string,
    answer: Promise<ChatReply>,
): Promise<ChatReply> {
    const { request, files, run } = conversation.turns.get().at(-1)!;
    const again = files.length === 0 ? task : request!;
    const keep = () => {
        const { began, steps, told } = run!.get();
        tasks[tab] = { request: request!, files, again, began, heard: Date.now(), steps, told };
        save();
    };
    keep();
    const stopWatching = run!.watch(keep);
    try {
        const reply = await answer;
        const { end, reason, hasNoReport } = run!.get();
        const canGoOn = end === "stopped" || end === "unfinished";
        if (canGoOn && reply.conversation_id !== null && tasks[tab]) {
            tasks[tab] = { ...tasks[tab], again: undefined, filed: { end, reason, hasNoReport } };
            save();
        }
        if (canGoOn) forgetWithNextTurn(conversation, tab);
        else forget(tab);
        return reply;
    } catch (failure) {
        forget(tab); // it is in the field again
        throw failure;
    } finally {
        stopWatching();
    }
}

// The task leaves the field, where it has been put back like every message without an answer.
export function takeUnanswered({ draft }: Conversation, tab: number): Unanswered | undefined {
    const task = tasks[tab];
    if (task && !task.filed && draft.get().startsWith(task.request))
        draft.set(draft.get().slice(task.request.length).trimStart());
    return task;
}

// The history has the request and the answer. Once it is loaded, its last turn gets its run back.
function restoreRun(conversation: Conversation, tab: number, run: Run, request: string) {
    const restore = () => {
        if (conversation.loading.get() !== null) return;
        stopWatching();
        const turns = conversation.turns.get();
        const last = turns.at(-1);
        if (!last || last.run || !isRequestFor(request, last.request ?? "")) return forget(tab); // it went on elsewhere
        conversation.turns.set([...turns.slice(0, -1), { ...last, run: new Store(run) }]);
        forgetWithNextTurn(conversation, tab);
    };
    const stopWatching = conversation.loading.watch(restore);
    restore();
}

// What a run was told and never came to read is in the field again, once.
export function typeAgain({ draft }: Conversation, tab: number, told: readonly Told[]) {
    const left = unread(told);
    if (!left) return;
    draft.set([left, draft.get()].filter(Boolean).join("\n\n"));
    if (tasks[tab]) tasks[tab] = { ...tasks[tab], told: told.filter(({ state }) => state === "read") };
    save();
}

// As far as it had come, with the way on. It is kept until something else is said there.
export function showInterrupted(conversation: Conversation, tab: number, source: string, task: Unanswered) {
    const { request, files, again, began, heard, steps, told = [], filed } = task;
    if (filed) {
        if (filed.end === "unfinished") changeTab(tab, { lamp: "failed" });
        return restoreRun(
            conversation,
            tab,
            { ...newRun(source, began), ...filed, steps, ended: heard },
            request,
        );
    }
    const run = new Store(ended({ ...newRun(source, began), steps, told, again }, "unfinished", heard));
    typeAgain(conversation, tab, told);
    const answer = "Zizo was closed before this was finished.";
    const turn = { id: crypto.randomUUID(), request, files, time: new Date(began), run, answer };
    const isUnfiled = openTabs().find(({ id }) => id === tab)?.subject === null;
    conversation.turns.set([...conversation.turns.get(), turn]);
    changeTab(tab, { lamp: "failed", ...(isUnfiled && { title: request || files[0] }) });
    forgetWithNextTurn(conversation, tab);
}

// It waits for its user when he is signed out, as what he has typed does, and its run is known by the tab.
export type CutOff = Unanswered & { tab: number };

export function cutOffIn({ turns }: Conversation, tab: number): CutOff | undefined {
    const isCutOff = turns.get().at(-1)?.run?.get().again !== undefined;
    return isCutOff && tasks[tab] ? { ...tasks[tab], tab } : undefined;
}

export function comeBack(conversation: Conversation, { tab, ...task }: CutOff) {
    tasks[tab] = task;
    save();
    showInterrupted(conversation, tab, runOf(tab), task);
}

// What gives the task once more that the conversation ends with, when that was interrupted.
export function interruptedTask({ turns }: Conversation): string | undefined {
    const last = turns
        .get()
        .filter(({ failure }) => failure === undefined)
        .at(-1);
    return last?.files.length === 0 ? last.run?.get().again : undefined;
}
