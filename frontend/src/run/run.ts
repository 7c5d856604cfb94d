import type { AgentProgress } from "../native/records";

// What one run of the agent has told so far. Times are milliseconds, as Date.now() tells them.

export interface Step {
    title: string;
    began?: number;
    ended?: number;
}

export interface Entry {
    kind: "action" | "said" | "summary" | "error"; // an action is a tool call; the others are the run's own words
    text: string;
    result?: string; // what came of an action
    began: number;
    ended?: number;
}

export type RunEnd = "done" | "stopped" | "unfinished" | "failed";

export interface Run {
    id: string; // "main:2"
    began: number;
    ended?: number;
    end?: RunEnd;
    stopping?: boolean; // the user has asked for it
    steps: readonly Step[]; // the plan; empty when there is none
    doing: string; // what it says that it does now
    reason: string; // why it stopped before it had finished
    log: readonly Entry[];
    helpers: readonly Helper[];
    told: readonly Told[]; // by the user, while it worked
}

// "read": the run has taken it up. "later": it couldn't any more, so this is the next task.
export interface Told {
    text: string;
    state: "sent" | "read" | "later";
}

// A sub-agent that works for the run.
export interface Helper {
    id: string;
    doing: string;
}

export function newRun(id: string, began: number): Run {
    return { id, began, steps: [], doing: "", reason: "", log: [], helpers: [], told: [] };
}

export const isAction = ({ kind }: Entry): boolean => kind === "action";
export const currentStep = ({ steps }: Run): number => steps.findIndex(({ ended }) => ended === undefined);

const ends: Record<string, RunEnd> = { Stopped: "stopped", "Stopped before finishing": "unfinished" };

// The run after one more event of it, or of a helper.
export function after(run: Run, progress: AgentProgress, time: number): Run {
    const { source, kind, message } = progress;
    if (run.end) return run; // a word that was under way when it ended
    if (source !== run.id) return { ...run, helpers: helpersAfter(run.helpers, progress) };
    switch (kind) {
        case "plan": {
            const plan = readPlan(message, run.steps);
            if (!plan) return { ...run, doing: message };
            return { ...run, steps: stepsAfter(run.steps, plan, time), doing: "" };
        }
        case "thinking": {
            const reason = /^Wrapping up: (.*)/s.exec(message)?.[1] ?? run.reason;
            const said: Entry = { kind: "said", text: message, began: time };
            const log = [...run.log, said];
            if (message.startsWith("You said: ")) return { ...run, log, told: toldAfter(run.told) };
            return { ...run, reason, doing: withoutMarkup(message), log };
        }
        case "tool": {
            const action: Entry = { kind: "action", text: message, began: time };
            return { ...run, doing: message, log: [...lastEnded(run.log, time), action] };
        }
        case "tool-result":
            return { ...run, doing: "", log: lastEnded(run.log, time, message) };
        case "phase-summary":
            return { ...run, log: [...run.log, { kind: "summary", text: message, began: time }] };
        case "error":
            return {
                ...run,
                reason: message,
                log: [...run.log, { kind: "error", text: message, began: time }],
            };
        case "done":
            return ended(run, ends[message] ?? "done", time);
        default:
            return run;
    }
}

// Models write Markdown also where there is one line for it.
function withoutMarkup(text: string): string {
    return text.replace(/(\*{1,3}|`|\b_)(\S|\S.*?\S)\1/g, "$2");
}

export function ended(run: Run, end: RunEnd, time: number): Run {
    return run.end ? run : { ...run, end, ended: time, log: lastEnded(run.log, time), helpers: [] };
}

function toldAfter(told: readonly Told[]): readonly Told[] {
    const next = told.findIndex(({ state }) => state === "sent"); // they are read in their order
    return told.map((each, at) => (at === next ? { ...each, state: "read" } : each));
}

function helpersAfter(
    helpers: readonly Helper[],
    { source, kind, message }: AgentProgress,
): readonly Helper[] {
    const others = helpers.filter(({ id }) => id !== source);
    if (kind === "done" || kind === "error") return others;
    if (kind !== "tool" && kind !== "thinking") return helpers;
    const changed = { id: source, doing: kind === "tool" ? message : withoutMarkup(message) };
    return others.length < helpers.length
        ? helpers.map((helper) => (helper.id === source ? changed : helper))
        : [...helpers, changed];
}

// An action without a result was skipped.
function lastEnded(log: readonly Entry[], time: number, result?: string): readonly Entry[] {
    const at = log.map(isAction).lastIndexOf(true);
    const last = log[at];
    if (!last || last.ended !== undefined) return log;
    return [...log.slice(0, at), { ...last, ended: time, result }, ...log.slice(at + 1)];
}

interface Plan {
    titles: string[];
    done: number;
}

function planText({ titles, done }: Plan): string {
    const marked = titles.map((title, at) => `${at < done ? "✓" : at === done ? "→" : "·"} ${title}`);
    return `Plan: ${marked.join(" ")}`;
}

// "Plan: ✓ Read the notes → Write the letter · Send it". A step may hold such a mark itself ("Rename a → b"): the known
// steps are tried first, and a mark that cannot stand where it is belongs to the text.
function readPlan(message: string, known: readonly Step[]): Plan | null {
    if (!message.startsWith("Plan: ")) return null;
    const titles = known.map(({ title }) => title);
    for (let done = 0; done <= titles.length; ++done)
        if (planText({ titles, done }) === message) return { titles, done };

    const plan: Plan = { titles: [], done: 0 };
    let beforeCurrent = true;
    for (const part of message.slice("Plan: ".length).split(/ (?=[✓→·] )/)) {
        const isStep = beforeCurrent ? part[0] !== "·" : part[0] === "·";
        if (!isStep && plan.titles.length > 0) {
            plan.titles.push(`${plan.titles.pop()} ${part}`);
            continue;
        }
        plan.titles.push(part.slice(2));
        if (part[0] === "✓") ++plan.done;
        else beforeCurrent = false;
    }
    return plan;
}

function stepsAfter(before: readonly Step[], { titles, done }: Plan, time: number): Step[] {
    return titles.map((title, at) => {
        const known = before.find((step) => step.title === title);
        if (at < done) return { title, began: known?.began, ended: known?.ended ?? time };
        return at === done ? { title, began: known?.began ?? time } : { title };
    });
}
