// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import type { ChatReply, HoverPayload } from "../src/native/records";
import { isTask, wantsTheWeb } from "../src/pages/overlay/routing";
import { applicationSummary, elementText } from "../src/pages/overlay/summaries";
import { WindowTitle } from "../src/ui/window-title";
import { prepareWindow, Program } from "./program";

prepareWindow();

const invoice: HoverPayload = {
    x: 40,
    y: 50,
    context: { x: 40, y: 50, window_title: "Invoice - Mail", process_name: "mail", class_name: "Mail" },
    element: { name: "Total", value: "12 €", role: "text", container: "Sums" },
    hwnd: 7,
};

test.each([
    ["Open the calculator", "task"],
    ["how do I open the calculator", "question"],
    ["Do the expenses", "task"],
    ["Do I need to answer this?", "question"],
    ["do these match?", "question"],
    ["do you know him", "question"],
    ["Settings for the printer", "task"],
    ["这个按钮是做什么的？", "question"],
    ["ما هذا الزر؟", "question"],
    ["Τι κάνει αυτό το κουμπί;", "question"],
    ["„Wozu dient das?“", "question"],
    ["打开计算器。", "task"],
    ["the weather in Oslo", "web"],
    ["best laptop for travel", "web"],
    ["What is the current version of this error?", "question"],
    ["What is the latest on this?", "web"],
    ["Buy the stock", "task"],
])("%s is a %s", (text, road) => {
    expect(isTask(text) ? "task" : wantsTheWeb(text) ? "web" : "question").toBe(road);
});

test("only a live session is a task when nothing is to be done", () => {
    expect(isTask("open it", { agentMode: false })).toBe(false);
    expect(isTask("open it", { webChip: true })).toBe(false);
    expect(isTask("/live open it", { agentMode: false })).toBe(true);
});

test.each([
    [
        "~/Letters/2026/Report for the board, version 3.odt - Writer",
        "Report for the board, version 3.odt - Writer",
    ],
    ["*/tmp/a.txt", "a.txt"],
    ["~/", "~/"],
    ["Beginning - and end | Browser", "Beginning - and end | Browser"],
])("the title %s is shown as %s, with the file's ending in sight", (title, shown) => {
    const { container } = render(<WindowTitle title={title} />);
    expect(container.textContent).toBe(shown);
    expect(shown).toContain(container.querySelector(".loses-middle :last-child")!.textContent);
});

test("what is pointed at is named without repetitions", () => {
    expect(applicationSummary(invoice)).toBe("Mail · Invoice");
    const desktop = { process_name: "plasma", window_title: "Desktop @ QRect(0,0 1600x1000)  — Plasma" };
    expect(applicationSummary({ ...invoice, context: { ...invoice.context, ...desktop } })).toBe(
        "Plasma · Desktop",
    );
    expect(elementText(invoice)).toBe("text · Total · 12 € (in: Sums)");
    const element = { name: "Sums", value: "Sums", role: "panel", container: "Sums" };
    expect(elementText({ ...invoice, element })).toBe("Sums");
});

