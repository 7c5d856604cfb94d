import { keepText, keptText } from "../../../ui/kept-text";

// What a task did, in one line. The history has only the words, and the run is gone with its tab.
const key = "vedid-av-done";
const most = 300;

type Line = readonly [words: string, did: string];

const lines = (): readonly Line[] => JSON.parse(keptText(key) ?? "[]");

const wordsOf = (request: string, answer: string) => `${request.slice(0, 80)}\n${answer.trim().slice(0, 80)}`;

export function keepLine(request: string, answer: string, did: string) {
    const words = wordsOf(request, answer);
    const others = lines().filter(([known]) => known !== words);
    keepText(key, JSON.stringify([[words, did], ...others].slice(0, most)));
}

// The function that finds the line of an answer.
export function keptLines(): (request: string, answer: string) => string | undefined {
    const known = new Map(lines());
    return (request, answer) => known.get(wordsOf(request, answer));
}
