import type MarkdownIt from "markdown-it";
import type { StateBlock, StateCore, StateInline } from "markdown-it";

import { loadTypesetting } from "./formula";

// Formulas as models write them: $…$ and \(…\) in a line, $$…$$ and \[…\] on their own. "$5 and $10" is none.
// Their lengths have bounds, or each of a thousand beginnings would be followed to the end of the text.
const onItsOwn = /^\s*(?:\$\$((?:(?!\$\$)[^])+)\$\$|\\\[((?:(?!\\\])[^])+)\\\])[ \t]*(?=\n|$)/;
const inALine =
    /\$\$([^$]{1,999})\$\$|\\\[([^]{1,999}?)\\\]|\\\(([^]{1,400}?)\\\)|\$(?!\s)((?:\\.|[^$\\\n]){1,400})(?<!\s)\$(?!\d)/y;
const mostLines = 60;
const mostFormulas = 1000; // of one piece of an answer: setting them takes its time

function add(state: StateBlock | StateInline, tex: string, display: boolean) {
    const token = state.push(display ? "formula_alone" : "formula", "", 0);
    token.content = tex.trim();
    return token;
}

function formulaOnItsOwn(state: StateBlock, line: number, end: number, onlyLook: boolean): boolean {
    const begin = state.bMarks[line]! + state.tShift[line]!;
    if (!["$$", "\\["].includes(state.src.slice(begin, begin + 2))) return false;
    const match = onItsOwn.exec(
        state.getLines(line, Math.min(end, line + mostLines), state.blkIndent, false),
    );
    if (!match || onlyLook) return match !== null;
    state.line = line + match[0].split("\n").length;
    add(state, match[1] ?? match[2]!, true).map = [line, state.line];
    return true;
}

function formulaInALine(state: StateInline, onlyLook: boolean): boolean {
    inALine.lastIndex = state.pos;
    const match = inALine.exec(state.src);
    if (!match || inALine.lastIndex > state.posMax) return false;
    const display = match[1] ?? match[2];
    if (!onlyLook) add(state, display ?? match[3] ?? match[4]!, display !== undefined);
    state.pos += match[0].length;
    return true;
}

function prepareFormulas({ tokens }: StateCore) {
    const all = tokens.flatMap((token) => token.children ?? token);
    const formulas = all.filter(({ type }) => type.startsWith("formula"));
    for (const formula of formulas.slice(mostFormulas)) formula.type = "code_inline";
    if (formulas.length > 0) void loadTypesetting();
}

export function mathematics(markdown: MarkdownIt) {
    markdown.block.ruler.before("fence", "formula", formulaOnItsOwn, { alt: ["paragraph"] });
    markdown.inline.ruler.before("escape", "formula", formulaInALine);
    markdown.core.ruler.push("formulas", prepareFormulas);
}
