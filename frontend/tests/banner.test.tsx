// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, describe, expect, test } from "vitest";

import { Banner } from "../src/pages/shield/banner";
import { step } from "../src/pages/shield/step";
import { Program } from "./program";

describe("the step that the banner shows", () => {
    const pausing = "Waiting for you to finish with the mouse";
    test.each([
        ["a text that just fits", "tool", "x".repeat(72), "x".repeat(72), false],
        ["a longer one", "tool", "x".repeat(73), `${"x".repeat(71)}…`, false],
        ["pictures count as one character", "tool", "🙂".repeat(72), "🙂".repeat(72), false],
        ["white space", "tool", "  Opening\n\n the   file ", "Opening the file", false],
        ["no text", "tool-result", " \n", "Checking the result", false],
        ["no text of an unknown kind", "phase-summary", "", "Working", false],
        ["Zizo waits for the user", "thinking", pausing, pausing, true],
        ["only a thought tells of waiting", "tool", pausing, pausing, false],
        ["another task is in the way", "thinking", "Waiting for your run", "Waiting for your run", false],
        ["two sentences", "thinking", "Waiting. Then you see it", "Waiting. Then you see it", false],
    ])("%s", (_case, kind, message, text, paused) => {
        expect(step(kind, message)).toEqual({ kind, text, paused });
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

    const tell = (source: string, kind: string, message: string, request_id?: string) =>
        program.emit("agent-progress", { source, kind, message, request_id });

    test("shows how far the plan of the run has come", () => {
        const place = () => screen.queryByRole("img", { name: /^Step/ })?.getAttribute("aria-label");
        tell("main:1", "plan", "Plan: ✓ Read the names → Write the letters · Print them");
        expect(shown()).toMatch(/working(Write the letters)$/);
        tell("sub:main-1:1.1:worker", "tool", "Writing a.txt");
        expect(place()).toBe("Step 2 of 3");
        tell("main:2", "tool", "find_elements");
        expect(shown()).toContain("Finding controls");
        expect(place()).toBeUndefined();
        tell("main:1", "tool", "Pressing enter");
        expect(place()).toBe("Step 2 of 3");
        tell("main:1", "plan", "Understanding your request…");
        expect(place()).toBeUndefined();
    });

    test("leads to a question for as long as it waits", async () => {
        tell("main:1", "tool", "$ lp letters.pdf");
        tell("main:1", "confirm", "Print them?", "q1");
        expect(shown()).toBe("Zizo asksPrint them?");
        await userEvent.click(screen.getByRole("button", { name: "Answer" }));
        expect(program.toldOthers).toEqual([["main", "show-question", "q1"]]);
        program.emit("question-answered", "q1");
        expect(shown()).toBe("Zizo is working$ lp letters.pdf");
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
