import "./chat.css";

import {
    type DragEvent,
    type MouseEvent,
    type RefObject,
    useEffect,
    useLayoutEffect,
    useRef,
    useState,
} from "react";

import { useEvent } from "../../../native/use-event";
import { Button } from "../../../ui/button";
import { Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import { shortcutKey } from "../../../ui/shortcut";
import { useWindowEvent } from "../../../ui/window-event";
import { SignIn } from "../account/sign-in";
import { signIn, useSession } from "../account/session";
import { type Tab, useTabs } from "../tabs";
import { useFollow } from "../run/follow";
import { TaskComposer } from "../run/task-composer";
import { attachPath } from "./attachments";
import { type Conversation, conversationOf, isUnderWay } from "./conversation";
import { hasNoPlace } from "./keyboard";
import { useSaved } from "./saved";
import { Starts } from "./starts";
import { turnsAtTheEnd, TurnView } from "./turn";
import { Welcome } from "./welcome";

// A dragged text belongs to the field: if it were taken here, its own program would delete it.
const takeFiles = (event: DragEvent) => event.dataTransfer.types.includes("Files") && event.preventDefault();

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

function Earlier({ conversation }: { conversation: Conversation }) {
    const [loading, setLoading] = useState(false);
    if (!conversation.hasEarlier.use()) return null;
    const load = async ({ currentTarget }: MouseEvent) => {
        const first = currentTarget.closest(".measure")!.querySelector(".turn");
        setLoading(true);
        await conversation.loadEarlier().catch(tellFailure);
        setLoading(false);
        requestAnimationFrame(() => first?.scrollIntoView()); // one reads on upwards from there
    };
    return (
        <p className="state">
            <span>
                This chat began earlier.{" "}
                <Button small kind="line" disabled={loading} onClick={(event) => void load(event)}>
                    Show what was said before
                </Button>
            </span>
        </p>
    );
}

// Above all a question's "Allow": the first blank of a sentence would press it.
const takesNoText = ".turn *, .question *, .tools *, .side .item, .tab";

// The keyboard stays in the field and reads on from there. What is typed where it means nothing goes there.
function useKeys(list: RefObject<HTMLElement | null>, shown: boolean, signedIn: boolean | undefined) {
    const talk = () => list.current!.closest(".talk")!;
    const field = () => talk().querySelector<HTMLElement>(".composer textarea")!;
    useEffect(() => {
        if (shown && hasNoPlace()) field().focus(); // the key to sign in has gone
    }, [shown, signedIn]);
    useWindowEvent("keydown", (event) => {
        if (!shown) return;
        const { key, target, ctrlKey } = event;
        const by = { PageUp: -1, PageDown: 1 }[key];
        const isTyped = ctrlKey ? shortcutKey(event) === "v" : key.length === 1 && key !== " "; // that one presses keys
        const sends = target === field() && key === "Enter" && !event.shiftKey && !event.isComposing;
        if (isTyped && (hasNoPlace(target) || (target as Element).matches(takesNoText))) field().focus();
        if (sends && signedIn === false) void signIn();
        if (by && !ctrlKey && (target === document.body || talk().contains(target as Node))) {
            event.preventDefault();
            const scroll = list.current!.parentElement!;
            scroll.scrollBy({ top: by * 0.9 * scroll.clientHeight });
        }
    });
}

// One conversation.
export function ChatPage({ tab }: { tab: Tab }) {
    const conversation = conversationOf(tab.id);
    const turns = conversation.turns.use();
    const inSight = turnsAtTheEnd(turns);
    const list = useRef<HTMLDivElement>(null);
    const { open, shown: inFront } = useTabs();
    const shown = inFront?.id === tab.id;
    const signedIn = useSession()?.signed_in;
    const isNewcomer = useSaved().length === 0 && open.every(({ lamp, subject }) => !lamp && !subject);
    const isEmpty = turns.length === 0 && tab.subject === null;
    const last = turns.at(-1);
    const busy = last !== undefined && isUnderWay(last);

    const run = busy ? last.run : undefined;
    useFollow(list, { run, tab: tab.id, shown });
    useKeys(list, shown, signedIn);

    useEffect(() => {
        if (!shown || !signedIn) return;
        void conversation.open();
        // After a sign-in, what failed for the want of it works.
        if (conversation.loading.get() !== null) void conversation.load();
    }, [shown, signedIn, conversation]);

    // The Lens may have gone on with it. Runs and pictures are only here, and would be lost.
    useEvent("open-conversation", (id) => {
        const isInHistory = conversation.turns.get().every(({ run, picture }) => !run && !picture);
        if (id === tab.subject && isInHistory) void conversation.load();
    });

    useEvent("files-dropped", (paths) => {
        if (shown) for (const path of paths) void conversation.attach(attachPath(path));
    });

    // What is new comes into view, a long answer with its beginning.
    const seen = useRef(last);
    useLayoutEffect(() => {
        if (!shown || !last || last === seen.current) return;
        seen.current = last;
        const newest = list.current!.querySelector<HTMLElement>(".turn:last-of-type")!;
        const fits = newest.offsetHeight < list.current!.parentElement!.clientHeight;
        newest.scrollIntoView({ block: fits ? "end" : "start" });
    }, [last, shown]);

    return (
        <div className="talk" onDragOver={takeFiles} onDrop={takeFiles}>
            <div className="scroll">
                <div className="measure" ref={list} aria-live="polite">
                    <Loading conversation={conversation} />
                    <Earlier conversation={conversation} />
                    {turns.map((turn, index) => (
                        <TurnView
                            key={turn.id}
                            turn={turn}
                            tab={tab.id}
                            last={index === turns.length - 1}
                            atOnce={inSight.includes(turn)}
                        />
                    ))}
                    {isEmpty && isNewcomer && <Welcome tab={tab.id} />}
                    {signedIn === false && <SignIn />}
                    {signedIn && isEmpty && <Starts />}
                </div>
            </div>
            <TaskComposer
                {...{ conversation, shown }}
                tab={tab}
                waits={busy && !run}
                placeholder={turns.length ? "Ask or tell Zizo more" : "Ask something, or give Zizo a task"}
                busy={busy || !signedIn}
                run={run}
            />
        </div>
    );
}
