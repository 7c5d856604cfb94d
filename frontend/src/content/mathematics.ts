import type { MarkedExtension, Tokens } from "marked";

import { loadTypesetting } from "./formula";

export interface FormulaToken extends Tokens.Generic {
    type: "formula";
    tex: string;
    display: boolean; // on a line of its own
}

function found(raw: string, tex: string, display: boolean): FormulaToken {
    void loadTypesetting();
    return { type: "formula", raw, tex: tex.trim(), display };
}

// Formulas as models write them: $…$ and \(…\) in a line, $$…$$ and \[…\] on their own. "$5 and $10" is none.
const onItsOwn = /^ {0,3}(?:\$\$([\s\S]+?)\$\$|\\\[([\s\S]+?)\\\])[ \t]*(?:\n|$)/;
const inALine =
    /^(?:\$\$([^$]+?)\$\$|\\\[([\s\S]+?)\\\]|\\\(([\s\S]+?)\\\)|\$(?!\s)((?:\\.|[^$\\\n])+?)(?<!\s)\$(?!\d))/;

export const mathematics: MarkedExtension = {
    extensions: [
        {
            name: "formula",
            level: "block",
            start: (text) => text.match(/^ {0,3}(?:\$\$|\\\[)/m)?.index,
            tokenizer(text) {
                const match = onItsOwn.exec(text);
                return match ? found(match[0], match[1] ?? match[2]!, true) : undefined;
            },
        },
        {
            name: "formula",
            level: "inline",
            start: (text) => text.match(/\$|\\[([]/)?.index,
            tokenizer(text) {
                const match = inALine.exec(text);
                if (!match) return undefined;
                const display = match[1] ?? match[2];
                return found(match[0], display ?? match[3] ?? match[4]!, display !== undefined);
            },
        },
    ],
};
