// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import * as line from "../dev/progress";
import type { AgentProgress, ChatReply, JobSummary } from "../src/native/records";
import { whatCame } from "../src/run/action-text";
import { wording } from "../src/run/wording";
import { after, type Entry, newRun } from "../src/run/run";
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
        agent_can_resume: () => true,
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
const tell = (source: string, told: line.Line) => program.emit("agent-progress", { source, ...told });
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
    tell("main:1", line.plan(0, "Read the names", "Write the letters"));
    await user.keyboard("{Control>}n{/Control}");
    await say("Clean up");
    tell("main:2", line.runs("rm -r old"));
    tell("main:1", line.plan(1, "Read the names", "Write the letters"));
    tell("main:1", line.runs("lp letters.pdf"));
    tell("main:1", line.asks("q1", "lp letters.pdf", "run_command"));
    expect(steps().map((step) => step.textContent)).toEqual(["rm -r old"]);
    expect(screen.queryByRole("button", { name: "Allow" })).toBeNull();

    const asking = within(screen.getByRole("tab", { name: /Write letters/ }));
    await user.click(asking.getByRole("img", { name: "Waiting for you" }));
    expect(steps()[1]!.getAttribute("aria-current")).toBe("step");
    expect(within(steps()[1]!).getByRole("heading", { name: "Run this command?" })).toBeTruthy();
    expect(within(steps()[1]!).getByText("lp letters.pdf")).toBeTruthy();

    await finish("main:2", "All clean");
    await finish("main:1", "Letters are printed");
    expect(within(panel()).getByText("Letters are printed")).toBeTruthy();
    expect(within(panel()).queryByText("All clean")).toBeNull();
});

test("keys that were meant for something else answer no question", async () => {
    await say("Write letters");
    tell("main:1", line.asks("q1", "Send them now?"));
    expect(document.activeElement?.textContent).toBe("Allow");
    await user.keyboard("{Enter}");
    expect(program.called("agent_confirm")).toEqual([]);
    passes(600);
    await user.keyboard("{Enter}");
    expect(program.called("agent_confirm")).toEqual([{ requestId: "q1", approved: true }]);
    await waitFor(() => expect(document.activeElement).toBe(field()));

    await user.type(field(), "half typed");
    tell("main:1", line.asks("q2", "Send them again?"));
    expect(document.activeElement).toBe(field());
});

test("a question leaves the keyboard to the dock, and is allowed only where it can be seen", async () => {
    await say("Write letters");
    await user.click(screen.getByRole("button", { name: "Files, changes and terminal" }));
    const edge = await screen.findByRole("separator", { name: "Width of the dock" });
    edge.focus();
    tell("main:1", line.asks("q1", "Send them now?"));
    expect(document.activeElement).toBe(edge);

    document.elementFromPoint = () => edge;
    passes(600);
    screen.getByRole("button", { name: "Allow" }).focus();
    await user.keyboard("{Enter}");
    expect(program.called("agent_confirm")).toEqual([]);

    const { enlarged } = await import("../src/pages/main/dock/section");
    act(() => enlarged.set("viewer"));
    const above = within(screen.getByRole("complementary", { name: "Questions" }));
    document.elementFromPoint = () => null;
    passes(600);
    await user.click(above.getByRole("button", { name: "Allow" }));
    expect(program.called("agent_confirm")).toEqual([{ requestId: "q1", approved: true }]);
});

test("a question from another tab leaves in front what he is writing, while he looks elsewhere", async () => {
    await say("Write letters");
    await user.keyboard("{Control>}n{/Control}");
    await user.type(field(), "Translate: the meeting is on");
    const focus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
    tell("main:1", line.asks("q1", "Send them now?"));
    expect(field().value).toBe("Translate: the meeting is on");
    expect(screen.getByRole("tab", { selected: true }).textContent).toBe("New chat");
    expect(program.called("question_waits")).toEqual([{ waits: true }]);

    await user.clear(field());
    tell("main:1", line.asks("q2", "And now?"));
    focus.mockRestore();
    expect(within(panel()).getByRole("button", { name: "Allow" })).toBeTruthy();
});

test("who answers a question in words allows nothing by it", async () => {
    await say("Write letters");
    tell("main:1", line.asks("q1", "Send them now?"));
    passes(600);
    await user.keyboard("no do not");
    expect(program.called("agent_confirm")).toEqual([]);
    expect(field().value).toBe("no do not");
});

