import type { AgentProgress, CallFailure, PlanProgress, RunEnd, RunningJob } from "../native/records";
import { wording } from "./wording";

// What one run of the agent has told so far. Times are milliseconds, as Date.now() tells them.

export interface Step {
    title: string;
    began?: number;
    ended?: number;
}

export interface Entry {
    kind: "action" | "said" | "summary" | "error" | "question"; // an action is a tool call; the others are the run's own words
    text: string;
    tool?: string;
    subject?: string;
    result?: string; // what came of an action
    amount?: string;
    failure?: CallFailure;
    remark?: AgentProgress["remark"];
    began: number;
    ended?: number;
}

export type { RunEnd };

export type Doing = Pick<Entry, "text" | "tool" | "subject">;

export interface Run {
    id: string; // "main:2"
    task?: string; // in the words of whoever gave it
    began: number;
    ended?: number;
    end?: RunEnd;
    stopping?: boolean; // the user has asked for it
    steps: readonly Step[]; // the plan; empty when there is none
    doing?: Doing; // the action under way, or what the run waits for
    says: string; // the model's own words about its work, until it has left their step behind
    reason: string; // why it stopped before it had finished
    hasNoReport?: boolean; // its answer only repeats the reason and the log
    stillRunning?: readonly RunningJob[]; // that its stop has left alone
    again?: string; // its task, where the history knows nothing of that
    log: readonly Entry[];
    helpers: readonly Helper[];
    helperNames: readonly string[]; // of those that were started last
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
    doing: Doing;
}

export function newRun(id: string, began: number): Run {
    return { id, began, steps: [], says: "", reason: "", log: [], helpers: [], helperNames: [], told: [] };
}

export const isAction = ({ kind }: Entry): boolean => kind === "action";
export const currentStep = ({ steps }: Run): number => steps.findIndex(({ ended }) => ended === undefined);

// The Lens and the Pilot bar answer for their own runs, and for no others.
export const answeringWindow = (source: string): "overlay" | "copilot" | "main" =>
    /^overlay\b/.test(source) ? "overlay" : source === "copilot" ? "copilot" : "main";

// How far the browser is with a task that it was handed. That comes at any time, also for those who are no run.
export const isFromTheBrowser = ({ kind, remark }: AgentProgress): boolean =>
    kind === "tool-result" && !!remark;

// The run after one more event of it, or of a helper.
export function after(run: Run, progress: AgentProgress, time: number): Run {
    const { source, kind, tool, subject, plan } = progress;
    const text = plainly(progress);
    if (run.end) return run; // a word that was under way when it ended
    if (source !== run.id) return { ...run, helpers: helpersAfter(run, progress) };
    switch (kind) {
        case "plan": {
            if (!plan) return { ...run, task: subject ?? run.task, doing: { text } };
            const says = run.log.at(-1)?.text === run.says ? run.says : ""; // they came with it
            return { ...run, steps: stepsAfter(run.steps, plan, time), doing: undefined, says };
        }
        case "thinking": {
            const said: Entry = {
                kind: "said",
                text: withoutMarkup(text),
                remark: progress.remark,
                began: time,
            };
            return { ...afterWords(run, progress, said.text), log: [...run.log, said] };
        }
        case "tool": {
            const action: Entry = { kind: "action", text, tool, subject, began: time };
            return { ...run, doing: action, log: [...lastEnded(run.log, time, skipped), action] };
        }
        case "tool-result": {
            if (isFromTheBrowser(progress)) return { ...run, doing: { text } };
            const came = { result: text, amount: progress.amount, failure: progress.failure };
            return { ...run, doing: undefined, helpers: [], log: lastEnded(run.log, time, came) };
        }
        case "phase-summary":
            return { ...run, log: [...run.log, { kind: "summary", text, began: time }] };
        case "error":
            if (progress.end) return ended({ ...run, reason: text }, progress.end, time);
            return { ...run, reason: text, log: [...run.log, { kind: "error", text, began: time }] };
        case "confirm": {
            const { title, why, what, change } = wording(progress);
            const asked: Entry = {
                kind: "question",
                text: [title, why, what, change].filter(Boolean).join("\n"),
                began: time,
            };
            // It is the action that asks, whatever the run has waited for in between.
            const doing = run.log.filter((entry) => isAction(entry) && entry.ended === undefined).at(-1);
            return { ...run, doing, log: [...run.log, asked] };
        }
        case "done": {
            const why = subject === undefined ? {} : { reason: run.reason || subject, hasNoReport: true };
            const log = lastEnded(run.log, time, skipped);
            const { still_running: stillRunning } = progress;
            return ended({ ...run, ...why, stillRunning, log }, progress.end ?? "done", time);
        }
        default:
            return run;
    }
}

