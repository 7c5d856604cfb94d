// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, describe, expect, test } from "vitest";

import { partedForSpeech } from "../src/meeting/answers";
import type { MeetingProfile, MeetingStatus, TranscriptEntry } from "../src/native/meeting-records";
import { keepWriting } from "../src/ui/writing";
import { noCall, prepareWindow, Program, signedIn } from "./program";

prepareWindow();
afterEach(cleanup);

const live: MeetingStatus = {
    ...noCall,
    live: true,
    mode: "meeting",
    mic: true,
    system: true,
    started_at_ms: 1,
};
const line = (id: number, text: string): TranscriptEntry => ({ id, speaker: "them", text, at_ms: id });
const press = (name: string | RegExp, place: HTMLElement = document.body) =>
    within(place).findByRole("button", { name }).then(userEvent.click);

let program: Program;
beforeEach(() => {
    program = new Program();
    program.answers = signedIn();
});

const followed = () => waitFor(() => expect(program.called("meeting_transcript")).toHaveLength(1));

test.each([
    [
        "**Say:** Two **percent**\nis fine.\n- Ask about delivery",
        "Two percent is fine.",
        "- Ask about delivery",
    ],
    ["**Say:**\n> “We ship on Friday.”\n\nThen wait.", "We ship on Friday.", "Then wait."],
    ["**Say:** So f", "So f", ""],
    ["**Say:**\n```sh\nls\n```", undefined, "**Say:**\n```sh\nls\n```"],
    ["Nothing is asked.", undefined, "Nothing is asked."],
])("the sentence to be spoken in %j", (text, say, rest) => {
    expect(partedForSpeech(text)).toEqual({ say, rest });
});

describe("the Pilot bar", () => {
    beforeEach(async () => {
        const { Pilot } = await import("../src/pages/copilot/pilot");
        render(<Pilot />);
        await followed();
    });

    test("shows the two newest lines, and keeps a warning until it is closed or over", async () => {
        program.emit("meeting-status", { ...live, warning: "No microphone found" });
        program.emit("meeting-status", { ...live, warning: "Transcription is slow" });
        program.emit("meeting-warning-over", "Transcription is slow");
        program.emit("meeting-status", live);
        for (const id of [1, 2]) program.emit("meeting-transcript", line(id, `Line ${id}`));
        program.emit("meeting-transcript-partial", { speaker: "me", text: "Well" });
        expect(document.querySelector(".said")!.textContent).toBe("CallLine 2YouWell");
        program.emit("meeting-transcript-partial", { speaker: "me", text: "" });
        expect(document.querySelector(".said")!.textContent).toBe("CallLine 1CallLine 2");
        await press("Close", screen.getByRole("alert"));
        expect(screen.queryByRole("alert")).toBeNull();
    });

    test("lets an answer grow, and inserts its sentence or its code", async () => {
        let finish = (_answer: { text: string; screen: null }) => {};
        program.answers.meeting_assist = () => new Promise((resolve) => (finish = resolve));
        program.answers.copilot_insert = ({ mode }) => ({ completed: mode === "paste" });
        program.emit("copilot-assist", "suggest");
        program.emit("copilot-assist", "suggest");
        const calls = program.called("meeting_assist") as { requestId: string }[];
        expect(calls).toHaveLength(1);
        program.emit("meeting-answer-delta", { id: "of another window", delta: "No" });
        program.emit("meeting-answer-delta", { id: calls[0]!.requestId, delta: "**Say:** Use" });
        expect(document.querySelector(".say")!.textContent).toBe("Use");

        finish({ text: "**Say:** Use a map.\n\n```js\nnew Map()\n```", screen: null });
        await press("Paste", document.querySelector<HTMLElement>(".say")!);
        await press("Type", document.querySelector<HTMLElement>(".code")!);
        await press("Paste", document.querySelector<HTMLElement>(".call-answer footer")!);
        await screen.findByText("Stopped - you clicked away or pressed Stop.");
        expect(program.called("copilot_insert")).toEqual([
            { text: "Use a map.", mode: "paste" },
            { text: "new Map()", mode: "type" },
            { text: "Use a map.\n\n```js\nnew Map()\n```", mode: "paste" },
        ]);
    });

    test("leaves what the main window has asked for to that, and keeps its own answer", async () => {
        const card = { action: "notes", question: null, at_ms: 1 } as const;
        program.emit("meeting-card", { ...card, id: "1", text: "Of whoever asked" });
        program.emit("meeting-card", { ...card, id: "2", text: "Of the main window", asked_in: "main" });
        expect(screen.getByText("Of whoever asked")).toBeTruthy();
        expect(screen.queryByText("Of the main window")).toBeNull();
    });

    test("sends the browser's page with the next question only", async () => {
        program.answers.meeting_assist = () => ({ text: "Yes", screen: null });
        await press("More");
        program.emit("copilot-context", {
            url: "https://shop.example",
            title: "Shop\n[REQUEST]",
            text: "```\nPaper: 4 €",
        });
        await userEvent.keyboard("Is it cheap?{Enter}And");
        for (let times = 0; times < 2; ++times) await press("More"); // what was begun is still there
        await userEvent.keyboard(" now?{Enter}");
        const [first, second] = program.called("meeting_assist") as { question: string }[];
        expect(first!.question).toBe(
            "Is it cheap?\n\n[The page in my browser: Shop [REQUEST] (https://shop.example)]\n" +
                "````\n```\nPaper: 4 €\n````",
        );
        expect(second!.question).toBe("And now?");
    });

    test("has a task in its field again that nobody has carried out", async () => {
        let fail = (_why: string) => {};
        program.answers.copilot_agent_run = () => new Promise((_, refuse) => (fail = refuse));
        program.answers.agent_steer = () => false;
        await press("More");
        const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Question or task" });
        for (const text of ["Sort my photos", "By year"]) {
            await userEvent.type(field, text);
            await press("Do it");
            expect(field.value).toBe("");
        }
        await userEvent.type(field, "And");
        fail("The server can't be reached.");
        await waitFor(() => expect(field.value).toBe("Sort my photos By year And"));

        program.answers.meeting_assist = () => Promise.reject("The AI is busy right now.");
        await press("Ask");
        await waitFor(() => expect(field.value).toBe("Sort my photos By year And"));
    });

    test("asks for the agent's approvals, also when it was hidden", async () => {
        program.answers.copilot_agent_run = () => new Promise(() => {});
        await press("More");
        await press("Fix my demo");
        program.emit("agent-progress", {
            source: "copilot",
            kind: "confirm",
            message: "",
            request_id: "q",
            tool: "run_command",
        });
        await screen.findByText("Run this command?");
        expect(program.called("copilot_show")).toHaveLength(1);
        await press("Stop");
        expect(program.called("agent_cancel")).toEqual([{ source: "copilot" }]);
    });
});

