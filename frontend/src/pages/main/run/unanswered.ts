import { ended, newRun, type Run, type Step } from "../../../run/run";
import { Store } from "../../../ui/store";
import type { Conversation } from "../chat/conversation";
import { changeTab, openTabs, watchTabs } from "../tabs";

// A task that has no answer yet. The history learns of it only at its end, so this is all that its tab has of it
// when the program was ended in between.
export interface Unanswered {
    request: string;
    files: readonly string[];
    again?: string; // what gives the same task once more; files are not kept
    began: number;
    heard: number; // of the run, for the last time
    steps: readonly Step[];
}

const key = "vedid-av-unanswered";

const tasks: Record<number, Unanswered> = JSON.parse(localStorage.getItem(key) ?? "{}");
const save = () => localStorage.setItem(key, JSON.stringify(tasks));

function forget(tab: number) {
    delete tasks[tab];
    save();
}

watchTabs(() => {
    for (const tab of Object.keys(tasks).map(Number))
        if (!openTabs().some(({ id }) => id === tab)) forget(tab);
});

// Until the returned function is called.
export function keepUnanswered(
    conversation: Conversation,
    tab: number,
    run: Store<Run>,
    task: string,
): () => void {
    const { request, files } = conversation.turns.get().at(-1)!;
    const again = files.length === 0 ? task : undefined;
    const keep = () => {
        const { began, steps } = run.get();
        tasks[tab] = { request: request!, files, again, began, heard: Date.now(), steps };
        save();
    };
    keep();
    const stopWatching = run.watch(keep);
    return () => {
        stopWatching();
        forget(tab);
    };
}

// The task leaves the field, where it has been put back like every message without an answer.
export function takeUnanswered({ draft }: Conversation, tab: number): Unanswered | undefined {
    const task = tasks[tab];
    if (task && draft.get().startsWith(task.request))
        draft.set(draft.get().slice(task.request.length).trimStart());
    return task;
}

// As far as it had come, with the way on. It is kept until something else is said there.
export function showInterrupted(conversation: Conversation, tab: number, source: string, task: Unanswered) {
    const { request, files, again, began, heard, steps } = task;
    const run = new Store(ended({ ...newRun(source, began), steps, again }, "unfinished", heard));
    const answer = "Zizo was closed while it worked on this.";
    const turn = { id: crypto.randomUUID(), request, files, time: new Date(began), run, answer };
    const isUnfiled = openTabs().find(({ id }) => id === tab)?.subject === null;
    conversation.turns.set([...conversation.turns.get(), turn]);
    changeTab(tab, { lamp: "failed", ...(isUnfiled && { title: request || files[0] }) });
    const stopWatching = conversation.turns.watch(() => {
        if (conversation.turns.get().at(-1) === turn) return;
        stopWatching();
        forget(tab);
    });
}

export function interruptedTask({ turns }: Conversation): string | undefined {
    const answered = turns.get().filter(({ failure }) => failure === undefined);
    return answered.at(-1)?.run?.get().again;
}