// These are announced by their bare names.
const actions = new Map([
    ["find_elements", "Finding controls"],
    ["click_element", "Using a control"],
    ["set_value", "Filling in a field"],
    ["request_confirmation", "Asking you"],
    ["create_skill", "Saving a skill"],
    ["mcp_search", "Looking through the tool servers"],
]);

// That of a tool server is called "mcp__server__tool".
function actionOf(tool: string): string | undefined {
    const [, server, name] = /^mcp__(.+?)__(.+)/.exec(tool) ?? [];
    return name ? `Using ${name} of ${server}` : actions.get(tool);
}

// A message as people read it, who need not know how long it was.
export function plainly({ kind, tool, message }: AgentProgress): string {
    return (
        (kind === "tool" && actionOf(tool ?? "")) ||
        message.replace(/\n…\[truncated, \d+ chars total\]/g, "…")
    );
}

// What the program says about a run holds for the moment. The model's words come just before its next action, and
// would be gone before anyone has read them.
function afterWords(run: Run, { remark, subject, helpers }: AgentProgress, text: string): Run {
    if (remark === "heard") return { ...run, doing: undefined, told: toldAfter(run.told) };
    if (remark) {
        const reason = remark === "wrapping_up" ? (subject ?? "") : run.reason;
        return { ...run, doing: { text }, reason, helperNames: helpers ?? run.helperNames };
    }
    const repliesTo = run.told.filter(({ state }) => state === "read").at(-1);
    if (!repliesTo || run.log.at(-1)?.remark !== "heard") return { ...run, doing: undefined, says: text };
    const told = run.told.map((each) => (each === repliesTo ? { ...each, reply: text } : each));
    return { ...run, doing: undefined, says: "", told };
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

// "sub:main-1:1.2:worker" is the second of its batch.
function nameOf(helper: string, { helperNames }: Run): string {
    const place = Number(/\.(\d+):/.exec(helper)?.[1]);
    return helperNames[place - 1] ?? `agent ${place}`;
}

function helpersAfter(run: Run, progress: AgentProgress): readonly Helper[] {
    const { source, kind, tool, subject } = progress;
    const others = run.helpers.filter(({ id }) => id !== source);
    if (kind === "done" || kind === "error") return others;
    if (kind !== "tool" && kind !== "thinking") return run.helpers;
    const text = kind === "tool" ? plainly(progress) : withoutMarkup(plainly(progress));
    const changed = { id: source, name: nameOf(source, run), doing: { text, tool, subject } };
    return [...others, changed].sort((one, other) => one.id.localeCompare(other.id));
}

// The run has gone on without a result: the action built on one that failed, or on a screen that was not seen.
const skipped: Partial<Entry> = { result: "Not performed", failure: "failed" };

function lastEnded(log: readonly Entry[], time: number, came: Partial<Entry> = {}): readonly Entry[] {
    const at = log.map(isAction).lastIndexOf(true);
    const last = log[at];
    if (!last || last.ended !== undefined) return log;
    return [...log.slice(0, at), { ...last, ...came, ended: time }, ...log.slice(at + 1)];
}

function stepsAfter(before: readonly Step[], { titles, done }: PlanProgress, time: number): Step[] {
    return titles.map((title, at) => {
        const known = before.find((step) => step.title === title);
        if (at < done) return { title, began: known?.began, ended: known?.ended ?? time };
        return at === done ? { title, began: known?.began ?? time } : { title };
    });
}
