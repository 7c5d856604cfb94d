// Words that are taken for others of like sound.
import { inCaseOf } from "../text";
import { auxiliaries, isFunctionWord, type Match, prepositions } from "./match";
import { anyOf, phrase, type Rule, setOf, wordList } from "./rule";

const followAdverb =
    setOf(`at, in, on, to, for, with, and, but, or, because, since, so, when, after, before, until, from,
    by, about, i, we, you, they, he, she, it, is, was, if`);

export const everydayAsAdverb: Rule = {
    id: "EVERYDAY_ADVERB",
    description: '"everyday" for "every day"',
    severity: "warning",
    pattern: wordList("everyday"),
    find({ text, next, after, previous }) {
        if (!followAdverb.has(next) && !/^\s*(?:[.,!?;:)\]]|$)/.test(after)) return;
        if (/^(?:an|the|of|for|in)$/.test(previous)) return; // "an everyday, simple task"
        return {
            message: `As an adverb (each day) it's two words: "every day". "everyday" is an adjective ("everyday life").`,
            shortMessage: "every day",
            replacements: [inCaseOf(text, "every day")],
        };
    },
};

const comparatives =
    anyOf(`more, less, better, worse, bigger, smaller, faster, slower, higher, lower, greater, fewer,
    older, younger, taller, shorter, larger, nicer, harder, easier, longer, stronger, weaker, cheaper, richer, sooner,
    later, earlier, further, farther, rather, other, closer, deeper, wider, brighter, darker, louder, quieter, safer,
    simpler, smarter, colder, hotter, warmer, cooler, heavier, lighter, thicker, thinner, newer, cleaner, dirtier,
    prettier, happier, sadder, busier, healthier, wealthier`);

