import "./chat.css";

import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";

import { useEvent } from "../../../native/use-event";
import { Button } from "../../../ui/button";
import { Lamp } from "../../../ui/marks";
import { SignIn } from "../account/sign-in";
import { useSession } from "../account/session";
import { type Tab, useTabs } from "../tabs";
import { useFollow } from "../run/follow";
import { TaskComposer } from "../run/task-composer";
import { attachPath } from "./attachments";
import { type Conversation, conversationOf } from "./conversation";
import { Starts } from "./starts";
import { turnsAtTheEnd, TurnView } from "./turn";

function Loading({ conversation }: { conversation: Conversation }) {
    const loading = conversation.loading.use();
    if (loading === null || loading === "not yet") return null;
    if (loading === "loading")
        return (
            <p className="state late">
                <span>Loading</span>
            </p>
        );
    return (
        <div className="state">
            <Lamp state="failed" />
            <div>
                <p role="alert">{loading.failure}</p>
                <Button kind="line" onClick={() => void conversation.load()}>
                    Try again
                </Button>
            </div>
        </div>
    );
}

// One conversation.
export function ChatPage({ tab }: { tab: Tab }) {
    const conversation = conversationOf(tab.id);
    const turns = conversation.turns.use();
    const inSight = turnsAtTheEnd(turns);
    const list = useRef<HTMLDivElement>(null);
    const shown = useTabs().shown?.id === tab.id;
    const signedIn = useSession()?.signed_in;
    const last = turns.at(-1);
    const busy = last !== undefined && last.answer === undefined && last.failure === undefined;

    const run = busy ? last.run : undefined;
    useFollow(list, { run, tab: tab.id, shown });

    useEffect(() => {
        if (shown && signedIn && conversation.loading.get() === "not yet") void conversation.load();
    }, [shown, signedIn, conversation]);

    useEvent("files-dropped", (paths) => {
        if (shown) void conversation.attach(paths.map(attachPath));
    });

    // What is new comes into view, a long answer with its beginning.
    const seen = useRef(last);
    useLayoutEffect(() => {
        if (!shown || last === seen.current) return;
        seen.current = last;
        const newest = list.current!.querySelector<HTMLElement>(".turn:last-of-type")!;
        const fits = newest.offsetHeight < list.current!.parentElement!.clientHeight;
        newest.scrollIntoView({ block: fits ? "end" : "start" });
    }, [last, shown]);

    // The keyboard stays in the field, and reads on from there.
    const onKeyDown = (event: KeyboardEvent) => {
        const by = { PageUp: -1, PageDown: 1 }[event.key];
        if (!by || event.ctrlKey) return;
        event.preventDefault();
        const scroll = list.current!.parentElement!;
        scroll.scrollBy({ top: by * 0.9 * scroll.clientHeight });
    };

    return (
        <div
            className="talk"
            onKeyDown={onKeyDown}
            onDragOver={(event) => event.preventDefault()}
            onDrop={(event) => event.preventDefault()}
        >
            <div className="scroll">
                <div className="measure" ref={list} aria-live="polite">
                    <Loading conversation={conversation} />
                    {turns.map((turn, index) => (
                        <TurnView
                            key={turn.id}
                            turn={turn}
                            tab={tab.id}
                            last={index === turns.length - 1}
                            atOnce={inSight.includes(turn)}
                        />
                    ))}
                    {signedIn === false && <SignIn />}
                    {signedIn && turns.length === 0 && tab.subject === null && <Starts />}
                </div>
            </div>
            <TaskComposer
                {...{ conversation, shown }}
                tab={tab.id}
                placeholder={turns.length ? "Go on" : "Ask something, or give Zizo a task"}
                busy={busy || !signedIn}
                run={run}
            />
        </div>
    );
}