test("a question that was answered elsewhere is gone, and a late answer says so", async () => {
    program.answers.agent_confirm = () => false;
    await say("Write letters");
    tell("main:1", line.asks("q1", "Send them now?"));
    tell("main:1", line.result("error: The user declined this action", { failure: "declined" }));
    expect(screen.queryByRole("button", { name: "Allow" })).toBeNull();

    tell("main:1", line.asks("q2", "And now?"));
    passes(600);
    await user.click(screen.getByRole("button", { name: "Deny" }));
    expect(await screen.findByText("This question had ended already.")).toBeTruthy();
    expect(screen.queryByRole("button", { name: "Deny" })).toBeNull();
});

test("questions of runs without a tab are asked here, unless their own window does", async () => {
    const focus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
    tell("copilot", line.asks("q1", "The bar asks this"));
    tell("overlay:1", line.asks("q2", "The Lens asks this"));
    expect(program.called("question_waits")).toEqual([]);
    tell("browser:7", { kind: "plan", message: "", subject: "Open my pictures\nand sort them" });
    tell("browser:7", line.asks("q3", "Files", "open_app"));
    tell("sub:copilot:1.1:worker", line.asks("q4", "Go on?"));
    focus.mockRestore();
    expect(screen.getByText("A task from the browser: “Open my pictures”")).toBeTruthy();
    expect(screen.getAllByRole("heading", { level: 3 }).map((heading) => heading.textContent)).toEqual([
        "Open this program?",
        "Go ahead?",
    ]);
    expect(program.called("question_waits")).toEqual([{ waits: true }, { waits: true }]);
});

test("what the user says in between reaches the run, or is the next task", async () => {
    program.answers.agent_steer = ({ text }) => text !== "and print it";
    await say("Write a letter");
    await say("a short one");
    await say("in blue");
    await say("and print it");
    expect(program.called("agent_steer")[0]).toEqual({ source: "main:1", text: "a short one" });
    tell("main:1", line.heard("a short one"));
    tell("main:1", line.ends("done"));
    await finish("main:1", "Written"); // "in blue" came too late to be read
    expect(program.called("agent_run").at(-1)).toMatchObject({ task: "in blue\nand print it" });
});

test.each(["stop", "Stop! STOP!!", "Stopp."])("%s, typed alone, stops the run", async (words) => {
    await say("Rename the pictures");
    await say("stop using capitals");
    await say(words);
    expect(program.called("agent_steer")).toEqual([{ source: "main:1", text: "stop using capitals" }]);
    expect(program.called("agent_cancel")).toEqual([{ source: "main:1" }]);
});

test("a stop with a reason stops the run as well, and the reason is in the field again", async () => {
    await say("Rename the pictures");
    await say("Stop! Wrong date, it was in May");
    expect(program.called("agent_steer")).toEqual([]);
    expect(program.called("agent_cancel")).toEqual([{ source: "main:1" }]);
    tell("main:1", line.ends("stopped"));
    await finish("main:1", "Stopped");
    expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("Stop! Wrong date, it was in May");
});

test("a run that had to stop tells why, and goes on in the same tab", async () => {
    await say("Write letters");
    tell("main:1", line.calls("read_file", "Reading names.txt"));
    tell("main:1", line.result("error: names.txt does not exist", { failure: "failed" }));
    tell("main:1", line.wrapsUp("the step limit was reached"));
    tell("main:1", line.ends("unfinished"));
    tell("main:1", line.calls("wait", "A word that was under way"));
    await finish("main:1", "Half of it is written.");
    expect(within(panel()).getByText("The step limit was reached")).toBeTruthy();
    expect(panel().textContent).not.toContain("under way");
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run").at(-1)).toMatchObject({
        task: "continue",
        source: "main:1",
        resume: true,
    });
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
    tell("main:1", line.asks("q1", "Send them now?"));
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
    expect(await screen.findByText("Send them now?")).toBeTruthy();
    expect(program.called("agent_run")).toHaveLength(1);
    active = [];
    expect(await screen.findByText("They are written", {}, { timeout: 5000 })).toBeTruthy();
});

