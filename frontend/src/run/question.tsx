import "./question.css";

import { useId, useLayoutEffect, useRef } from "react";

import { Button } from "../ui/button";
import { answer, type Question } from "./runs";
import { wording } from "./wording";

const unready = 500;

interface QuestionCardProps {
    question: Question;
    first: boolean; // of those that wait: its key is the one that is lit
    from?: string; // who asks, where that isn't plain
}

export function QuestionCard({ question, first, from }: QuestionCardProps) {
    const { title, why, what } = wording(question);
    const asker = [from, question.helper && `The helper “${question.helper}” asks`]
        .filter(Boolean)
        .join(". ");
    const id = useId();
    const came = useRef(0);
    const answered = useRef(false);
    // Whoever was typing or clicking when it came, or came to lie under the pointer, meant something else.
    useLayoutEffect(() => void (came.current = Date.now()), [first]);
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
                if (event.key !== "Escape") return;
                event.stopPropagation();
                decide(false);
            }}
        >
            {asker && <p className="note">{asker}</p>}
            <h3 id={`${id}title`}>{title}</h3>
            {why && <p id={`${id}why`}>{why}</p>}
            {what && (
                <code id={`${id}what`} tabIndex={what.length > 400 ? 0 : undefined}>
                    {what}
                </code>
            )}
            <div className="answers">
                <Button kind={first ? "lit" : "line"} onClick={() => decide(true)}>
                    Allow
                </Button>
                <Button kind="line" onClick={() => decide(false)}>
                    Deny
                </Button>
            </div>
        </section>
    );
}

// Gives the keyboard to the first question within, unless the user is in the midst of typing.
export function focusQuestion(within: ParentNode) {
    const typing = document.activeElement as HTMLInputElement | null;
    if (!document.hasFocus() || typing?.value || document.querySelector("dialog[open]")) return;
    focusAllow(within);
}

export function focusAllow(within: ParentNode) {
    within.querySelector<HTMLElement>(".question .lit")?.focus();
}
