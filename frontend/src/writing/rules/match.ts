// A pattern's match with what stands around it. Two words alone seldom prove a mistake ("Its time to go", "Its time
// has come"), so rules ask here which part the words play. English shows most of that by its closed word classes.
import { endOf, type Span } from "../issue";
import { inCaseOf } from "../text";
import { setOf } from "./rule";

export const determiners =
    setOf(`a, an, the, this, that, these, those, my, your, his, her, its, our, their, some, any,
    no, every, each, all, another`);
export const prepositions =
    setOf(`of, in, on, at, to, for, with, by, from, about, into, onto, over, under, through,
    between, among, against, without, within, during, around, across, behind, beyond, toward, towards, upon, via, per,
    despite, near, inside, outside`);
export const subjects = setOf("i, you, he, she, it, we, they");
export const auxiliaries =
    setOf(`am, is, are, was, were, has, have, had, do, does, did, will, would, can, could, shall,
    should, may, might, must, cannot, isn't, aren't, wasn't, weren't, hasn't, haven't, hadn't, don't, doesn't, didn't,
    won't, wouldn't, can't, couldn't, shouldn't`);
export const subordinators =
    setOf(`because, although, though, while, when, whenever, if, unless, until, after, before,
    since, as, once, whereas, whether, where, wherever, that, which, who, what, why, how`);
const conjunctions = setOf("and, but, or, so, yet, nor");
const objects = setOf("me, him, us, them, something, nothing, anything, everything");
const degreeWords = setOf(`very, really, so, too, just, only, always, never, still, also, probably, hardly,
    almost, already, quite, pretty`);
// They complete a verb or an adjective, and are no nouns.
const complements =
    setOf(`not, up, down, out, off, back, away, here, there, now, then, today, tonight, tomorrow, soon,
    again, late, well, fine, great, good, okay, ok, enough, like, than, home, forward, together, anyway, right`);
// After these a new clause begins, with or without "that".
const clauseTakers =
    setOf(`think, thinks, thought, know, knows, knew, say, says, said, hope, hopes, guess, believe,
    suppose, feel, feels, mean, means, seems, realize, realized, heard, bet, decided, sure, glad, sorry, afraid, maybe,
    perhaps, now, then, today, yesterday, tomorrow, sometimes, often, usually, well, yes, no, ok, okay, oh, hey, hi, hello,
    however, also, actually, honestly, otherwise`);

const isAmong = (word: string, ...classes: ReadonlySet<string>[]) => classes.some((each) => each.has(word));

// Neither a noun, an adjective nor a full verb, as far as we can tell. The end of a clause ("") counts too.
export function isFunctionWord(word: string): boolean {
    const classes = [determiners, prepositions, subjects, auxiliaries, subordinators, conjunctions];
    return word === "" || isAmong(word, ...classes, objects, degreeWords, complements);
}

// Whether a verb follows before another clause begins: then the words before it are its subject.
export function leadsToVerb(words: readonly string[]): boolean {
    const decisive = words.findIndex((word) =>
        isAmong(word, auxiliaries, subordinators, subjects, conjunctions),
    );
    const isInfinitive = words[decisive - 1] === "to" || words[decisive - 1] === "gonna";
    return decisive >= 0 && auxiliaries.has(words[decisive]!) && !isInfinitive;
}

// Whether these words say what something is or does ("very good", "going to rain") rather than name a thing ("very
// nature", "working hours").
export function isPredicate(words: readonly string[]): boolean {
    const start = words.findIndex((word) => !degreeWords.has(word));
    if (start < 0) return true;
    const [head = "", next = ""] = words.slice(start);
    if (isAmong(head, determiners, subjects, objects)) return true;
    return head !== "own" && next !== "of" && isFunctionWord(next) && !leadsToVerb(words.slice(start + 1));
}

const reach = 120; // characters to either side
const clauseBreak = /[^\p{L}\p{N}\s'-]|\s-+\s|\n\s*\n/u;
const wordsOf = (clause: string): string[] =>
    clause.toLowerCase().match(/[\p{L}\p{N}][\p{L}\p{N}'-]*/gu) ?? [];

export class Match implements Span {
    readonly text: string;
    readonly offset: number;
    readonly length: number;

    constructor(
        private readonly found: RegExpExecArray,
        readonly whole: string,
    ) {
        this.text = found[0];
        this.offset = found.index;
        this.length = this.text.length;
    }

    group = (number: number) => this.found[number] ?? "";
    word = (number: number) => this.group(number).toLowerCase().replace(/\s+/g, " ");

    get before() {
        return this.whole.slice(Math.max(0, this.offset - reach), this.offset);
    }
    get after() {
        return this.whole.slice(this.offset + this.length, this.offset + this.length + reach);
    }

    // In lower case, as far as the next punctuation mark.
    get wordsBefore() {
        return wordsOf(this.before.split(clauseBreak).at(-1)!);
    }
    get wordsAfter() {
        return wordsOf(this.after.split(clauseBreak)[0]!);
    }
    // Empty at the edge of a clause.
    get previous() {
        return this.wordsBefore.at(-1) ?? "";
    }
    get next() {
        return this.wordsAfter[0] ?? "";
    }

    // Where a clause has its subject, and so no object of a verb or a preposition.
    get opensClause() {
        const { previous } = this;
        if (previous === "like") return /^(?:look|seem|sound|feel)/.test(this.wordsBefore.at(-2) ?? "");
        if (previous === "out") return /^turn/.test(this.wordsBefore.at(-2) ?? "");
        const startsLine = /\n[ \t]*$/.test(this.before) && /^\p{Lu}/u.test(this.text);
        return previous === "" || startsLine || isAmong(previous, conjunctions, subordinators, clauseTakers);
    }

    // For an issue that leaves the words before it to others.
    get lastWord(): Span {
        const { length } = this.found.at(-1)!;
        return { offset: endOf(this) - length, length };
    }

    // The matched text with another first or last word, in the case of the old one.
    withFirst(word: string) {
        return inCaseOf(this.group(1), word) + this.text.slice(this.group(1).length);
    }
    withLast(word: string) {
        const last = this.found.at(-1)!;
        return this.text.slice(0, -last.length) + inCaseOf(last, word);
    }
}
