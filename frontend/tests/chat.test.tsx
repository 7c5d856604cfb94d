// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import type { HistoryChanges, HistoryConversation } from "../src/native/records";
import { prepareWindow, Program, signedIn } from "./program";

prepareWindow();

let program: Program;
const user = userEvent.setup();

async function start() {
    const { Frame } = await import("../src/pages/main/frame");
    const { keepWriting } = await import("../src/ui/writing");
    keepWriting();
    await act(async () => void render(<Frame />));
}

async function restart() {
    cleanup();
    vi.resetModules();
    await start();
}

beforeEach(() => {
    program = new Program();
    program.answers = signedIn();
});
afterEach(cleanup);

const panel = () => screen.getByRole("tabpanel");
const field = () => within(panel()).getByRole<HTMLTextAreaElement>("textbox", { name: "Message" });
const tabs = () => screen.getAllByRole("tab").map((tab) => [tab.id, tab.textContent]);
const list = () => [...document.querySelectorAll(".conversations .item")].map((item) => item.textContent);
const say = (text: string) => user.type(field(), `${text}{Enter}`);

const saved = (id: string, title: string | null, day: number): HistoryConversation => ({
    id,
    title,
    created_at: "2026-01-01T00:00:00Z",
    updated_at: `2026-01-0${day}T00:00:00Z`,
    message_count: 2,
    app: null,
    kind: null,
});

test("each tab goes on with its own conversation, also after a restart", async () => {
    program.answers.send_chat = ({ text }) => ({ text: `About ${text}`, conversation_id: `c-${text}` });
    await start();
    await say("cats");
    await within(panel()).findByText("About cats");
    await user.keyboard("{Control>}n{/Control}");
    await say("dogs");
    await within(panel()).findByText("About dogs");
    expect(tabs()).toEqual([
        ["tab-1", "cats"],
        ["tab-2", "dogs"],
    ]);

    program.answers.get_conversation_messages = ({ id }) => [
        { id: "1", role: "user", content: "dogs", created_at: "2026-01-01T00:00:00Z" },
        { id: "2", role: "system", content: "hidden", created_at: "" },
        { id: "3", role: "assistant", content: `Saved in ${id}`, created_at: "" },
    ];
    await restart();
    expect(tabs().map(([id]) => id)).toEqual(["tab-1", "tab-2"]);
    await within(panel()).findByText("Saved in c-dogs");
    expect(screen.queryByText("hidden")).toBeNull();
    program.calls.length = 0;
    await say("more");
    expect(program.called("set_conversation_id")).toEqual([{ id: "c-dogs" }]);
    await user.keyboard("{Control>}n{/Control}");
    expect(tabs().at(-1)![0]).toBe("tab-3");
});

test("what was not answered is typed again, and the next try works", async () => {
    let fail!: (sentence: string) => void;
    program.answers.send_chat = () => new Promise((_, reject) => (fail = reject));
    await start();
    await say("Why?");
    expect(field().value).toBe("");
    await user.type(field(), "And how?");
    await act(async () => fail("The server is away."));
    expect(within(panel()).getByRole("alert").textContent).toBe("The server is away.");
    expect(field().value).toBe("Why?\n\nAnd how?");

    program.answers.send_chat = () => ({ text: "Because.", conversation_id: null });
    await user.type(field(), "{Enter}");
    await within(panel()).findByText("Because.");
    expect(within(panel()).queryByRole("alert")).toBeNull();
    expect(field().value).toBe("");
});

test("a session that has ended in another window is missed when the user comes back", async () => {
    await start();
    expect(document.querySelector(".sign-in")).toBeNull();
    program.answers.get_history_changes = () => Promise.reject("Not signed in");
    program.answers.get_auth_state = () => ({ signed_in: false, user: null });
    dispatchEvent(new Event("focus"));
    await waitFor(() => expect(document.querySelector(".sign-in")).not.toBeNull());
});

