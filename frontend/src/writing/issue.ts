// What the checker finds in a text, and what is done with it.

const categories = {
    spelling: { label: "Spelling", group: "correctness" },
    grammar: { label: "Grammar", group: "grammar" },
    punctuation: { label: "Punctuation", group: "grammar" },
    capitalization: { label: "Capitalization", group: "grammar" },
    typography: { label: "Typography", group: "grammar" },
    clarity: { label: "Clarity", group: "clarity" },
    wordiness: { label: "Wordiness", group: "clarity" },
    style: { label: "Style", group: "style" },
    tone: { label: "Tone", group: "delivery" },
    inclusive: { label: "Inclusive language", group: "delivery" },
} as const;

export const groupLabels = {
    correctness: "Spelling",
    grammar: "Grammar",
    clarity: "Clarity",
    style: "Style",
    delivery: "Tone",
} as const;

const severities = ["error", "warning", "suggestion"] as const;

export type Category = keyof typeof categories;
export type Group = keyof typeof groupLabels;
export type Severity = (typeof severities)[number];

// In UTF-16 units, as strings and the editor count.
export interface Span {
    offset: number;
    length: number;
}

export interface Issue extends Span {
    id: string; // of the rule, or "SPELLING"
    message: string;
    shortMessage: string;
    replacements: { value: string }[]; // the best first; an empty one removes
    category: Category;
    severity: Severity;
    picky: boolean;
    autocorrect: boolean; // the first replacement may be applied unseen
    source: "rules" | "spell";
}

export interface CheckOptions {
    picky?: boolean;
    disabledRules?: readonly string[];
    dictionary?: readonly string[]; // the user's own words, in lower case
}

export const longSentenceId = "SENTENCE_TOO_LONG";

export const endOf = (span: Span) => span.offset + span.length;
export const textOf = (span: Span, text: string) => text.slice(span.offset, endOf(span));
export const groupOf = (issue: Issue): Group => categories[issue.category].group;
export const categoryLabel = (category: Category) => categories[category].label;
export const ignoreKey = (id: string, text: string) => `${id}|${text.toLowerCase()}`;

const rank = (issue: Issue) => severities.indexOf(issue.severity);

// Of issues that overlap the graver one stays, else the earlier. A long sentence holds others and rivals none.
export function dedupe(issues: readonly Issue[]): Issue[] {
    const rivals = issues
        .filter((issue) => issue.id !== longSentenceId)
        .sort(
            (one, other) => one.offset - other.offset || rank(one) - rank(other) || other.length - one.length,
        );
    const kept: Issue[] = [];
    for (const issue of rivals) {
        const last = kept.at(-1);
        if (!last || endOf(last) <= issue.offset) kept.push(issue);
        else if (rank(issue) < rank(last)) kept[kept.length - 1] = issue;
    }
    const long = issues.filter((issue) => issue.id === longSentenceId);
    return [...kept, ...long].sort((one, other) => one.offset - other.offset);
}

export function autofixable(issue: Issue): boolean {
    const isMistake = ["correctness", "grammar"].includes(groupOf(issue)) && issue.severity !== "suggestion";
    return isMistake && issue.autocorrect;
}

// Each span with its best replacement.
export const fixesOf = (issues: readonly Issue[]): (Span & { value: string })[] =>
    issues.flatMap(({ offset, length, replacements: [best] }) => (best ? { offset, length, ...best } : []));
