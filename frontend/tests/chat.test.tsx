// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { HistoryConversation } from "../src/native/records";
import { prepareWindow, Program, signedIn } from "./program";

prepareWindow();

let program: Program;
const user = userEvent.setup();

async function start() {
    const { Frame } = await import("../src/pages/main/frame");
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

test("a program that ends before the answer has lost nothing typed", async () => {
    program.answers.send_chat = () => new Promise(() => {});
    await start();
    await say("Why?");
    await user.type(field(), "half");
    await restart();
    expect(field().value).toBe("Why?\n\nhalf");
});

test("whoever does not want to sign in now is back at once", async () => {
    let fail!: (sentence: string) => void;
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
    await start();
    await say("Secret?");
    await within(panel()).findByText("Yes");
    const other = {
        signed_in: true,
        user: { id: "ben", name: "Ben", email: null, picture: null, plan: null },
    };
    program.answers.get_auth_state = () => other;
    program.emit("auth-changed", other);
    expect(tabs()).toEqual([["tab-2", "New chat"]]);
    expect(localStorage.getItem("vedid-av-tabs")).not.toContain("Secret");
});

test("the list follows what happens on other devices", async () => {
    program.answers.get_conversations = () => [saved("a", "Apples", 1), saved("b", "Bread", 2)];
    await start();
    const list = () => [...document.querySelectorAll(".conversations .item")].map((item) => item.textContent);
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

test("files go along with their text, and one picture", async () => {
    program.answers["plugin:dialog|open"] = () => ["/home/ana/notes.odt", "/home/ana/broken.docx"];
    program.answers.fs_file_info = () => ({ size: 1, kind: "docx", crlf: false });
    program.answers.fs_extract_text = ({ path }) =>
        path.includes("broken") ? Promise.reject("This document is damaged.") : "Buy milk";
    program.answers.send_chat = () => ({ text: "Done", conversation_id: null });
    await start();
    await user.click(within(panel()).getByRole("button", { name: "Attach" }));
    await within(panel()).findByText("notes.odt");
    expect((await screen.findByRole("alert")).textContent).toBe("This document is damaged.");
    await say("search it");
    await within(panel()).findByText("Done");
    expect(program.called("send_chat")).toEqual([
        {
            text: "[Attached file: notes.odt]\nBuy milk\n[End of notes.odt]\n\nsearch it",
            imageDataUrl: null,
            webSearch: false,
        },
    ]);
    expect(within(panel()).getByText("notes.odt")).toBeTruthy();
});