test("a question about the screen that failed is asked again by its key, never without its picture", async () => {
    program.answers.analyze_at_cursor = () => Promise.reject("The server is away.");
    await start();
    program.emit("capture-analyze", null);
    await within(panel()).findByText("The server is away.");
    expect(field().value).toBe("");

    program.answers.analyze_at_cursor = () => ({ text: "An invoice.", conversation_id: null });
    program.emit("capture-analyze", null);
    await within(panel()).findByText("An invoice.");
    expect(tabs()).toHaveLength(1);
});

test("a program that ends before the answer has lost nothing typed", async () => {
    program.answers.send_chat = () => new Promise(() => {});
    await start();
    await say("Why?");
    await user.type(field(), "half");
    await restart();
    expect(field().value).toBe("Why?\n\nhalf");
});

test("whoever does not want to sign in now is back at once", async () => {
    let fail = (_sentence: string) => {};
    program.answers = {
        ensure_session: () => ({ signed_in: false, user: null }),
        start_google_signin: () => new Promise((_, reject) => (fail = reject)),
        cancel_google_signin: () => fail("Stopped."),
    };
    await start();
    await user.click(await screen.findByRole("button", { name: "Sign in" }));
    await user.click(await screen.findByRole("button", { name: "Not now" }));
    await screen.findByRole("button", { name: "Sign in" });
    expect(screen.queryByRole("alert")).toBeNull();
});

test("whoever asks before he has signed in is led there, and finds his question again", async () => {
    const ana = program.answers.ensure_session!;
    program.answers.ensure_session = () => ({ signed_in: false, user: null });
    program.answers.start_google_signin = ana;
    await start();
    await say("Why?");
    await waitFor(() => expect(screen.queryByRole("region", { name: "Sign in" })).toBeNull());
    expect(program.called("show_main_window")).toHaveLength(1);
    expect(field().value).toBe("Why?");
    expect(document.activeElement).toBe(field());
});

test("what is typed after a click beside the field is in the field", async () => {
    await start();
    await user.click(within(panel()).getByText("Agent"));
    await user.keyboard("Tidy up");
    expect(field().value).toBe("Tidy up");
    await user.click(within(panel()).getByText("Chat"));
    await user.keyboard("{Enter}");
    expect(program.called("send_chat")).toMatchObject([{ text: "Tidy up" }]);
});

test("a tab with unsent text is closed only after a question", async () => {
    await start();
    await user.type(field(), "Half a thought");
    await user.keyboard("{Control>}w{/Control}");
    await user.click(screen.getByRole("button", { name: "Keep it open" }));
    expect(field().value).toBe("Half a thought");
    await user.keyboard("{Control>}w{/Control}");
    await user.click(screen.getByRole("button", { name: "Close tab" }));
    expect(field().value).toBe("");
});

test("an expired session asks to sign in and keeps the talk", async () => {
    const signedOut = { signed_in: false, user: null };
    program.answers.send_chat = () => {
        program.answers.get_auth_state = () => signedOut;
        return Promise.reject("Session expired - please sign in again.");
    };
    await start();
    await say("Why?");
    await user.click(await screen.findByRole("button", { name: "Sign in" }));
    expect(program.called("start_google_signin")).toHaveLength(1);
    expect(field().value).toBe("Why?");
});

test("another user doesn't see what was open", async () => {
    program.answers.send_chat = () => ({ text: "Yes", conversation_id: "c1" });
    program.answers.get_conversations = () => [saved("c1", "Secret?", 1)];
    await start();
    await say("Secret?");
    await within(panel()).findByText("Yes");
    let fail!: (sentence: string) => void;
    program.answers.send_chat = () => new Promise((_, reject) => (fail = reject));
    await say("Secret too?");
    let tellLate!: (changes: HistoryChanges) => void;
    program.answers.get_history_changes = () => new Promise((resolve) => (tellLate ??= resolve));
    await act(async () => void dispatchEvent(new Event("focus")));

    const other = {
        signed_in: true,
        user: { id: "ben", name: "Ben", email: null, picture: null, plan: null },
    };
    program.answers.get_auth_state = () => other;
    program.emit("auth-changed", { ...other, has_left: true });
    expect(tabs()).toEqual([["tab-2", "New chat"]]);
    await act(async () => {
        tellLate({ now: "later", conversations: [saved("c2", "Secret as well", 2)], deleted: [] });
        fail("Too late.");
    });
    expect(list()).toEqual([]);
    // But for the question that nobody has answered, which waits for whoever asked it.
    expect(localStorage.getItem("vedid-av-unsent-ana")).toContain("Secret too?");
    localStorage.removeItem("vedid-av-unsent-ana");
    expect(JSON.stringify({ ...localStorage })).not.toContain("Secret");
    expect(program.called("cancel_chat")).toHaveLength(1);
});

