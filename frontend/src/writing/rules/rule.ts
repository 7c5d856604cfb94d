// What a rule is, and the pieces that patterns are made of.
import type { Category, CheckOptions, Severity, Span } from "../issue";
import { inCaseOf } from "../text";
import type { Match } from "./match";

export interface Finding {
    message: string;
    shortMessage?: string; // else the rule's description
    replacements?: string[];
    span?: Span; // else the whole match
    sure?: boolean; // whether the first replacement may be applied unseen; else as `autocorrect` has it
    removesSpace?: boolean; // an empty replacement takes a space along, and mends the sentence's start
}

export interface Rule {
    id: string;
    description: string;
    category?: Category; // else grammar
    severity?: Severity; // else an error
    autocorrect?: boolean;
    picky?: boolean;
    pattern: RegExp; // meets a text with straight apostrophes; one that isn't global finds one issue at most
    find(match: Match, options: CheckOptions): Finding | undefined;
}

export type Table = Readonly<Record<string, string>>;

export const wordStart = String.raw`(?<![\p{L}\p{N}_]|\p{L}')`;
export const wordEnd = String.raw`(?![\p{L}\p{N}_]|'\p{L})`;
export const sentenceStart = String.raw`(?<=^\s{0,9}|[.!?]["'”)\]]?\s{1,9}|\n)`;
// Within a paragraph: a heading and the line below it make no phrase.
export const gap = String.raw`(?:[ \t]+(?:\r?\n[ \t]*)?|\r?\n[ \t]*)`;

// Lists of words are written as one text: "a, an, the".
export const list = (entries: string) => entries.trim().split(/\s*,\s*/);
export const setOf = (entries: string): ReadonlySet<string> => new Set(list(entries));

export function anyOf(entries: string | readonly string[]): string {
    const longestFirst = [...(typeof entries === "string" ? list(entries) : entries)].sort(
        (one, other) => other.length - one.length,
    );
    const escaped = (entry: string) => entry.replace(/[.*+?^${}()|[\]\\]/g, "\\$&").replaceAll(" ", "\\s+");
    return longestFirst.map(escaped).join("|");
}

// Any entry as a whole word or phrase.
export function wordList(entries: string | readonly string[], flags = "giu"): RegExp {
    return new RegExp(String.raw`${wordStart}(?:${anyOf(entries)})(?:(?<!\p{L})|${wordEnd})`, flags);
}

// Words in a row, a group each, and none of them part of a compound with a hyphen.
export function phrase(parts: readonly string[], flags = "giu"): RegExp {
    const groups = parts.map((part) => `(${part})`).join(gap);
    return new RegExp(String.raw`${wordStart}(?<!\p{L}-)${groups}${wordEnd}(?!-\p{L})`, flags);
}

export const keyOf = (text: string) => text.toLowerCase().replace(/\s+/g, " ");
export const fixFrom = (table: Table, text: string) => inCaseOf(text, table[keyOf(text)]!);
