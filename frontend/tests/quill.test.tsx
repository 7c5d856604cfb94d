// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import type { Draft } from "../src/pages/quill/draft";
import type { Question } from "../src/writing/checker";
import { checkRules } from "../src/writing/rules/run";
import { stats } from "../src/writing/statistics";
import { prepareWindow, Program } from "./program";

prepareWindow();
afterEach(cleanup);

let program: Program;
const user = userEvent.setup();
const stored = () => JSON.parse(localStorage.getItem("vedid-av-quill")!);
beforeEach(() => void (program = new Program()));

describe("the window", () => {
    // The worker, with the rules alone.
    let unanswered: (() => void)[] | undefined;
    class RulesWorker {
        onmessage?: (event: object) => void;
        postMessage({ id, text, options }: Question) {
            const data = { id, issues: checkRules(text, options), statistics: stats(text), done: true };
            const answer = () => act(() => this.onmessage?.({ data }));
            if (unanswered) unanswered.push(answer);
            else setTimeout(answer);
        }
    }
    let draft: Draft;
    const capture = (text: string, error: string | null = null) =>
        program.emit("quill-capture", { text, scope: "selection", app: "Mail", error });
    const shown = () => document.querySelector(".cm-content")!.textContent;
    const undo = async () => {
        await user.click(document.querySelector(".cm-content")!);
        await user.keyboard("{Control>}z{/Control}");
    };

    beforeEach(async () => {
        unanswered = undefined;
        vi.stubGlobal("Worker", RulesWorker);
        Range.prototype.getClientRects = () => [] as never;
        Range.prototype.getBoundingClientRect = () => document.body.getBoundingClientRect();
        program.answers = { shortcuts_list: () => [], "plugin:window|is_maximized": () => false };
        const { Draft } = await import("../src/pages/quill/draft");
        const { QuillWindow } = await import("../src/pages/quill/quill-window");
        render(<QuillWindow draft={(draft = new Draft())} />);
    });

    test("goes through the issues by keys, and applies only a changed text", async () => {
        capture("Teh cat is wierd. Its a shame.");
        await screen.findByText(/3 issues · 7 words/);
        await user.keyboard("{Control>}{Enter}{/Control}");
        expect(program.called("quill_apply")).toEqual([]);

        act(() => screen.getByRole("listbox").focus());
        await user.keyboard("{ArrowDown}{Enter}{Enter}{Control>}{Enter}{/Control}");
        expect(program.called("quill_apply")).toEqual([{ text: "Teh cat is weird. It's a shame." }]);
        await user.keyboard("{Escape}");
        expect(program.called("quill_hide")).toHaveLength(1);
    });

    test("keeps what is ignored and the user's words out of later checks", async () => {
        capture("Teh cat is wierd.");
        await user.click((await screen.findAllByRole("option"))[0]!);
        await user.click(screen.getByRole("button", { name: "Ignore" }));
        await user.click(screen.getByRole("button", { name: "Add to dictionary" }));
        expect(stored()).toMatchObject({ ignored: ["COMMON_MISSPELLING|teh"], dictionary: ["wierd"] });
        capture("It is teh wierd freind.");
        await screen.findByText(/1 issue · 5 words/);
    });

    test("drops the result for a text that is gone", async () => {
        unanswered = [];
        capture("Teh cat.");
        await waitFor(() => expect(unanswered).toHaveLength(1));
        capture("The cat.");
        unanswered[0]!();
        expect(screen.queryByRole("option")).toBeNull();
    });

    test("loses no edit to a failed apply or a failed capture", async () => {
        program.answers.quill_apply = () => Promise.reject("Your app is gone.");
        capture("Teh cat.");
        await user.click(await screen.findByRole("button", { name: "Fix 1" }));
        await user.click(screen.getByRole("button", { name: "Apply" }));
        await screen.findByText("Your app is gone.");
        capture("", "No text found.");
        expect(screen.getByRole("alert").textContent).toBe("No text found.");
        expect(shown()).toBe("The cat.");
    });

    test("tells whether the text belongs to the program that it names", async () => {
        const named = () => document.querySelector(".origin")?.textContent;
        capture("Teh cat.");
        await user.click(await screen.findByRole("button", { name: "Fix 1" }));
        await user.keyboard("{Escape}");
        capture("", "No text found.");
        expect(named()).toContain("in Mail");
        await user.click(screen.getByRole("button", { name: "Apply" }));
        capture("", "No text found.");
        expect(named()).toBeUndefined();
        act(() => draft.editor.replace([{ offset: 0, length: 0, value: "Mine." }]));
        await user.click(screen.getByRole("button", { name: "Apply" }));
        expect(program.called("quill_apply")).toEqual([{ text: "The cat." }, { text: "Mine.", own: true }]);
    });

    test("shows the next user nothing of the last one's", async () => {
        capture("Teh dog.");
        await user.click(await screen.findByRole("button", { name: "Fix 1" }));
        await user.click(screen.getByRole("button", { name: "Copy the text" }));
        capture("Teh cat.");
        program.emit("auth-changed", { signed_in: false, user: null, has_left: true });
        expect(document.querySelector(".cm-content")).toBeNull();
        capture("", "No text found.");
        expect(shown()).toBe("");
        capture("Teh dog.");
        expect(shown()).toBe("Teh dog.");
        await undo();
        expect(shown()).toBe("Teh dog.");
    });

    test("brings the edits back with their text until they are given back", async () => {
        capture("Teh cat.");
        await user.click(await screen.findByRole("button", { name: "Fix 1" }));
        await user.keyboard("{Escape}");
        capture("Teh cat.");
        expect(shown()).toBe("The cat.");
        capture("Teh dog.");
        expect(shown()).toBe("Teh dog.");
        capture("Teh cat.");
        expect(shown()).toBe("The cat.");
        await user.click(screen.getByRole("button", { name: "Apply" }));
        capture("Teh cat.");
        expect(shown()).toBe("Teh cat.");

        // Whatever he has taken since, and may have copied there.
        const comesBackOneStepAway = async (text: string) => {
            capture("Teh dog.");
            capture("Teh cat.");
            expect(shown()).toBe("Teh cat.");
            await undo();
            expect(shown()).toBe(text);
        };
        const copy = () => user.click(screen.getByRole("button", { name: /^Copied|^Copy the text/ }));
        await user.click(await screen.findByRole("button", { name: "Fix 1" }));
        await copy();
        act(() => draft.editor.replace([{ offset: 0, length: 3, value: "My" }]));
        capture("Teh cat.");
        expect(shown()).toBe("My cat.");
        await copy();
        await comesBackOneStepAway("My cat.");
        act(() => draft.editor.replace([{ offset: 0, length: 2, value: "Our" }]));
        await waitFor(() => expect(localStorage.getItem("vedid-av-quill-texts")).toContain("Our cat."));
        act(() => draft.editor.replace([{ offset: 0, length: 8, value: "" }])); // cut
        await comesBackOneStepAway("Our cat.");
    });
});

