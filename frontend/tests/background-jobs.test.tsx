// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";

import type { JobSummary } from "../src/native/records";
import { prepareWindow, Program } from "./program";

prepareWindow();
afterEach(cleanup);

test("jobs and their output are followed, and a running one can be stopped", async () => {
    const { Jobs } = await import("../src/pages/main/agents/jobs");
    const program = new Program();
    const user = userEvent.setup();
    const job: JobSummary = {
        job_id: "j1",
        name: "server",
        command: "npm run dev",
        cwd: "/",
        pid: 1,
        running: true,
        exit_code: null,
        seconds: 61,
        source: "main",
        unread_bytes: 0,
    };
    let output = "";
    program.answers = {
        agent_jobs_list: () => [{ ...job }],
        agent_job_output: () => output,
        agent_job_stop: () => void Object.assign(job, { running: false, exit_code: -1 }),
    };

    render(<Jobs shown />);
    await screen.findByText("Running for 1 min");
    await user.click(screen.getByRole("button", { name: "Show output" }));
    await screen.findByText("No output yet");
    output = "ready";
    await screen.findByText("ready");

    await user.click(screen.getByRole("button", { name: "Stop" }));
    await screen.findByText("Stopped");
    expect(program.called("agent_job_stop")).toEqual([{ jobId: "j1" }]);
    expect(screen.queryByRole("button", { name: "Stop" })).toBeNull();
});
