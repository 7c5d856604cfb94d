import { useState } from "react";

import type { AgentProgress } from "../native/records";
import { emitTo, invoke, listen } from "../native/shell";
import { tell, tellFailure } from "../ui/notices";
import { Store } from "../ui/store";
import { after, isFromTheBrowser, newRun, type Run, type Told } from "./run";
import type { Asked } from "./wording";

// A run stands still until its question is answered, so each has one at most, and any further word of it says that the
// question is over: answered elsewhere, too late, or stopped with the run.
export interface Question extends Asked {
    id: string;
    source: string; // the run that asks
    owner: string; // the same, or the run whose helper it is
    helper?: string; // its name
}

const key = "vedid-av-questions";

// That wait for the user, the oldest first. They are told only once, and wait also while the page is loaded anew.
export const questions = new Store<readonly Question[]>(JSON.parse(sessionStorage.getItem(key) ?? "[]"));
questions.watch(() => {
    try {
        sessionStorage.setItem(key, JSON.stringify(questions.get()));
    } catch {
        sessionStorage.removeItem(key); // one of them tells of more than there is room for
    }
});

const runs = new Map<string, Store<Run>>();

export const atWork = new Store<readonly string[]>([]); // the ids of those that have not ended

function countAtWork() {
    const ids = [...runs].filter(([id, run]) => !run.get().end && !id.startsWith("sub:")).map(([id]) => id);
    if (ids.join() !== atWork.get().join()) atWork.set(ids);
}

// A new run under this id. What an earlier one told stays with whoever shows it.
export function startRun(id: string): Store<Run> {
    const run = new Store(newRun(id, Date.now()));
    // Whoever shows one that has ended holds it himself. The newest stay, since a word of theirs may still be under way.
    const over = [...runs].filter(([, other]) => other.get().end);
    for (const [other] of over.slice(0, -10)) runs.delete(other);
    runs.delete(id); // to the end of the order
    runs.set(id, run);
    run.watch(countAtWork);
    countAtWork();
    return run;
}

export const runById = (id: string): Store<Run> => runs.get(id) ?? startRun(id);

// For those who show it. A run that is over may be forgotten already, and begins no new life by being drawn.
export function useRun(id: string): Store<Run> {
    const [unheard] = useState(() => new Store(newRun(id, Date.now())));
    atWork.use(); // it may say its first word
    return runs.get(id) ?? unheard;
}

export const taskOf = (id: string): string | undefined => runs.get(id)?.get().task;

// "sub:main-2:1.1:worker" helps "main:2".
function ownerOf(source: string): string {
    return [...runs.keys()].find((id) => source.startsWith(`sub:${id.replaceAll(":", "-")}:`)) ?? source;
}

export function closeQuestion(over: (question: Question) => boolean) {
    if (questions.get().some(over)) questions.set(questions.get().filter((question) => !over(question)));
}

export function accept(progress: AgentProgress) {
    const { source, kind, request_id, tool, subject, folder, risk, risky_part, change } = progress;
    const owner = ownerOf(source);
    if (isFromTheBrowser(progress)) {
        const run = runs.get(owner);
        return run?.set(after(run.get(), progress, Date.now()));
    }
    const beginsAnew = source === owner && kind === "plan" && !progress.plan && runs.get(owner)?.get().end;
    const run = beginsAnew ? startRun(owner) : runById(owner);
    run.set(after(run.get(), progress, Date.now()));

    closeQuestion((question) => question.source === source);
    if (kind !== "confirm" || !request_id) return;
    const helper = run.get().helpers.find(({ id }) => id === source)?.name;
    questions.set([
        ...questions.get(),
        { id: request_id, source, owner, helper, tool, subject, folder, risk, risky_part, change },
    ]);
}

// From now on this page knows what all runs do. Resolves with the function that ends it.
export const followRuns = (): Promise<() => void> => listen("agent-progress", accept);

// What the user has last decided on this page.
export const lastAnswer = new Store<{ approved: boolean } | null>(null);

export async function answer({ id }: Question, approved: boolean) {
    try {
        if (!(await invoke("agent_confirm", { requestId: id, approved })))
            tell("This question had ended already.");
        else lastAnswer.set({ approved });
        closeQuestion((question) => question.id === id);
        await emitTo("shield", "question-answered", id); // the run says nothing until its action has ended
    } catch (failure) {
        tellFailure(failure);
    }
}

// This is no news for the next step: a command that is under way may do harm for minutes before that.
const stopWord = "(stopp?|halt|basta|alto|arr[êe]te|стоп)";
const asksForTheEnd = new RegExp(`^\\P{L}*${stopWord}(\\s*[!.,:;–—]|\\P{L}*$)`, "iu");
const saysNothingElse = new RegExp(`^\\P{L}*(${stopWord}\\P{L}*)+$`, "iu");

// Tells a run something while it works.
export async function steer(run: Store<Run>, text: string) {
    if (asksForTheEnd.test(text)) {
        // What is wrong can be sent as the next task: it will be in the field again.
        if (!saysNothingElse.test(text))
            run.set({ ...run.get(), told: [...run.get().told, { text, state: "later" }] });
        return stop(run);
    }
    const told: Told = { text, state: "sent" };
    const become = (now: Told) =>
        run.set({ ...run.get(), told: run.get().told.map((each) => (each === told ? now : each)) });
    run.set({ ...run.get(), told: [...run.get().told, told] });
    const taken = await invoke("agent_steer", { source: run.get().id, text }).catch(() => false);
    if (!taken) become({ text, state: "later" });
}

// What a run was told and never came to read.
export function unread(told: readonly Told[]): string {
    return told.flatMap(({ text, state }) => (state === "read" ? [] : text)).join("\n");
}

export function stop(run: Store<Run>) {
    run.set({ ...run.get(), stopping: true });
    invoke("agent_cancel", { source: run.get().id }).catch(tellFailure);
}