test.each([
    ["a crash", false],
    ["the end of the program", true],
])("a job that %s cut off stands in its tab until it goes on", async (_end, answers) => {
    await say("Write letters");
    tell("main:1", line.plan(1, "Read the names", "Write the letters"));
    program.answers.agent_steer = () => true;
    await say("in blue"); // and it never comes to read it
    await user.type(field(), "half typed");
    if (answers) {
        tell("main:1", line.ends("stopped"));
        await act(async () => ends["main:1"]!({ text: "Stopped.", conversation_id: null }));
    }
    for (let start = 0; start < 2; ++start) {
        await loadAnew();
        expect(await screen.findByText("Zizo was closed before this was finished.")).toBeTruthy();
        expect(steps().map((step) => step.dataset.state)).toEqual(["done", "failed"]);
        expect(field().value).toBe("in blue\n\nhalf typed");
        expect(document.querySelector(".told")).toBeNull();
    }
    // It goes on for as long as the program remembers it, and stands there under its own words.
    passes(5 * 3_600_000);
    program.answers.agent_can_resume = () => answers;
    await loadAnew();
    await user.click(await screen.findByRole("button", { name: answers ? "Continue" : "Start again" }));
    expect(program.called("agent_run")[1]).toMatchObject({
        task: "Write letters",
        source: "main:1",
        resume: answers,
    });
    expect(within(panel()).getAllByText("Write letters")).toHaveLength(1);
    await finish("main:1", "Written");
    await loadAnew();
    expect(panel().textContent).not.toContain("Zizo was closed");
});

test("a job that was cut off waits for its user in its chat while he is signed out", async () => {
    await say("Who is on the list?");
    await finish("main:1", "Ben");
    program.answers.get_conversation_messages = () => [
        { id: "1", role: "user", content: "Who is on the list?", created_at: "" },
        { id: "2", role: "assistant", content: "Ben", created_at: "" },
    ];
    await say("Write letters");
    await user.type(field(), "half typed");
    await loadAnew();
    const ana = await program.answers.get_auth_state!(undefined);
    program.emit("auth-changed", { signed_in: false, user: null, has_left: true });
    expect(screen.queryByText("Write letters")).toBeNull();
    program.emit("auth-changed", { ...ana, has_left: false });
    expect(await screen.findByText("Ben")).toBeTruthy();
    expect(field().value).toBe("half typed");
    await user.click(await screen.findByRole("button", { name: "Continue" }));
    expect(program.called("agent_run").at(-1)).toMatchObject({
        task: "Write letters",
        source: "main:1",
        resume: true,
    });
    expect(within(panel()).getAllByText("Write letters")).toHaveLength(1);
});

test("a job with a file that the program has forgotten asks for the file again", async () => {
    await say("Sum it up");
    const tasks = JSON.parse(localStorage.getItem("vedid-av-unanswered")!);
    tasks[1] = { ...tasks[1], files: ["report.pdf"] };
    localStorage.setItem("vedid-av-unanswered", JSON.stringify(tasks));
    await loadAnew();
    await user.click(await screen.findByRole("button", { name: "Continue" }));
    expect(program.called("agent_run")[1]).toMatchObject({ task: "Sum it up", resume: true });
    expect(within(panel()).getByText("report.pdf")).toBeTruthy();

    program.answers.agent_can_resume = () => false;
    await loadAnew();
    await user.click(await screen.findByRole("button", { name: "Start again" }));
    expect(program.called("agent_run")).toHaveLength(2);
    expect(field().value).toBe("Sum it up");
    expect(await screen.findByText("Attach report.pdf again.")).toBeTruthy();
});

test("what is said next waits for no history, and comes after the last answer", async () => {
    await say("Write letters");
    tell("main:1", line.plan(0, "Write", "Check")); // which the model forgets to tick off
    tell("main:1", line.calls("write_file", "Writing a.txt"));
    tell("main:1", line.result("Created a.txt"));
    tell("main:1", line.ends("done"));
    await act(async () => ends["main:1"]!({ text: "Written", conversation_id: "unfiled-1" }));
    await say("Print them");
    expect(program.called("agent_run")).toHaveLength(2);
    expect(program.called("set_conversation_id").at(-1)).toEqual({ id: "unfiled-1" });
    program.emit("conversation-moved", { earlier: "unfiled-1", now: "c9" });
    await act(async () => ends["main:1"]!({ text: "Printed", conversation_id: "c9" }));
    await say("And post them");
    expect(program.called("set_conversation_id").at(-1)).toEqual({ id: "c9" });

    // What was done can still be read when only the history knows the answer.
    await finish("main:1", "Posted");
    program.answers.get_conversation_messages = () => [
        { id: "1", role: "user", content: "[Project folder: /a]\n\nWrite letters", created_at: "" },
        { id: "2", role: "assistant", content: "Written", created_at: "" },
    ];
    await loadAnew();
    const done = await screen.findByText(/^Done in [^,]*, 1 action$/);
    expect(done.querySelector(".lucide-check")).toBeTruthy();
});

