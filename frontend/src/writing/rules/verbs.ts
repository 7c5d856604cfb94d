// Rules about verbs and their subjects.
import thirdPersonVerbs from "../tables/third-person-verbs.json";
import { capitalized, inCaseOf, isCapitalized } from "../text";
import { auxiliaries, isFunctionWord, type Match, prepositions, subjects } from "./match";
import { anyOf, fixFrom, gap, phrase, type Rule, sentenceStart, setOf, type Table, wordEnd } from "./rule";

// After these a verb keeps its base form: "did he go", "let it run", "I suggest she leave".
const takeBaseForm =
    setOf(`let, to, that, if, whether, watch, make, made, help, helped, see, saw, hear, heard, lest,
    suggest, suggested, insist, insisted, recommend, recommended, demand, demanded`);
const sameInThePast = setOf("put, read, let, set");

// "you and he have"
const endsPluralSubject = ({ wordsBefore }: Match) =>
    /^(?:and|or|nor)$/.test(wordsBefore.at(-1) ?? "") &&
    (subjects.has(wordsBefore.at(-2) ?? "") || wordsBefore.length === 2);

// "he" and "she" are nothing else; the others may be objects ("those who use it know").
const isSubject = (match: Match) =>
    match.group(1) !== "IT" &&
    (/^s?he$/.test(match.word(1)) || match.opensClause) &&
    !endsPluralSubject(match);

