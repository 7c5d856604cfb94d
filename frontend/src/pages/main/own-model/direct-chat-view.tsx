import "./own-model.css";

import { ChevronRight } from "lucide-react";
import { type FormEvent, memo, useLayoutEffect, useRef } from "react";

import { Markdown } from "../../../content/markdown";
import type { ResearchSummary } from "../../../native/own-model";
import { Button } from "../../../ui/button";
import { Field } from "../../../ui/controls";
import { inShortTexts } from "../../../ui/long-text";
import { Badge, Lamp } from "../../../ui/marks";
import { ask, cancel, draft, type Exchange, exchanges, isUnderWay } from "./direct-chat";

function summaryText({ seconds, tokens, cut_off }: ResearchSummary): string {
    return `${seconds.toFixed(1)} s${tokens === null ? "" : `, ${tokens} tokens`}${cut_off ? ", cut off" : ""}`;
}

const ExchangeView = memo(function ExchangeView({ exchange }: { exchange: Exchange }) {
    const { question, status, reasoning, content, summary, failure } = exchange;
    return (
        <article>
            <p className="asked">{inShortTexts(question)}</p>
            {reasoning && (
                <details className="log">
                    <summary>
                        <ChevronRight />
                        Reasoning
                    </summary>
                    <p className="reasoning">{inShortTexts(reasoning)}</p>
                </details>
            )}
            {content && <Markdown text={content} />}
            <p className="note" role={failure === undefined ? "status" : "alert"}>
                {isUnderWay(exchange) && (
                    <Badge mark={<Lamp state="works" label="" />}>{status || "Working"}</Badge>
                )}
                {summary && `${content ? "" : "No answer. "}${summaryText(summary)}`}
                {failure}
            </p>
        </article>
    );
});

// A chat with the model itself, to see what the settings do.
export function DirectChat() {
    const all = exchanges.use();
    const text = draft.use();
    const underWay = all.find(isUnderWay);
    const list = useRef<HTMLDivElement>(null);
    const form = useRef<HTMLFormElement>(null);
    const follows = useRef(true); // unless one has scrolled back to read

    useLayoutEffect(() => {
        if (!follows.current) return;
        list.current!.scrollTop = list.current!.scrollHeight;
        // The answer pushes the field down, out of the window.
        if (form.current!.contains(document.activeElement))
            form.current!.scrollIntoView({ block: "nearest" });
    }, [all]);
    const onScroll = () => {
        const { scrollTop, scrollHeight, clientHeight } = list.current!;
        follows.current = scrollHeight - scrollTop - clientHeight < 24;
    };
    const send = (event: FormEvent) => {
        event.preventDefault();
        if (underWay || !text.trim()) return;
        follows.current = true;
        draft.set("");
        void ask(text.trim());
    };

    return (
        <section className="direct-chat">
            <h2>Ask it directly</h2>
            <div className="exchanges" ref={list} onScroll={onScroll}>
                {all.map((exchange) => (
                    <ExchangeView key={exchange.id} exchange={exchange} />
                ))}
            </div>
            <form ref={form} onSubmit={send}>
                <Field
                    label="Question for your model"
                    placeholder="Nothing of this is saved"
                    value={text}
                    onChange={(typed) => draft.set(typed)}
                />
                {all.length > 0 && !underWay && <Button onClick={() => exchanges.set([])}>Clear</Button>}
                {underWay ? (
                    <Button key="stop" kind="line" onClick={() => cancel(underWay)}>
                        Stop
                    </Button>
                ) : (
                    <Button kind="line" type="submit" disabled={!text.trim()}>
                        Send
                    </Button>
                )}
            </form>
        </section>
    );
}
