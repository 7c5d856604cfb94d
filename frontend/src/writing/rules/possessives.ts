// "its" and "it's", "your" and "you're", "their", "they're" and "there". A contraction opens a clause and is followed
// by what is said of its subject; a possessive is followed by a noun.
import { inCaseOf } from "../text";
import {
    auxiliaries,
    isFunctionWord,
    isPredicate,
    leadsToVerb,
    type Match,
    prepositions,
    subjects,
    subordinators,
} from "./match";
import { anyOf, phrase, type Rule, setOf } from "./rule";

const mistake = { category: "grammar", severity: "error", autocorrect: true } as const;

// `certain`: the words that no possessive is followed by.
function needsContraction(match: Match, certain: ReadonlySet<string>): boolean {
    const word = match.word(2);
    // "for its not being there", "by its getting lost"
    if (certain.has(word)) return !(/^not$|ing\b/.test(word) && prepositions.has(match.previous));
    if (!match.opensClause) return false;
    // Without a clause before it, "and" joins two things: "the firm and its very nature".
    const isClause = match.wordsBefore.some((each) => subjects.has(each) || auxiliaries.has(each));
    if (/^(?:and|or)$/.test(match.previous) && match.wordsBefore.length > 1 && !isClause) return false;
    const words = [word, ...match.wordsAfter];
    if (prepositions.has(word) || /^(?:kind of|sort of|worth \w+ing)\b/.test(words.join(" ")))
        return !leadsToVerb(words);
    return isPredicate(words);
}

const adjectives = setOf("next, first, last, new, old, best, favorite, favourite");

// `predicates`: the words that can also say what the subject is: "You're new here", "They're friends".
function needsPossessive(match: Match, predicates: ReadonlySet<string>): boolean {
    const { next, wordsAfter } = match;
    const word = match.word(2);
    if (!predicates.has(word) && !adjectives.has(word)) return true;
    if (
        prepositions.has(match.previous) ||
        (auxiliaries.has(next) && (match.wordsBefore.length <= 2 || subordinators.has(match.previous)))
    )
        return true;
    if (adjectives.has(word)) return !isFunctionWord(next) && (!match.opensClause || leadsToVerb(wordsAfter));
    const continuesPredicate =
        /^(?:time (?:to|for|that|i|you|we|they|he|she|consuming)|way (?:too|more|less|off|past|\w+er)|part of|home)\b/;
    return !match.opensClause && !continuesPredicate.test(`${word} ${next}`);
}

const neverAfterIts =
    setOf(`a, an, the, not, been, because, what, when, where, why, how, my, your, our, their, his, her,
    me, you, us, them, nothing, something, going to, gonna, getting, raining, snowing`);
const beginNounAfterIts = setOf("time, up, in, no, out, down, on, off, here, there, all, kind, sort, over");
const nounsAfterIts =
    setOf(`zone, frame, limit, cost, costs, team, design, value, use, side, front, house, time, line,
    range, level, rate, size, price, share, way, own`);

export const itsForItIs: Rule = {
    id: "ITS_A",
    description: `"its" for "it's"`,
    ...mistake,
    pattern: phrase([
        "its",
        anyOf([
            ...neverAfterIts,
            ...beginNounAfterIts,
            ...setOf(`going, very, really, so, too, just, only, about, like, ok, okay, fine, good, great, nice, true,
                false, possible, impossible, important, easy, hard, better, worse, done, gone, always, never, still,
                also, probably, likely, hardly, almost, yes, already, clear, obvious, worth`),
        ]),
    ]),
    find(match) {
        if (beginNounAfterIts.has(match.word(2)) && nounsAfterIts.has(match.next)) return;
        if (!needsContraction(match, neverAfterIts)) return;
        return {
            message: `"it's" (it is / it has) is needed here. "its" is the possessive.`,
            shortMessage: "its / it's",
            replacements: [inCaseOf(match.group(1), "it's")],
            span: { offset: match.offset, length: match.group(1).length },
            sure: neverAfterIts.has(match.word(2)),
        };
    },
};

const neverAfterTheir = setOf("not, here, there, gonna, about to");

export const theirForTheyAre: Rule = {
    id: "THEIR_THEYRE",
    description: `"their" for "they're"`,
    ...mistake,
    pattern: phrase([
        "their",
        anyOf([
            ...neverAfterTheir,
            ...setOf(`going, coming, doing, trying, working, looking, getting, being, having, making, taking, planning,
                talking, thinking, saying, leaving, waiting, running, moving, starting, all, still, also, always, never,
                already`),
        ]),
    ]),
    find(match) {
        if (!needsContraction(match, neverAfterTheir)) return;
        return {
            message: `"they're" (they are) is needed here. "their" is the possessive.`,
            shortMessage: "their / they're",
            replacements: [match.withFirst("they're")],
            sure: neverAfterTheir.has(match.word(2)),
        };
    },
};

// Each of these also begins a predicate: "it's time", "it's user friendly", "it's cost effective".
const predicatesAfterItIs =
    setOf(`way, time, value, core, user, users, customer, customers, feature, features, results,
    color, colour, size, price, cost, design, content, self`);
