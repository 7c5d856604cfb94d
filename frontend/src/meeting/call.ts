import type { MeetingMode, MeetingStatus, TranscriptEntry } from "../native/meeting-records";
import { invoke, listen, sentence } from "../native/shell";
import { keepText, keptText } from "../ui/kept-text";
import { Store } from "../ui/store";
import { followAnswers, replaceAnswers } from "./answers";

// The call that runs, or ran last. The program holds it; the main window and the Pilot bar both follow it.

export const status = new Store<MeetingStatus>({
    live: false,
    mode: "",
    mic: false,
    system: false,
    started_at_ms: null,
    warning: null,
    streaming: false,
    resumable: false,
});
export const change = new Store<"starting" | "stopping" | null>(null);
export const warnings = new Store<readonly string[]>([]); // each stays until it is closed or no longer true
export const levels = new Store({ mic: 0, system: 0 });
export const transcribing = new Store(false);
export const stillSpeaking = new Store({ them: "", me: "" });

// In sheets, of which only the last one changes: a line in the third hour costs no more than the first.
export type Sheet = readonly TranscriptEntry[];
export const sheets = new Store<readonly Sheet[]>([]);
const linesOnSheet = 50;

function withLine(all: readonly Sheet[], line: TranscriptEntry): readonly Sheet[] {
    const last = all.at(-1);
    return last && last.length < linesOnSheet ? [...all.slice(0, -1), [...last, line]] : [...all, [line]];
}

export const inSheets = (lines: readonly TranscriptEntry[]) => lines.reduce(withLine, []);

function addLine(line: TranscriptEntry) {
    if (line.id > (sheets.get().at(-1)?.at(-1)?.id ?? 0)) sheets.set(withLine(sheets.get(), line));
}

let readings = 0;

async function readLines() {
    const reading = ++readings;
    sheets.set([]);
    const known = await invoke("meeting_transcript");
    if (reading !== readings) return;
    const meanwhile = sheets.get().flat();
    sheets.set(inSheets(known));
    meanwhile.forEach(addLine);
}

export function warn(failure: unknown) {
    const text = sentence(failure);
    warnings.set([...warnings.get().filter((other) => other !== text), text].slice(-3));
}

export const closeWarning = (text: string) => warnings.set(warnings.get().filter((other) => other !== text));

function accept(now: MeetingStatus) {
    if (now.live && !status.get().live) warnings.set([]);
    if (!now.live) levels.set({ mic: 0, system: 0 });
    if (now.warning) warn(now.warning);
    status.set(now);
}

async function catchUp() {
    const before = status.get();
    const now = await invoke("meeting_status");
    if (status.get() === before) accept(now);
    await readLines();
    // Only after the page was loaded anew is there a call already, and its answers are in its file.
    if (now.started_at_ms === null) return;
    const saved = await invoke("session_get", { id: `s${now.started_at_ms}` }).catch(() => null);
    if (saved) replaceAnswers(saved.cards);
}

// From now on this page knows the call. Returns the function that ends it.
export function followCall(): () => void {
    const listening = Promise.all([
        listen("meeting-status", accept),
        listen("meeting-warning-over", closeWarning),
        listen("meeting-transcript", addLine),
        listen("meeting-transcript-partial", ({ speaker, text }) =>
            stillSpeaking.set({ ...stillSpeaking.get(), [speaker]: text }),
        ),
        listen("meeting-transcribing", (now) => transcribing.set(now)),
        listen("meeting-level", ({ mic, system }) => levels.set({ mic: mic ?? 0, system: system ?? 0 })),
        listen("meeting-replaced", ({ cards }) => {
            replaceAnswers(cards);
            stillSpeaking.set({ them: "", me: "" });
            readLines().catch(warn);
        }),
        ...followAnswers(),
    ]);
    listening.then(catchUp).catch(warn);
    return () => void listening.then((stops) => stops.forEach((stop) => stop()));
}

export interface CallSetup {
    mode: MeetingMode;
    captureMic: boolean;
    captureSystem: boolean;
    showBar: boolean;
}

const setupKey = "vedid-av-call-setup";

// As the user had it the last time, in either window.
export function lastSetup(): CallSetup {
    const usual: CallSetup = { mode: "meeting", captureMic: true, captureSystem: true, showBar: true };
    return { ...usual, ...JSON.parse(keptText(setupKey) ?? "{}") };
}

export const keepSetup = (setup: CallSetup) => keepText(setupKey, JSON.stringify(setup));

async function during(what: "starting" | "stopping", work: Promise<unknown>) {
    change.set(what);
    await work.catch(warn);
    if (change.get() === what) change.set(null);
}

export const startCall = () => during("starting", invoke("meeting_start", lastSetup()));

export function continueCall() {
    const setup = lastSetup();
    const mode = status.get().mode || setup.mode;
    return during("starting", invoke("meeting_start", { ...setup, mode, resume: true }));
}

export const pauseCall = () => during("stopping", invoke("meeting_stop"));
