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

export function step(kind: string, message: string): Step {
    const text = message.replace(/\s+/gu, " ").trim();
    const characters = [...text];
    const short = characters.length > 72 ? `${characters.slice(0, 71).join("")}…` : text;
    return {
        kind,
        text: short || (labels[kind] ?? "Working"),
        paused: kind === "thinking" && /waiting[^.]*\byou\b/iu.test(text),
    };
}
