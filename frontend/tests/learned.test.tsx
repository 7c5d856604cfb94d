// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { MemoryEntry } from "../src/native/records";
import { prepareWindow, Program } from "./program";

prepareWindow();

let program: Program;
let known: MemoryEntry[];
const user = userEvent.setup();
const fact = (id: string, scope: string): MemoryEntry => ({
    id,
    scope,
    kind: "fact",
    text: `text of ${id}`,
    uses: 1,
    created: 0,
    updated: 0,
});

beforeEach(async () => {
    known = [fact("a", "global"), fact("b", "/shop"), fact("c", "/shop")];
    program = new Program();
    program.answers = { agent_memory_list: () => known };
    const { useLearned } = await import("../src/pages/main/settings/learned");
    const { Setting } = await import("../src/ui/setting");
    const Rows = () => useLearned().map((row) => <Setting key={row.name} {...row} />);
    render(<Rows />);
    await screen.findByText("text of a");
});
afterEach(cleanup);

test("a fact is forgotten at once, and shows again when it could not be", async () => {
    const forgetOfB = () => screen.getAllByRole("button", { name: "Forget" })[1]!;
    program.answers.agent_memory_forget = () => Promise.reject("The disk is full.");
    await user.click(forgetOfB());
    await screen.findByText("text of b");

    program.answers.agent_memory_forget = () => true;
    await user.click(forgetOfB());
    expect(screen.queryByText("text of b")).toBeNull();
    expect(program.called("agent_memory_forget")).toEqual([{ id: "b" }, { id: "b" }]);
    expect(screen.getByText("text of c")).toBeTruthy();
});

test("everything is forgotten only after a question", async () => {
    await user.click(screen.getByRole("button", { name: "Forget everything" }));
    expect(program.called("agent_memory_clear")).toEqual([]);
    await user.click(screen.getAllByRole("button", { name: "Forget everything" })[1]!);
    expect(program.called("agent_memory_clear")).toHaveLength(1);
    expect(screen.getByText("None so far.")).toBeTruthy();
});