describe("the Lens", () => {
    let program: Program;
    const user = userEvent.setup({ delay: null });
    const field = () => screen.getByLabelText<HTMLTextAreaElement>("Question");
    const later = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));
    const tasks = () => program.called("agent_run").map((args) => (args as { task: string }).task);

    // A run that ends when the test says so.
    function runs() {
        let finish = (_: ChatReply) => {};
        program.answers.agent_run = () => new Promise((resolve) => (finish = resolve));
        return () => act(async () => finish({ text: "", conversation_id: "c1" }));
    }

    beforeEach(async () => {
        vi.useFakeTimers({ shouldAdvanceTime: true });
        program = new Program();
        program.answers = {
            agent_active_runs: () => [],
            ask_about_hover: () => ({ text: "An invoice", conversation_id: "c1" }),
            resolve_mention: ({ kind }) => ({ kind, label: kind, text: `<${kind}>`, image_data_url: null }),
        };
        const { Lens } = await import("../src/pages/overlay/lens");
        render(<Lens />);
        program.emit("trigger-ask", invoice);
        program.calls.length = 0;
    }, 60_000);
    afterEach(() => {
        cleanup();
        vi.clearAllTimers();
        vi.useRealTimers();
    });

    test("names the program as the desktop does, also when the element is told before that name", async () => {
        let answer = (_: string) => {};
        program.answers.application_name = () => new Promise((resolve) => (answer = resolve));
        const context = { ...invoice.context, process_name: "browser.bin", window_title: "Garden - Browser" };
        program.emit("trigger-ask", { ...invoice, context });
        program.emit("hover-element", { ...invoice, context: { ...context } });
        await act(async () => answer("Browser for the Web"));
        expect(document.querySelector("header")!.textContent).toMatch(/^GardenBrowser for the Web · /);
    });

    test("asks with what is pointed at, mentioned and linked", async () => {
        program.emit("hover-dwell", { ...invoice, x: 1 });
        program.answers.resolve_mention = ({ kind }) =>
            kind === "link"
                ? Promise.reject("HTTP 404")
                : { kind, label: "", text: "<it>", image_data_url: "data:" };
        await user.keyboard(
            "@w{Enter}@win{Tab}@{ArrowUp}{Enter}{Backspace}Is it as on https://a.example/b.{Enter}",
        );
        await screen.findByText("An invoice");
        expect(program.called("ask_about_hover")).toEqual([
            {
                question: "Is it as on https://a.example/b.",
                x: 40,
                y: 50,
                appName: "mail",
                windowTitle: "Invoice - Mail",
                elementText: "text · Total · 12 € (in: Sums)",
                webSearch: false,
                extraContext: "<it>\n\n[link could not be attached: HTTP 404]",
                imageDataUrl: "data:",
                targetHwnd: 7,
                turnId: expect.any(String),
            },
        ]);
        expect(program.called("resolve_mention")).toMatchObject([
            { kind: "window" },
            { path: "https://a.example/b" },
        ]);
        screen.getByText("link could not be attached: HTTP 404");
    });

    test("keeps the typed text when a file is refused or the backend is slow", async () => {
        program.answers["plugin:dialog|open"] = () => ["/tmp/pipe"];
        program.answers.resolve_mention = () => Promise.reject("Could not read pipe");
        program.answers.ask_about_hover = () => new Promise(() => {});
        await user.keyboard("Why? @f{Enter}");
        await waitFor(() => expect(field().placeholder).toBe("Could not read pipe"));
        expect(document.querySelector(".chip")).toBeNull();

        await user.keyboard("{Enter}{Escape}");
        await later(55_000);
        screen.getByText("Request timed out - the backend didn't respond.");
        expect(program.called("ask_about_hover")).toMatchObject(program.called("cancel_chat"));
        expect(field().value).toBe("Why?");
        expect(program.called("collapse_overlay")).toEqual([]);
    });

    test("takes no quick action for a task", async () => {
        await user.click(screen.getByText("Make a checklist"));
        await screen.findByText("An invoice");
        expect(program.called("ask_about_hover")).toMatchObject([{ extraContext: "<window>" }]);
        await user.keyboard("{Alt>}1{/Alt}"); // the keypad has made way for the answer
        await waitFor(() => expect(program.called("ask_about_hover")).toHaveLength(2));
        expect(field().value).toBe("");
        expect(tasks()).toEqual([]);
    });

    test("goes on with its thread for five minutes after it was closed", async () => {
        await user.keyboard("Why?{Enter}");
        await screen.findByText("An invoice");
        for (const minutes of [4, 6]) {
            await user.keyboard("{Escape}");
            await later(minutes * 60_000);
            program.emit("trigger-ask", invoice);
            expect(screen.queryAllByText("An invoice")).toHaveLength(minutes < 5 ? 1 : 0);
            expect(program.called("new_conversation")).toHaveLength(minutes < 5 ? 0 : 1);
        }
    });

    test("starts what a run could not take as the next task, unless it was stopped", async () => {
        const finish = runs();
        program.answers.agent_steer = () => false;
        await user.keyboard("Sort them{Enter}by date{Enter}newest first{Enter}");
        await screen.findByText("Queued for after this task: by date");
        await finish();
        await waitFor(() => expect(tasks()).toEqual(["Sort them", "by date\nnewest first"]));

        await user.keyboard("and print{Enter}{Escape}");
        expect(program.called("agent_cancel")).toEqual([{ source: "overlay:2" }]);
        await finish();
        await later(1000);
        expect(tasks()).toHaveLength(2);
        expect(field().value).toBe("and print");
    });

    test("shows only its own run's approval, which Escape denies", async () => {
        runs();
        program.answers.agent_confirm = () => true;
        await user.keyboard("Clean up{Enter}but");
        for (const source of ["main:1", "overlay:1"])
            program.emit("agent-progress", { source, kind: "confirm", message: "", request_id: source });
        expect(screen.getAllByRole("alertdialog")).toHaveLength(1);
        await user.keyboard(" not{Escape}");
        await screen.findByText("Denied - stopping that action.");
        expect(program.called("agent_confirm")).toEqual([{ requestId: "overlay:1", approved: false }]);
        expect(program.called("agent_cancel")).toEqual([]);
        expect(field().value).toBe("but not");

        program.emit("overlay-closed", null);
        expect(program.called("agent_cancel")).toEqual([{ source: "overlay:1" }]);
    });

    test("takes a text that is begun at an approval for no answer to it", async () => {
        runs();
        vi.spyOn(document, "hasFocus").mockReturnValueOnce(true);
        await user.keyboard("Clean up{Enter}");
        program.emit("agent-progress", {
            source: "overlay:1",
            kind: "confirm",
            message: "",
            request_id: "q",
        });
        expect(document.activeElement).toBe(screen.getByText("Allow"));
        await later(1000);
        await user.keyboard("no wait");
        expect(field().value).toBe("no wait");
        expect(program.called("agent_confirm")).toEqual([]);
    });

    test("takes the keyboard to its approval when the banner leads there", async () => {
        runs();
        await user.keyboard("Clean up{Enter}but");
        const source = (program.called("agent_run")[0] as { source: string }).source;
        program.emit("agent-progress", { source, kind: "confirm", message: "", request_id: "q" });
        program.emit("show-question", "q");
        expect(program.called("plugin:window|set_focus")).toHaveLength(1);
        expect(document.activeElement).toBe(screen.getByText("Allow"));
    });

    test("continues a saved chat, and hands it to the main window", async () => {
        const sent = `[DESKTOP HOVER CONTEXT]\nApplication: mail\n\nThe user is hovering over this on their screen and asks: ${"x".repeat(50)}`;
        const now = new Date().toISOString();
        program.answers.get_conversations = () => [
            {
                id: "c9",
                title: sent,
                created_at: now,
                updated_at: now,
                message_count: 2,
                app: null,
                kind: null,
            },
        ];
        program.answers.get_conversation_messages = () => [
            { id: "1", role: "user", content: sent, created_at: now },
            { id: "2", role: "assistant", content: "Because", created_at: now },
        ];
        await user.click(screen.getByLabelText("Recent chats"));
        await user.click(await screen.findByText(`${"x".repeat(46)}…`));
        await screen.findByText("x".repeat(50));
        expect(program.called("set_conversation_id")).toEqual([{ id: "c9" }]);
        expect(screen.queryByText(/^Save to/)).toBeNull();

        await user.click(screen.getByText("Continue in Zuze Vuvurar"));
        expect(program.called("open_in_main")).toEqual([{ conversationId: "c9" }]);
        await waitFor(() => expect(program.called("new_conversation")).toHaveLength(1));
    });

    test("has a question again that the end of the program has cut off", async () => {
        program.answers.ask_about_hover = () => new Promise(() => {});
        await user.keyboard("Why?{Enter}");
        await waitFor(() => expect(program.called("ask_about_hover")).toHaveLength(1));
        cleanup();
        vi.resetModules();
        const { Lens } = await import("../src/pages/overlay/lens");
        render(<Lens />);
        expect(field().value).toBe("Why?");
    });

    test("shows the next user nothing of the last one, also of what comes late", async () => {
        const change = (name: string | null, has_left: boolean) => {
            const user = name ? { id: name, name, email: null, picture: null, plan: null } : null;
            program.emit("auth-changed", { signed_in: !!name, user, has_left });
        };
        program.answers.ask_about_hover = () => ({ text: "Hers", conversation_id: "c1" });
        await user.type(screen.getByRole("textbox"), "Whose is it?{Enter}");
        await screen.findByText("Hers");
        change(null, false); // her session has expired
        change("ana", false);
        expect(screen.getByText("Hers")).toBeTruthy();

        let tellLate!: (reply: ChatReply) => void;
        program.answers.ask_about_hover = () => new Promise((resolve) => (tellLate = resolve));
        await user.type(screen.getByRole("textbox"), "And this?{Enter}");
        await waitFor(() => expect(tellLate).toBeTruthy());
        await user.type(screen.getByRole("textbox"), "half typed");
        change("ben", true);
        await act(async () => tellLate({ text: "Late", conversation_id: "c1" }));
        expect(document.body.textContent).not.toMatch(/Hers|Late|Whose|half/);
        expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("");
        const { takeUnsent } = await import("../src/ui/unsent");
        expect(takeUnsent("ben")).toEqual([]);
        expect(takeUnsent("ana")).toMatchObject([{ subject: "c1", text: "And this?" }]);
    });

    test("follows what the settings store, and stays solid where nothing can show through", () => {
        const store = (key: string, value: object) =>
            act(() => {
                localStorage.setItem(key, JSON.stringify(value));
                dispatchEvent(new StorageEvent("storage", { key }));
            });
        const alpha = () =>
            document.querySelector<HTMLElement>(".lens-window")!.style.getPropertyValue("--alpha");
        store("vedid-av-lens-look", { alpha: 40 });
        expect(alpha()).toBe("1");
        program.emit("desktop-blends", true);
        expect(alpha()).toBe("0.4");
        store("vedid-av-lens-look", { alpha: 0 });
        expect(alpha()).toBe("0.72");
        store("vedid-av-lens-bot", { size: "l", bubble: false });
        expect(program.called("overlay_pill_size")).toEqual([{ width: 50, height: 50 }]);
    });
});
