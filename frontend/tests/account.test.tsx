// @vitest-environment jsdom
import { act, cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { prepareWindow, Program, signedIn } from "./program";

prepareWindow();

let program: Program;
let kept: { profile: object; memories: { id: string; text: string }[] };
const user = userEvent.setup();

beforeEach(async () => {
    kept = {
        profile: { about: "Baker", from: "another device" },
        memories: [
            { id: "a/1", text: "Has a cat" },
            { id: "b", text: "Likes tea" },
        ],
    };
    program = new Program();
    program.answers = {
        ...signedIn(),
        memory_api: ({ method, path, body }) => {
            if (path === "/api/profile" && method === "PUT") Object.assign(kept, body);
            if (path === "/api/memory" && method === "POST")
                kept.memories = [{ id: "new", ...(body as { text: string }) }, ...kept.memories];
            if (method === "DELETE")
                kept.memories = kept.memories.filter(
                    ({ id }) => path !== `/api/memory/${encodeURIComponent(id)}`,
                );
            return { ...kept, enabled: true };
        },
    };
    await show();
});
afterEach(cleanup);

async function show() {
    const { startSession } = await import("../src/pages/main/account/session");
    const { useAccount } = await import("../src/pages/main/settings/account");
    const { Setting } = await import("../src/ui/setting");
    const { Notices } = await import("../src/ui/notices");
    const Rows = () => useAccount().map((row) => <Setting key={row.name} {...row} />);
    render(
        <>
            <Rows />
            <Notices />
        </>,
    );
    await act(startSession);
    await screen.findByText("What Zizo remembers");
}

const notes = () => screen.getAllByLabelText<HTMLInputElement>("Note").map(({ value }) => value);

test("what the user says about himself is kept beside what other devices know", async () => {
    await user.type(screen.getByLabelText("What Zizo calls you"), "Ana{Enter}");
    await expect.poll(() => kept.profile).toEqual({ name: "Ana", about: "Baker", from: "another device" });
});

test("notes are added, and go one by one", async () => {
    await user.type(screen.getByLabelText("New note"), "Runs far{Enter}");
    await expect.poll(notes).toEqual(["Runs far", "Has a cat", "Likes tea"]);
    await user.click(screen.getAllByRole("button", { name: "Remove" })[1]!);
    expect(notes()).toEqual(["Runs far", "Likes tea"]);
    await expect.poll(() => kept.memories.map(({ id }) => id)).toEqual(["new", "b"]);
});

test("a note that could not be deleted shows again, with the reason", async () => {
    const works = program.answers.memory_api!;
    program.answers.memory_api = (args) =>
        args.method === "DELETE" ? Promise.reject("Account sync failed (500)") : works(args);
    await user.click(screen.getAllByRole("button", { name: "Remove" })[0]!);
    expect((await screen.findByRole("alert")).textContent).toBe("Account sync failed (500)");
    await expect.poll(notes).toEqual(["Has a cat", "Likes tea"]);
});

test("a text about the user is saved as he wrote it, however quickly he or the program leaves", async () => {
    cleanup();
    kept.profile = {};
    await show();
    await user.type(screen.getByRole("textbox", { name: "About you" }), "Sails a lot");
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", false); // or all that it puts off would be done at once
    (document.activeElement as HTMLElement).blur();
    await Promise.resolve();
    vi.unstubAllGlobals();
    cleanup(); // another section takes its place
    await show();
    expect(kept.profile).toEqual({ about: "Sails a lot" });

    const backend = program.answers.memory_api!;
    program.answers.memory_api = () => Promise.reject("Zuze Vuvurar is closing.");
    await user.type(screen.getByRole("textbox", { name: "How you like answers" }), "Short");
    await act(async () => program.emit("closing", null));
    const body = { profile: { about: "Sails a lot", style: "Short" } };
    expect(program.called("memory_api")).toContainEqual({ method: "PUT", path: "/api/profile", body });
    cleanup();
    vi.resetModules();
    program.answers.memory_api = backend;
    await show();
    await expect.poll(() => kept.profile).toEqual({ about: "Sails a lot", style: "Short" });
});

test("a text about the user that is refused stays where he wrote it, until it is taken", async () => {
    const works = program.answers.memory_api!;
    program.answers.memory_api = (args) =>
        args.method === "PUT" ? Promise.reject("Account sync failed (507)") : works(args);
    const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "About you" });
    await user.type(field(), " and sailor");
    await user.tab();
    await screen.findByText("Account sync failed (507)");
    cleanup(); // another section takes its place
    await show();
    await screen.findByText("Account sync failed (507)"); // tried again
    expect(field().value).toBe("Baker and sailor");
    program.answers.memory_api = works;
    cleanup();
    await show();
    await expect.poll(() => kept.profile).toEqual({ about: "Baker and sailor", from: "another device" });
});

test("what could not be loaded says why, and comes with the next try", async () => {
    const works = program.answers.memory_api!;
    program.answers.memory_api = () => Promise.reject("Account sync failed (503)");
    const { accept } = await import("../src/pages/main/account/session");
    program.answers.account_picture = () => "data:image/png;base64,AA==";
    const ben = {
        id: "ben",
        name: "Ben",
        email: "ben@example.org",
        picture: "https://example.org/b",
        plan: "Pro",
    };
    act(() => accept({ signed_in: true, user: ben }));
    await screen.findByText("Account sync failed (503)");
    expect(screen.getByText("ben@example.org, Pro")).toBeTruthy();
    expect(document.querySelector("img")!.src).toBe("data:image/png;base64,AA==");
    program.answers.memory_api = works;
    await user.click(screen.getByRole("button", { name: "Try again" }));
    await screen.findByText("What Zizo remembers");
});

test("what was typed waits for the user who typed it", async () => {
    const { accept, signOut } = await import("../src/pages/main/account/session");
    const { conversationOf } = await import("../src/pages/main/chat/conversation");
    const { followOwner } = await import("../src/pages/main/chat/unsent");
    const { changeTab, openTab, openTabs } = await import("../src/pages/main/tabs");
    followOwner();
    const typed = () => openTabs().map(({ id }) => conversationOf(id).draft.get());
    const signInAs = (id: string) =>
        act(() =>
            accept({ signed_in: true, user: { id, name: null, email: null, picture: null, plan: null } }),
        );

    const { ask, exchanges } = await import("../src/pages/main/own-model/direct-chat");
    await act(() => ask("Am I ill?"));
    const tab = openTab("chat", "Trip", "c1");
    changeTab(tab, { mode: "agent", project: "/trip" });
    conversationOf(tab).draft.set("Dear Bob");
    await act(signOut);
    expect(typed()).toEqual([""]);
    signInAs("ben");
    expect(typed()).toEqual([""]);
    expect(exchanges.get()).toEqual([]);
    signInAs("ana");
    expect(typed()).toContain("Dear Bob");
    expect(openTabs().at(-1)).toMatchObject({
        subject: "c1",
        title: "Trip",
        mode: "agent",
        project: "/trip",
    });
});
