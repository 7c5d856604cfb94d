// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { prepareWindow, Program } from "./program";

prepareWindow();

let program: Program;
const minutes = 60_000;
const pass = (time = 0) => act(() => vi.advanceTimersByTimeAsync(time));
const banner = () => screen.queryByRole("complementary");
const checks = () => program.called("plugin:updater|check").length;
const refuse = (sentence: string) => () => Promise.reject(sentence);

async function press(name: string, where = banner() ?? document.body) {
    fireEvent.click(within(where).getByText(name));
    await pass();
}

async function start() {
    const { UpdateBanner } = await import("../src/pages/main/updates/banner");
    const { useAbout } = await import("../src/pages/main/settings/about");
    const { QuitDialog } = await import("../src/pages/main/run/quit");
    const { Setting } = await import("../src/ui/setting");
    const Rows = () => useAbout().map((row, at) => <Setting key={at} {...row} />);
    vi.useFakeTimers();
    render(
        <>
            <Rows />
            <UpdateBanner />
            <QuitDialog />
        </>,
    );
    await pass(4000);
}

beforeEach(() => {
    program = new Program();
    program.answers = {
        agent_active_runs: () => [],
        install_kind: () => "linux",
        update_download_page: () => "https://updates.test/download",
        update_feed_version: refuse("offline"),
        "plugin:app|version": () => "0.2.26",
        "plugin:updater|check": () => ({ version: "0.3.0", notes: " Starts faster. " }),
    };
});
afterEach(() => {
    cleanup();
    vi.useRealTimers();
});

test("an update is offered, downloaded once, and ends in a restart", async () => {
    let installed = () => {};
    program.answers["plugin:updater|download_and_install"] = () => new Promise((done) => (installed = done));
    program.answers["plugin:process|restart"] = refuse("busy");
    await start();
    expect(banner()!.textContent).toContain("Zuze Vuvurar v0.3.0 is available");
    await press("What's new");
    expect(screen.getByRole("dialog").textContent).toMatch(/What's new in v0.3.0.*Starts faster/);
    await press("Close");

    const { install } = await import("../src/pages/main/updates/update");
    await press("Update & restart");
    await act(install);
    expect(program.called("plugin:updater|download_and_install")).toHaveLength(1);
    expect(program.called("analytics_track")).toEqual([
        { name: "update_install", params: { to_version: "0.3.0" } },
    ]);
    program.emit("update-progress", { event: "Progress", chunkLength: 1_572_864 });
    expect(banner()!.textContent).toContain("Downloading… 1.5 MB");
    program.emit("update-progress", { event: "Started", contentLength: 4 * 1_572_864 });
    expect(banner()!.textContent).toContain("Downloading… 25%");
    expect(screen.queryByText(/Not now|^Check for updates/)).toBeNull();

    program.emit("update-progress", { event: "Finished" });
    await pass(61 * minutes);
    expect(checks()).toBe(1);
    expect(banner()!.textContent).toContain("Installing…");
    installed();
    await pass();
    expect(banner()!.textContent).toContain("Restart failed: busy. Quit and reopen Zuze Vuvurar to finish.");
    await press("Restart to finish");
    expect(program.called("plugin:process|restart")).toHaveLength(2);
});

test("the restart waits for the user while it would cost a task or an unsaved text", async () => {
    program.answers.agent_active_runs = () => ["main:1"];
    await start();
    await press("Update & restart");
    await press("Keep working", screen.getByRole("dialog"));
    expect(program.called("plugin:process|restart")).toEqual([]);

    const { unsaved } = await import("../src/pages/main/dock/viewer/unsaved");
    const restartAnyway = async () => {
        await press("Restart to finish");
        await press("Stop and restart", screen.getByRole("dialog"));
    };
    unsaved.set({ name: "shop.py", focus: () => {}, save: async () => true, discard: () => {} });
    await restartAnyway();
    expect(program.called("plugin:process|restart")).toEqual([]);
    unsaved.set(null);
    await restartAnyway();
    expect(program.called("plugin:process|restart")).toHaveLength(1);
});

test("a failed installation can be tried again, or put off until a later version comes", async () => {
    program.answers["plugin:updater|download_and_install"] = refuse("");
    await start();
    await press("Update & restart");
    expect(banner()!.textContent).toContain("The update couldn't be installed: Unknown error");
    await press("Try again");
    expect(program.called("plugin:updater|download_and_install")).toHaveLength(2);

    await press("Not now");
    expect(banner()).toBeNull();
    expect(localStorage.getItem("vedid-av-update-dismissed")).toBe("0.3.0");
    await pass(60 * minutes);
    expect(banner()).toBeNull();
    screen.getByText("Update & restart"); // still in the settings
    program.answers["plugin:updater|check"] = () => ({ version: "0.3.1", notes: "" });
    await pass(60 * minutes);
    expect(banner()!.textContent).toContain("v0.3.1");
});

test.each([
    ["v0.2.27", true],
    ["0.3", true],
    ["0.2.26+build", false],
    ["0.2.9", false],
])("when the updater fails and the feed has %s, the website is offered: %s", async (version, offered) => {
    program.answers["plugin:updater|check"] = refuse("no key");
    program.answers.update_feed_version = () => version;
    await start();
    expect(banner() !== null).toBe(offered);
    if (!offered) return;
    await press("Download update");
    expect(program.called("plugin:opener|open_url")).toEqual([{ url: "https://updates.test/download" }]);
    expect(program.called("plugin:updater|download_and_install")).toEqual([]);
});

test("an offer stays in its place while the window that gets the focus looks again", async () => {
    await start();
    program.answers["plugin:updater|check"] = () => new Promise(() => {});
    await pass(11 * minutes);
    fireEvent.focus(window);
    await pass();
    expect(checks()).toBe(2);
    expect(banner()!.textContent).toContain("Update & restart");
});

test("a package is left to the package manager", async () => {
    program.answers.install_kind = () => "package";
    await start();
    expect(banner()!.textContent).toContain("package manager");
    expect(screen.queryByText("Update & restart")).toBeNull();
});

test("only a check that the user asked for tells of its failure", async () => {
    program.answers["plugin:updater|check"] = refuse("offline");
    await start();
    expect(screen.queryByRole("alert")).toBeNull();
    await press("Check for updates");
    expect(screen.getByRole("alert").textContent).toBe("Couldn't check for updates: offline");
});

test("it checks at the start, after a while away and hourly, unless that is switched off", async () => {
    program.answers["plugin:updater|check"] = () => null;
    const focusAfter = async (time: number) => {
        await pass(time);
        fireEvent.focus(window);
        await pass();
        return checks();
    };
    await start();
    screen.getByText("You're up to date.");
    expect(await focusAfter(9 * minutes)).toBe(1);
    expect(await focusAfter(2 * minutes)).toBe(2);
    await pass(50 * minutes);
    expect(checks()).toBe(3);

    fireEvent.click(screen.getByRole("switch"));
    expect(localStorage.getItem("vedid-av-update-auto")).toBe("off");
    expect(await focusAfter(120 * minutes)).toBe(3);
    await press("Check for updates");
    expect(checks()).toBe(4);
    fireEvent.click(screen.getByRole("switch"));
    await pass();
    expect(checks()).toBe(5);
});
