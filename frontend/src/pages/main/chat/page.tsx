import "./chat.css";

import { useEffect, useRef, useState } from "react";

import { invoke, sentence } from "../../../native/shell";
import { classes } from "../../../ui/classes";
import { Lamp } from "../../../ui/marks";
import { changeTab, type Tab, useTabs } from "../tabs";
import { Composer } from "./composer";

interface Turn {
    request: string;
    answer?: string;
    failure?: string;
}

// One conversation.
export function ChatPage({ tab }: { tab: Tab }) {
    const [turns, setTurns] = useState<readonly Turn[]>([]);
    const end = useRef<HTMLDivElement>(null);
    const { shown } = useTabs();
    const busy = turns.some((turn) => turn.answer === undefined && turn.failure === undefined);

    useEffect(() => {
        end.current!.scrollIntoView({ block: "end" });
    }, [turns]);

    const send = async (request: string) => {
        const finish = (result: Partial<Turn>) => setTurns([...turns, { request, ...result }]);
        finish({});
        changeTab(tab.id, { lamp: "works", ...(turns.length === 0 && { title: request }) });
        try {
            await invoke("set_conversation_id", { id: tab.subject });
            const reply = await invoke("send_chat", { text: request });
            finish({ answer: reply.text });
            changeTab(tab.id, { lamp: null, subject: reply.conversation_id ?? tab.subject });
        } catch (failure) {
            finish({ failure: sentence(failure) });
            changeTab(tab.id, { lamp: "failed" });
        }
    };

    return (
        <div className="talk">
            <div className="scroll">
                <div className="measure" aria-live="polite">
                    {turns.map((turn, index) => (
                        <article className="turn" key={index}>
                            <p className={classes("ask", turn.request.length > 140 && "long")}>
                                {turn.request}
                            </p>
                            {turn.answer !== undefined && <p className="answer">{turn.answer}</p>}
                            {turn.failure !== undefined && (
                                <p className="state">
                                    <Lamp state="failed" />
                                    {turn.failure}
                                </p>
                            )}
                            {turn.answer === undefined && turn.failure === undefined && (
                                <p className="state">
                                    <Lamp state="works" label="" />
                                    Working
                                </p>
                            )}
                        </article>
                    ))}
                    <div ref={end} />
                </div>
            </div>
            <Composer
                placeholder={turns.length ? "Go on" : "Ask something, or give Zizo a task"}
                shown={shown?.id === tab.id}
                busy={busy}
                onSend={(request) => void send(request)}
            />
        </div>
    );
}
