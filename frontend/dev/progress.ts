import type { AgentProgress, RunEnd } from "../src/native/records";

// Lines of a run's feed as the program sends them, for whoever pretends to be it.
export type Line = Omit<AgentProgress, "source">;

export const begins: Line = { kind: "plan", message: "Understanding your request…" };
export const plan = (done: number, ...titles: string[]): Line => ({
    kind: "plan",
    message: "Plan: …",
    plan: { titles, done },
});
export const says = (message: string): Line => ({ kind: "thinking", message });
export const status = (message: string, more: Partial<Line> = {}): Line => ({
    ...says(message),
    remark: "status",
    ...more,
});
export const heard = (text: string): Line => status(`You said: ${text}`, { remark: "heard" });
export const wrapsUp = (subject: string): Line =>
    status(`Wrapping up: ${subject}`, { remark: "wrapping_up", subject });
export const calls = (tool: string, message: string): Line => ({ kind: "tool", message, tool });
export const runs = (subject: string): Line => ({ ...calls("run_command", `$ ${subject}`), subject });
export const result = (message: string, more: Partial<Line> = {}): Line => ({
    kind: "tool-result",
    message,
    ...more,
});
export const asks = (
    request_id: string,
    subject: string,
    tool = "request_confirmation",
    risk?: string,
): Line => ({
    kind: "confirm",
    message: subject,
    request_id,
    tool,
    subject,
    risk,
});
export const ends = (end: RunEnd): Line => ({ kind: "done", message: end, end });
