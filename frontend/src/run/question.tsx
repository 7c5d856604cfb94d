import "./question.css";

import { useId, useLayoutEffect, useRef } from "react";

import { Button } from "../ui/button";
import { withoutSign } from "./action-text";
import { answer, type Question } from "./runs";

interface Wording {
    title: string;
    why?: string;
    what?: string; // exactly what would be done
}

const titles: Record<string, string> = {
    click: "Click here?",
    create_document: "Create this document?",
    delegate_to_browser: "Hand this to the browser?",
    delete_file: "Delete this file?",
    download_file: "Download this file?",
    edit_file: "Change this file?",
    job_start: "Start this in the background?",
    job_write: "Type this into a running program?",
    open_app: "Open this program?",
    open_url: "Open this page?",
    press_key: "Press these keys?",
    type_text: "Type this?",
    web_fetch: "Read this page?",
    write_file: "Write this file?",
};

function programOf(command: string): string | undefined {
    if (/[;&|<>`\n]|\$\(/.test(command)) return undefined;
    const first = command.split(/\s+/).find((word) => word !== "sudo" && !word.includes("="));
    return /^[\w./~+-]+$/.test(first ?? "") ? first!.split("/").at(-1) : undefined;
}

// "Risky command (uninstalling software). Allow this? run_command: sudo apt remove gimp". Every other question is in the
// run's own words, with all that follows its first question or line set plain.
export function wording({ text, doing }: Question): Wording {
    const parts = /^(?:Risky command \((.+)\)\. )?Allow this\? (\w+)(?:: (.+))?$/s.exec(text);
    if (!parts) {
        const [, title, why] = /^(.+?(?:\?(?=\s)|(?=\n)|$))\s*(.+)?$/s.exec(text.trim()) ?? [];
        return { title: title ?? text, why };
    }
    const [, risk, tool, subject] = parts;
    const why = risk && `Risky: ${risk}.`;
    if (tool !== "run_command") {
        return {
            title: titles[tool!] ?? `Allow ${tool!.replaceAll("_", " ")}?`,
            why,
            what: subject ?? doing,
        };
    }
    // A question is cut short, the name of the action isn't.
    const command = subject?.endsWith("…") && doing.startsWith("$ ") ? withoutSign(doing) : subject;
    return { title: `Run ${programOf(command ?? "") ?? "this command"}?`, why, what: command };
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