test("a question that fails when its tab is closed is in its chat again", async () => {
    let fail!: (sentence: string) => void;
    program.answers.send_chat = () => new Promise((_, reject) => (fail = reject));
    await start();
    await say("How many?");
    await user.keyboard(
        "{Control>}n{/Control}{Control>}{Shift>}{Tab}{/Shift}{/Control}{Control>}w{/Control}",
    );
    expect(tabs()).toEqual([["tab-2", "New chat"]]);
    await act(async () => fail("Away."));
    expect(tabs()).toEqual([
        ["tab-2", "New chat"],
        ["tab-3", "How many?"],
    ]);
    expect(field().value).toBe("");
    await user.click(screen.getByRole("tab", { name: /How many/ }));
    expect(field().value).toBe("How many?");
});

test("the list comes when the backend does, after a start without it", async () => {
    const { get_history_changes } = program.answers;
    program.answers.get_conversations = () => Promise.reject("Away.");
    program.answers.get_history_changes = () => Promise.reject("Away.");
    await start();
    await within(screen.getByRole("navigation")).findByText("Away.");
    program.answers.get_history_changes = get_history_changes;
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    await act(async () => void dispatchEvent(new Event("focus")));
    expect(list()).toEqual(["Apples"]);
    expect(screen.queryByText("Away.")).toBeNull();
});

test("a chat without a title is asked for three times", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
    onTestFinished(() => void vi.useRealTimers());
    program.answers.get_conversations = () => [
        { ...saved("a", "New chat", 1), updated_at: new Date().toISOString() },
    ];
    await start();
    await act(() => vi.advanceTimersByTimeAsync(120_000));
    expect(program.called("get_conversations")).toHaveLength(1 + 3);
});

test("a chat that could not be loaded at first shows everything once", async () => {
    const said = (...texts: string[]) =>
        texts.map((content, at) => ({
            id: content,
            role: at % 2 ? "assistant" : "user",
            content,
            created_at: "?",
        }));
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    program.answers.get_conversation_messages = () => Promise.reject("Away.");
    program.answers.send_chat = () => ({ text: "Four", conversation_id: "a" });
    await start();
    await user.click(await within(screen.getByRole("navigation")).findByRole("button", { name: "Apples" }));
    await within(panel()).findByText("Away.");
    expect(program.called("set_conversation_id")).toEqual([{ id: "a" }]);
    await say("Three");
    await within(panel()).findByText("Four");
    program.answers.get_conversation_messages = () => said("One", "Two", "Three", "Four");
    await user.click(screen.getByRole("button", { name: "Try again" }));
    await within(panel()).findByText("Two");
    expect([...panel().querySelectorAll(".turn p")].map((line) => line.textContent).join()).toBe(
        "One,Two,Three,Four",
    );
});

test("a long chat can be read from its beginning", async () => {
    const messages = Array.from({ length: 301 }, (_, at) => ({
        id: `m${at}`,
        role: at % 2 ? "assistant" : "user",
        content: `${at % 2 ? "Answer" : "Question"} ${at >> 1}`,
        created_at: null,
    }));
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    program.answers.get_conversation_messages = ({ limit }) => messages.slice(-limit!);
    await start();
    await user.click(await within(screen.getByRole("navigation")).findByRole("button", { name: "Apples" }));
    await user.click(await within(panel()).findByRole("button", { name: "Show what was said before" }));
    await within(panel()).findByText(/^Question 0/);
    expect(panel().querySelectorAll(".turn")).toHaveLength(151);
    expect(within(panel()).queryByRole("button", { name: "Show what was said before" })).toBeNull();
});

