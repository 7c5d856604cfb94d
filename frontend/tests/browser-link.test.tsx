// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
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

test("the file of an earlier answer is saved once while it is there, also for a later start", async () => {
    const { FileCard } = await import("../src/content/file-card");
    const program = new Program();
    const user = userEvent.setup();
    const there = new Set<string>();
    let count = 0;
    program.answers = {
        fs_mentioned_files: ({ paths }) =>
            paths
                .filter((path) => there.has(path))
                .map((path) => ({ written: path, path, is_dir: false, is_own: true, size: 2 })),
        zizo_file_save: ({ name }) => {
            const path = `/saved/${++count}-${name}`;
            there.add(path);
            return path;
        },
    };
    const opened = async (record: string) => {
        const { unmount } = render(<FileCard record={record} />);
        await user.dblClick(screen.getByRole("button", { name: "Open" }));
        await waitFor(() => expect(program.called("fs_open_default")).toHaveLength(2));
        const paths = program.called("fs_open_default").map((args) => (args as { path: string }).path);
        program.calls.length = 0;
        unmount();
        return [...new Set(paths)];
    };
    const record = '{"path": "out/a.txt", "b64": "aG\n  k="}';

    expect(await opened(record)).toEqual(["/saved/1-a.txt"]);
    expect(await opened(record)).toEqual(["/saved/1-a.txt"]);
    expect(await opened('{"name": "a.txt", "b64": "aGo="}')).toEqual(["/saved/2-a.txt"]);
    there.delete("/saved/1-a.txt");
    expect(await opened(record)).toEqual(["/saved/3-a.txt"]);
});

test("a file card offers nothing that did not come along", async () => {
    const { FileCard } = await import("../src/content/file-card");
    render(<FileCard record='{"name": "film.mp4", "bytes": 900000000, "b64": null}' />);
    screen.getByText(/too large/);
    expect(screen.queryByRole("button")).toBeNull();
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
