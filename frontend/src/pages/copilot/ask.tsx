import { Globe, Wrench } from "lucide-react";
import { type Dispatch, type FormEvent, type SetStateAction, useEffect, useRef } from "react";

import { framed, oneLine } from "../../content/asked";
import { assist } from "../../meeting/answers";
import type { BrowserPage } from "../../native/meeting-records";
import { Button } from "../../ui/button";
import { Chip, Field } from "../../ui/controls";
import { typedText } from "../../ui/typed-text";
import { activeProject } from "../main/projects/projects";
import { giveTask } from "./task";

const mostOfPage = 8000;
const nothing = { text: "", project: null as string | null };
const useQuestion = typedText(nothing); // with the project in which it was begun

function about({ url, title, text, selection }: BrowserPage): string {
    const selected = selection ? `\n[Selected there]\n${framed(selection.slice(0, mostOfPage))}` : "";
    const heading = oneLine(`[The page in my browser: ${title ?? ""} (${url ?? ""})]`);
    return `\n\n${heading}\n${framed(text?.slice(0, mostOfPage) ?? "")}${selected}`;
}

export interface AskProps {
    page: BrowserPage | null; // goes with the next question
    onPage: Dispatch<SetStateAction<BrowserPage | null>>;
}

// One field for a question and for a task.
export function Ask({ page, onPage }: AskProps) {
    const [{ text, project }, write, typed] = useQuestion();
    const field = useRef<HTMLInputElement>(null);
    useEffect(() => field.current!.focus(), [page]);
    const wanted = text.trim();
    const hasPage = page && Object.values(page).some(Boolean); // a call may be handed over without one
    const typeAgain = (left: string, given: string | null) => {
        const all = [left, typed().text].join("\n").trim();
        if (left) write({ text: all.replaceAll("\n", " "), project: given }); // the field has one line
    };
    const ask = (event: FormEvent) => {
        event.preventDefault();
        if (!wanted) return;
        void assist("ask", hasPage ? wanted + about(page) : wanted).then((hasFailed) => {
            typeAgain(hasFailed ? wanted : "", project);
            if (hasFailed) onPage((newer) => newer ?? page);
        });
        onPage(null);
        write(nothing);
    };
    const type = (now: string) => write({ text: now, project: text ? project : activeProject.get() });
    const handOver = () => {
        const given = wanted ? project : activeProject.get();
        void giveTask(wanted, given).then((left) => typeAgain(left, given));
        write(nothing);
    };
    return (
        <form className="pilot-ask" onSubmit={ask}>
            {hasPage && (
                <Chip mark={<Globe />} onRemove={() => onPage(null)}>
                    {page.title || page.url || "Page"}
                </Chip>
            )}
            <Field
                ref={field}
                label="Question or task"
                placeholder="Ask, or give a task"
                value={text}
                onChange={type}
            />
            {wanted && (
                <Button type="submit" kind="line">
                    Ask
                </Button>
            )}
            <Button onClick={handOver}>
                <Wrench />
                {wanted ? "Do it" : "Fix my demo"}
            </Button>
        </form>
    );
}
