// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { ChatReply } from "../src/native/records";
import { whatCame } from "../src/run/action-text";
import { wording } from "../src/run/question";
import { after, newRun } from "../src/run/run";
import { prepareWindow, Program, signedIn } from "./program";

prepareWindow();

let program: Program;
let ends: Record<string, (reply: ChatReply) => void>; // of the runs under way
const user = userEvent.setup();

beforeEach(async () => {
    vi.useFakeTimers({ toFake: ["Date"] });
    localStorage.setItem("vedid-av-mode", "agent");
    ends = {};
    program = new Program();
    program.answers = {
        ...signedIn(),
        agent_active_runs: () => [],
        agent_confirm: () => true,
        agent_run: ({ source }) => new Promise((resolve) => (ends[source!] = resolve)),
    };
    const { Frame } = await import("../src/pages/main/frame");
    await act(async () => void render(<Frame />));
});
afterEach(() => {
    cleanup();
    vi.useRealTimers();
});

const panel = () => screen.getByRole("tabpanel");
const field = () => within(panel()).getByRole<HTMLTextAreaElement>("textbox", { name: "Message" });
const say = (text: string) => user.type(field(), `${text}{Enter}`);
const tell = (source: string, kind: string, message: string, request_id?: string) =>
    program.emit("agent-progress", { source, kind, message, ...(request_id && { request_id }) });
const finish = (source: string, text: string) =>
    act(async () => ends[source]!({ text, conversation_id: source }));
const passes = (milliseconds: number) => vi.setSystemTime(Date.now() + milliseconds);
async function loadAnew() {
    cleanup();
    vi.resetModules();
    const { Frame } = await import("../src/pages/main/frame");
    await act(async () => void render(<Frame />));
}
const steps = () => within(panel()).getAllByRole("listitem");

test("two runs side by side keep to their tabs, and the one that asks can be seen from the other", async () => {
    await say("Write letters");
    tell("main:1", "plan", "Plan: → Read the names · Write the letters");
    await user.keyboard("{Control>}n{/Control}");
    await say("Clean up");
    tell("main:2", "tool", "$ rm -r old");
    tell("main:1", "plan", "Plan: ✓ Read the names → Write the letters");
    tell("main:1", "tool", "$ lp letters.pdf");
    tell("main:1", "confirm", "Allow this? run_command: lp letters.pdf", "q1");
    expect(steps().map((step) => step.textContent)).toEqual(["rm -r old"]);
    expect(screen.queryByRole("button", { name: "Allow" })).toBeNull();

    const asking = within(screen.getByRole("tab", { name: /Write letters/ }));
    await user.click(asking.getByRole("img", { name: "Waiting for you" }));
    expect(steps()[1]!.getAttribute("aria-current")).toBe("step");
    expect(within(steps()[1]!).getByRole("heading", { name: "Run lp?" })).toBeTruthy();
    expect(within(steps()[1]!).getByText("lp letters.pdf")).toBeTruthy();

    await finish("main:2", "All clean");
    await finish("main:1", "Letters are printed");
    expect(within(panel()).getByText("Letters are printed")).toBeTruthy();
    expect(within(panel()).queryByText("All clean")).toBeNull();
});

test("keys that were meant for something else answer no question", async () => {
    await say("Write letters");
    tell("main:1", "confirm", "Send them now?", "q1");
    expect(document.activeElement?.textContent).toBe("Allow");
    await user.keyboard("{Enter}");
    expect(program.called("agent_confirm")).toEqual([]);
    passes(600);
    await user.keyboard("{Enter}");
    expect(program.called("agent_confirm")).toEqual([{ requestId: "q1", approved: true }]);
    await waitFor(() => expect(document.activeElement).toBe(field()));

    await user.type(field(), "half typed");
    tell("main:1", "confirm", "Send them again?", "q2");
    expect(document.activeElement).toBe(field());
});

test("a question that was answered elsewhere is gone, and a late answer says so", async () => {
    program.answers.agent_confirm = () => false;
    await say("Write letters");
    tell("main:1", "confirm", "Send them now?", "q1");
    tell("main:1", "tool-result", "error: The user declined this action");
    expect(screen.queryByRole("button", { name: "Allow" })).toBeNull();

    tell("main:1", "confirm", "And now?", "q2");
    passes(600);
    await user.click(screen.getByRole("button", { name: "Deny" }));
    expect(await screen.findByText("This question had ended already.")).toBeTruthy();
    expect(screen.queryByRole("button", { name: "Deny" })).toBeNull();
});