export const thenForThan: Rule = {
    id: "THEN_THAN",
    description: '"then" for "than"',
    autocorrect: true,
    pattern: phrase([comparatives, "then"]),
    find(match) {
        const { next, wordsBefore, wordsAfter } = match;
        // "Life was simpler then", "If it is bigger then we split it", "one after the other then"
        const isTime =
            (next === "" && !/^\s*[$€£"“(]/.test(match.after)) || /^(?:than|and|but|because)$/.test(next);
        const isConsequence =
            wordsBefore.includes("if") && wordsAfter.length > 2 && !/^[^.!?]*,/.test(match.after);
        const isPronoun = match.word(1) === "other" && /^(?:each|the)$/.test(match.previous);
        if (isTime || isConsequence || isPronoun) return;
        return {
            message: 'Comparisons use "than". "then" refers to time or sequence.',
            shortMessage: "then / than",
            replacements: [match.withLast("than")],
        };
    },
};

const followVerbAffect = setOf("on, the, our, your, their, his, her, its, my, how, what, whether, change");
const pronounsToo = setOf("this, that, some, each, any");

export const affectForEffect: Rule = {
    id: "AFFECT_EFFECT",
    description: '"affect" for "effect"',
    pattern: phrase([
        anyOf(`the, an, this, that, its, no, any, every, each, some, positive, negative, side, ripple, net, overall,
            main, major, minor, little, big, huge, significant, immediate, long-term, short-term, lasting`),
        "affect",
    ]),
    find(match) {
        const { next } = match;
        // "changes that affect users"
        const hasObject =
            pronounsToo.has(match.word(1)) && !auxiliaries.has(next) && !/^(?:of|at|)$/.test(next);
        if (followVerbAffect.has(next) || hasObject) return;
        return {
            message: '"effect" is the noun (the result); "affect" is the verb (to influence).',
            shortMessage: "affect / effect",
            replacements: [match.withLast("effect")],
        };
    },
};

export const effectForAffect: Rule = {
    id: "EFFECT_AFFECT",
    description: '"effect" for "affect"',
    severity: "warning",
    pattern: phrase([
        anyOf(`will, would, could, can, may, might, to, not, doesn't, don't, didn't, won't, negatively, positively,
            directly, greatly, badly, really, also`),
        "effect",
        anyOf(`the, our, your, their, his, her, its, my, how, what, whether, people, users, customers, performance,
            results, quality, sales, everyone, everything, him, them, us, me, you`),
    ]),
    find(match) {
        if (/^(?:changes?|transfer|transition|repairs?)$/.test(match.next)) return; // to bring them about
        return {
            message: 'To influence something is to "affect" it. "effect" is the noun.',
            shortMessage: "effect / affect",
            replacements: [`${match.group(1)} ${inCaseOf(match.group(2), "affect")} ${match.group(3)}`],
        };
    },
};

const linkingVerbs =
    /^(?:am|is|are|was|were|be|been|being|seem(?:s|ed)?|look(?:s|ed)?|feels?|felt|sounds?|gets?|getting|got|its|\w+'(?:s|re|m)|(?:is|are|was|were)n't)$/;
const formsOfBe = /^(?:am|is|are|was|were|be|its|\w+'(?:s|re|m)|(?:is|are|was|were)n't)$/;
// After these "to" is the preposition.
const takeTo =
    /^(?:due|thanks|owing|prior|compared|leads?|led|leading|access|according|subject|up|down|back|next|close|similar|attention)$/;

export const looseForLose: Rule = {
    id: "LOOSE_LOSE",
    description: '"loose" for "lose"',
    autocorrect: true,
    pattern: phrase([
        `(?:do|does|did|wo|ca|could|would|should)n'?t|${anyOf(`will, would, can, could, might, may, should, shall, to,
            never, always, not, gonna, going to, about to`)}`,
        "loose",
    ]),
    find(match) {
        // "The screw is not loose", "due to loose wiring"
        if (/^(?:not|never|always)$/.test(match.word(1)) && linkingVerbs.test(match.previous)) return;
        if (match.word(1) === "to" && takeTo.test(match.previous)) return;
        return {
            message: 'Did you mean "lose" (to misplace / not win)? "loose" means not tight.',
            shortMessage: "loose / lose",
            replacements: [inCaseOf(match.group(2), "lose")],
            span: match.lastWord,
        };
    },
};

const beforeProposal = setOf(
    "so, now, then, but, ok, okay, well, yes, yeah, please, hey, guys, first, maybe, alright",
);

export const letsForLetUs: Rule = {
    id: "LETS_LET_S",
    description: `"lets" for "let's"`,
    autocorrect: true,
    pattern: phrase([
        "lets",
        anyOf(`go, do, make, see, try, start, get, take, talk, meet, move, begin, look, check, plan, build, create,
            review, discuss, say, hope, wait, think, keep, find, figure, work, call, schedule, set, put, pick, grab,
            catch, connect, sync, circle, dive, jump, not, just, all`),
    ]),
    find(match) {
        // With a subject it is a verb like any other, and these can follow it: "he lets go", "it lets all users in".
        const mayHaveSubject = match.previous !== "" && !beforeProposal.has(match.previous);
        if (
            mayHaveSubject &&
            /^(?:go|all|just|not|work|build|review|call|check|plan|schedule|sync)$/.test(match.word(2))
        )
            return;
        return {
            message: `Did you mean "let's ${match.group(2)}" (let us)?`,
            shortMessage: "let's",
            replacements: [match.withFirst("let's")],
        };
    },
};

const neverAfterToo = setOf("to, for, of, a, an, the, and, as, that, which, with");
const verbsOrSettings = setOf(
    "close, light, fast, slow, cold, short, long, low, high, quick, dark, bright, quiet, little, old",
);
const verbsToo = setOf("close, light, fast, slow, quiet");
const amounts = /^(?:much|many|few|little)$/;
const beforeToo = setOf("way, far, much, bit, little, not, just, still, all, also, really, never");

// "He is to tired to go": no verb, and nothing that it could lead to.
function isSurelyToo({ previous, next, word }: Match): boolean {
    const isAdjective = !verbsOrSettings.has(word(2)) && !amounts.test(word(2));
    const endsThere = /^(?:to|for)$/.test(next) || (isFunctionWord(next) && !neverAfterToo.has(next));
    return formsOfBe.test(previous) && isAdjective && endsThere;
}

// "to" is right before a verb ("to slow down"), a noun ("to good use") and the end of a range ("from low to high").
function isToo(match: Match): boolean {
    const { next, previous, wordsBefore } = match;
    const word = match.word(2);
    if (neverAfterToo.has(next) || takeTo.test(previous)) return false;
    if (verbsOrSettings.has(word) && /^(?:[\s.,!?;:]?$|\s+(?:it|us|me|up|on)\b)/i.test(match.after))
        return false;
    if (verbsToo.has(word) && next !== "" && !/^(?:but|because|now|today)$/.test(next)) return false;

    const isAmount = amounts.test(word);
    const isLinked = linkingVerbs.test(previous) || beforeToo.has(previous);
    if (isLinked || previous === "") return isAmount ? isLinked || word === "much" : isFunctionWord(next);
    if (isAmount && /^(?:have|has|had|having)$/.test(previous)) return true;
    const hasDirection = wordsBefore.some((each) => /^(?:from|set|sets|switch|chang|turn|mov)/.test(each));
    if (hasDirection || verbsToo.has(word)) return false;
    if (word === "much") return !/^(?:more|less|\w+er)$/.test(next);
    return word !== "many" && (next === "" || (prepositions.has(next) && !isAmount));
}

export const toForToo: Rule = {
    id: "TO_TOO",
    description: '"to" for "too"',
    pattern: phrase([
        "to",
        anyOf([
            ...verbsOrSettings,
            ...setOf(`much, many, late, early, big, small, hard, easy, expensive, cheap, hot, young, difficult,
                complicated, busy, tired, far, bad, good, soon, often, few, large, loud, heavy, strong, weak, risky`),
        ]),
    ]),
    find(match) {
        const sure = isSurelyToo(match);
        if (!sure && !isToo(match)) return;
        return {
            message: `Use "too ${match.group(2)}" (excessively), not "to ${match.group(2)}".`,
            shortMessage: "to / too",
            replacements: [match.withFirst("too")],
            sure,
        };
    },
};
