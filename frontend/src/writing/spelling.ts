import type { Dictionary } from "./dictionary";
import type { CheckOptions, Issue, Span } from "./issue";
import { isMasked } from "./mask";
import { setOf } from "./rules/rule";
import { isClearSlip, isCommon } from "./slip";
import commonWords from "./tables/common-words.json";
import { capitalized, inCaseOf, isAllCapitals, isCapitalized, withStraightApostrophes } from "./text";

export interface UnknownWord extends Span {
    word: string;
    next: string; // in lower case
    isTerm: boolean; // it comes again and again, as a name, or as part of something longer: nobody's slip
}

export const wordPattern = /[\p{L}\p{M}]+(?:['’]\p{L}+)*/gu;
const longestWord = 50; // nothing longer is a slip of the hand
const mostSlips = 2; // alike in one text

export function unknownWords(
    written: string,
    dictionary: Dictionary,
    options: CheckOptions = {},
): UnknownWord[] {
    const text = withStraightApostrophes(written);
    const own = new Set(options.dictionary?.map(withStraightApostrophes));
    const isCorrect = (word: string) =>
        isAllCapitals(word) ||
        own.has(word.toLowerCase()) ||
        dictionary.knows(word) ||
        dictionary.knows(word.toLowerCase());

    const words = [...text.matchAll(wordPattern)];
    const times = new Map<string, number>();
    for (const [word] of words) times.set(word, (times.get(word) ?? 0) + 1);
    const isAlsoName = (word: string) =>
        times.has(capitalized(word)) &&
        words.some(({ 0: each, index }) => each === capitalized(word) && !opensSentence(text, index));
    return words.flatMap(({ 0: word, index: offset }, place) => {
        const span = { offset, length: word.length };
        if (word.length <= 2 || word.length > longestWord || /[^\p{sc=Latin}']/u.test(word)) return [];
        if (isCapitalized(word) && !opensSentence(text, offset)) return []; // a name
        if (isMasked(span, text) || isCorrect(word) || isCorrect(word.replace(/'(?:s|ll|re|ve|d|m|t)$/i, "")))
            return [];
        const isPart = /[-'(]/.test(text.charAt(offset + word.length)) || text[offset - 1] === "-";
        const isTerm = isPart || times.get(word)! > mostSlips || isAlsoName(word);
        return { ...span, word, next: words[place + 1]?.[0].toLowerCase() ?? "", isTerm };
    });
}

export function opensSentence(text: string, offset: number): boolean {
    const before = text.slice(Math.max(0, offset - 40), offset);
    return /(?:^|[.!?:\n"“‘([{])\s*$/.test(before) && !/\b(?:Mr|Mrs|Ms|Dr|Prof)\.\s*$/.test(before);
}

// None for a word that is like no other: most likely a name or a term.
export function spellingIssue(
    { word, next, isTerm, offset, length }: UnknownWord,
    dictionary: Dictionary,
): Issue | undefined {
    const values = new Set(suggestionsFor(word, next, dictionary).map((each) => inCaseOf(word, each)));
    const [first] = values;
    if (first === undefined) return;
    return {
        id: "SPELLING",
        message: `"${word}" doesn't look like a word. Did you mean "${first}"?`,
        shortMessage: "Spelling",
        offset,
        length,
        replacements: [...values].map((value) => ({ value })),
        category: "spelling",
        severity: "error",
        picky: false,
        autocorrect: !isTerm && isClearSlip(word, first, dictionary),
        source: "spell",
    };
}

function suggestionsFor(word: string, next: string, dictionary: Dictionary): string[] {
    const lower = word.toLowerCase();
    const offered = [...new Set([...dictionary.suggest(word), ...dictionary.suggest(lower)])]
        .filter((each) => !/ [^ai]$/i.test(each)) // "encoding s"
        .slice(0, 12);
    if (offered.length === 0) return correctPrefix(lower, dictionary);
    return offered
        .map((suggestion, place) => ({
            suggestion,
            score: score(suggestion.toLowerCase(), lower, next) + 10 * place,
        }))
        .sort((one, other) => one.score - other.score)
        .slice(0, 5)
        .map(({ suggestion }) => suggestion);
}

function correctPrefix(word: string, dictionary: Dictionary): string[] {
    if (word.length < 7) return [];
    for (let length = word.length - 1; length >= Math.max(5, Math.ceil(word.length * 0.6)); --length)
        if (dictionary.knows(word.slice(0, length))) return [word.slice(0, length)];
    return [];
}

const frequencyRanks = new Map(commonWords.map((word, rank) => [word, rank]));
const verbs =
    setOf(`is, are, was, were, has, have, had, will, would, can, could, should, do, does, did, goes, went, shows,
    works, looks, makes, needs, wants, seems`);
const articles = setOf("the, a, an");
const pronouns = setOf("this, that, these, those, it, he, she, we, they, i, you, who");

const withSingleLetters = (word: string) => word.replace(/(.)\1/g, "$1");

// The lower, the likelier.
function score(suggestion: string, word: string, next: string): number {
    let sum = frequencyRanks.get(suggestion) ?? (isCommon(suggestion) ? 2000 : 4000);
    if (withSingleLetters(suggestion) === withSingleLetters(word))
        sum -= 2000; // the commonest slip of all
    else sum += 120 * Math.abs(suggestion.length - word.length);
    if (suggestion[0] !== word[0]) sum += 2500;
    if (word.endsWith("s") && !suggestion.endsWith("s")) sum += 900;
    if (/[ -]/.test(suggestion)) sum += 300;
    if (verbs.has(next) && articles.has(suggestion)) sum += 2200;
    if (verbs.has(next) && pronouns.has(suggestion)) sum -= 900;
    return sum;
}
