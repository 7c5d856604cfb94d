// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { WindowPrefs } from "../src/native/records";
import { prepareWindow, Program, signedIn } from "./program";

prepareWindow();

let program: Program;
let stored: WindowPrefs;
const user = userEvent.setup();

beforeEach(async () => {
    stored = {
        hide_from_taskbar: false,
        start_in_background: false,
        hide_from_screen_share: true,
        share_usage_stats: true,
        working_banner: "auto",
        banner_pos: [5, 7],
        lens_on: true,
    };
    program = new Program();
    program.answers = {
        ...signedIn(),
        window_prefs_get: () => stored,
        window_prefs_set: ({ prefs }) => (stored = { ...prefs, banner_pos: stored.banner_pos }),
        shortcuts_list: () => [],
    };
    const { Frame } = await import("../src/pages/main/frame");
    await act(async () => void render(<Frame />));
});
afterEach(cleanup);

const tabs = () => screen.getAllByRole("tab").map((tab) => tab.textContent);
const shownTab = () => screen.getByRole("tab", { selected: true }).textContent;

async function openSettings() {
    await user.click(screen.getByRole("button", { name: "Settings" }));
    await screen.findByRole("heading", { name: "Window and privacy" });
}

test("settings open once beside the chats, and Escape leads back", async () => {
    await openSettings();
    expect(tabs()).toEqual(["New chat", "Settings"]);
    await user.keyboard("{Escape}");
    expect(shownTab()).toBe("New chat");
    await openSettings();
    expect(tabs()).toEqual(["New chat", "Settings"]);
});

test("tabs are walked through and closed by keyboard, and one chat is always left", async () => {
    await user.keyboard("{Control>}n{/Control}");
    await openSettings();
    screen.getByRole("tab", { selected: true }).focus();
    await user.keyboard("{ArrowRight}");
    expect(screen.getAllByRole("tab")[0]).toBe(document.activeElement);
    await user.keyboard("{Delete}");
    expect(shownTab()).toBe("Settings"); // the one that was shown before
    await user.keyboard("{Control>}ww{/Control}");
    expect(tabs()).toEqual(["New chat"]);
});

test("in a small window a dock that lies over the chat gives way to another one", async () => {
    const { narrowWindow } = await import("../src/pages/main/dock/open");
    const dock = () => screen.queryByRole("complementary", { name: "Workspace" });
    for (const matches of [false, true]) {
        Object.assign(narrowWindow, { matches });
        if (!dock()) await user.click(screen.getByRole("button", { name: "Files, changes and terminal" }));
        await waitFor(() => expect(dock()).toBeTruthy());
        await user.keyboard("{Control>}n{/Control}");
        expect(dock() === null).toBe(matches);
    }
    Object.assign(narrowWindow, { matches: false });
});

test("shortcuts are the same keys whatever the user writes with", async () => {
    const press = (key: string, code: string) => fireEvent.keyDown(window, { key, code, ctrlKey: true });
    press("т", "KeyN");
    press("ν", "KeyN");
    press("N", "KeyN"); // with Caps Lock
    press("n", "KeyB"); // on a keyboard with another order
    expect(tabs()).toHaveLength(5);
    press("ö", "Semicolon");
    press("b", "KeyN");
    expect(tabs()).toHaveLength(5);
});

test("a dialog isn't answered by the second half of a double click", async () => {
    HTMLDialogElement.prototype.showModal ??= () => {};
    HTMLDialogElement.prototype.close ??= () => {};
    const { Dialog } = await import("../src/ui/dialog");
    const overwrite = vi.fn();
    render(
        <Dialog
            title="notes.md has changed"
            keep="Keep"
            goOn="Overwrite"
            onClose={vi.fn()}
            onGoOn={overwrite}
        >
            Saving would replace that.
        </Dialog>,
    );
    fireEvent.click(screen.getByText("Overwrite"), { detail: 2 });
    expect(overwrite).not.toHaveBeenCalled();
    fireEvent.click(screen.getByText("Overwrite"), { detail: 1 });
    expect(overwrite).toHaveBeenCalled();
});

test("two quick changes are both stored, each on top of what the tray changed meanwhile", async () => {
    await openSettings();
    const background = await screen.findByRole("switch", { name: "Start in the background" });
    const statistics = screen.getByRole("switch", { name: "Share usage statistics" });
    stored = { ...stored, hide_from_taskbar: true };
    background.click();
    statistics.click();
    await waitFor(() => expect(program.called("window_prefs_set")).toHaveLength(2));
    expect(stored).toMatchObject({
        hide_from_taskbar: true,
        start_in_background: true,
        share_usage_stats: false,
    });
    for (const args of program.called("window_prefs_set"))
        expect(args).toMatchObject({ prefs: { banner_pos: null } });
});

test("a change that cannot be stored goes back and says why", async () => {
    program.answers.window_prefs_set = () => Promise.reject("Failed to save window preferences: disk full");
    await openSettings();
    const taskbar = await screen.findByRole("switch", { name: "Show in the taskbar" });
    await user.click(taskbar);
    expect((await screen.findByRole("alert")).textContent).toContain("disk full");
    expect(taskbar).toHaveProperty("checked", true);
});

test("search finds settings of every section by their names, explanations and other words for them", async () => {
    await openSettings();
    const search = screen.getAllByRole("searchbox", { name: "Search settings" })[0]!;
    await user.type(search, "dark");
    expect(await screen.findByRole("radiogroup", { name: "Light or dark" })).toBeTruthy();
    expect(screen.queryByRole("switch")).toBeNull();
    for (const [words, name] of [
        ["Dark mode", "Light or dark"],
        ["theme", "Light or dark"],
        ["start-up", "Start in the background"],
        ["sign out", "Ana"],
    ] as const) {
        await user.clear(search);
        await user.type(search, words);
        expect((await screen.findAllByText(name, { selector: ".found .name" })).length).toBe(1);
    }
    await user.clear(search);
    await user.type(search, "zebra");
    const panel = screen.getByRole("tabpanel", { name: "Settings" });
    expect(panel.querySelector(".found")?.childNodes).toHaveLength(0);
});

test("a taken shortcut tells why it does not work", async () => {
    program.answers.shortcuts_list = () => [
        { id: "ask", label: "Ask", combo: "Ctrl+A", display: "Ctrl+A", available: true, error: null },
        {
            id: "lens",
            label: "Lens",
            combo: "Ctrl+B",
            display: "Ctrl+B",
            available: false,
            error: "It is taken.",
        },
    ];
    await openSettings();
    await user.click(screen.getByRole("button", { name: "Shortcuts" }));
    const row = (await screen.findByText("Lens", { selector: ".name" })).closest<HTMLElement>(".setting")!;
    expect(within(row).getByText("It is taken.")).toBeTruthy();
    expect(screen.getAllByText("Does not work")).toHaveLength(1);
});
