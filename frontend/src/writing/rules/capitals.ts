// Rules about capital letters.
import commonWords from "../tables/common-words.json";
import properNouns from "../tables/proper-nouns.json";
import { capitalized, wordsIn } from "../text";
import { isFunctionWord } from "./match";
import { anyOf, type Rule, setOf, wordList } from "./rule";

export const lowercaseI: Rule = {
    id: "LOWERCASE_I",
    description: 'A small "i"',
    category: "capitalization",
    autocorrect: true,
    pattern: /(?<=^|[\s"“([])i(?=[\s,.!?;:')\]]|$)/g,
    find({ before, after, previous }) {
        const isAbbreviation = /^\.\s?\p{L}\b|^-(?!speaking|based|born|made|style)/u.test(after);
        const isInBrackets = /[([][^)\]]*\p{L}[^)\]]*$/u.test(before);
        const isNumeral =
            (/^[.)\]]/.test(after) && /(?:^|[\n([])[ \t]*$/.test(before)) ||
            (/^[)\]]/.test(after) && !isInBrackets); // "section i)"
        const isVariable =
            /^\s*[=<>+]/.test(after) ||
            /^(?:the|an|letter|variable|index|key|press|pressing|type|typing)$/.test(previous);
        if (isAbbreviation || isNumeral || isVariable) return;
        return {
            message: 'The pronoun "I" is always capitalized.',
            shortMessage: "Capitalize I",
            replacements: ["I"],
        };
    },
};

const abbreviations =
    anyOf(`mr, mrs, ms, dr, prof, sr, jr, st, vs, etc, inc, ltd, co, corp, no, approx, dept, est, fig,
    vol, ex, min, max, jan, feb, mar, apr, jun, jul, aug, sep, sept, oct, nov, dec, cf, al`);
// A single letter also stands for the end of "e.g." and "p.m.". The last: '"Why?" he asked.'
const endsNoSentence = new RegExp(
    String.raw`(?:(?:(?<![\w'])(?:${abbreviations}|[a-z])|[.\d])\.["'”)\]]?|[!?]["'”)\]])\s+$`,
    "i",
);

const endingWords = new Set(commonWords.filter((word) => word.length > 3));
const longestAbbreviation = 7; // letters

// "Incl." and "cont." end no sentence, and nobody knows all words that are shortened like them.
function surelyEndsSentence(before: string): boolean {
    const word = /(\p{L}+)\.\s+$/u.exec(before)?.[1] ?? "";
    return word.length > longestAbbreviation || endingWords.has(word.toLowerCase());
}

export const sentenceCapitalization: Rule = {
    id: "SENTENCE_CAPITALIZATION",
    description: "Sentences that begin with a small letter",
    category: "capitalization",
    severity: "warning",
    pattern: /\p{Ll}(?<=[.!?]["'”)\]]?\s+.)/gu,
    find({ text, before, after }) {
        if (endsNoSentence.test(before)) return;
        const word = /^\p{L}*/u.exec(text + after)![0];
        return {
            message: "Start the new sentence with a capital letter.",
            shortMessage: "Capitalization",
            replacements: [text.toUpperCase()],
            sure: surelyEndsSentence(before) && isFunctionWord(word), // else a name or a command
        };
    },
};

export const firstWordLowercase: Rule = {
    id: "FIRST_WORD_LOWERCASE",
    description: "A text that begins with a small letter",
    category: "capitalization",
    severity: "suggestion",
    picky: true,
    pattern: /^\s*(\p{Ll})/u,
    find(match) {
        if (wordsIn(match.whole).length < 3) return;
        const letter = match.group(1);
        return {
            message: "Start with a capital letter.",
            shortMessage: "Capitalization",
            replacements: [letter.toUpperCase()],
            span: { offset: match.length - letter.length, length: letter.length },
        };
    },
};

const innerCapitals = ["YouTube", "LinkedIn", "iPhone", "WhatsApp", "TikTok"];
// "zoom in", "some slack": names only where a place or a means is named.
const commonWordsToo = setOf("zoom, slack, chrome, china, august, twitter, android");
// Programs and packages are written like this too.
const products =
    setOf(`google, microsoft, amazon, facebook, instagram, youtube, netflix, linkedin, twitter, gmail, chrome, firefox,
    iphone, android, whatsapp, tiktok, spotify, zoom, slack`);
const beforeName = setOf(
    "on, in, via, over, from, since, until, by, use, using, open, visit, visited, last, next",
);

export const properNounLowercase: Rule = {
    id: "PROPER_NOUN_LOWERCASE",
    description: "Names with a small letter",
    category: "capitalization",
    severity: "warning",
    pattern: wordList(properNouns, "gu"),
    find({ text, before, after, previous }) {
        if (/[.@#/]$/.test(before) || /^\.\p{L}/u.test(after)) return;
        if (commonWordsToo.has(text) && !beforeName.has(previous)) return;
        const name = innerCapitals.find((each) => each.toLowerCase() === text) ?? capitalized(text);
        return {
            message: `"${name}" is a proper noun - capitalize it.`,
            shortMessage: "Capitalization",
            replacements: [name],
            sure: !products.has(text) && !/^[-_]/.test(after),
        };
    },
};
