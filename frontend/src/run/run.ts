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
    doing: string; // the action under way, or what the run waits for
    says: string; // the model's own words about its work, until it has left their step behind
    reason: string; // why it stopped before it had finished
    again?: string; // its task, where the history knows nothing of that
    log: readonly Entry[];
    helpers: readonly Helper[];
    told: readonly Told[]; // by the user, while it worked
}

// "read": the run has taken it up. "later": it couldn't any more, so this is the next task.
export interface Told {
    text: string;
    state: "sent" | "read" | "later";
    reply?: string;
}

// A sub-agent that works for the run.
export interface Helper {
    id: string;
    name: string;
    doing: string;
}

export function newRun(id: string, began: number): Run {
    return { id, began, steps: [], doing: "", says: "", reason: "", log: [], helpers: [], told: [] };
}

export const isAction = ({ kind }: Entry): boolean => kind === "action";
export const currentStep = ({ steps }: Run): number => steps.findIndex(({ ended }) => ended === undefined);

const ends: Record<string, RunEnd> = { Stopped: "stopped", "Stopped before finishing": "unfinished" };

// The run after one more event of it, or of a helper.
export function after(run: Run, progress: AgentProgress, time: number): Run {
    const { source, kind } = progress;
    const message = plainly(progress.message);
    if (run.end) return run; // a word that was under way when it ended
    if (source !== run.id) return { ...run, helpers: helpersAfter(run, { source, kind, message }) };
    switch (kind) {
        case "plan": {
            const plan = readPlan(
                message,
                run.steps.map(({ title }) => title),
            );
            if (!plan) return { ...run, doing: message };
            const says = run.log.at(-1)?.text === run.says ? run.says : ""; // they came with it
            return { ...run, steps: stepsAfter(run.steps, plan, time), doing: "", says };
        }
        case "thinking": {
            const text = withoutMarkup(message);
            return afterWords({ ...run, log: [...run.log, { kind: "said", text, began: time }] }, text);
        }
        case "tool": {
            const action: Entry = { kind: "action", text: message, began: time };
            return { ...run, doing: message, log: [...lastEnded(run.log, time), action] };
        }
        case "tool-result":
            return { ...run, doing: "", helpers: [], log: lastEnded(run.log, time, message) };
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

// Some tools are announced by their bare names.
const actions = new Map([
    ["find_elements", "Finding controls"],
    ["click_element", "Using a control"],
    ["set_value", "Filling in a field"],
    ["request_confirmation", "Asking you"],
]);

// A message as people read it, who need not know how long it was.
export function plainly(message: string): string {
    return actions.get(message) ?? message.replace(/\n…\[truncated, \d+ chars total\]/g, "…");
}

// What the program says about a run holds for the moment. The model's words come just before its next action, and
// would be gone before anyone has read them.
const passing =
    /Retrying in \d+s…|^(Waiting (for .* to finish|- you are)|Resuming the|Wrapping up:|Starting \d+ sub-agent|Still making progress|The model returned an empty|The conversation got too|Compacting older|Several steps failed|Checking the result before)/;

function afterWords(run: Run, text: string): Run {
    if (text.startsWith("You said: ")) return { ...run, told: toldAfter(run.told) };
    if (passing.test(text))
        return { ...run, doing: text, reason: /^Wrapping up: (.*)/s.exec(text)?.[1] ?? run.reason };
    const repliesTo = run.told.filter(({ state }) => state === "read").at(-1);
    if (!repliesTo || !run.log.at(-2)?.text.startsWith("You said: "))
        return { ...run, doing: "", says: text };
    const told = run.told.map((each) => (each === repliesTo ? { ...each, reply: text } : each));
    return { ...run, doing: "", says: "", told };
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

// "sub:main-1:1.2:worker" is the second in "Starting 2 sub-agent(s): prices, dates".
function nameOf(helper: string, { doing }: Run): string {
    const place = Number(/\.(\d+):/.exec(helper)?.[1]);
    const [, count, list = ""] = /^Starting (\d+) sub-agent\(s\): (.*)/s.exec(doing) ?? [];
    const names = list.split(", ");
    return (names.length === Number(count) && names[place - 1]) || `agent ${place}`;
}

function helpersAfter(run: Run, { source, kind, message }: AgentProgress): readonly Helper[] {
    const { helpers } = run;
    const others = helpers.filter(({ id }) => id !== source);
    if (kind === "done" || kind === "error") return others;
    if (kind !== "tool" && kind !== "thinking") return helpers;
    const changed = {
        id: source,
        name: nameOf(source, run),
        doing: kind === "tool" ? message : withoutMarkup(message),
    };
    return [...others, changed].sort((one, other) => one.id.localeCompare(other.id));
}

// An action without a result was skipped.
function lastEnded(log: readonly Entry[], time: number, result?: string): readonly Entry[] {
    const at = log.map(isAction).lastIndexOf(true);
    const last = log[at];
    if (!last || last.ended !== undefined) return log;
    return [...log.slice(0, at), { ...last, ended: time, result }, ...log.slice(at + 1)];
}

export interface Plan {
    titles: string[];
    done: number;
}

function planText({ titles, done }: Plan): string {
    const marked = titles.map((title, at) => `${at < done ? "✓" : at === done ? "→" : "·"} ${title}`);
    return `Plan: ${marked.join(" ")}`;
}

// "Plan: ✓ Read the notes → Write the letter · Send it". A step may hold such a mark itself ("Rename a → b"): the known
// steps are tried first, and a mark that cannot stand where it is belongs to the text.
export function readPlan(message: string, titles: string[]): Plan | null {
    if (!message.startsWith("Plan: ")) return null;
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