describe("the settings' sync", () => {
    let backend: { words: string[]; prefs: unknown };
    let before: (method: string, path: string) => void; // may throw, or play the user

    beforeEach(() => {
        backend = { words: ["theirs", "old/word"], prefs: { picky: false, disabledRules: ["CLICHE"] } };
        before = () => {};
        program.answers.writing_api = ({ method, path, body }) => {
            before(method, path);
            const last = decodeURIComponent(path.split("/").at(-1)!);
            if (method === "PUT") backend.prefs = body;
            if (method === "POST") backend.words.push(...(body as { words: string[] }).words);
            if (method === "DELETE") backend.words = backend.words.filter((word) => word !== last);
            return last === "prefs"
                ? { prefs: backend.prefs }
                : { words: backend.words.map((word) => ({ word })) };
        };
        signIn("ann");
    });
    const signIn = (id: string) =>
        void (program.answers.get_auth_state = () => ({
            signed_in: true,
            user: { id, email: null, name: null, picture: null, plan: null },
        }));
    const load = async () => ({
        ...(await import("../src/writing/settings")),
        ...(await import("../src/writing/sync")),
    });

    test("joins both sides, and keeps a word that is added meanwhile", async () => {
        const { addWord, removeWord, syncSettings } = await load();
        addWord(" Mine ");
        removeWord("old/word");
        before = (method) => method === "POST" && addWord("meanwhile");
        await syncSettings();
        expect(backend.words).toEqual(["theirs", "mine"]);
        expect(stored()).toMatchObject({
            dictionary: ["meanwhile", "mine", "theirs"],
            pendingRemove: [],
            disabledRules: ["CLICHE"],
        });
    });

    test("belong to the account with which they came", async () => {
        const { addWord, syncSettings } = await load();
        addWord("anns");
        await syncSettings();
        const anns = backend;
        backend = { words: [], prefs: { picky: false, disabledRules: [] } };
        signIn("ben");
        await syncSettings();
        expect(backend.words).toEqual([]);
        expect(stored()).toMatchObject({ dictionary: [], disabledRules: [] });
        addWord("bens");
        backend = anns;
        signIn("ann");
        await syncSettings();
        expect(stored().dictionary).toEqual(["anns", "old/word", "theirs"]);
    });

    test("tries again what has failed", async () => {
        const { removeWord, setPicky, syncSettings } = await load();
        setPicky(true);
        removeWord("theirs");
        before = (method) => {
            if (method !== "GET") throw "Account sync failed (500)";
        };
        await syncSettings();
        expect(stored()).toMatchObject({
            picky: true,
            prefsDirty: true,
            pendingRemove: ["theirs"],
            dictionary: ["old/word"],
        });
        before = () => {};
        await syncSettings();
        expect(backend).toEqual({ words: ["old/word"], prefs: { picky: true, disabledRules: [] } });
        expect(stored()).toMatchObject({ prefsDirty: false, pendingRemove: [] });
    });

    test("lets no answer undo a choice that was made while it was on its way", async () => {
        const { setPicky, syncSettings } = await load();
        before = (_, path) => path.endsWith("prefs") && setPicky(true);
        await syncSettings();
        expect(stored()).toMatchObject({ picky: true, prefsDirty: true });
    });
});
