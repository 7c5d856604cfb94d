// Where "Fix n" may change a text unseen. Much of what is a slip in English is right in another language ("i", "im",
// "dont") or in code, so the line in which it stands decides.
import { type Issue, textOf } from "./issue";
import { isMasked } from "./mask";
import { setOf } from "./rules/rule";
import type { UnknownWord } from "./spelling";
import { isAllCapitals } from "./text";

const fewestForeign = 3; // words of another language in a line
const longestLine = 5000; // characters that are looked at
const longestDoubtful = 4; // letters: hardly any longer misspelling is a word elsewhere

// All English words of up to two letters that a letter or a mail has. The dictionary knows many more, as parts of names.
const shortWords =
    setOf(`a, i, ad, ah, am, an, as, at, be, by, do, eg, eh, ex, go, ha, he, hi, hm, id, ie, if, in, is,
    it, me, my, no, of, oh, ok, on, or, pm, re, so, to, tv, uh, um, up, us, vs, we, s, t, m, d, ll, ve, im, mr, ms, dr, st`);
// Rules whose finds are whole words or marks of other languages.
const foreignToo =
    setOf(`LOWERCASE_I, A_AN_VOWEL, AN_A_CONSONANT, MISSING_APOSTROPHE, REPEATED_WORD, SPACE_BEFORE_PUNCT,
    PROPER_NOUN_LOWERCASE`);

const code = [
    /[;{}(\\]\s*(?:(?:\/\/|#|\/\*).*)?$|^\s*[)}\]]+[,;]?$|\S {3,}\S+,$/, // how lines end
    /[\w\]]\((?!(?:s|es|ies)\))|\(\)|^\s*(?:for|while|if|else if|switch|catch|assert)\s*\(/, // a call
    /[=!<>]=|=>|->|::|&&|\|\||[-+*/%|&]=|<<|>>|\+\+|\w\s*=\s*\S|\w\[\w*\]|\$[a-z_{(]|\s\?\s.{1,99}\s:\s/,
    /^\s*(?:for|while|if|elif|else|elsif|try|except|finally|with|def|class|case|switch|default|do)\b.*[:{]\s*$/,
    /;\s*(?:then|do)\s*$/,
    /^\s*(?:(?:(?:el)?if|while|until)\s+)?! \w/, // not
    /^\s*[?:]\s|\w\.\w+ \?$/, // a choice over several lines
    /^\s*\w,\w/, // an option's two names
    /^\s*(?:import|from|export|include|using|return|const|let|var|function|public|private|protected|static|package|def|fn|local|echo)\s(?!.*[.!?]\s*$)/,
    /^\s*(?:[@#$.]\w|<\/?\w|["']?[\w.-]+["']?\s*:\s*["'\d[{])/,
];

interface Line {
    unknown: readonly UnknownWord[];
    hasForeignWord: boolean; // a short one
    isHalfUnknown: boolean;
    isProse: boolean; // in English, as far as can be told
}

// Tells which of the issues may be mended unseen. `unknown`: the words of the text that no rule explains.
export function unseenMends(
    text: string,
    unknown: readonly UnknownWord[],
): (issues: readonly Issue[]) => Issue[] {
    const startOfLine = (offset: number) => text.lastIndexOf("\n", offset - 1) + 1;
    const unknownIn = new Map<number, UnknownWord[]>();
    for (const word of unknown) {
        const start = startOfLine(word.offset);
        unknownIn.set(start, [...(unknownIn.get(start) ?? []), word]);
    }
    const lines = new Map<number, Line>();
    const lineAt = (offset: number) => {
        const start = startOfLine(offset);
        const line = lines.get(start) ?? lineFrom(text, start, unknownIn.get(start) ?? []);
        lines.set(start, line);
        return line;
    };

    return (issues) => {
        const slips = new Set(issues.filter(isSlip).map(({ offset }) => offset));
        const mayMend = (issue: Issue) => {
            const { isProse, isHalfUnknown, hasForeignWord, unknown } = lineAt(issue.offset);
            const isEnglish = !hasForeignWord && unknown.every(({ offset }) => slips.has(offset));
            return isProse && (isEnglish || !(isHalfUnknown || isRightElsewhere(issue, text)));
        };
        return issues.map((issue) =>
            issue.autocorrect && !mayMend(issue) ? { ...issue, autocorrect: false } : issue,
        );
    };
}

const isSlip = (issue: Issue) => issue.source === "spell" && issue.autocorrect;

const isRightElsewhere = (issue: Issue, text: string) =>
    foreignToo.has(issue.id) ||
    (issue.id === "COMMON_MISSPELLING" && textOf(issue, text).length <= longestDoubtful);

function lineFrom(text: string, start: number, unknown: readonly UnknownWord[]): Line {
    const line = /.*/.exec(text.slice(start, start + longestLine))![0];
    const short = [...line.matchAll(/(?<![\p{L}\p{M}\p{N}'’])\p{L}{1,2}(?![\p{L}\p{M}\p{N}])/gu)].filter(
        ({ 0: word, index }) =>
            !shortWords.has(word.toLowerCase()) &&
            !isAllCapitals(word) &&
            !isMasked({ offset: start + index, length: word.length }, text),
    ).length;
    // Where half of the words or more are unknown, somebody writes another language, or about a machine.
    const foreign = unknown.length + short;
    const words = short + (line.match(/(?<!\p{L})\p{Ll}{3,}/gu)?.length ?? 0);
    const isHalfUnknown = 2 * foreign >= words;
    const isForeign = isHalfUnknown && foreign >= fewestForeign;
    return {
        unknown,
        hasForeignWord: short > 0,
        isHalfUnknown,
        isProse: !isForeign && !code.some((sign) => sign.test(line)),
    };
}
