import type MarkdownIt from "markdown-it";
import type { Token } from "markdown-it";

const longest = 10_000;

export interface Piece {
    text: string;
    isPlain: boolean; // so many words without a place to part them that formatting would hold up the window
}

// What stays together: a block, or in a long one an item of the list, a row of the table, a line of what is said.
interface Unit {
    begin: number;
    words: number; // their length: code is shown quickly, and an address not at all
    head: string; // of the table that it continues
}

function beginsOfLines(text: string): number[] {
    const begins = [0];
    for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", end + 1)) begins.push(end + 1);
    return [...begins, text.length];
}

function unitsOf(text: string, tokens: readonly Token[]): Unit[] {
    const begins = beginsOfLines(text);
    const units: Unit[] = [{ begin: 0, words: 0, head: "" }];
    const add = (line: number, head = "") => {
        const begin = begins[line]!;
        if (begin > units.at(-1)!.begin && begin < text.length) units.push({ begin, words: 0, head });
    };
    let endOfBlock = 0; // addresses may follow
    let isLong = false;
    let isInLines = false;
    let head = "";
    for (const { type, level, map, content } of tokens) {
        if (!map) continue;
        const [line, end] = map;
        if (level === 0) {
            isLong = begins[end]! - begins[line]! > longest;
            isInLines = isLong && (type === "paragraph_open" || type === "blockquote_open");
            head = type === "table_open" ? text.slice(begins[line], begins[line + 2]) : "";
            add(endOfBlock);
            add(line);
            endOfBlock = end;
            for (let next = line; isInLines && next < end; ++next) {
                add(next);
                units.at(-1)!.words += begins[next + 1]! - begins[next]!;
            }
        } else if (isLong && ((type === "list_item_open" && level === 1) || type === "tr_open")) {
            add(line, head);
        }
        if (type === "inline" && !isInLines) units.at(-1)!.words += content.length;
    }
    add(endOfBlock);
    return units;
}

// A long text is formatted piece by piece, as it comes into sight: thousands of links at once would take seconds.
// What links in one piece and their addresses in another have in common is noted in `known`.
export function inPieces(text: string, markdown: MarkdownIt, known: object): Piece[] {
    if (text.length <= longest) return [{ text, isPlain: false }];
    const tokens: Token[] = [];
    markdown.block.parse(text, markdown, known, tokens);
    const units = unitsOf(text, tokens);
    const endOf = (index: number) => units[index + 1]?.begin ?? text.length;
    const pieces: Piece[] = [];
    let first = 0;
    let words = 0;
    units.forEach((unit, index) => {
        words += unit.words;
        const { begin, head } = units[first]!;
        const isLast = index === units.length - 1;
        if (!isLast && endOf(index + 1) - begin <= longest) return;
        const isPlain = words > longest;
        const piece = head + text.slice(begin, endOf(index)).trimEnd();
        const parts = isPlain ? piece.match(new RegExp(`[^]{1,${longest}}`, "gu"))! : [piece];
        pieces.push(...parts.map((text) => ({ text, isPlain })));
        first = index + 1;
        words = 0;
    });
    return pieces;
}