test("questions of runs without a tab are asked here, unless their own window does", async () => {
    Object.defineProperty(document, "visibilityState", { value: "hidden", configurable: true });
    tell("copilot", "confirm", "The bar asks this", "q1");
    tell("overlay:1", "confirm", "The Lens asks this", "q2");
    expect(program.called("show_main_window")).toEqual([]);
    tell("browser:7", "confirm", "Allow this? open_app: Files", "q3");
    tell("sub:copilot:1.1:worker", "confirm", "Go on?", "q4");
    Reflect.deleteProperty(document, "visibilityState");
    expect(screen.getAllByRole("heading", { level: 3 }).map((heading) => heading.textContent)).toEqual([
        "Open this program?",
        "Go on?",
    ]);
    expect(program.called("show_main_window")).toHaveLength(2);
});

test("what the user says in between reaches the run, or is the next task", async () => {
    program.answers.agent_steer = ({ text }) => text !== "and print it";
    await say("Write a letter");
    await say("a short one");
    await say("in blue");
    await say("and print it");
    expect(program.called("agent_steer")[0]).toEqual({ source: "main:1", text: "a short one" });
    tell("main:1", "thinking", "You said: a short one");
    tell("main:1", "done", "Done");
    await finish("main:1", "Written"); // "in blue" came too late to be read
    expect(program.called("agent_run").at(-1)).toMatchObject({ task: "in blue\nand print it" });
});

test("a run that had to stop tells why, and goes on in the same tab", async () => {
    await say("Write letters");
    tell("main:1", "tool", "Reading names.txt");
    tell("main:1", "tool-result", "error: names.txt does not exist");
    tell("main:1", "thinking", "Wrapping up: the step limit was reached");
    tell("main:1", "done", "Stopped before finishing");
    tell("main:1", "tool", "A word that was under way");
    await finish("main:1", "Half of it is written.");
    expect(within(panel()).getByText("The step limit was reached")).toBeTruthy();
    expect(panel().textContent).not.toContain("under way");
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run").at(-1)).toMatchObject({ task: "continue", source: "main:1" });
    expect(screen.queryByRole("button", { name: "Continue" })).toBeNull();
});

test("closing the tab of a run asks first, and stops it", async () => {
    await say("Write letters");
    await user.keyboard("{Control>}w{/Control}");
    expect(program.called("agent_cancel")).toEqual([]);
    await user.click(screen.getByRole("button", { name: "Stop and close", hidden: true }));
    expect(program.called("agent_cancel")).toEqual([{ source: "main:1" }]);
});

test("a page that is loaded anew goes on with its run and finds the answer", async () => {
    await say("Write letters");
    tell("main:1", "confirm", "Send them now?", "q1");
    let active = ["main:1"];
    program.answers.agent_active_runs = () => active;
    program.answers.get_conversations = () => [
        { id: "c9", title: null, created_at: "", updated_at: "", message_count: 2, app: null, kind: null },
    ];
    program.answers.get_conversation_messages = () => [
        { id: "1", role: "user", content: "Write letters", created_at: "" },
        { id: "2", role: "assistant", content: "They are written", created_at: "" },
    ];
    await loadAnew();
    expect(await screen.findByRole("heading", { name: "Send them now?" })).toBeTruthy();
    expect(program.called("agent_run")).toHaveLength(1);
    active = [];
    expect(await screen.findByText("They are written", {}, { timeout: 5000 })).toBeTruthy();
});

test.each([
    ["a crash", false],
    ["the end of the program", true],
])("a job that %s cut off stands in its tab until it goes on", async (_end, answers) => {
    await say("Write letters");
    tell("main:1", "plan", "Plan: ✓ Read the names → Write the letters");
    await user.type(field(), "half typed");
    if (answers) {
        tell("main:1", "done", "Stopped");
        await act(async () => ends["main:1"]!({ text: "Stopped.", conversation_id: null }));
    }
    for (let start = 0; start < 2; ++start) {
        await loadAnew();
        expect(await screen.findByText("Zizo was closed before this was finished.")).toBeTruthy();
        expect(steps().map((step) => step.dataset.state)).toEqual(["done", "failed"]);
        expect(field().value).toBe("half typed");
    }
    expect(screen.getByRole("button", { name: "Continue" })).toBeTruthy();
    passes(31 * 60_000);
    await loadAnew();
    await user.click(await screen.findByRole("button", { name: "Start again" }));
    expect(program.called("agent_run")[1]).toMatchObject({ task: "Write letters", source: "main:1" });
    await finish("main:1", "Written");
    await loadAnew();
    expect(panel().textContent).not.toContain("Zizo was closed");
});

test("a stopped run cannot be continued before its answer has come", async () => {
    await say("Write letters");
    tell("main:1", "done", "Stopped");
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run")).toHaveLength(1);
    await finish("main:1", "Stopped at your request.");
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run")).toHaveLength(2);
});