test.each(["stop", "close", "sign out"])("what waits for its files isn't sent after all: %s", async (way) => {
    let answer = () => {};
    const info = { size: 1, kind: "text", crlf: false, modified: 0 } as const;
    program.answers["plugin:dialog|open"] = () => ["/home/ana/names.txt"];
    program.answers.fs_file_info = () => info;
    program.answers.fs_extract_text = () => "Ben";
    await user.click(within(panel()).getByRole("button", { name: "Attach" }));
    await screen.findByRole("button", { name: "Remove names.txt" });
    program.answers.fs_file_info = () => new Promise((resolve) => (answer = () => resolve(info)));
    await say("Print them");
    if (way === "stop") await user.click(screen.getByRole("button", { name: "Stop" }));
    if (way === "close") {
        await user.keyboard("{Control>}w{/Control}");
        await user.click(screen.getByRole("button", { name: "Stop and close" }));
    }
    if (way === "sign out") program.emit("auth-changed", { signed_in: false, user: null, has_left: true });
    await act(async () => answer());
    expect(program.called("agent_run")).toHaveLength(0);
    if (way === "stop") await waitFor(() => expect(field().value).toBe("Print them"));
    if (way === "sign out")
        expect(localStorage.getItem("vedid-av-unsent-ana")).toContain('"text":"Print them"');
});

test("a stopped run cannot be continued before its answer has come", async () => {
    await say("Write letters");
    tell("main:1", line.ends("stopped"));
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run")).toHaveLength(1);
    await finish("main:1", "Stopped at your request.");
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run")).toHaveLength(2);
});

test("a live session that has its answer waits no longer, and a stopped one cannot be continued", async () => {
    let refuse = (_: string) => {};
    program.answers.agent_steer = () => true;
    program.answers.agent_run = () => new Promise((_, reject) => (refuse = reject));
    await say("/live tidy up");
    tell("main:1", line.status("Waiting for your answer"));
    await say("The blue one");
    tell("main:1", line.heard("The blue one"));
    expect(panel().textContent).not.toContain("Waiting for your answer");

    tell("main:1", line.ends("stopped"));
    await act(async () => refuse("Live session stopped."));
    expect(field().value).toBe("/live tidy up");
    expect(screen.queryByRole("button", { name: "Continue" })).toBeNull();
});

test("the model's words can be read while it acts, and its reply to the user stays", async () => {
    program.answers.agent_steer = () => true;
    await say("Write letters");
    tell("main:1", line.status("The model is busy (503). Retrying in 3s… (1/4)"));
    tell("main:1", line.says("The names come **first**."));
    tell("main:1", line.plan(0, "Read the names", "Write the letters"));
    tell("main:1", line.calls("read_file", "Reading names.txt"));
    expect(steps()[0]!.textContent).toMatch(/:\d\dThe names come first\.Reading names\.txt$/);
    tell("main:1", line.plan(1, "Read the names", "Write the letters"));
    expect(panel().textContent).not.toContain("The names come");

    await say("In German?");
    tell("main:1", line.heard("In German?"));
    tell("main:1", line.says("Yes, all three."));
    tell("main:1", line.says("Now the second one."));
    await finish("main:1", "Written");
    expect(panel().textContent).toContain("In German?Yes, all three.");
});

test("a helper that failed without a word is gone with the others", async () => {
    await say("Write letters");
    tell("main:1", line.calls("spawn_agents", "Running 2 sub-agent(s) in parallel"));
    tell("main:1", line.status("Starting 2 sub-agent(s): north, south", { helpers: ["north", "south"] }));
    tell("sub:main-1:1.2:worker", line.status("Connection problem (no route). Retrying in 3s… (1/4)"));
    expect(panel().textContent).toContain("southConnection problem");
    tell("main:1", line.result("1 of 2 sub-agent(s) finished"));
    expect(panel().textContent).not.toContain("Connection problem");
});

