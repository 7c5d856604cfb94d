import { ArrowRight } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";

import { Button } from "../../ui/button";
import {
    categoryLabel,
    type Group,
    groupLabels,
    groupOf,
    ignoreKey,
    type Issue,
    textOf,
} from "../../writing/issue";
import { addWord, ignoreIssue } from "../../writing/settings";
import type { Draft } from "./draft";

const groups = Object.keys(groupLabels) as Group[];
const mostListed = 100; // of a group; the next ones move up as these are dealt with

// A space too many or too few would not be seen.
const visible = (text: string) =>
    text.replace(/ {2,}| $| (?=[,.!?;:])/g, (spaces) => "␣".repeat(spaces.length));
const replacementLabel = (value: string) => visible(value) || "Remove";

// Every issue by its group, which makes the list the legend of the underlines. Arrows choose, Enter fixes.
export function Findings({ draft }: { draft: Draft }) {
    const { issues, selected, text } = draft.state.use();
    const byGroup = groups.map((group) =>
        issues.filter((issue) => groupOf(issue) === group).slice(0, mostListed),
    );
    const listed = byGroup.flat();
    const list = useRef<HTMLDivElement>(null);
    const [hasKeys, setHasKeys] = useState(false);

    // When an issue is dealt with, the one that takes its place is next.
    const place = useRef(0);
    if (selected) place.current = Math.max(0, listed.indexOf(selected));
    useEffect(() => {
        if (!hasKeys || selected) return;
        const next = listed[place.current] ?? listed.at(-1);
        if (next) return draft.select(next);
        setHasKeys(false);
        draft.editor.focus();
    });
    useEffect(() => {
        list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [selected?.offset]);

    const onKeyDown = (event: KeyboardEvent) => {
        const places: Record<string, number> = {
            ArrowDown: place.current + 1,
            ArrowUp: place.current - 1,
            Home: 0,
            End: listed.length - 1,
        };
        const chosen = listed[places[event.key] ?? -1];
        const fix = event.key === "Enter" && !event.ctrlKey ? selected?.replacements[0] : undefined;
        if (chosen) draft.select(chosen);
        if (selected && fix) draft.replace(selected, fix.value);
        if (chosen || fix) event.preventDefault();
    };

    if (listed.length === 0) return null;
    return (
        <>
            <div
                ref={list}
                className="findings"
                role="listbox"
                aria-label="Issues"
                aria-activedescendant={selected && "selected-finding"}
                tabIndex={0}
                onKeyDown={onKeyDown}
                onFocus={() => setHasKeys(true)}
                onBlur={() => setHasKeys(false)}
            >
                {groups.map((group, index) => (
                    <div
                        key={group}
                        role="group"
                        aria-label={groupLabels[group]}
                        hidden={!byGroup[index]!.length}
                    >
                        <div className="kind" aria-hidden>
                            <span data-group={group}>{groupLabels[group]}</span>
                        </div>
                        <div>
                            {byGroup[index]!.map((issue, row) => (
                                <Finding
                                    key={row}
                                    issue={issue}
                                    words={textOf(issue, text)}
                                    selected={issue === selected}
                                    onSelect={() => draft.select(issue)}
                                />
                            ))}
                        </div>
                    </div>
                ))}
            </div>
            {selected && (
                <IssueCard
                    issue={selected}
                    words={textOf(selected, text)}
                    onReplace={(value) => draft.replace(selected, value)}
                    onDone={() => list.current?.focus()}
                />
            )}
        </>
    );
}

interface IssueProps {
    issue: Issue;
    words: string; // that it is about
}

function Finding({
    issue,
    words,
    selected,
    onSelect,
}: IssueProps & { selected: boolean; onSelect: () => void }) {
    const [best] = issue.replacements;
    return (
        <div
            className="finding"
            role="option"
            id={selected ? "selected-finding" : undefined}
            aria-selected={selected}
            onMouseDown={onSelect}
        >
            {best ? (
                <>
                    <s className="clip">{visible(words)}</s>
                    <ArrowRight />
                    <span className="clip">{replacementLabel(best.value)}</span>
                    {selected && <span className="note by-keys">Enter fixes it</span>}
                </>
            ) : (
                <>
                    <span className="clip">{words}</span>
                    <span className="note">{issue.shortMessage}</span>
                </>
            )}
        </div>
    );
}

function IssueCard({
    issue,
    words,
    onReplace,
    onDone,
}: IssueProps & { onReplace: (value: string) => void; onDone: () => void }) {
    // Each of its buttons ends the card, and the keyboard needs a place then.
    const finishWith = (action: () => void) => () => {
        onDone();
        action();
    };
    return (
        <section className="issue-card" aria-label="Selected issue">
            <p>
                <strong>{categoryLabel(issue.category)}</strong> {issue.message}
            </p>
            <div>
                {issue.replacements.slice(0, 5).map(({ value }) => (
                    <Button key={value} small kind="line" onClick={finishWith(() => onReplace(value))}>
                        {replacementLabel(value)}
                    </Button>
                ))}
                <Button small onClick={finishWith(() => ignoreIssue(ignoreKey(issue.id, words)))}>
                    Ignore
                </Button>
                {issue.category === "spelling" && (
                    <Button small onClick={finishWith(() => addWord(words))}>
                        Add to dictionary
                    </Button>
                )}
            </div>
        </section>
    );
}
