// Rules about single words and set phrases that are written wrongly.
import confusedPhrases from "../tables/confused-phrases.json";
import misspellings from "../tables/misspellings.json";
import { inCaseOf } from "../text";
import { auxiliaries, determiners, isFunctionWord, type Match, prepositions } from "./match";
import { fixFrom, keyOf, list, type Rule, wordList } from "./rule";

export const commonMisspelling: Rule = {
    id: "COMMON_MISSPELLING",
    description: "Common misspellings",
    category: "spelling",
    autocorrect: true,
    pattern: wordList(Object.keys(misspellings)),
    find({ text, before }) {
        if (keyOf(text) === "til" && before.endsWith("'")) return;
        const fix = fixFrom(misspellings, text);
        return {
            message: `"${text}" is misspelled. Did you mean "${fix}"?`,
            shortMessage: "Spelling",
            replacements: [fix],
        };
    },
};

// Where the words of a confused phrase meet by right.
const meantAsWritten: [phrase: RegExp, isMeant: (match: Match) => boolean][] = [
    [/^your welcome/, ({ next, previous }) => next !== "" || prepositions.has(previous)],
    [
        /^try and/,
        ({ next, previous }) => /^(?:error|catch|fail|again)$/.test(next) || determiners.has(previous),
    ],
    // "could of course", "the might of Rome"
    [
        /^(?:\w+ould|must|might) of/,
        ({ next, previous }) =>
            /^(?:course|necessity)$/.test(next) || /^(?:the|a|its|their|his)$/.test(previous),
    ],
    // "tell you where", "the people there own"
    [/^you where|^there own/, (match) => !match.opensClause && !prepositions.has(match.previous)],
    // "Are there children?"
    [/^there /, ({ previous }) => /^(?:is|are|was|were)(?:n't)?$/.test(previous)],
    // "a town where going out is dear"
    [/^where /, (match) => !match.opensClause || /^(?:so|this|that)$/.test(match.next)],
    // "the advice you gave"
    [
        /^advice /,
        ({ previous }) =>
            !auxiliaries.has(previous) && !/^(?:to|i|we|they|please|kindly|strongly|)$/.test(previous),
    ],
    [/^other then/, ({ previous }) => /^(?:each|the)$/.test(previous)],
    [/^use to be/, ({ wordsBefore }) => wordsBefore.some((word) => /^did(?:n't)?$/.test(word))],
    // "on accident reports", "make due allowance"
    [/^on accident|^make due/, ({ next }) => !isFunctionWord(next)],
];

// Matters of taste, and words that meet by right more often than can be told.
const toBeLookedAt =
    /^(?:could care|hunger|piece|tow|very|most|you've|in regards|with regards|try|different|less|amount|where|there|on|everyday|advice)\b|\b(?:where|advise)$/;

export const confusedPhrase: Rule = {
    id: "CONFUSED_PHRASE",
    description: "Confused phrases",
    pattern: wordList(Object.keys(confusedPhrases)),
    find(match) {
        const key = keyOf(match.text);
        if (meantAsWritten.some(([phrase, isMeant]) => phrase.test(key) && isMeant(match))) return;
        const fix = fixFrom(confusedPhrases, match.text);
        return {
            message: `"${match.text}" is usually a slip for "${fix}".`,
            shortMessage: "Confused words",
            replacements: [fix],
            sure: !toBeLookedAt.test(key),
        };
    },
};

// Without "I'll", "we'd", "let's" and "won't", which are words without their apostrophe too.
const contractions = Object.fromEntries(
    list(`don't, doesn't, didn't, isn't, aren't, wasn't, weren't, couldn't, wouldn't, shouldn't, haven't, hasn't, hadn't,
        you're, you've, you'll, you'd, they're, they've, they'll, they'd, we've, I'm, I've, he's, she's, that's, what's,
        who's, where's, there's, here's, can't, mustn't, needn't, ain't, would've, could've, should've, might've,
        must've`).map((word) => [word.replace("'", "").toLowerCase(), word]),
);

export const missingApostrophe: Rule = {
    id: "MISSING_APOSTROPHE",
    description: "Missing apostrophes",
    category: "spelling",
    autocorrect: true,
    pattern: wordList(Object.keys(contractions)),
    find({ text, previous, next, after, opensClause }) {
        const isNoun = /^(?:im|cant)$/i.test(text) && /^(?:an?|the|of|via|by|such)$/.test(previous);
        const maybeGerman = text === "im" && !opensClause && /^\s+\p{Lu}/u.test(after); // "the plan im Anhang"
        if (isNoun || (text === "IM" && next === "")) return;
        const word = contractions[keyOf(text)]!;
        const fix = word.startsWith("I'") ? word : inCaseOf(text, word);
        return {
            message: `"${text}" is missing an apostrophe - "${fix}".`,
            shortMessage: "Apostrophe",
            replacements: [fix],
            sure: !maybeGerman,
        };
    },
};
