import "./question.css";

import { type RefObject, useId, useLayoutEffect, useRef, useState } from "react";

import { Button } from "../ui/button";
import { isCovered } from "../ui/covered";
import { answer, type Question } from "./runs";
import { wording } from "./wording";

const unready = 500;

// Whether all of a box that scrolls has been in view, and the way to the next part that has not.
function useWholeInView(box: RefObject<HTMLElement>) {
    const seen = useRef(0); // from the top on, without a gap
    const [isWhole, setWhole] = useState(true);
    const look = () => {
        const { scrollTop, clientHeight, scrollHeight } = box.current!;
        if (scrollTop <= seen.current) seen.current = Math.max(seen.current, scrollTop + clientHeight + 1);
        setWhole(seen.current >= scrollHeight);
    };
    useLayoutEffect(look, []);
    const readOn = () => {
        box.current!.scrollTop = seen.current - 24; // with the last line again
        look();
    };
    return { isWhole, look, readOn };
}

interface QuestionCardProps {
    question: Question;
    first: boolean; // of those that wait: its key is the one that is lit
    from?: string; // who asks, where that isn't plain
}

export function QuestionCard({ question, first, from }: QuestionCardProps) {
    const { title, why, part, what, isProse, change } = wording(question);
    const asker = [from, question.helper && `The helper “${question.helper}” asks`]
        .filter(Boolean)
        .join(". ");
    const id = useId();
    const came = useRef(0);
    const answered = useRef(false);
    const all = useRef<HTMLDivElement>(null!);
    const { isWhole, look, readOn } = useWholeInView(all);
    // Whoever was typing or clicking when it came, or came to lie under the pointer, meant something else.
    useLayoutEffect(() => void (came.current = Date.now()), [first, isWhole]);
    const decide = (approved: boolean) => {
        if (answered.current || Date.now() - came.current < unready) return;
        answered.current = true;
        void answer(question, approved).finally(() => (answered.current = false));
    };
    return (
        <section
            className="question"
            role="alertdialog"
            aria-labelledby={`${id}title`}
            aria-describedby={`${id}why ${id}what`}
            onKeyDown={(event) => {
                // A key that is held reads on, and then allows nothing.
                if (event.repeat && event.key === "Enter" && isWhole) event.preventDefault();
                if (event.key !== "Escape") return;
                event.stopPropagation();
                decide(false);
            }}
        >
            {asker && <p className="note">{asker}</p>}
            <h3 id={`${id}title`}>{title}</h3>
            <div id={`${id}why`}>
                {why && <p>{why}</p>}
                {part && <code>{part}</code>}
            </div>
            <div
                className="all"
                id={`${id}what`}
                ref={all}
                onScroll={look}
                tabIndex={isWhole ? undefined : 0}
            >
                {what && (isProse ? <p>{what}</p> : <code>{what}</code>)}
                {change && <Change lines={change} />}
            </div>
            <div className="answers">
                <Button
                    kind={first ? "lit" : "line"}
                    onClick={({ currentTarget }) => {
                        if (isCovered(currentTarget)) return; // a key of the keyboard reaches it there too
                        isWhole ? decide(true) : readOn();
                    }}
                >
                    {isWhole ? "Allow" : "Read on"}
                </Button>
                <Button kind="line" onClick={() => decide(false)}>
                    Deny
                </Button>
            </div>
        </section>
    );
}

// What a file gains and loses.
function Change({ lines }: { lines: string }) {
    return (
        <code className="change">
            {lines
                .trimEnd()
                .split("\n")
                .map((line, index) => (
                    <span key={index} data-sign={line[0]}>
                        {line[0] === "@" ? line.slice(1) || "⋯" : line}
                    </span>
                ))}
        </code>
    );
}

// Gives the keyboard to the first question within, unless the user is in the midst of typing.
export function focusQuestion(within: ParentNode) {
    const typing = document.activeElement as HTMLInputElement | null;
    if (!document.hasFocus() || typing?.value || document.querySelector("dialog[open]")) return;
    focusAllow(within);
}

export function focusAllow(within: ParentNode) {
    const allow = within.querySelector<HTMLElement>(".question .lit");
    allow?.scrollIntoView({ block: "nearest" });
    if (allow && !isCovered(allow)) allow.focus();
}