export const thirdPersonVerb: Rule = {
    id: "HE_SHE_IT_VERB",
    description: 'Verbs after "he", "she" and "it"',
    pattern: phrase(["he|she|it", anyOf(Object.keys(thirdPersonVerbs))]),
    find(match) {
        const { previous } = match;
        if (auxiliaries.has(previous) || takeBaseForm.has(previous) || /'s$/.test(previous)) return;
        if (sameInThePast.has(match.word(2)) || !isSubject(match)) return;
        if (match.word(2) === "need" && /^(?:not|only|never)$/.test(match.next)) return;
        const verb = fixFrom(thirdPersonVerbs, match.group(2));
        return {
            message: `With "${match.group(1)}", the verb should be "${verb}".`,
            shortMessage: "Agreement",
            replacements: [match.withLast(verb)],
        };
    },
};

export const thirdPersonDont: Rule = {
    id: "HE_SHE_IT_DONT",
    description: `"don't" for "doesn't"`,
    autocorrect: true,
    pattern: phrase([
        anyOf("he, she, it, this, that, everyone, everybody, someone, somebody, nobody, no one"),
        "don'?t",
    ]),
    find(match) {
        // "tools that don't", "If you see this don't worry"
        if (!isSubject(match) || (match.word(1) === "that" && /^(?:and|or)$/.test(match.previous))) return;
        return {
            message: `With "${match.group(1)}", use "doesn't".`,
            shortMessage: "Agreement",
            replacements: [inCaseOf(match.group(2), "doesn't")],
            span: match.lastWord,
        };
    },
};

const pluralVerbs: Table = { was: "were", is: "are", has: "have", does: "do" };

// The verb may belong to a noun further back: "one of these is", "meeting new people is".
function isPluralSubject(match: Match): boolean {
    if (/^(?:they|we)$/.test(match.word(1)) || match.opensClause) return true;
    const governs = (word: string) => prepositions.has(word) || /ing$|^an?$/.test(word);
    return match.word(1) === "people" && !match.wordsBefore.slice(-4).some(governs);
}

export const pluralSubject: Rule = {
    id: "PLURAL_SUBJECT_WAS",
    description: "Verbs after plural subjects",
    pattern: phrase([anyOf("they, we, you, these, those, people"), anyOf(Object.keys(pluralVerbs))]),
    find(match) {
        if (!isPluralSubject(match)) return;
        const fix = match.withLast(pluralVerbs[match.word(2)]!);
        return {
            message: `"${match.group(1)}" takes a plural verb: "${fix}".`,
            shortMessage: "Agreement",
            replacements: [fix],
        };
    },
};

const firstPersonVerbs: Table = { is: "am", are: "am", has: "have", were: "was" };

export const firstPersonVerb: Rule = {
    id: "I_IS",
    description: 'Verbs after "I"',
    pattern: phrase(["I", anyOf(Object.keys(firstPersonVerbs))], "gu"),
    find(match) {
        const verb = match.word(2);
        const isNumeral = !match.opensClause && isCapitalized(match.before.trimEnd().split(/\s/).at(-1)!);
        const isOneOfTwo = /^(?:and|or|nor)$/.test(match.previous) && /re$/.test(verb);
        const isSubjunctive =
            verb === "were" && /^(?:if|wish|wished|though|suppose|only|unless|rather)$/.test(match.previous);
        if (isNumeral || isOneOfTwo || isSubjunctive) return;
        const fix = `I ${firstPersonVerbs[verb]}`;
        return { message: `Use "${fix}".`, shortMessage: "Agreement", replacements: [fix] };
    },
};

const positives: Table = {
    no: "any",
    nothing: "anything",
    nobody: "anybody",
    nowhere: "anywhere",
    neither: "either",
    none: "any",
};

export const doubleNegative: Rule = {
    id: "DOUBLE_NEGATIVE",
    description: "Double negatives",
    severity: "warning",
    pattern: phrase([
        "(?:do|does|did|wo|would|ca|could|should|is|are|was|were|have|has|had)n'?t|never",
        anyOf(Object.keys(positives)),
    ]),
    find(match) {
        const fix = match.withLast(positives[match.word(2)]!);
        return {
            message: `Double negative - "${match.text}" reads as a positive. Try "${fix}".`,
            shortMessage: "Double negative",
            replacements: [fix],
        };
    },
};

export const whoAfterPreposition: Rule = {
    id: "WHO_WHOM",
    description: '"who" after a preposition',
    severity: "suggestion",
    picky: true,
    pattern: phrase([anyOf("to, for, with, by, from, about, of"), "who"]),
    find(match) {
        if (auxiliaries.has(match.next)) return;
        return {
            message: 'After a preposition, "whom" is the formal choice.',
            shortMessage: "who / whom",
            replacements: [match.withLast("whom")],
        };
    },
};

const verbsAfterMeAnd =
    anyOf(`are, were, went, have, had, will, would, can, could, did, do, got, made, took, saw, came,
    decided, wanted, tried, need, plan, think, love, like`);

export const meAndSubject: Rule = {
    id: "ME_AND_SUBJECT",
    description: '"Me and …" as a subject',
    severity: "warning",
    pattern: new RegExp(
        String.raw`${sentenceStart}Me and ((?:(?:my|the|an?|our|his|her|their) )?\p{L}+)${gap}(${verbsAfterMeAnd})${wordEnd}`,
        "gu",
    ),
    find(match) {
        const other = match.group(1);
        const asSubject =
            new Map([
                ["him", "he"],
                ["her", "she"],
                ["them", "they"],
            ]).get(other) ?? other;
        return {
            message: `As the subject of a sentence, use "${asSubject} and I" rather than "Me and ${other}".`,
            shortMessage: "Me and / and I",
            replacements: [`${capitalized(asSubject)} and I ${match.group(2)}`],
        };
    },
};

// prettier-ignore
const participles: Table = {
    went: "gone", did: "done", saw: "seen", came: "come", ate: "eaten", drank: "drunk", ran: "run", wrote: "written",
    spoke: "spoken", took: "taken", gave: "given", broke: "broken", chose: "chosen", drove: "driven", flew: "flown",
    forgot: "forgotten", got: "gotten", knew: "known", rode: "ridden", rose: "risen", sang: "sung", stole: "stolen",
    swam: "swum", threw: "thrown", woke: "woken", wore: "worn", began: "begun", fell: "fallen", grew: "grown",
    hid: "hidden", lay: "lain", shook: "shaken", drew: "drawn", froze: "frozen", bit: "bitten", blew: "blown",
};
const nounsToo = setOf("bit, rose, saw, lay, spoke");

export const pastForParticiple: Rule = {
    id: "SHOULD_HAVE_PAST",
    description: 'Past forms after "have"',
    pattern: phrase([
        anyOf(`have, has, had, having, should have, could have, would have, must have, might have, should've, could've,
            would've`),
        anyOf(Object.keys(participles)),
    ]),
    find(match) {
        const past = match.word(2);
        // "I have got a car", "it has rose petals"
        if (past === "got" && match.word(1).startsWith("ha")) return;
        if (nounsToo.has(past) && !isFunctionWord(match.next)) return;
        return {
            message: `After "${match.group(1)}", use the past participle "${participles[past]}".`,
            shortMessage: "Verb form",
            replacements: [match.withLast(participles[past]!)],
        };
    },
};