const nounsAfterIt = setOf("own, place, name, purpose, role, job, result, shape");
// "It lost it's collar", "a dog with it's toy": these want a noun.
const takeNoun = setOf("has, have, had, lose, loses, lost, of, with, without, into, from");

export const itIsForIts: Rule = {
    id: "ITS_IT_S",
    description: `"it's" for "its"`,
    ...mistake,
    pattern: phrase(["it's", String.raw`\p{L}+`]),
    find(match) {
        const word = match.word(2);
        const isNoun = nounsAfterIt.has(word) || predicatesAfterItIs.has(word);
        const seemsNoun =
            takeNoun.has(match.previous) && !isFunctionWord(word) && !/(?:ing|ed|ly|een)$/.test(word);
        if (isNoun ? !needsPossessive(match, predicatesAfterItIs) : !seemsNoun) return;
        return {
            message: `"it's" means "it is". The possessive is "its".`,
            shortMessage: "its / it's",
            replacements: [match.withFirst("its")],
            sure: nounsAfterIt.has(word),
        };
    },
};

const neverAfterYour = setOf("not, the best, here, there");
const nounsAfterYour =
    setOf(`hand, side, arm, leg, foot, step, move, turn, order, meeting, task, team, fee, payment,
    work, job, idea, help, support, point, choice, call, shot, message, email, note, gift, pack, page, screen, party, kit,
    bonus, offer, letter, card, back`);

export const yourForYouAre: Rule = {
    id: "YOUR_YOURE",
    description: `"your" for "you're"`,
    ...mistake,
    pattern: phrase([
        "your",
        anyOf([
            ...neverAfterYour,
            ...setOf(`welcome, right, wrong, correct, going, doing, being, coming, leaving, making, trying, looking,
                getting, having, taking, so, very, amazing, awesome, great, kidding, joking, sure, done, late, early,
                invited, hired, fired, next, up, in, out, on`),
        ]),
    ]),
    find(match) {
        if (nounsAfterYour.has(match.next) || (match.word(2) === "welcome" && match.next !== "")) return;
        if (!needsContraction(match, neverAfterYour)) return;
        return {
            message: `Did you mean "you're" (you are)? "your" shows possession.`,
            shortMessage: "your / you're",
            replacements: [match.withFirst("you're")],
            sure: neverAfterYour.has(match.word(2)),
        };
    },
};

const predicatesAfterYouAre = setOf("family, friends, way, part, company, team, time");

export const youAreForYour: Rule = {
    id: "YOURE_YOUR",
    description: `"you're" for "your"`,
    ...mistake,
    pattern: phrase([
        "you're",
        anyOf([
            ...adjectives,
            ...predicatesAfterYouAre,
            ...setOf(`own, car, house, phone, name, email, account, password, order, friend, job, help, support,
                feedback, thoughts, opinion, question, request, message, work, code, project, file, files, data, website,
                app, business, product, service, money, life, health, mind, heart, hand, hands, eye, eyes, voice, word,
                words, plan, plans, goal, goals, idea, ideas, choice, turn, move, point, side, role, place, room, desk,
                schedule, calendar`),
        ]),
    ]),
    find(match) {
        if (!needsPossessive(match, predicatesAfterYouAre)) return;
        return {
            message: `"you're" means "you are". The possessive is "your".`,
            shortMessage: "you're / your",
            replacements: [match.withFirst("your")],
            sure: !predicatesAfterYouAre.has(match.word(2)) && !adjectives.has(match.word(2)),
        };
    },
};

export const theirForThere: Rule = {
    id: "THEIR_THERE_VERB",
    description: '"their" for "there"',
    ...mistake,
    pattern: phrase(["their", `(?:is|are|was|were)(?:n'?t)?|${anyOf("will be, has been, have been")}`]),
    find(match) {
        if (match.word(2) === "will be" && !match.opensClause) return; // "may their will be done"
        return {
            message: `Use "there ${match.word(2)}" - "their" shows possession.`,
            shortMessage: "their / there",
            replacements: [match.withFirst("there")],
        };
    },
};

// What several things or people can be: every plural, and what is not counted.
const predicatesAfterTheyAre =
    setOf(`names, friends, parents, children, kids, team, work, jobs, time, money, way, ideas,
    opinions, feedback, thoughts, plans, goals, home, homes, families, family, faces, phones, accounts, orders, products,
    services, customers, user, users, data, code, files, projects`);

export const theyAreForTheir: Rule = {
    id: "THEYRE_THEIR",
    description: `"they're" for "their"`,
    ...mistake,
    pattern: phrase([
        "they're",
        anyOf([
            ...predicatesAfterTheyAre,
            ...setOf(`own, car, house, name, friend, job, idea, opinion, plan, goal, lives, life, hands, eyes, phone,
                account, order, product, service, customer, file, project, first, last, new, old, best`),
        ]),
    ]),
    find(match) {
        if (!needsPossessive(match, predicatesAfterTheyAre)) return;
        return {
            message: `"they're" means "they are". The possessive is "their".`,
            shortMessage: "they're / their",
            replacements: [match.withFirst("their")],
        };
    },
};
