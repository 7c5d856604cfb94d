// Rules about marks and spaces.
import { capitalized, isCapitalized, wordsIn } from "../text";
import { auxiliaries, isFunctionWord, type Match, prepositions } from "./match";
import { anyOf, gap, type Rule, sentenceStart, setOf, wordEnd, wordStart } from "./rule";

const introduction = new RegExp(
    `^(?:${anyOf(`thank you, once again, in short, in fact, of course, for example, for instance, if so, if not,
        that said, like you, like i said, as always`)})$`,
    "i",
);
const dependentClause = new RegExp(
    String.raw`^(?:(?:and|but|so)\s+)?(?:${anyOf(`because, although, though, while, when, whenever, if, unless, until, after,
        before, since, as, once, even though, even if, whereas, so that, in case, now that, by the time, whether, where,
        wherever, whatever, however, no matter, given, like, unlike, besides, due to, prior to, every time, each time,
        the first time, the next time, the last time, the moment, the minute, the instant, the day, the more, the less,
        should you, should we, should they, should anyone, should anything, should there, had I, had you, had we, had they,
        had he, had she, had it, were I, were you, were we, were they, were it`)})\b`,
    "i",
);

// Whether it could be a sentence of its own. "In the morning" and "Having said that" can't.
function isIndependent(clause: string): boolean {
    const words = wordsIn(clause.toLowerCase());
    const [first = ""] = words;
    if (words.length < 3 || dependentClause.test(clause) || introduction.test(clause)) return false;
    if (prepositions.has(first) || /(?<!th)ing$|ed$/.test(first)) return false;
    if (words.some((word) => /^(?:if|when|though|although|being)$/.test(word))) return false;
    const showsVerb = /^(?:i|he|she|it|we|they|you)$|'|..ed$|[^su]s$/;
    return words.some((word) => auxiliaries.has(word) || showsVerb.test(word));
}