test("the model's words can be read while it acts, and its reply to the user stays", async () => {
    program.answers.agent_steer = () => true;
    await say("Write letters");
    tell("main:1", "thinking", "The model is busy (503). Retrying in 3s… (1/4)");
    tell("main:1", "thinking", "The names come **first**.");
    tell("main:1", "plan", "Plan: → Read the names · Write the letters");
    tell("main:1", "tool", "Reading names.txt");
    expect(steps()[0]!.textContent).toMatch(/:\d\dThe names come first\.Reading names\.txt$/);
    tell("main:1", "plan", "Plan: ✓ Read the names → Write the letters");
    expect(panel().textContent).not.toContain("The names come");

    await say("In German?");
    tell("main:1", "thinking", "You said: In German?");
    tell("main:1", "thinking", "Yes, all three.");
    tell("main:1", "thinking", "Now the second one.");
    await finish("main:1", "Written");
    expect(panel().textContent).toContain("In German?Yes, all three.");
});

test("a helper that failed without a word is gone with the others", async () => {
    await say("Write letters");
    tell("main:1", "tool", "Running 2 sub-agent(s) in parallel");
    tell("main:1", "thinking", "Starting 2 sub-agent(s): north, south");
    tell("sub:main-1:1.2:worker", "thinking", "Connection problem (no route). Retrying in 3s… (1/4)");
    expect(panel().textContent).toContain("southConnection problem");
    tell("main:1", "tool-result", "1 of 2 sub-agent(s) finished");
    expect(panel().textContent).not.toContain("Connection problem");
});

test("the banner leads to the tab that asks, and learns of the answer", async () => {
    await say("Write letters");
    await user.keyboard("{Control>}n{/Control}");
    tell("main:1", "confirm", "Send them now?", "q1");
    program.emit("show-question", "q1");
    expect(program.called("show_main_window")).toHaveLength(1);
    passes(600);
    await user.click(screen.getByRole("button", { name: "Allow" }));
    expect(program.toldOthers).toEqual([["shield", "question-answered", "q1"]]);
});

test("steps are read from a plan also when they hold its marks", () => {
    const plans: [message: string, titles: string[], done: number][] = [
        ["Plan: → Rename a → b · Check x · y", ["Rename a → b", "Check x", "y"], 0],
        ["Plan: ✓ Rename a → b → Check x · y", ["Rename a → b", "Check x", "y"], 1],
        ["Plan: ✓ Rename a → b ✓ Check x ✓ y", ["Rename a → b", "Check x", "y"], 3],
        ["Plan: ✓ Begin → End ✓ all", ["Begin", "End ✓ all"], 1],
    ];
    let run = newRun("main:1", 0);
    for (const [message, titles, done] of plans) {
        run = after(run, { source: "main:1", kind: "plan", message }, 1);
        expect(run.steps.map(({ title }) => title)).toEqual(titles);
        expect(run.steps.filter(({ ended }) => ended !== undefined)).toHaveLength(done);
    }
});

test("a finished action tells what came of it", () => {
    const cases: [text: string, result: string, shown: string][] = [
        ["Listing background jobs", "1 background job(s)", "1 background job"],
        ["Searching for milk", "12 match(es)", "12 matches"],
        ["Finding controls", "5 element(s) in Editor", "5 elements"],
        ["Running 3 sub-agent(s) in parallel", "2 of 3 sub-agent(s) finished", "2 of 3 sub-agents finished"],
        ["Reading notes.md", "Read notes.md (1 lines)", "1 lines"],
        ["$ rm -r old", "error: The user declined this risky command. Do not retry it", "Not allowed"],
        ["Reading the clipboard", "The clipboard is empty (or holds an image/files, not text).", ""],
    ];
    for (const [text, result, shown] of cases)
        expect(whatCame({ kind: "action", text, result, began: 0 })).toBe(shown);
});

test("a question shows exactly what would be done", () => {
    const command = `sudo apt remove ${"gimp ".repeat(50)}`;
    const question = { id: "", source: "", owner: "", doing: `$ ${command}` };
    const text = `Risky command (uninstalling software). Allow this? run_command: ${command.slice(0, 159)}…`;
    expect(wording({ ...question, text })).toEqual({
        title: "Run apt?",
        why: "Risky: uninstalling software.",
        what: command,
    });
    const several = wording({ ...question, text: "Allow this? run_command: ls; rm -r x" });
    expect(several).toMatchObject({ title: "Run this command?", what: "ls; rm -r x" });
    expect(wording({ ...question, text: "Pay 12 € now?" })).toEqual({ title: "Pay 12 € now?" });
    expect(wording({ ...question, text: "Send it to a.b/?c now? It says:\n\nHello" })).toEqual({
        title: "Send it to a.b/?c now?",
        why: "It says:\n\nHello",
    });
});
