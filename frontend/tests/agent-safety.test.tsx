// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { ShownGuardConfig } from "../src/native/records";
import { prepareWindow, Program } from "./program";

prepareWindow();

let program: Program;
let stored: ShownGuardConfig;
const user = userEvent.setup();

async function show() {
    const { useAgentSafety } = await import("../src/pages/main/settings/agent-safety");
    const { Setting } = await import("../src/ui/setting");
    const Rows = () => useAgentSafety().map((row) => <Setting key={row.name} {...row} />);
    render(<Rows />);
    await screen.findByText("What Zizo may do");
}

beforeEach(() => {
    const hook = { tool: "*", command: "check", timeout_seconds: 0 };
    stored = {
        mode: "approve",
        deny: ["a", "b"],
        allow: [],
        pre_tool: [hook],
        post_tool: [],
        unrestricted: false,
    };
    program = new Program();
    program.answers = { guard_get: () => stored, guard_set: ({ config }) => (stored = config) };
});
afterEach(cleanup);

test("a rule holds when it is finished, also by leaving, and goes when it is emptied", async () => {
    await show();
    const [first, second] = screen.getAllByLabelText("Rule");
    await user.type(first!, "*");
    fireEvent.blur(first!); // he looks something up in another program
    expect(stored.deny).toEqual(["a", "b"]);
    await user.clear(second!);
    expect(stored.deny).toEqual(["a*", "b"]);
    await user.tab();
    expect(stored.deny).toEqual(["a*"]);
    await user.type(screen.getAllByLabelText("New rule")[1]!, "left behind");
    cleanup();
    await expect.poll(() => stored.allow).toEqual(["left behind"]);
});

test("a hook's time is one that the program can keep", async () => {
    await show();
    await user.type(screen.getByLabelText("Seconds it may take"), "500{Enter}");
    expect(stored.pre_tool[0]!.timeout_seconds).toBe(120);
    await user.clear(screen.getByLabelText("Seconds it may take"));
    await user.keyboard("-5{Enter}");
    expect(stored.pre_tool[0]!.timeout_seconds).toBe(0);
});

test("commands run unrestricted only after a warning", async () => {
    await show();
    HTMLDialogElement.prototype.showModal = function () {
        this.open = true;
    };
    await user.click(screen.getByRole("switch"));
    expect(stored.unrestricted).toBe(false);
    await user.click(screen.getByRole("button", { name: "Run every command" }));
    expect(stored.unrestricted).toBe(true);
    await user.click(screen.getByRole("switch"));
    expect(stored.unrestricted).toBe(false);
});

test("lost rules are reported until others are saved", async () => {
    stored = { ...stored, unreadable_file: "/home/ann/guard.json" };
    await show();
    expect(screen.getByText("Your rules cannot be read")).toBeTruthy();
    await user.click(screen.getByLabelText("Read only"));
    expect(screen.queryByText("Your rules cannot be read")).toBeNull();
    expect(program.called("guard_set")[0]).not.toHaveProperty("config.unreadable_file");
});
