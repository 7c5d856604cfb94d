import type { AgentProgress, PlanProgress } from "../../native/records";
import { isFromTheBrowser, plainly } from "../../run/run";
import { wording } from "../../run/wording";

// What the banner says about the run that uses mouse and keyboard.
export interface Step {
    kind: string;
    text: string;
    paused: boolean; // the user is busy with the mouse, and Zizo waits
}

const labels: Record<string, string> = {
    plan: "Planning",
    thinking: "Thinking",
    tool: "Working",
    "tool-result": "Checking the result",
    confirm: "Waiting for your approval",
    error: "Ran into a problem",
    done: "Done",
};

export function step(kind: string, message: string, paused = false): Step {
    const text = message.replace(/\s+/gu, " ").trim();
    const characters = [...text];
    const short = characters.length > 72 ? `${characters.slice(0, 71).join("")}…` : text;
    return {
        kind,
        text: short || (labels[kind] ?? "Working"),
        paused,
    };
}

export interface Shown {
    step: Step;
    plans: Readonly<Record<string, PlanProgress | undefined>>; // of the runs under way
    atWork: readonly string[]; // the ids of these runs
    source: string; // of the run whose plan is shown
    questions: readonly { id: string; source: string; text: string }[]; // that wait, whatever other runs do
}

// The card's title, and what it is about where that is a sentence.
function asked(progress: AgentProgress): string {
    const { title, what, isProse } = wording(progress);
    return isProse && what ? `${title} ${what}` : title;
}

export function shownAfter(shown: Shown, progress: AgentProgress): Shown {
    const { source, kind, request_id, remark, end, plan: told } = progress;
    if (!source) return shown;
    const asks = shown.questions.some((question) => question.source === source);
    if (isFromTheBrowser(progress) && (asks || source !== shown.source)) return shown;
    // Any other word of a run says that its question is over.
    const questions = shown.questions.filter((question) => question.source !== source);
    if (request_id) {
        const { text } = step(kind, asked(progress));
        return { ...shown, questions: [...questions, { id: request_id, source, text }] };
    }
    const { [source]: known, ...others } = shown.plans;
    const plan = kind === "plan" ? told : kind === "done" ? undefined : known;
    // The plan's step says what the work is about; what it waits for, or asks, comes first.
    const planned = remark || kind === "error" ? undefined : plan?.titles[plan.done];
    const isResult = kind === "tool-result" && !isFromTheBrowser(progress); // may be long, and is over in a moment
    const text = planned ?? (told || isResult ? "" : plainly(progress));
    const isHelper = source.startsWith("sub:");
    const otherRuns = shown.atWork.filter((id) => id !== source);
    return {
        step: step(kind, kind === "done" ? "" : text, remark === "waits_for_user"),
        plans: plan ? { ...others, [source]: plan } : others,
        atWork: isHelper || end || kind === "done" ? otherRuns : [...otherRuns, source],
        source: isHelper ? shown.source : source,
        questions,
    };
}
