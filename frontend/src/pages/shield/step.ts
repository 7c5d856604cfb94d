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
    question?: { id: string; source: string; before: Step }; // that the step asks
}

export const showing = ({ plans, atWork, source }: Shown, step: Step): Shown => ({
    step,
    plans,
    atWork,
    source,
});

// The card's title, and what it is about where that is a sentence.
function asked(progress: AgentProgress): string {
    const { title, what, isProse } = wording(progress);
    return isProse && what ? `${title} ${what}` : title;
}

export function shownAfter(shown: Shown, progress: AgentProgress): Shown {
    const { source, kind, request_id, remark, end, plan: told } = progress;
    if (!source) return shown;
    if (isFromTheBrowser(progress) && (shown.question || source !== shown.source)) return shown;
    const { [source]: known, ...others } = shown.plans;
    const plan = kind === "plan" ? told : kind === "done" ? undefined : known;
    // The plan's step says what the work is about; what it waits for, or asks, comes first.
    const planned = remark || request_id || kind === "error" ? undefined : plan?.titles[plan.done];
    const isResult = kind === "tool-result" && !isFromTheBrowser(progress); // may be long, and is over in a moment
    const said = planned ?? (told || isResult ? "" : plainly(progress));
    const text = request_id ? asked(progress) : said;
    const isHelper = source.startsWith("sub:");
    const otherRuns = shown.atWork.filter((id) => id !== source);
    return {
        step: step(kind, kind === "done" ? "" : text, remark === "waits_for_user"),
        plans: plan ? { ...others, [source]: plan } : others,
        atWork: isHelper || end || kind === "done" ? otherRuns : [...otherRuns, source],
        source: isHelper ? shown.source : source,
        question: request_id ? { id: request_id, source, before: shown.step } : undefined,
    };
}