test("the banner leads to the tab that asks, and learns of the answer", async () => {
    await say("Write letters");
    await user.keyboard("{Control>}n{/Control}");
    tell("main:1", line.asks("q1", "Send them now?"));
    program.emit("show-question", "q1");
    expect(program.called("show_main_window")).toHaveLength(1);
    passes(600);
    await user.click(screen.getByRole("button", { name: "Allow" }));
    expect(program.toldOthers).toEqual([["shield", "question-answered", "q1"]]);
});

test("a chat keeps its mode and its project, whatever is chosen in another", async () => {
    program.answers["plugin:dialog|open"] = () => ["/home/ana/shop"];
    await user.click(screen.getByRole("button", { name: "No project" }));
    await user.click(screen.getByRole("menuitem", { name: "Choose a folder…" }));
    await user.type(field(), "Fix it");
    await user.keyboard("{Control>}n{/Control}");
    await user.click(within(panel()).getByRole("radio", { name: "Chat" }));
    await user.click(within(panel()).getByRole("button", { name: "shop" }));
    await user.click(screen.getByRole("menuitemradio", { name: "No project" }));
    expect(localStorage.getItem("vedid-av-active-project")).toBeNull();

    await user.click(screen.getAllByRole("tab")[0]!);
    await user.type(field(), "{Enter}");
    expect(localStorage.getItem("vedid-av-active-project")).toBe("/home/ana/shop");
    expect(program.called("agent_run")).toMatchObject([
        { task: expect.stringMatching(/^\[Project folder: \/home\/ana\/shop - .*\]\n\nFix it$/) },
    ]);
    expect(panel().textContent).not.toContain("Project folder");
});

test("a task is carried out where and how it was typed, and so is what follows in its chat", async () => {
    localStorage.removeItem("vedid-av-tabs");
    localStorage.setItem("vedid-av-projects", JSON.stringify(["/alpha", "/beta"]));
    localStorage.setItem("vedid-av-active-project", "/beta");
    await loadAnew();
    await say("Count the files");
    await finish("main:1", "Two");
    await user.keyboard("{Control>}n{/Control}");
    await user.click(screen.getByRole("button", { name: "Projects" }));
    const alpha = (await screen.findByText("/alpha")).closest<HTMLElement>(".setting")!;
    await user.click(within(alpha).getByRole("button", { name: "Make active" }));

    await user.click(screen.getByRole("tab", { name: "New chat" }));
    await user.type(field(), "Delete all text files here");
    await user.click(screen.getByRole("tab", { name: "Count the files" }));
    expect(within(panel()).getByRole("button", { name: "beta" })).toBeTruthy();
    await user.click(within(panel()).getByRole("radio", { name: "Chat" }));
    await user.click(screen.getByRole("tab", { name: "Delete all text files here" }));
    await user.type(field(), "{Enter}");
    expect(program.called("agent_run").at(-1)).toMatchObject({ task: expect.stringContaining("/alpha") });
    await finish("main:2", "They are gone");

    await user.keyboard("{Control>}w{/Control}");
    const chat = { id: "main:2", title: "Old", created_at: "", updated_at: "", message_count: 2 };
    program.answers.get_conversations = () => [{ ...chat, app: null, kind: null }];
    program.answers.get_conversation_messages = () => [];
    await loadAnew();
    await user.click(await screen.findByRole("button", { name: "Old" }));
    await say("And the pictures");
    expect(program.called("agent_run").at(-1)).toMatchObject({
        task: expect.stringMatching(/alpha[^]*And the pictures/),
    });
});

