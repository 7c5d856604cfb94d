import type { Dictionary } from "./dictionary";
import { type CheckOptions, dedupe, type Issue } from "./issue";
import { isQuoted } from "./mask";
import { checkRules } from "./rules/run";
import { spellingIssue, unknownWords } from "./spelling";
import { autocorrectOnlyInProse } from "./unseen";

export interface Progress {
    soFar(issues: Issue[]): void;
    isWanted(): boolean; // false: the text has changed, and the check ends with what it has
}

const firstPause = 80;
const betweenPauses = 200; // milliseconds

// The rules take no time to speak of, but the suggestions for a page of unknown words take seconds. So what is found
// is told on the way.
export async function check(
    text: string,
    options: CheckOptions,
    dictionary: Dictionary,
    progress?: Progress,
): Promise<Issue[]> {
    let pauseAt = performance.now() + firstPause;
    const issues = checkRules(text, options);
    const explained = new Set(
        issues
            .filter(({ severity, autocorrect }) => severity === "error" || autocorrect)
            .map(({ offset }) => offset),
    );
    const unknown = unknownWords(text, dictionary, options).filter(({ offset }) => !explained.has(offset));
    // The language of a quoted text still tells that of a short answer.
    const found = () =>
        autocorrectOnlyInProse(dedupe(issues), text, unknown).filter((issue) => !isQuoted(issue, text));

    for (const word of unknown) {
        if (progress && performance.now() > pauseAt) {
            progress.soFar(found());
            await new Promise((resume) => setTimeout(resume));
            if (!progress.isWanted()) break;
            pauseAt = performance.now() + betweenPauses;
        }
        const issue = spellingIssue(word, dictionary);
        if (issue) issues.push(issue);
    }
    return found();
}