// The part before the comma has to stand alone, and must not be a further piece of a long introduction.
function followsSentence({ whole, offset }: Match): boolean {
    const sentence = whole
        .slice(Math.max(0, offset - 400), offset)
        .split(/[.!?:;]\s|[(—]|\n\s*\n/)
        .at(-1)!;
    const parts = sentence.split(",").map((part) => part.trim().replace(/^["'“‘]+/, ""));
    const opening = parts.find((part) => wordsIn(part).length >= 3) ?? "";
    const last = parts.at(-1)!;
    return (
        !dependentClause.test(parts[0]!) &&
        isIndependent(opening) &&
        isIndependent(last) &&
        !last.includes(")")
    );
}

const verbsOfSplice =
    anyOf(`is, are, was, were, have, has, had, will, would, can, could, should, do, does, did, am, need,
    want, think, know, hope, love, like, went, came, got, made, said, told, saw`);

export const commaSplice: Rule = {
    id: "COMMA_SPLICE",
    description: "Sentences joined by a comma",
    category: "punctuation",
    severity: "warning",
    pattern: new RegExp(`,${gap}(I|he|she|it|we|they|you)${gap}(${verbsOfSplice})${wordEnd}`, "gu"),
    find(match) {
        const isAside = match.next === "" && /^(?:think|know|hope|said)$/.test(match.group(2));
        if (isAside || !followsSentence(match)) return;
        const rest = `${match.group(1)} ${match.group(2)}`;
        return {
            message:
                "Possible comma splice - two complete sentences are joined with only a comma. Use a period, a semicolon, or add a conjunction.",
            shortMessage: "Comma splice",
            replacements: [`. ${capitalized(rest)}`, `; ${rest}`, `, and ${rest}`],
        };
    },
};

const repeatedByRight =
    setOf(`ha, he, ho, no, so, bye, go, very, far, long, that, had, is, it, in, on, to, do, die, you,
    we, many, much, more, well, yeah, yes, okay, ok, hey, hi, la, na, da, boo, bang, knock, tick, tock, again, step, day,
    one, by, and, or, the, her, really, blah, my`);

export const repeatedWord: Rule = {
    id: "REPEATED_WORD",
    description: "Repeated words",
    category: "typography",
    pattern: new RegExp(
        String.raw`${wordStart}(?<![-./])(\p{L}{2,})${gap}(\1)${wordEnd}(?![-./]\p{L})`,
        "giu",
    ),
    find(match) {
        // A name ("Bora Bora"), or a noun beside one ("the mail Mail sends").
        const isName = isCapitalized(match.group(2)) && /\p{Ll}/u.test(match.text);
        if (repeatedByRight.has(match.word(1)) || isName) return;
        const word = match.group(1);
        return {
            message: `The word "${word}" is repeated.`,
            shortMessage: "Repeated word",
            replacements: [word],
            // "What he did did not help."
            sure: isFunctionWord(match.word(1)) && !auxiliaries.has(match.word(1)),
        };
    },
};

export const missingSpaceAfterMark: Rule = {
    id: "MISSING_SPACE_AFTER_PUNCT",
    description: "No space between sentences",
    category: "typography",
    severity: "warning",
    pattern: /(?<!\p{Ll})(\p{Ll}{2,})([.!?,;:])(\p{Lu}\p{Ll}{2,})/gu,
    find: ({ group }) => ({
        message: `Add a space after "${group(2)}".`,
        shortMessage: "Missing space",
        replacements: [`${group(1)}${group(2)} ${group(3)}`],
    }),
};

export const missingSpaceAfterComma: Rule = {
    id: "MISSING_SPACE_AFTER_COMMA",
    description: "No space after a comma",
    category: "typography",
    severity: "warning",
    autocorrect: true,
    pattern: /\p{L},\p{L}{2}/gu,
    find: ({ text }) => ({
        message: "Add a space after the comma.",
        shortMessage: "Missing space",
        replacements: [text.replace(",", ", ")],
    }),
};

export const multipleSpaces: Rule = {
    id: "MULTIPLE_SPACES",
    description: "Several spaces in a row",
    category: "typography",
    severity: "suggestion",
    autocorrect: true,
    pattern: /(\S) {2,}(?=\S)/gu,
    find: ({ group }) => ({
        message: "Remove the extra space.",
        shortMessage: "Extra space",
        replacements: [`${group(1)} `],
    }),
};

export const spaceBeforeMark: Rule = {
    id: "SPACE_BEFORE_PUNCT",
    description: "A space before a mark",
    category: "typography",
    severity: "warning",
    autocorrect: true,
    pattern: /([\p{L}\p{N}]) +([,.!?;:])/gu,
    find({ group, after }) {
        const marked = group(2) + after;
        // A smiley, an ellipsis, ".profile" or ".5", and a last run of marks.
        if (/^(?::[()\-DPp]|;-?\)|\.\.\.|\.[\w/]|.\S*[,.!?;:]\s*$)/.test(marked)) return;
        return {
            message: `Remove the space before "${group(2)}".`,
            shortMessage: "Spacing",
            replacements: [group(1) + group(2)],
            sure: /\p{L}/u.test(group(1)) && /^(?:\s|$)/.test(after),
        };
    },
};

export const doublePunctuation: Rule = {
    id: "DOUBLE_PUNCTUATION",
    description: "Doubled marks",
    category: "punctuation",
    severity: "warning",
    pattern: /,{2,}|;{2,}|(?<!:):{2,}(?![\w:])|[?!]{2,}|(?<!\.)\.\.(?![./\d])/g,
    find({ text }) {
        const shortMessage = "Punctuation";
        if (text === "..")
            return {
                message: 'Use a single period, or an ellipsis "…" for a pause.',
                shortMessage,
                replacements: [".", "…"],
            };
        const mark = text.includes("?") ? "?" : text.charAt(0);
        const message = /[?!]/.test(mark)
            ? `Use a single "${mark}". Stacked marks read as shouting.`
            : `Repeated "${mark}".`;
        return { message, shortMessage, replacements: [mark] };
    },
};

export const ellipsisCharacter: Rule = {
    id: "ELLIPSIS_CHARACTER",
    description: "Three periods for an ellipsis",
    category: "typography",
    severity: "suggestion",
    picky: true,
    pattern: /\.{3,}/g,
    find: () => ({
        message: 'Typographically, a single ellipsis character "…" is preferred.',
        shortMessage: "Typography",
        replacements: ["…"],
    }),
};

// These also belong to the next word: "Instead of", "However long".
const modifiersToo =
    setOf(`Instead, Also, Overall, However, Regardless, Likewise, Generally, Typically, Naturally,
    Finally, Firstly, Secondly, Lastly, Specifically, Essentially, Thus, Hence`);
const modified = setOf("of, to, as, much, far, long, many, hard, good, great, the, a, an");
const introductoryWords = anyOf([
    ...modifiersToo,
    ...setOf(`Therefore, Moreover, Furthermore, Meanwhile, Nevertheless, Nonetheless, Consequently, Additionally,
        Unfortunately, Fortunately, Basically, Honestly, Interestingly, Ultimately, Otherwise, Similarly, Indeed, Frankly,
        Ideally, Importantly, Surprisingly, Sadly, Luckily, Personally, Alternatively, Accordingly, Subsequently, Notably,
        Obviously, Apparently, Clearly, Undoubtedly, Admittedly, Incidentally, In addition, In contrast, For example,
        For instance, In fact, Of course, On the other hand, As a result, In conclusion, In short, In summary,
        To summarize, First of all, Above all, After all, At first, At last, In the end, In the meantime, By the way,
        To be honest, Even so, That said, As such, In other words, To that end`),
]);

export const commaAfterIntroduction: Rule = {
    id: "COMMA_AFTER_INTRODUCTORY",
    description: "No comma after an introductory word",
    category: "punctuation",
    severity: "suggestion",
    pattern: new RegExp(String.raw`${sentenceStart}(?:${introductoryWords})(?=\s+\p{Ll})`, "gu"),
    find({ text, next }) {
        if (modifiersToo.has(text) && modified.has(next)) return;
        if (
            /^(?:In addition to|In contrast (?:to|with)|As a result of|Similarly to)$/.test(`${text} ${next}`)
        )
            return;
        return {
            message: `Add a comma after the introductory "${text}".`,
            shortMessage: "Comma",
            replacements: [`${text},`],
        };
    },
};

const questionOpeners =
    anyOf(`Can you, Could you, Would you, Do you, Did you, Are you, Will you, Have you, Should we,
    Should I, Shall we, Is it, Is there, Are there, What is, What are, What's, Where is, Where are, Where's, When is,
    When are, When's, Why is, Why are, Why do, Why did, Why does, How do, How does, How did, How can, How could, How are,
    How is, How's, How many, How much, How long, Who is, Who are, Who's, Which one, Which is`);

export const questionMarkMissing: Rule = {
    id: "QUESTION_MARK_MISSING",
    description: "Questions that end with a period",
    category: "punctuation",
    severity: "warning",
    pattern: new RegExp(
        String.raw`${sentenceStart}(?:${questionOpeners})${wordEnd}[^.!?\n]{2,140}\.(?=\s|$)`,
        "giu",
    ),
    find({ text, offset, length }) {
        // The opener as a subject: "What is needed is time."
        if (
            /^(?:what(?:'s| is) (?:more,|.* (?:is|was) )|which is (?:why|how|what)|how (?:much|many|long) .* depends)/i.test(
                text,
            )
        )
            return;
        return {
            message: "This reads as a question - end it with a question mark.",
            shortMessage: "Question mark",
            replacements: ["?"],
            span: { offset: offset + length - 1, length: 1 },
        };
    },
};

export const bareAbbreviation: Rule = {
    id: "EG_IE_ABBREVIATION",
    description: '"eg" and "ie" without periods',
    category: "typography",
    severity: "suggestion",
    pattern: new RegExp(String.raw`${wordStart}(?<!\.)(?:eg|ie)(?=[\s,:])`, "gu"),
    find({ text }) {
        const fix = text === "eg" ? "e.g." : "i.e.";
        return { message: `Write "${fix}" with periods.`, shortMessage: "Abbreviation", replacements: [fix] };
    },
};