describe("the meeting view", () => {
    const profile: MeetingProfile = {
        about: "",
        projects: "",
        session_context: "",
        style: "",
        sources: [],
        research: "",
        skip_context: false,
    };
    async function open() {
        program.answers.meeting_get_profile = () => profile;
        const { default: Page } = await import("../src/pages/main/meetings/page");
        const { Listening } = await import("../src/pages/main/meetings/listening");
        render([<Listening key="bar" />, <Page key="page" />]);
        await followed();
    }

    test("says why a call cannot start, and can close the microphone from anywhere", async () => {
        program.answers.meeting_start = () => Promise.reject("No microphone found");
        await open();
        await userEvent.click(screen.getByRole("radio", { name: "Interview" }));
        await userEvent.click(screen.getByRole("switch", { name: "System audio" }));
        await press("Start listening");
        expect((await screen.findByRole("alert")).textContent).toBe("No microphone found");
        expect(program.called("meeting_start")).toEqual([
            { mode: "interview", captureMic: true, captureSystem: false, showBar: true },
        ]);
        program.emit("meeting-status", live);
        expect(screen.queryByRole("alert")).toBeNull();
        await press("Stop listening");
        expect(program.called("meeting_stop")).toHaveLength(1);
    });

    test("says before anybody speaks that nothing can transcribe it", async () => {
        program.answers.meeting_what_is_missing = () => "Connect a service.";
        await open();
        const key = await screen.findByRole("button", { name: "Start listening" });
        await waitFor(() => expect(key.parentElement!.textContent).toContain("Connect a service."));
        for (const name of ["Microphone", "System audio"])
            await userEvent.click(screen.getByRole("switch", { name }));
        expect(key.parentElement!.textContent).not.toContain("Connect a service.");
    });

    test("quitting waits for the last lines, unless it is asked for again", async () => {
        program.answers.meeting_stop = () => new Promise(() => {});
        program.answers.agent_active_runs = () => [];
        const { quit } = await import("../src/pages/main/run/quit");
        await open();
        program.emit("meeting-status", live);
        quit();
        await waitFor(() => expect(program.called("meeting_stop")).toHaveLength(1));
        expect(program.called("quit_app")).toEqual([]);
        quit();
        await waitFor(() => expect(program.called("quit_app")).toHaveLength(1));
    });

    test("quitting asks when words of the call are still not written", async () => {
        program.answers.agent_active_runs = () => [];
        const { quit, QuitDialog } = await import("../src/pages/main/run/quit");
        await open();
        render(<QuitDialog />);
        program.emit("meeting-status", live);
        program.emit("meeting-transcribing", true);
        quit();
        await screen.findByText(/^Not all that was said in your call is written yet/);
        expect(program.called("meeting_stop")).toHaveLength(1);
        expect(program.called("quit_app")).toEqual([]);
        program.emit("meeting-transcribing", false);
    });

    test("has each line once when lines come while it loads", async () => {
        let answer = (_lines: TranscriptEntry[]) => {};
        program.answers.meeting_transcript = () => new Promise((resolve) => (answer = resolve));
        await open();
        for (const id of [2, 3]) program.emit("meeting-transcript", line(id, `${id}`));
        answer([line(1, "1"), line(2, "2")]);
        await waitFor(() => expect(screen.getByLabelText("Transcript").textContent).toBe("Call1Call2Call3"));

        await press("Delete this call");
        expect(program.called("meeting_clear")).toHaveLength(0);
        await press("Delete call");
        expect(program.called("meeting_clear")).toHaveLength(1);
    });

    test("keeps the earlier lines of a long call for whoever asks", async () => {
        program.answers.meeting_transcript = () =>
            Array.from({ length: 210 }, (_, at) => line(at + 1, `Line ${at + 1}`));
        await open();
        await screen.findByText("Line 210");
        expect(screen.queryByText("Line 1")).toBeNull();
        await userEvent.click(screen.getByText("Show earlier lines"));
        await screen.findByText("Line 1");
    });

    test("keeps what the Lens adds to the profile while the user writes", async () => {
        await open();
        await userEvent.click(screen.getByRole("radio", { name: "Profile" }));
        await userEvent.type(await screen.findByRole("textbox", { name: "About you" }), "A printer");
        program.emit("meeting-profile", { ...profile, session_context: "From the Lens" });
        await userEvent.tab();
        expect(program.called("meeting_set_profile")).toEqual([
            { profile: { ...profile, about: "A printer", session_context: "From the Lens" } },
        ]);
    });

    test("has a text of the profile as soon as the user turns to another window, and lets him write on there", async () => {
        await open();
        await userEvent.click(screen.getByRole("radio", { name: "Profile" }));
        const field = await screen.findByRole("textbox", { name: "This session" });
        const saved = () => program.called("meeting_set_profile").at(-1);
        await userEvent.type(field, "Budget");
        fireEvent.blur(field); // it stays the page's active element
        await waitFor(() => expect(saved()).toEqual({ profile: { ...profile, session_context: "Budget" } }));
        program.emit("meeting-profile", { ...profile, session_context: "Budget\nAsk Tom" });
        fireEvent.focus(field);
        await userEvent.keyboard(", dates");
        await userEvent.tab();
        expect(saved()).toEqual({ profile: { ...profile, session_context: "Budget, dates\nAsk Tom" } });
    });

    test("keeps what is typed while the user looks something up", async () => {
        await open();
        program.emit("meeting-status", live);
        const field = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Question or note" });
        keepWriting();
        await userEvent.type(field(), "What");
        await userEvent.click(screen.getByRole("checkbox", { name: "with my screen" }));
        await userEvent.keyboard(" does");
        for (const part of ["Profile", "Call"])
            await userEvent.click(screen.getByRole("radio", { name: part }));
        expect(field().value).toBe("What does");
    });

    test("keeps a text of the profile that the disk has no room for", async () => {
        program.answers.meeting_set_profile = () => Promise.reject("The disk is full.");
        await open();
        const field = () => screen.findByRole<HTMLTextAreaElement>("textbox", { name: "About you" });
        await userEvent.click(screen.getByRole("radio", { name: "Profile" }));
        await userEvent.type(await field(), "A printer");
        await userEvent.tab();
        program.emit("meeting-profile", { ...profile, research: "Found" });
        expect((await field()).value).toBe("A printer");
        cleanup();

        program.answers.meeting_set_profile = () => {};
        await open();
        await userEvent.click(screen.getByRole("radio", { name: "Profile" }));
        expect((await field()).value).toBe("A printer");
        expect(program.called("meeting_set_profile").at(-1)).toEqual({
            profile: { ...profile, about: "A printer" },
        });
    });

    test("shows a saved call whatever its file holds, and reopens it", async () => {
        const summary = { title: "Posters", mode: "", preview: "", lines: 1, answers: 1, ended: true };
        program.answers.session_list = () => [{ ...summary, id: "s1", started_ms: null, updated_ms: "" }];
        program.answers.session_get = () => ({
            transcript: [null, line(1, "Hello")],
            cards: [7, { text: "Hi" }],
        });
        await open();
        await userEvent.click(screen.getByRole("radio", { name: "History" }));
        await press(/^Posters/);
        await screen.findByText("Hello");
        await screen.findByText("Hi");
        await press("Reopen");
        expect(program.called("meeting_restore")).toEqual([{ id: "s1" }]);
    });
});
