import "./question.css";

import { useId, useLayoutEffect, useRef } from "react";

import { Button } from "../ui/button";
import { answer, type Question } from "./runs";

interface Wording {
    title: string;
    why?: string;
    what?: string; // exactly what would be done
}

const titles = new Map([
    ["control_program", "Let Zizo control this program?"],
    ["create_document", "Create this document?"],
    ["delete_file", "Delete this file?"],
    ["download_file", "Download this file?"],
    ["edit_file", "Change this file?"],
    ["job_start", "Start this in the background?"],
    ["job_write", "Type this into a running program?"],
    ["open_app", "Open this program?"],
    ["open_url", "Open this page?"],
    ["request_confirmation", "Go ahead?"],
    ["run_command", "Run this command?"],
    ["type_text", "Type this into a terminal?"],
    ["undo_edit", "Undo the last change?"],
    ["write_file", "Write this file?"],
]);

// The title is ours alone: what a model wrote stands below it, and all of it.
export function wording({
    tool = "",
    subject,
    folder,
    risk,
}: Pick<Question, "tool" | "subject" | "folder" | "risk">): Wording {
    const title = titles.get(tool);
    if (!title) return { title: "Use this tool?", what: `${tool} ${subject ?? ""}`.trim() };
    if (tool === "request_confirmation" || tool === "control_program") return { title, why: subject };
    const why = [risk && `Risky: ${risk}.`, folder && `In ${folder}`].filter(Boolean).join("\n");
    return { title, why: why || undefined, what: subject };
}

const unready = 500;

interface QuestionCardProps {
    question: Question;
    first: boolean; // of those that wait: its key is the one that is lit
    from?: string; // who asks, where that isn't plain
}

export function QuestionCard({ question, first, from }: QuestionCardProps) {
    const { title, why, what } = wording(question);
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
            {from && <p className="note">{from}</p>}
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
    within.querySelector<HTMLElement>(".question .lit")?.focus();
}
