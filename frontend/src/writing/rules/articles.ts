// "a" or "an", by the sound that the next word begins with.
import misspellings from "../tables/misspellings.json";
import spelledAbbreviations from "../tables/spelled-abbreviations.json";
import { isAllCapitals } from "../text";
import { determiners, type Match } from "./match";
import { gap, type Rule, setOf, wordStart } from "./rule";

// Unknown: people say it both ways, or the letters don't tell.
type Sound = "vowel" | "consonant" | "unknown";

const saidBothWays = setOf("ram, sat, sql, ubuntu");
const letterName = (word: string): Sound => (/^[aefhilmnorsx]/i.test(word) ? "vowel" : "consonant");

function soundOfCapitals(word: string): Sound {
    if (spelledAbbreviations.includes(word) || word.length <= 2 || !/.[AEIOU]/.test(word))
        return letterName(word);
    if (/^[AEIO]/.test(word)) return /^(?:EU|ONE)/.test(word) ? "unknown" : "vowel";
    return letterName(word) === "vowel" || word.startsWith("UN") ? "unknown" : "consonant"; // NASA, but LDAP
}

function firstSound(written: string): Sound {
    const word = written.toLowerCase();
    if (saidBothWays.has(word) || Object.hasOwn(misspellings, word) || !/^[a-z]/.test(word)) return "unknown";
    if (word.length === 1) return letterName(word);
    if (isAllCapitals(written)) return soundOfCapitals(written);
    if (/^\p{Lu}{2}/u.test(written)) return "unknown";
    if (/^h(?:our|onest|eir|erb(?:s|al)?$|ono|ors$)/.test(word)) return "vowel";
    if (/^(?:eu|ewe|one(?![ri])|once|ouija)/.test(word)) return "consonant";
    if (/^un(?:i[mn]|ide|iss|ign|an(?!im))/.test(word)) return "vowel"; // "un-" before a vowel
    if (/^u(?:ni|nan|s[aeu]|t[eio]|biq|r[aeio]|k|vu|[sk]$)/.test(word)) return "consonant";
    if (/^u(?:[aeiou]|[^aeioun][aeiou](?<!upo)|[^aeiou]+$(?<!up)|dev)/.test(word)) return "unknown";
    if (/^[aeiou]/.test(word)) return "vowel";
    // What no English word begins with is read letter by letter: "an rsync job".
    const isSpoken = /^(?:[fhlmnrs]|f[lr]|rh|s(?:[chklmnptw]|ch|[chpt]r|p[hl]|q))[aeiouy]/.test(word);
    return isSpoken || letterName(word) === "consonant" ? "consonant" : "unknown";
}

// "plan A is", "a or b": a name, and no article.
const noNouns = setOf("and, or, is, are, in, into, of, on, as, at, if, it");
const isLetter = (match: Match) =>
    noNouns.has(match.word(2)) ||
    /^press(?:ing)?$/.test(match.previous) ||
    (match.group(1) === "A" && match.previous !== "" && !isAllCapitals(match.before.slice(-12)));

const withNextWord = (article: string) =>
    new RegExp(String.raw`${wordStart}(?<![-/.&])(${article})${gap}(\p{L}+)`, "giu");

export const aBeforeVowel: Rule = {
    id: "A_AN_VOWEL",
    description: '"a" before a vowel sound',
    autocorrect: true,
    pattern: withNextWord("a"),
    find(match) {
        if (firstSound(match.group(2)) !== "vowel" || isLetter(match)) return;
        return {
            message: `Use "an" instead of "a" before "${match.group(2)}" - it starts with a vowel sound.`,
            shortMessage: "Article",
            replacements: [match.withFirst("an")],
            sure: match.group(2).length > 1,
        };
    },
};

export const anBeforeConsonant: Rule = {
    id: "AN_A_CONSONANT",
    description: '"an" before a consonant sound',
    autocorrect: true,
    pattern: withNextWord("an"),
    find(match) {
        if (firstSound(match.group(2)) !== "consonant") return;
        return {
            message: `Use "a" instead of "an" before "${match.group(2)}" - it starts with a consonant sound.`,
            shortMessage: "Article",
            replacements: [match.withFirst("a")],
            sure: !determiners.has(match.word(2)),
        };
    },
};
