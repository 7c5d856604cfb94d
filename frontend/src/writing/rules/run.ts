import { type CheckOptions, dedupe, endOf, type Issue, longSentenceId, type Span, textOf } from "../issue";
import { isMasked } from "../mask";
import { isCapitalized, withStraightApostrophes } from "../text";
import { Match } from "./match";
import type { Finding, Rule } from "./rule";
import { rules } from "./table";

const mostMatches = 5000; // of one rule

export function checkRules(text: string, options: CheckOptions = {}): Issue[] {
    const straight = withStraightApostrophes(text);
    const isOn = (rule: Rule) => (options.picky || !rule.picky) && !options.disabledRules?.includes(rule.id);
    const issues = rules.filter(isOn).flatMap((rule) => issuesOf(rule, straight, options));
    return dedupe(issues).map((issue) =>
        textOf(issue, text).includes("’") ? withCurlyApostrophes(issue) : issue,
    );
}

function* matchesOf(pattern: RegExp, text: string): Generator<Match> {
    let count = 0;
    for (const found of pattern.global ? text.matchAll(pattern) : [pattern.exec(text)]) {
        if (!found || ++count > mostMatches) return;
        yield new Match(found, text);
    }
}

function issuesOf(rule: Rule, text: string, options: CheckOptions): Issue[] {
    const issues: Issue[] = [];
    for (const match of matchesOf(rule.pattern, text)) {
        // A sentence is long also with an address in it.
        if (rule.id !== longSentenceId && isMasked(match, text)) continue;
        if (rule.category === "spelling" && options.dictionary?.includes(match.text.toLowerCase())) continue;
        const finding = findingOf(rule, match, options);
        if (finding)
            issues.push(
                issueOf(rule, finding.removesSpace ? withRemoval(finding, match) : finding, match, text),
            );
    }
    return issues;
}

// A rule that stumbles over a strange text must not take the others along.
function findingOf(rule: Rule, match: Match, options: CheckOptions): Finding | undefined {
    try {
        return rule.find(match, options);
    } catch (failure) {
        console.error(rule.id, failure);
    }
}

function issueOf(
    rule: Rule,
    { message, shortMessage, replacements = [], span, sure = rule.autocorrect }: Finding,
    match: Span,
    text: string,
): Issue {
    const { offset, length } = span ?? match;
    // The lines may be a list, or have to stay as long as they are.
    const isInOneLine = !text.slice(offset, offset + length).includes("\n");
    return {
        id: rule.id,
        message,
        shortMessage: shortMessage ?? rule.description,
        offset,
        length,
        replacements: replacements.map((value) => ({ value })),
        category: rule.category ?? "grammar",
        severity: rule.severity ?? "error",
        picky: rule.picky ?? false,
        autocorrect: Boolean(sure && isInOneLine && replacements.length === 1 && replacements[0]),
        source: "rules",
    };
}

// Without the words there is neither a space too many nor a sentence that begins with a comma or a small letter.
function withRemoval(finding: Finding, match: Match): Finding {
    const { before, after, offset } = match;
    const opensSentence =
        /(?:^|[.!?]["'”)\]]?\s)\s*$/.test(before) || (/\n\s*$/.test(before) && isCapitalized(match.text));
    const isEnclosed = before.endsWith(", ");
    const [taken = ""] = (opensSentence || isEnclosed ? /^,? / : /^ /).exec(after) ?? [];
    const [letter = ""] = (opensSentence && /^\p{Ll}/u.exec(after.slice(taken.length))) || [];
    const start = taken === "" ? offset - /(?:,? )?$/.exec(before)![0].length : offset;
    const end = endOf(match) + taken.length + letter.length;
    return { ...finding, span: { offset: start, length: end - start }, replacements: [letter.toUpperCase()] };
}

const withCurlyApostrophes = (issue: Issue): Issue => ({
    ...issue,
    replacements: issue.replacements.map(({ value }) => ({ value: value.replaceAll("'", "’") })),
});
