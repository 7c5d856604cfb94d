import type { RunEnd } from "../../../run/run";
import { keepText, keptText } from "../../../ui/kept-text";

// What a task did, in one line. The history has only the words, and the run is gone with its tab.
const key = "vedid-av-done";
const most = 300;

type Line = readonly [words: string, did: string, end?: RunEnd]; // older ones don't tell the end

export interface PastRun {
    did: string;
    end?: RunEnd;
}

const lines = (): readonly Line[] => JSON.parse(keptText(key) ?? "[]");

const wordsOf = (request: string, answer: string) => `${request.slice(0, 80)}\n${answer.trim().slice(0, 80)}`;

export function keepLine(request: string, answer: string, did: string, end: RunEnd) {
    const words = wordsOf(request, answer);
    const others = lines().filter(([known]) => known !== words);
    keepText(key, JSON.stringify([[words, did, end], ...others].slice(0, most)));
}

// The function that finds the line of an answer.
export function keptLines(): (request: string, answer: string) => PastRun | undefined {
    const known = new Map(lines().map(([words, did, end]) => [words, { did, end }]));
    return (request, answer) => known.get(wordsOf(request, answer));
}
