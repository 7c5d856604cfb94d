// Advice on wording and tone: none of it is a mistake.
import { longSentenceId } from "../issue";
import cliches from "../tables/cliches.json";
import formalWords from "../tables/formal-words.json";
import hedges from "../tables/hedges.json";
import inclusiveLanguage from "../tables/inclusive-language.json";
import intensifierUpgrades from "../tables/intensifier-upgrades.json";
import redundancies from "../tables/redundancies.json";
import wordyPhrases from "../tables/wordy-phrases.json";
import { inCaseOf, isCapitalized, sentencePattern, wordsIn } from "../text";
import { anyOf, type Finding, fixFrom, keyOf, phrase, type Rule, setOf, type Table, wordList } from "./rule";

const removal = (message: string, shortMessage: string): Finding => ({
    message,
    shortMessage,
    replacements: [""],
    removesSpace: true,
});

export const wordyPhrase: Rule = {
    id: "WORDY_PHRASE",
    description: "Wordy phrases",
    category: "wordiness",
    severity: "suggestion",
    pattern: wordList(Object.keys(wordyPhrases)),
    find({ text }, { picky }) {
        if (!picky && formalWords.includes(keyOf(text))) return;
        const isRedundant = redundancies.includes(keyOf(text));
        const fix = fixFrom(wordyPhrases, text);
        if (fix === "")
            return isRedundant
                ? removal(`"${text}" is redundant - the sentence works without it.`, "Redundant")
                : removal(`"${text}" is filler - consider removing it.`, "Filler");
        const message = isRedundant
            ? `"${text}" says the same thing twice. "${fix}" is enough.`
            : `"${fix}" says this more directly than "${text}".`;
        return { message, shortMessage: isRedundant ? "Redundant" : "Wordy", replacements: [fix] };
    },
};

export const weakIntensifier: Rule = {
    id: "WEAK_INTENSIFIER",
    description: "Weak intensifiers",
    category: "style",
    severity: "suggestion",
    picky: true,
    pattern: phrase([
        anyOf("very, really, extremely, incredibly, super, so"),
        anyOf(Object.keys(intensifierUpgrades)),
    ]),
    find({ text, group, word }) {
        const fix = inCaseOf(group(1), (intensifierUpgrades as Table)[word(2)]!);
        return {
            message: `"${text}" is a weak intensifier. One precise word lands harder: "${fix}".`,
            shortMessage: "Vocabulary",
            replacements: [fix, inCaseOf(group(1), group(2))],
        };
    },
};

const afterJust =
    setOf(`now, then, in, because, as, like, about, before, after, one, a, an, the, yet, so, kidding, joking,
    finished, started, arrived, left, got, saw, heard, said`);
const afterEmphasis = setOf(
    "not, no, yes, right, sure, agree, disagree, worth, need, should, must, will, can",
);

export const fillerWord: Rule = {
    id: "FILLER_WORD",
    description: "Filler words",
    category: "wordiness",
    severity: "suggestion",
    picky: true,
    pattern:
        wordList(`basically, literally, actually, honestly, obviously, just, really, very, quite, totally,
        absolutely, definitely, essentially, simply, kind of, sort of`),
    find({ text, after, next, previous }) {
        const word = keyOf(text);
        if (!/^\s+\p{Ll}/u.test(after) || (word === "just" && afterJust.has(next))) return;
        if (/^(?:very|really)$/.test(word) && Object.hasOwn(intensifierUpgrades, next)) return;
        if (/^(?:definitely|absolutely|totally)$/.test(word) && afterEmphasis.has(next)) return;
        if (word.endsWith(" of") && /^(?:a|the|this|that|what|which|any|some|every)$/.test(previous)) return; // the noun
        return removal(`"${text}" is filler here - the sentence is stronger without it.`, "Filler");
    },
};

const irregularParticiples =
    anyOf(`built, made, done, given, taken, written, seen, known, shown, found, held, sent, told,
    kept, left, felt, brought, bought, caught, taught, thought, sold, paid, put, set, hit, cut, read, led, met, lost, won,
    run, begun, chosen, driven, eaten, forgotten, frozen, hidden, ridden, spoken, stolen, worn, broken, drawn, thrown,
    grown, flown, understood, born, beaten, bitten, blown, fed, fought, forgiven, sung, swept, torn, woken, woven`);
const beginAgent = setOf("the, a, an, our, your, their, his, her, its, my, some, many, most, all");

export const passiveVoice: Rule = {
    id: "PASSIVE_VOICE",
    description: "Passive voice",
    category: "clarity",
    severity: "suggestion",
    picky: true,
    pattern: phrase([
        anyOf("am, is, are, was, were, be, been, being, get, gets, got, gotten"),
        String.raw`\p{L}+ed|${irregularParticiples}`,
        "by",
    ]),
    find({ group, next, after }) {
        if (!beginAgent.has(next) && !isCapitalized(after.trimStart())) return;
        return {
            message: `Passive voice - consider naming who does the action first ("X ${group(2)} …") so the sentence is direct.`,
            shortMessage: "Passive voice",
        };
    },
};

export const hedging: Rule = {
    id: "HEDGING",
    description: "Hedging",
    category: "tone",
    severity: "suggestion",
    picky: true,
    pattern: wordList(Object.keys(hedges)),
    find({ text }) {
        const fix = fixFrom(hedges, text);
        if (fix === "")
            return removal(`"${text}" softens your point. Cutting it sounds more confident.`, "Confidence");
        return {
            message: `"${text}" is apologetic. "${fix}" is direct and still polite.`,
            shortMessage: "Confidence",
            replacements: [fix],
        };
    },
};

export const cliche: Rule = {
    id: "CLICHE",
    description: "Clichés",
    category: "style",
    severity: "suggestion",
    picky: true,
    pattern: wordList(cliches),
    find: ({ text }) => ({
        message: `"${text}" is a cliché. Say what you specifically mean instead.`,
        shortMessage: "Cliché",
    }),
};

export const nonInclusiveLanguage: Rule = {
    id: "NON_INCLUSIVE_LANGUAGE",
    description: "Words that leave people out",
    category: "inclusive",
    severity: "suggestion",
    picky: true,
    pattern: wordList(Object.keys(inclusiveLanguage)),
    find({ text }) {
        const fix = fixFrom(inclusiveLanguage, text);
        return {
            message: `Consider "${fix}" instead of "${text}" - it's more inclusive.`,
            shortMessage: "Inclusive",
            replacements: [fix],
        };
    },
};

export const exclamationOveruse: Rule = {
    id: "EXCLAMATION_OVERUSE",
    description: "Many exclamation marks",
    category: "tone",
    severity: "suggestion",
    picky: true,
    pattern: /!(?=(?:[^!]*!){2}[^!]*$)/g,
    find({ whole, offset }) {
        if (whole.indexOf("!") === offset) return; // only three
        return {
            message: "Several exclamation marks make the text feel shouty. Keep one for emphasis.",
            shortMessage: "Tone",
            replacements: ["."],
        };
    },
};

export const sentenceTooLong: Rule = {
    id: longSentenceId,
    description: "Long sentences",
    category: "clarity",
    severity: "suggestion",
    picky: true,
    pattern: sentencePattern,
    find({ text, offset }) {
        const words = wordsIn(text).length;
        if (words < 40) return;
        return {
            message: `This sentence is ${words} words long. Readers lose the thread past ~30 - consider splitting it.`,
            shortMessage: "Long sentence",
            span: { offset, length: text.trimEnd().length },
        };
    },
};