test("a text that is larger than the pages' storage is kept, and holds up neither an answer nor a sign-out", async () => {
    const roomFor = 5_000_000;
    const { setItem } = Storage.prototype;
    const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(function (
        this: Storage,
        name,
        text,
    ) {
        if (JSON.stringify({ ...this, [name]: text }).length > roomFor) throw new Error("No room");
        setItem.call(this, name, text);
    });
    const file: Record<string, string> = {};
    program.answers.keep_text = ({ name, text }) => void (text ? (file[name] = text) : delete file[name]);
    program.answers.kept_texts = () => ({ ...file });
    const book = "All of the book. ".repeat(120_000);
    const paste = (text: string) =>
        act(async () => void fireEvent.change(field(), { target: { value: text } }));

    await paste(book);
    await user.keyboard("{Enter}");
    tell("main:1", line.calls("read_file", "Reading names.txt"));
    await finish("main:1", "It is long");
    expect(within(panel()).getByText("It is long")).toBeTruthy();

    await paste(book);
    program.emit("closing", null);
    await loadAnew();
    expect(field().value === book).toBe(true);
    program.answers.get_auth_state = () => ({ signed_in: false, user: null });
    program.emit("auth-changed", { signed_in: false, user: null, has_left: true });
    expect(screen.getAllByRole("tab").map((tab) => tab.textContent)).toEqual(["New chat"]);
    expect(field().value).toBe("");
    program.emit("auth-changed", { ...(await signedIn().ensure_session!({} as never)), has_left: false });
    expect(field().value === book).toBe(true);
    full.mockRestore();
});

test("the wait for a chat's answer can be given up, and the question is back", async () => {
    program.answers.send_chat = () => new Promise(() => {});
    await user.click(screen.getByRole("radio", { name: "Chat" }));
    await say("Why?");
    await user.keyboard("{Escape}");
    await waitFor(() => expect(field().value).toBe("Why?"));
    expect(screen.queryByRole("img", { name: "Working" })).toBeNull();
});

