// Where "Fix n" may change a text unseen. Much of what is a slip in English is right in another language ("i", "im",
// "dont") or in code, so the line in which it stands decides: by a share of its words, never by a single one.
import { endOf, type Issue } from "./issue";
import { isMasked, marked } from "./mask";
import { anyOf, setOf } from "./rules/rule";
import { isOtherEnglish } from "./slip";
import { type UnknownWord, wordPattern } from "./spelling";
import commonestWords from "./tables/common-words.json";
import { isCapitalized } from "./text";

const fewestWords = 8; // that tell their language: around a line with less, the text has to be English too
const around = 250; // characters to either side
const longestLine = 5000; // characters that are looked at

// The short words of English, of which the dictionary knows many more, as parts of names; units, and the words of chats.
const everydayWords =
    setOf(`a, i, ad, ah, am, an, as, at, be, by, do, eg, eh, ex, go, ha, he, hi, hm, id, ie, if, in, is,
    it, me, my, no, of, oh, ok, on, or, pm, re, so, to, tv, uh, um, up, us, vs, we, im, mr, ms, dr, st,
    cm, ft, g, gb, ghz, hz, kb, kg, khz, km, kwh, l, lb, mb, mhz, mins, ml, mm, oz, tb,
    btw, cya, fyi, haha, idk, imo, lol, msg, n, np, omg, pc, pls, plz, ppl, r, tbh, thx, ty, u, ur`);

const plainEnglish = new Set(commonestWords.slice(0, 100).filter((word) => word.length > 1));

// Code that stands between words is taken out before its line is judged, and stays as it is: what is marked, a call, with
// all that is written together with it, and the like.
const takenOut = "·";
const codeInProse = [
    ...marked, // before the calls, as formulas may look like one
    /(?<!\S)\S{0,80}?\w\((?!(?:s|es|ies)\))(?:[^()\n]|\([^()\n]{0,200}\)){0,400}\)\S*/g,
    /\b[\w-]{1,80}(?:\/[\w.-]{1,80}){1,20}\.[a-z]{1,4}\b/g, // a file
    /\bet al\b/g,
];
const takeOut = (code: string) => code.replace(/./g, takenOut);
const withoutCode = (text: string) =>
    codeInProse
        .reduce((rest, code) => rest.replace(code, takeOut), text)
        .replace(/^.*·\{.*/gm, (latex) => latex.replace(/[{}]/g, takenOut)); // what stands in its braces may be prose

// Of what is left, one of these is enough, and of the next it takes two.
const onlyInCode = [
    /[\w\]][({](?!(?:s|es|ies)\))|\(\)|\{\}/, // a call
    /^\s*[\w.-]+\s*=|[-+*/%|&=!<>]=|=>|\w->|::|&&|\|\||<<|\w\[\w*\]|\$[a-z_{(*@]|\s\?\s.{1,99}\s:\s/i,
    /(?:[{}(\\]|;\s*(?:then|do))\s*$/, // how lines end
];
const alsoInProse = [
    new RegExp(takenOut),
    new RegExp(
        `^\\s*(?:${anyOf(`assert, await, case, class, const, def, echo, elif, export, fn, for, from, function, if, import,
        include, let, local, package, private, protected, public, raise, return, static, switch, throw, until, using, var,
        while, with`)})\\s`,
    ),
    /^\s*[@#$.<"':?{[]/, // how lines begin, and end
    /(?:[;:]|["'],)\s*$/,
    /(?:^|\s)(?:[!?:;.|&=]|\/\/)(?:\s|$)|\w,\w/, // a mark with too many spaces, or none
    /^\s*\S+(?:\s+\S+)?\s*$/, // two words at most
];
const isCode = (line: string) =>
    onlyInCode.some((sign) => sign.test(line)) || alsoInProse.filter((sign) => sign.test(line)).length > 1;

interface Words {
    all: number;
    strange: number;
    plain: number;
    openers: number; // that nobody knows
}
const isEnglish = ({ all, strange, plain }: Words) => 6 * strange <= all + 2 * plain;
// "Onur is" begins with a name, "Toplinjen i" with another language.
const isName = ({ openers, plain }: Words) => openers === 0 || plain > 0;

// Leaves the others to the user. `unknown`: the words of the text that no rule explains.
export function autocorrectOnlyInProse(
    issues: readonly Issue[],
    text: string,
    unknown: readonly UnknownWord[],
): Issue[] {
    const prose = withoutCode(text);
    const isInCode = (issue: Issue) => prose.slice(issue.offset, endOf(issue)).includes(takenOut);
    const unexplained = new Set(unknown.map(({ offset }) => offset));
    for (const issue of issues) if (isSlip(issue)) unexplained.delete(issue.offset);
    const isStrange = (word: string, offset: number) => {
        if (everydayWords.has(word.toLowerCase())) return false;
        if (word.length > 2) return unexplained.has(offset) && !isOtherEnglish(word);
        return !isMasked({ offset, length: word.length }, text);
    };
    const wordsBetween = (start: number, end: number): Words => {
        const counts = { all: 0, strange: 0, plain: 0, openers: 0 };
        for (const { 0: word, index } of prose.slice(start, end).matchAll(wordPattern)) {
            if (isCapitalized(word)) {
                if (unexplained.has(start + index)) ++counts.openers;
                continue;
            }
            ++counts.all;
            if (plainEnglish.has(word)) ++counts.plain;
            if (isStrange(word, start + index)) ++counts.strange;
        }
        return counts;
    };
    const isProse = (start: number) => {
        const line = /.*/.exec(prose.slice(start, start + longestLine))![0];
        const end = start + line.length;
        const words = wordsBetween(start, end);
        const isLong = words.all >= fewestWords;
        const near = isLong ? words : wordsBetween(Math.max(0, start - around), end + around);
        return !isCode(line) && isEnglish(words) && isEnglish(near) && isName(near);
    };

    const lines = new Map<number, boolean>();
    return issues.map((issue) => {
        if (!issue.autocorrect) return issue;
        const start = text.lastIndexOf("\n", issue.offset - 1) + 1;
        if (!lines.has(start)) lines.set(start, isProse(start));
        return lines.get(start) && !isInCode(issue) ? issue : { ...issue, autocorrect: false };
    });
}

const isSlip = (issue: Issue) => issue.source === "spell" && issue.autocorrect;
