// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { ResearchConfigView, ResearchProgress } from "../src/native/own-model";
import { prepareWindow, Program } from "./program";

prepareWindow();

let program: Program;
const user = userEvent.setup();
const config: ResearchConfigView = {
    kaggle_username: "ana",
    has_kaggle_token: true,
    kaggle_token_hint: "…1234",
    has_hf_token: false,
    kernel_slug: "zizo-research-model",
    preset: "quality",
    idle_minutes: 240,
    max_minutes: 240,
    auto_start: true,
    thinking: false,
    chat_model: "gemini",
    enabled: true,
    agent_tool: true,
    temperature: 0.7,
    top_p: 0.9,
    max_answer_tokens: 0,
    system_prompt: "",
    context_tokens: 0,
    has_server: false,
};
const off: ResearchProgress = {
    state: "off",
    message: "",
    log: [],
    elapsed_secs: 0,
    latency_ms: null,
    model: null,
    configured: true,
};

beforeEach(async () => {
    program = new Program();
    program.answers = {
        research_config_get: () => config,
        research_config_set: () => config,
        research_status: () => off,
    };
    const { useOwnModelRows } = await import("../src/pages/main/own-model/rows");
    const { DirectChat } = await import("../src/pages/main/own-model/direct-chat-view");
    const { Setting } = await import("../src/ui/setting");
    const Rows = () => useOwnModelRows().map((row) => <Setting key={row.name} {...row} />);
    render(
        <>
            <Rows />
            <DirectChat />
        </>,
    );
    await screen.findByRole("button", { name: "Start" });
});
afterEach(cleanup);

test("a number shows what the program has made of it, and a token is not shown again", async () => {
    const minutes = screen.getByLabelText<HTMLInputElement>("Sleep when not used for");
    await user.type(minutes, "0.4{Enter}");
    await waitFor(() => expect(minutes.value).toBe("240"));

    const token = screen.getByLabelText<HTMLInputElement>("Kaggle token");
    await user.type(token, "secret{Enter}");
    expect([token.value, token.placeholder]).toEqual(["", "Set …1234"]);
    await user.click(screen.getByRole("button", { name: "Remove" }));
    expect(program.called("research_config_set")).toEqual([
        { update: { idle_minutes: 2400 } },
        { update: { kaggle_token: "secret" } },
        { update: { kaggle_token: "" } },
    ]);
});

test("a start shows its log and can be stopped", async () => {
    program.emit("research-progress", { ...off, state: "starting", log: ["one", "two"], elapsed_secs: 605 });
    expect(screen.getByRole("log").textContent).toBe("one\ntwo");
    expect(screen.getByText(/^10:/)).toBeTruthy();
    await user.click(screen.getByRole("button", { name: "Stop" }));
    expect(program.called("research_stop")).toHaveLength(1);
});

test("a turn tells of a wake-up that began before it was drawn, and the next one does not", async () => {
    const { followingWakeUp, WakeUp } = await import("../src/pages/main/own-model/wake-up");
    let answer = (_: string) => {};
    const reply = followingWakeUp(() => new Promise<string>((resolve) => (answer = resolve)));
    program.emit("research-delta", { id: "main-chat", kind: "status", text: "It is asleep" });
    render(<WakeUp />);
    screen.getByText("It is asleep");
    await act(() => (answer("Here"), reply));
    expect(screen.queryByText("It is asleep")).toBeNull();
});

test("a chat shows its own pieces, keeps them when it is stopped, and goes on from there", async () => {
    let stop = () => {};
    program.answers.research_chat = () => new Promise((_, reject) => (stop = () => reject("Stopped.")));
    program.answers.research_cancel = () => stop();
    const field = screen.getByLabelText("Question for your model");
    await user.type(field, "Why?{Enter}");
    const { id } = program.called("research_chat")[0] as { id: string };
    program.emit("research-delta", { id: "main-chat", kind: "content", text: "Not " });
    program.emit("research-delta", { id, kind: "content", text: "Be" });
    program.emit("research-delta", { id, kind: "content", text: "cause" });
    await user.click(screen.getByRole("button", { name: "Stop" }));
    expect((await screen.findByRole("alert")).textContent).toBe("Stopped.");
    expect(screen.getByText("Because")).toBeTruthy();

    await user.type(field, "And?{Enter}");
    expect(program.called("research_chat")[1]).toMatchObject({
        messages: [{ content: "Why?" }, { role: "assistant", content: "Because" }, { content: "And?" }],
    });
});
