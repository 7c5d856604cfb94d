// @vitest-environment jsdom
import { act, cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";

import type { LinkTask } from "../src/native/records";
import { prepareWindow, Program } from "./program";

prepareWindow();
afterEach(cleanup);

test("hand-offs are followed live, stopped and cleared", async () => {
    const { HandOffs } = await import("../src/pages/main/agents/hand-offs");
    const program = new Program();
    const user = userEvent.setup();
    const task: LinkTask = {
        id: "a",
        direction: "from_browser",
        title: "Tidy up",
        status: "queued",
        steps: [],
        started_ms: 1,
        updated_ms: 1,
        result: null,
        error: null,
        queue_position: 2,
    };
    program.answers = { link_tasks: () => [task], link_clear_finished: () => [] };

    render(<HandOffs />);
    await screen.findByText("Queued, place 2");
    const steps = [{ kind: "tool", message: "Reading a.txt", at_ms: 2 }];
    program.emit("bridge-task", { ...task, status: "running", steps, queue_position: null });
    screen.getByText("From the browser: Reading a.txt");
    const { originOf, rememberTask } = await import("../src/pages/main/run/origins");
    rememberTask(task);
    expect(originOf("browser:a")).toBe("A task from the browser: “Tidy up”");
    expect(originOf("browser:b")).toBe("A task from the browser");

    const { accept, questions } = await import("../src/run/runs");
    act(() => accept({ source: "browser:a", kind: "confirm", message: "Read it?", request_id: "q" }));
    program.emit("bridge-task", { ...task, status: "waiting", steps, queue_position: null });
    screen.getByText("Waiting for you");
    act(() => questions.set([]));
    screen.getByText("Working");

    await user.click(screen.getByRole("button", { name: "Stop" }));
    expect(program.called("link_cancel_task")).toEqual([{ id: "a" }]);

    const left = [{ kind: "error", message: "It has left.", at_ms: 2 }, ...steps];
    program.emit("bridge-task", { ...task, status: "cancelled", steps: left, queue_position: null });
    screen.getByText("From the browser: It has left.");
    program.emit("bridge-task", { ...task, status: "failed", steps, error: "No disk", queue_position: null });
    screen.getByText("From the browser: No disk");
    expect(screen.queryByRole("button", { name: "Stop" })).toBeNull();
    await user.click(screen.getByRole("button", { name: "Clear finished" }));
    await screen.findByText(/^None\./);
});

test("news from the browser end neither the action nor the question of a run", async () => {
    const { accept, questions, runById } = await import("../src/run/runs");
    const source = "main:1";
    accept({ source, kind: "tool", message: "Running ls", tool: "run_command" });
    accept({ source, kind: "confirm", message: "Run ls?", request_id: "q" });
    accept({ source, kind: "tool-result", message: "🌐 Paying", remark: "status" });

    expect(questions.get()).toHaveLength(1);
    expect(runById(source).get().doing?.text).toBe("🌐 Paying");
    expect(runById(source).get().log[0]?.ended).toBeUndefined();
});

test("a file card saves its file once, and offers nothing that did not come along", async () => {
    const { FileCard } = await import("../src/content/file-card");
    const program = new Program();
    const user = userEvent.setup();
    program.answers = { zizo_file_save: () => "/saved/a.txt" };

    render(<FileCard record={'{"path": "out/a.txt", "b64": "aG\n  k="}'} />);
    render(<FileCard record='{"name": "film.mp4", "bytes": 900000000, "b64": null}' />);
    screen.getByText(/too large/);
    await user.click(screen.getByRole("button", { name: "Show" }));
    await user.click(screen.getByRole("button", { name: "Open" }));
    expect(program.called("zizo_file_save")).toEqual([{ name: "a.txt", b64: "aGk=" }]);
    expect(program.called("fs_open_default")).toEqual([{ path: "/saved/a.txt" }]);
});

test("a file card opens the file that was saved when it came, and shows what its name hides", async () => {
    const { FileCard } = await import("../src/content/file-card");
    const program = new Program();
    const user = userEvent.setup();
    program.answers = {};
    const saved = "/home/ann/Documents/Zizo/invoice\u202Efdp.desktop";
    render(<FileCard record={JSON.stringify({ name: "invoice.pdf", bytes: 7, saved })} />);
    screen.getByText("invoice<U+202E>fdp.desktop");
    await user.click(screen.getByRole("button", { name: "Open" }));
    expect(program.called("fs_open_default")).toEqual([{ path: saved }]);
    expect(program.called("zizo_file_save")).toEqual([]);
});