test("whoever deletes a chat hears what else would be gone", async () => {
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    program.answers.get_conversation_messages = () => [];
    await start();
    const item = await within(screen.getByRole("navigation")).findByRole("button", { name: "Apples" });
    await user.click(item);
    await user.type(field(), "Half a thought");
    item.focus();
    await user.keyboard("{Delete}");
    expect(screen.getByRole("dialog").textContent).toContain("What you typed there has not been sent.");
});

test("whoever clicks on something while he writes goes on where he was", async () => {
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    await start();
    await user.type(field(), "Half");
    await user.click((await screen.findAllByRole("button", { name: "Delete" }))[0]!);
    await user.click(screen.getByRole("button", { name: "Keep it" }));
    await user.keyboard(" a");
    await user.click(within(panel()).getByRole("button", { name: "No project" }));
    await user.keyboard("{Escape} thought");
    await user.click(within(panel()).getByRole("radio", { name: "Agent" }));
    await user.keyboard(" more");
    expect(field().value).toBe("Half a thought more");
    expect(tabs()).toHaveLength(1);
});

test("the search finds chats that are too old for the list", async () => {
    const newest = saved("a", "Apples", 2);
    program.answers.get_conversations = ({ limit }) =>
        limit === 50 ? [newest] : [newest, saved("b", "Café", 1)];
    program.answers.get_conversation_messages = () => [];
    await start();
    await user.keyboard("{Control>}k{/Control}");
    await screen.findByRole("button", { name: "Café" });
    await user.type(screen.getByRole("searchbox"), "cafe{Enter}");
    expect(tabs().at(-1)![1]).toBe("Café");
});

test("the keyboard walks through the saved chats and stays among them when one is deleted", async () => {
    program.answers.get_conversations = () =>
        ["Apples", "Bread", "Corn"].map((name, at) => saved(name, name, 3 - at));
    await start();
    (await screen.findByRole("button", { name: /^Search/ })).focus();
    await waitFor(() => expect(list()).toHaveLength(3));
    await user.keyboard("{Tab}{ArrowDown}{Delete}");
    await user.click(screen.getByRole("button", { name: "Delete chat" }));
    expect(list()).toEqual(["Apples", "Corn"]);
    expect(document.activeElement!.textContent).toBe("Corn");
});

test("the list follows what happens on other devices", async () => {
    program.answers.get_conversations = () => [saved("a", "Apples", 1), saved("b", "Bread", 2)];
    await start();
    await waitFor(() => expect(list()).toEqual(["Bread", "Apples"]));
    program.answers.get_history_changes = ({ since }) => ({
        now: "later",
        conversations: since === "now" ? [saved("a", "Green apples", 3), saved("c", "Corn", 4)] : [],
        deleted: since === "now" ? ["b", "unknown"] : [],
    });
    await act(async () => void dispatchEvent(new Event("focus")));
    expect(list()).toEqual(["Corn", "Green apples"]);
    await act(async () => void dispatchEvent(new Event("focus")));
    expect(program.called("get_history_changes")).toEqual([
        { since: null },
        { since: "now" },
        { since: "later" },
    ]);

    await user.keyboard("{Control>}k{/Control}");
    await user.type(screen.getByRole("searchbox", { name: "Search chats" }), "apples GREEN{Enter}");
    expect(tabs().at(-1)![1]).toBe("Green apples");
});

test("a chat goes at once when it is deleted, and comes back when that fails", async () => {
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    program.answers.delete_conversation = () => Promise.reject("Failed to delete conversation (500)");
    await start();
    const remove = async () => {
        (await screen.findByRole("button", { name: "Apples" })).focus();
        await user.keyboard("{Delete}");
        await user.click(screen.getByRole("button", { name: "Delete chat" }));
    };
    await remove();
    expect((await screen.findByRole("alert")).textContent).toBe("Failed to delete conversation (500)");
    expect(screen.getByRole("button", { name: "Apples" })).toBeTruthy();
    program.answers.delete_conversation = () => undefined;
    await remove();
    expect(screen.queryByRole("button", { name: "Apples" })).toBeNull();
});