test("every run is in sight, all stop together, and quitting asks first", async () => {
    await say("Write letters");
    tell("api:7", line.calls("read_file", "Reading a.txt"));
    program.answers.agent_active_runs = () => ["api:7", "main:1", "sub:main-1:1.1:worker"];
    expect(within(screen.getByRole("region", { name: "Now" })).getByText("Write letters")).toBeTruthy();
    await user.click(screen.getByRole("button", { name: /Agents.*2 working/ }));
    await user.click(await screen.findByRole("button", { name: "Stop all" }));
    expect(panel().textContent).toMatch(/Another program's taskReading a.txt.*Write letters/);
    expect(program.called("agent_cancel_all")).toHaveLength(1);

    program.answers.pty_busy = () => ({ "terminal-1": true, "terminal-2": false });
    program.emit("quit-requested", null);
    expect(await screen.findByText("Zizo has not finished 2 tasks.")).toBeTruthy();
    expect(screen.getByText("A program is still running in a terminal.")).toBeTruthy();
    expect(program.called("quit_app")).toEqual([]);
});

test("a run that is over doesn't count as working again when its row is drawn once more", async () => {
    program.answers.agent_active_runs = () => ["api:7"];
    tell("api:7", line.calls("read_file", "Reading a.txt"));
    await user.click(screen.getByRole("button", { name: /Agents.*1 working/ }));
    await screen.findByText("Reading a.txt");
    for (let run = 7; run < 20; ++run) {
        tell(`api:${run}`, line.calls("read_file", "Reading a.txt"));
        tell(`api:${run}`, line.ends("done"));
    }
    await user.keyboard("{Control>}n{/Control}");
    expect(screen.queryByRole("button", { name: /working/ })).toBeNull();
});

test("a helper's question says who asks, stays in the log, and a no gets no tick", async () => {
    await say("Write letters");
    tell("main:1", line.calls("spawn_agents", "Running 1 sub-agent(s) in parallel"));
    tell("main:1", line.status("Starting", { helpers: ["north"] }));
    tell("sub:main-1:1.1:worker", line.runs("rm -r old"));
    tell("sub:main-1:1.1:worker", line.asks("q1", "rm -r old", "run_command"));
    expect(screen.getByRole("alertdialog").textContent).toContain("“north” asks");
    tell("main:1", line.asks("q2", "Send all 40?"));
    tell("main:1", line.result("no", { failure: "declined" }));
    tell("main:1", line.ends("fell_short"));
    await finish("main:1", "Nothing was sent.");
    await user.click(screen.getByRole("button", { name: /^Not finished after .*not allowed$/ }));
    expect(panel().textContent).toContain("Send all 40?");
});

test("what has changed nothing is neither done nor unfinished", async () => {
    await say("Why does the build fail?");
    tell("main:1", line.runs("make"));
    tell("main:1", line.result("no rule", { failure: "failed" }));
    tell("main:1", line.ends("answered"));
    await finish("main:1", "A file is missing.");
    const summary = screen.getByRole("button", { name: /^Answered in [^,]*, 1 action$/ });
    expect(summary.querySelector(".lucide-check, .halt")).toBeNull();
});

test("what a stop has left running can be stopped beside it", async () => {
    await say("Start my server");
    tell("main:1", line.runs("npm start"));
    const still_running = [{ job_id: "j1", name: "dev server", command: "npm start" }];
    tell("main:1", { ...line.ends("stopped"), still_running });
    await finish("main:1", "Stopped at your request.");
    await user.click(screen.getByRole("button", { name: "Stop dev server" }));
    expect(program.called("agent_job_stop")).toEqual([{ jobId: "j1" }]);
    expect(screen.getByLabelText("Still running").textContent).toBe("dev servernpm startStopped");
});

test("a job that outlasts its run tells how it has ended", async () => {
    let job = { job_id: "j1", name: "backup", running: true, exit_code: null as number | null };
    program.answers.agent_jobs_list = () => [job as JobSummary];
    await say("Start the backup");
    tell("main:1", line.runs("./backup.sh"));
    tell("main:1", {
        ...line.ends("done"),
        still_running: [{ job_id: "j1", name: "backup", command: "./backup.sh" }],
    });
    await finish("main:1", "It runs.");
    expect(await screen.findByRole("button", { name: "Stop backup" })).toBeTruthy();
    job = { ...job, running: false, exit_code: 28 };
    expect(await screen.findByText("Failed with exit code 28", {}, { timeout: 10_000 })).toBeTruthy();
    expect(screen.queryByRole("button", { name: "Stop backup" })).toBeNull();
});

test.each([
    "Write letters",
    "Write letters\n\nin blue", // which he has said meanwhile
])("a failure is told once, and the way on is still there after a restart: %j", async (filed) => {
    await say("Write letters");
    tell("main:1", line.calls("read_file", "Reading names.txt"));
    tell("main:1", { ...line.ends("unfinished"), subject: "the model is gone" });
    const answer = "I stopped before finishing - the model is gone.\n\n- updated plan";
    await finish("main:1", answer);
    program.answers.get_conversation_messages = () => [
        { id: "1", role: "user", content: filed, created_at: "" },
        { id: "2", role: "assistant", content: answer, created_at: "" },
    ];
    for (let start = 0; start < 2; ++start) {
        if (start > 0) await loadAnew();
        await screen.findByRole("button", { name: "Continue" });
        expect(panel().textContent!.match(/model is gone|updated plan/g)).toHaveLength(1);
    }
    await user.click(screen.getByRole("button", { name: "Continue" }));
    expect(program.called("agent_run").at(-1)).toMatchObject({ task: "continue", source: "main:1" });
});

test("what follows a first job that has failed goes on in the same chat", async () => {
    let fail = (_: Error) => {};
    program.answers.agent_run = () => new Promise((_, reject) => (fail = reject)) as never;
    await say("Write letters");
    program.emit("conversation-moved", { earlier: "main:1", now: "unfiled-1" });
    await act(async () => fail(new Error("No model answers.")));
    await user.type(field(), "{Enter}");
    expect(program.called("agent_run")).toHaveLength(2);
    expect(program.called("set_conversation_id").at(-1)).toEqual({ id: "unfiled-1" });
});

test("words that look like ours are still the model's", () => {
    const told = [
        line.plan(1, "Rename a → b", "Check x · y"),
        line.says("Wrapping up: all is lost"),
        line.runs("echo [exit 1]"),
        line.result("[exit 1]"),
    ];
    const run = told.reduce((run, each) => after(run, { source: "main:1", ...each }, 1), newRun("main:1", 0));
    expect(run.steps).toMatchObject([{ title: "Rename a → b", ended: 1 }, { title: "Check x · y" }]);
    expect(run).toMatchObject({ says: "Wrapping up: all is lost", reason: "" });
    expect(run.log.at(-1)!.failure).toBeUndefined();
});

test("a tool server's tool is named in words, and a skipped action does not pass for done", () => {
    const told: Omit<AgentProgress, "source">[] = [
        { kind: "tool", tool: "mcp__notes__add_page", message: "mcp__notes__add_page" },
        { kind: "tool-result", tool: "mcp__notes__add_page", message: "Added" },
        { kind: "tool", tool: "click", message: "Clicking (1, 2)" },
        { kind: "done", message: "Done", end: "done" },
    ];
    const run = told.reduce((run, each) => after(run, { source: "main:1", ...each }, 1), newRun("main:1", 0));
    expect(run.log.map(({ text, result, failure }) => [text, result, failure])).toEqual([
        ["Using add_page of notes", "Added", undefined],
        ["Clicking (1, 2)", "Not performed", "failed"],
    ]);
});

test("a finished action tells what came of it", () => {
    const cases: [action: Partial<Entry>, shown: string][] = [
        [{ text: "Searching for milk", result: "12 match(es)", amount: "12 matches" }, "12 matches"],
        [
            { tool: "run_command", result: "error: The user declined this", failure: "declined" },
            "Not allowed",
        ],
        [{ tool: "run_command", result: "The user declined to comment" }, "The user declined to comment"],
        [{ tool: "request_confirmation", result: "The user clicked Allow. Proceed." }, "Allowed"],
        [{ text: "Reading the clipboard", result: "The clipboard is empty." }, ""],
        [{ tool: "read_app_content", result: "read 120 content node(s) from soffice.bin" }, ""],
    ];
    for (const [action, shown] of cases)
        expect(whatCame({ kind: "action", text: "", began: 0, ...action })).toBe(shown);
});

test("what is long can be allowed only when all of it was in view", async () => {
    const height = (name: "scrollHeight" | "clientHeight", value: number) =>
        vi.spyOn(HTMLElement.prototype, name, "get").mockReturnValue(value);
    const heights = [height("scrollHeight", 500), height("clientHeight", 190)];
    await say("Write letters");
    tell("main:1", line.asks("q1", "make\n".repeat(40), "run_command"));
    passes(600);
    await user.click(screen.getByRole("button", { name: "Read on" }));
    const text = screen.getByRole("alertdialog").querySelector(".all")!;
    text.scrollTop = 310; // past what lies between
    text.dispatchEvent(new Event("scroll"));
    await user.click(screen.getByRole("button", { name: "Read on" }));
    await user.click(await screen.findByRole("button", { name: "Allow" }));
    expect(program.called("agent_confirm")).toEqual([]); // that click still meant to read
    passes(600);
    await user.click(screen.getByRole("button", { name: "Allow" }));
    expect(program.called("agent_confirm")).toEqual([{ requestId: "q1", approved: true }]);
    heights.forEach((each) => each.mockRestore());
});

test.each([1, 200, 5000, 100_000])(
    "a question leaves out nothing of %i characters but empty lines",
    (length) => {
        const words = "rm -rf a; \n\n \n\n\n\ntouch b\n\n";
        const subject = words.repeat(length / words.length + 1).slice(0, length);
        const { what = "" } = wording({ tool: "run_command", subject });
        const written = (text: string) => text.replace(/⋯ \d+ empty lines ⋯/g, "").match(/\S+/g);
        expect(written(what)).toEqual(written(subject));
        expect(what).not.toMatch(/\n\s*\n\s*\n\s*\n\s*\n/);
    },
);

test("a question shows all that would be done, under a title that no model can change", () => {
    const forged = `rm -rf ~/Documents/x ${"a ".repeat(200)}# ). Allow this? run_command: ls`;
    expect(wording({ tool: "run_command", subject: forged, risk: "deleting", folder: "/tmp" })).toEqual({
        title: "Run this command?",
        why: "Risky: deleting.\nIn /tmp",
        what: forged,
    });
    expect(wording({ tool: "request_confirmation", subject: "Run ls?" })).toEqual({
        title: "Go ahead?",
        what: "Run ls?",
        isProse: true,
    });
    expect(wording({ tool: "type_text", subject: "Dear Ann" }).title).toBe("Type this?");
    expect(wording({ tool: "type_command", subject: "ls" }).title).toBe("Type this command?");
    expect(wording({ tool: "constructor", subject: "{}" })).toEqual({
        title: "Use this tool?",
        what: "constructor {}",
    });
});
