// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, describe, expect, test } from "vitest";

import * as line from "../dev/progress";
import { Banner } from "../src/pages/shield/banner";
import { step } from "../src/pages/shield/step";
import { Program } from "./program";

describe("the step that the banner shows", () => {
    test.each([
        ["a text that just fits", "tool", "x".repeat(72), "x".repeat(72)],
        ["a longer one", "tool", "x".repeat(73), `${"x".repeat(71)}…`],
        ["pictures count as one character", "tool", "🙂".repeat(72), "🙂".repeat(72)],
        ["white space", "tool", "  Opening\n\n the   file ", "Opening the file"],
        ["no text", "tool-result", " \n", "Checking the result"],
        ["no text of an unknown kind", "phase-summary", "", "Working"],
    ])("%s", (_case, kind, message, text) => {
        expect(step(kind, message)).toEqual({ kind, text, paused: false });
    });
});

describe("the banner", () => {
    let program: Program;
    beforeEach(() => {
        program = new Program();
        render(<Banner />);
    });
    afterEach(cleanup);
    const shown = () => screen.getByRole("status").textContent;

    test("follows the runs that name themselves", () => {
        expect(shown()).toContain("Starting…");
        program.emit("shield-show", { source: "main", task: "Save the letters" });
        expect(shown()).toContain("Task: Save the letters");
        program.emit("agent-progress", { source: "main", kind: "tool", message: "Opening the file" });
        program.emit("agent-progress", { source: "", kind: "tool", message: "Nobody said this" });
        expect(shown()).toContain("Opening the file");
        program.emit("agent-progress", { source: "main", kind: "done", message: "All letters are saved" });
        expect(shown()).toMatch(/Done$/);
    });

    const tell = (source: string, told: line.Line) => program.emit("agent-progress", { source, ...told });

    test("shows how far the plan of the run has come", () => {
        const place = () => screen.queryByRole("img", { name: /^Step/ })?.getAttribute("aria-label");
        tell("main:1", line.plan(1, "Read the names", "Write the letters", "Print them"));
        expect(shown()).toMatch(/working(Write the letters)$/);
        tell("sub:main-1:1.1:worker", line.calls("write_file", "Writing a.txt"));
        expect(place()).toBe("Step 2 of 3");
        tell("main:2", line.calls("find_elements", "find_elements"));
        expect(shown()).toContain("Finding controls");
        expect(place()).toBeUndefined();
        tell("main:1", line.calls("wait", "Waiting 5s"));
        expect(shown()).toMatch(/working(Write the letters)$/);
        expect(place()).toBe("Step 2 of 3");
        tell("main:1", line.begins);
        expect(place()).toBeUndefined();
    });

    test("says that it waits for the user only when it does", () => {
        tell("main:1", line.says("Waiting for you to decide"));
        expect(shown()).not.toContain("to finish…");
        tell("main:1", line.status("Waiting", { remark: "waits_for_user" }));
        expect(shown()).toContain("Waiting for you to finish…");
    });

    test.each([
        ["main:1", "main"],
        ["overlay:1", "overlay"],
        ["copilot", "copilot"],
    ])("leads to a question of %s for as long as it waits", async (source, window) => {
        tell(source, line.runs("lp letters.pdf"));
        tell(source, line.asks("q1", "Print them?"));
        tell("main:9", line.runs("make")); // another one goes on
        expect(shown()).toBe("Zizo asksGo ahead? Print them?");
        await userEvent.click(screen.getByRole("button", { name: "Answer" }));
        expect(program.toldOthers).toEqual([[window, "show-question", "q1"]]);
        program.emit("question-answered", "q1");
        expect(shown()).toBe("Zizo is working$ make");
    });

    test("says how many runs its key stops", () => {
        const key = () => screen.getByRole("button", { name: /^Stop/ }).textContent;
        tell("main:1", line.runs("make"));
        tell("sub:main-1:1.1:worker", line.runs("make test"));
        expect(key()).toBe("StopEsc");
        tell("main:2", line.runs("lp letters.pdf"));
        tell("overlay:1", line.says("I look"));
        expect(key()).toBe("Stop all 3Esc");
        tell("main:2", line.ends("done"));
        tell("overlay:1", line.ends("stopped"));
        expect(key()).toBe("StopEsc");
        program.emit("shield-escape", false);
        expect(key()).toBe("Stop");
        expect(screen.getByRole("button", { name: /^Hide/ }).getAttribute("aria-label")).not.toContain("Esc");
    });

    test("stops all runs and says so before they have ended", async () => {
        program.answers.agent_cancel_all = () => Promise.reject("No run is active.");
        await userEvent.click(screen.getByRole("button", { name: /^Stop/ }));
        expect(program.called("agent_cancel_all")).toHaveLength(1);
        expect(shown()).toContain("Stopping…");
    });

    test("hides only itself", async () => {
        await userEvent.click(screen.getByRole("button", { name: /^Hide/ }));
        expect(program.calls).toEqual([["plugin:window|hide"]]);
    });
});
