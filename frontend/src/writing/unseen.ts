// Where "Fix n" may change a text unseen. Much of what is a slip in English is right in another language ("i", "im",
// "dont") or in code, so the line in which it stands decides.
import { type Issue, textOf } from "./issue";
import { isMasked } from "./mask";
import { setOf } from "./rules/rule";
import type { UnknownWord } from "./spelling";
import { isAllCapitals } from "./text";

const fewestForeign = 3; // words of another language in a line
const longestLine = 5000; // characters that are looked at
const around = 250; // characters before a line and after it, which tell a short one's language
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

interface Words {
    unknown: readonly UnknownWord[];
    short: number; // that English doesn't have
    all: number; // that tell anything of their language
}

interface Line extends Words {
    start: number;
    end: number;
    isHalfUnknown: boolean;
    isProse: boolean; // in English, as far as can be told
}

// Tells which of the issues may be mended unseen. `unknown`: the words of the text that no rule explains.
export function unseenMends(
    text: string,
    unknown: readonly UnknownWord[],
): (issues: readonly Issue[]) => Issue[] {
    const lines = new Map<number, Line>();
    const lineAt = (offset: number) => {
        const start = text.lastIndexOf("\n", offset - 1) + 1;
        const line = lines.get(start) ?? lineFrom(text, start, unknown);
        lines.set(start, line);
        return line;
    };

    return (issues) => {
        const slips = new Set(issues.filter(isSlip).map(({ offset }) => offset));
        const isNoSlip = ({ offset }: UnknownWord) => !slips.has(offset);
        // "Ultimo accesso" is one slip away from English. The lines around it are not.
        const isAmongForeign = ({ start, end }: Line) => {
            const before = wordsBetween(text, Math.max(0, start - around), start, unknown);
            const after = wordsBetween(text, end, end + around, unknown);
            const short = before.short + after.short; // a list of misspelled words has none
            const foreign = short + [...before.unknown, ...after.unknown].filter(isNoSlip).length;
            return short >= fewestForeign && 3 * foreign >= before.all + after.all;
        };
        const mayMend = (issue: Issue) => {
            const line = lineAt(issue.offset);
            const isEnglish = line.short === 0 && !line.unknown.some(isNoSlip);
            if (!line.isProse || (!isEnglish && (line.isHalfUnknown || isRightElsewhere(issue, text))))
                return false;
            const isThirdUnknown = 3 * (line.unknown.length + line.short) >= line.all;
            return !(isThirdUnknown && isAmongForeign(line));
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

function lineFrom(text: string, start: number, unknownInText: readonly UnknownWord[]): Line {
    const line = /.*/.exec(text.slice(start, start + longestLine))![0];
    const end = start + line.length;
    const words = wordsBetween(text, start, end, unknownInText);
    // Where half of the words or more are unknown, somebody writes another language, or about a machine.
    const foreign = words.unknown.length + words.short;
    const isHalfUnknown = 2 * foreign >= words.all;
    const isForeign = isHalfUnknown && foreign >= fewestForeign;
    return {
        ...words,
        start,
        end,
        isHalfUnknown,
        isProse: !isForeign && !code.some((sign) => sign.test(line)),
    };
}

function wordsBetween(
    text: string,
    start: number,
    end: number,
    unknownInText: readonly UnknownWord[],
): Words {
    const part = text.slice(start, end);
    const short = [...part.matchAll(/(?<![\p{L}\p{M}\p{N}'’])\p{L}{1,2}(?![\p{L}\p{M}\p{N}])/gu)].filter(
        ({ 0: word, index }) =>
            !shortWords.has(word.toLowerCase()) &&
            !isAllCapitals(word) &&
            !isMasked({ offset: start + index, length: word.length }, text),
    ).length;
    return {
        unknown: unknownInText.filter(({ offset }) => offset >= start && offset < end),
        short,
        all: short + (part.match(/(?<!\p{L})\p{Ll}{3,}/gu)?.length ?? 0),
    };
}