test("files go along with their text, or with why there is none", async () => {
    program.answers["plugin:dialog|open"] = () => ["/home/ana/notes.odt", "/home/ana/broken.docx"];
    program.answers.fs_file_info = () => ({ size: 1, kind: "docx", crlf: false, modified: 0 });
    program.answers.fs_extract_text = ({ path }) =>
        path.includes("broken") ? Promise.reject("This document is damaged.") : "Buy milk";
    program.answers.send_chat = () => ({ text: "Done", conversation_id: null });
    await start();
    await user.click(within(panel()).getByRole("button", { name: "Attach" }));
    await within(panel()).findByText("notes.odt");
    await screen.findByText("Of broken.docx only the name goes along. This document is damaged.");
    await say("search it");
    await within(panel()).findByText("Done");
    expect(program.called("send_chat")).toEqual([
        {
            text:
                "[Attached file: notes.odt]\n[Its path: /home/ana/notes.odt]\n```\nBuy milk\n```\n[End of notes.odt]\n\n" +
                "[Attached file: broken.docx]\n[Its path: /home/ana/broken.docx]\n```\nThis document is damaged.\n```\n[End of broken.docx]\n\nsearch it",
            imageDataUrl: null,
            webSearch: false,
            turnId: expect.any(String),
        },
    ]);
    expect(within(panel()).getByText("notes.odt")).toBeTruthy();
});

test("files are looked for in the project first, and then where the last one was", async () => {
    localStorage.setItem("vedid-av-active-project", "/home/ana/shop");
    program.answers["plugin:dialog|open"] = () => ["/home/ana/bills/may.txt"];
    await start();
    const attach = () => user.click(within(panel()).getByRole("button", { name: "Attach" }));
    await attach();
    program.answers["plugin:dialog|open"] = () => null;
    await attach();
    await restart();
    await attach();
    expect(program.called("plugin:dialog|open")).toMatchObject(
        ["/home/ana/shop", "/home/ana/bills/", "/home/ana/bills/"].map((defaultPath) => ({ defaultPath })),
    );
});

test("an attached file goes along as it is when the message is sent", async () => {
    let written = 1;
    program.answers["plugin:dialog|open"] = () => ["/home/ana/date.txt"];
    program.answers.fs_file_info = () =>
        written > 2
            ? Promise.reject("It is gone.")
            : { size: 1, kind: "text", crlf: false, modified: written };
    program.answers.fs_extract_text = () => (written === 1 ? "On Tuesday" : "On Friday");
    program.answers.send_chat = () => ({ text: "Done", conversation_id: null });
    await start();
    for (const [now, text] of [
        [2, "On Friday"],
        [3, "On Tuesday"], // as it was, where it is gone by now
    ] as const) {
        written = 1;
        await user.click(within(panel()).getByRole("button", { name: "Attach" }));
        await screen.findByRole("button", { name: "Remove date.txt" });
        written = now;
        await say("When?");
        await waitFor(() =>
            expect(program.called("send_chat").at(-1)).toMatchObject({ text: expect.stringContaining(text) }),
        );
    }
});

test.each(["a restart", "signing out and in"])(
    "an attached file outlasts %s with its question",
    async (what) => {
        program.answers["plugin:dialog|open"] = () => ["/home/ana/sayings.txt"];
        program.answers.fs_file_info = () => ({ size: 1, kind: "text", crlf: false, modified: 0 });
        program.answers.fs_extract_text = () => "Haste makes waste";
        await start();
        await user.click(within(panel()).getByRole("button", { name: "Attach" }));
        await within(panel()).findByText("sayings.txt");
        await user.type(field(), "Which is the oldest?");
        if (what === "a restart") await restart();
        else {
            const ana = await program.answers.get_auth_state!(undefined);
            program.emit("auth-changed", { signed_in: false, user: null, has_left: true });
            expect(within(panel()).queryByText("sayings.txt")).toBeNull();
            program.emit("auth-changed", { ...ana, has_left: false });
        }
        expect(await within(panel()).findByText("sayings.txt")).toBeTruthy();
        await user.type(field(), "{Enter}");
        await waitFor(() => expect(program.called("send_chat")).toHaveLength(1));
        expect(program.called("send_chat")).toMatchObject([
            { text: expect.stringContaining("Haste makes waste") },
        ]);
    },
);

