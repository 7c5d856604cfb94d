import { endOf, type Span } from "./issue";

// Code, LaTeX and maths, by the signs around them.
export const marked = [
    /```[^]*?```|`[^`\n]+`/g,
    /\\(?:begin|end|usepackage|documentclass|label|ref|eqref|autoref|cite\w*|input|include\w*|bibliography\w*|url|href)\*?(?:\[[^\]\n]*\]|\{[^}\n]*\})+|\\[a-zA-Z]+/g,
    /\$\$[^]*?\$\$/g,
    /\$(?=[^$\n]*[\\^_{}=])[^$\n]+\$/g,
];

// What is no prose, and so never checked. Every pattern is anchored or bounded: a pasted key or picture is one word
// of many thousand characters.
const noProse = [
    ...marked,
    /(?:https?:\/\/|\bwww\.)[^\s)\]}>"'”]*[^\s)\]}>"'”.,;:!?]/gi,
    /(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g,
    /(?<![^\s("'])[@#][\p{L}\p{N}_-]{2,}/gu,
    /<\/?[a-z][^<>\n]{0,400}>/gi,
    /(?<![\p{L}\p{N}]):[a-z][\w+-]{1,30}:/giu,
    /\b[a-z]:\\\S*/gi,
    /(?<![^\s("“])(?:~|\.{1,2})?\/[\w./~-]{2,}/g,
    /#[\da-f]{3,8}\b/gi,
    /^[ \t]*%.*/gm,
];

// With a digit or an underscore, or in camelCase. A number alone is prose.
const isIdentifier = (word: string) => /[\p{N}_]|\p{Ll}\p{Lu}/u.test(word) && /\P{N}/u.test(word);

function maskOf(text: string): Uint8Array {
    const mask = new Uint8Array(text.length);
    const cover = (match: RegExpExecArray) => mask.fill(1, match.index, match.index + match[0].length);
    for (const pattern of noProse) for (const match of text.matchAll(pattern)) cover(match);
    for (const match of text.matchAll(/[\p{L}\p{N}_]+/gu)) if (isIdentifier(match[0])) cover(match);
    return mask;
}

let last = { text: "", mask: maskOf("") };

export function isMasked(span: Span, text: string): boolean {
    if (last.text !== text) last = { text, mask: maskOf(text) };
    else last.text = text; // the very same string compares at once
    return last.mask.subarray(span.offset, endOf(span)).includes(1);
}

// What webmail puts above another's mail, which it doesn't mark in the text. It tells the time or an address there,
// which nobody does who quotes a letter or heads a memo.
const quoteBegin =
    /^[ \t]*(?:On .{0,200}\w[:@]\w.{0,200} wrote:|From: .{1,200}\n(?:Sent|Date): .*\d:\d.*)$(?!\s*>)/m;

// What somebody else has written, in a mail that answers it.
export function isQuoted({ offset }: Span, text: string): boolean {
    if (quoteBegin.test(text.slice(0, offset))) return true;
    const lineStart = text.lastIndexOf("\n", offset - 1) + 1;
    return /^[ \t]*>/.test(text.slice(lineStart, offset + 1));
}