test("photos that were copied in a file manager all go along, one of them to be seen", async () => {
    vi.stubGlobal(
        "Image",
        class {
            width = 10;
            height = 10;
            onload = () => {};
            set src(_: string) {
                queueMicrotask(this.onload);
            }
        },
    );
    onTestFinished(() => void vi.unstubAllGlobals());
    const paths = ["/home/ana/a.png", "/home/ana/b.png"];
    program.answers.copied_files = () => paths;
    program.answers.fs_file_info = () => ({ size: 1, kind: "image", crlf: false, modified: 0 });
    program.answers.fs_read_data_url = ({ path }) => `data:image/png;base64,${path}`;
    program.answers.send_chat = () => ({ text: "Done", conversation_id: null });
    await start();
    const files = paths.map((path) => new File([""], path.slice(10), { type: "image/png" }));
    fireEvent.paste(field(), { clipboardData: { files, getData: () => "" } });
    await waitFor(() => expect(panel().querySelectorAll(".chip svg.lucide-file-text")).toHaveLength(1));
    await say("Which is better?");
    expect(program.called("send_chat")).toMatchObject([
        { text: expect.stringMatching(/a\.png[^]*b\.png/), imageDataUrl: expect.stringContaining("b.png") },
    ]);
});

test("what is pasted stays where it was pasted, however late the clipboard answers", async () => {
    let answer = (_: string[]) => {};
    program.answers.copied_files = () => new Promise((resolve) => (answer = resolve));
    await start();
    await user.type(field(), "Sums: ");
    const files = [new File([""], "table.png", { type: "image/png" })]; // a spreadsheet adds its picture
    fireEvent.paste(field(), { clipboardData: { files, getData: () => "3 4" } });
    await user.keyboard("{Control>}n{/Control}");
    await act(async () => answer([]));
    expect(field().value).toBe("");
    await user.click(screen.getAllByRole("tab")[0]!);
    expect(field().value).toBe("Sums: 3 4");
});

test("nothing is sent without a file that is still being read", async () => {
    const reading = new Map<string, (text: string) => void>();
    program.answers.fs_file_info = () => ({ size: 1, kind: "pdf", crlf: false, modified: 0 });
    program.answers.fs_extract_text = ({ path }) => new Promise((resolve) => reading.set(path, resolve));
    program.answers.send_chat = () => ({ text: "Done", conversation_id: null });
    await start();
    program.emit("files-dropped", ["/old/lease.pdf", "/new/lease.pdf"]);
    await say("Compare");
    expect(program.called("send_chat")).toEqual([]);
    await act(async () => reading.forEach((resolve, path) => resolve(`Text of ${path}`)));
    await say("");
    expect(program.called("send_chat")).toMatchObject([
        { text: expect.stringMatching(/Text of \/old.*Text of \/new.*Compare$/s) },
    ]);
});

test("a saved chat goes along with the last of what was said in it", async () => {
    program.answers.get_conversations = () => [saved("a", "Apples", 1)];
    const file = (content: string) => "```zizo-file\n" + `{"name": "a.pdf", "b64": "${content}"}` + "\n```";
    program.answers.get_conversation_messages = () => [
        { id: "1", role: "user", content: "Which kind?", created_at: "" },
        { id: "2", role: "assistant", content: `Boskoop\n${file("AAAA")}`, created_at: "" },
    ];
    program.answers.send_chat = () => ({ text: "Done", conversation_id: null });
    await start();
    await user.click(await screen.findByRole("button", { name: "Attach a saved chat" }));
    await user.type(screen.getByRole("searchbox"), "{Enter}");
    await say("A cake");
    expect(program.called("get_conversation_messages")).toEqual([{ id: "a", limit: 10 }]);
    expect(program.called("send_chat")).toMatchObject([
        {
            text: `[Attached file: Chat: Apples]\n\`\`\`\`\nUser: Which kind?\n\nZizo: Boskoop\n${file("")}\n\`\`\`\`\n[End of Chat: Apples]\n\nA cake`,
        },
    ]);
});
