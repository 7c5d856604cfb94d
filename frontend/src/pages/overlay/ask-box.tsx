import { Eye, History, Maximize2, Plus, SlidersHorizontal, X } from "lucide-react";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

import { invoke } from "../../native/shell";
import { answer, questions } from "../../run/runs";
import { Boundary } from "../../ui/boundary";
import { IconButton } from "../../ui/button";
import { Zizo } from "../../ui/character";
import { Notices } from "../../ui/notices";
import { Setting } from "../../ui/setting";
import { useWindowEvent } from "../../ui/window-event";
import { WindowTitle } from "../../ui/window-title";
import { Approvals } from "./approvals";
import { Composer } from "./composer";
import { close } from "./face";
import { RecentChats } from "./history";
import { useLookRows } from "./look-rows";
import { Keypad, useActionKeys } from "./quick-actions";
import { application, applicationSummary, cut, dotted, elementSummary } from "./summaries";
import { ask, beginAnew, busy, hover, stopTask, turns } from "./thread";
import { openInMain, Turns } from "./turns";
import { answerHeight, fit, isSizedByUser } from "./window-fit";

type Shown = "thread" | "history" | "look";

function Head({ shown, show, asks }: { shown: Shown; show: (shown: Shown) => void; asks: boolean }) {
    const pointed = hover.use();
    const underWay = busy.use();
    const hasTurns = turns.use().length > 0;
    const { name, title } = application(pointed);
    const element = cut(elementSummary(pointed), 60);
    const toggle = (view: Shown) => ({
        "aria-pressed": shown === view,
        onClick: () => show(shown === view ? "thread" : view),
    });
    const inThread = (act: () => unknown) => ({
        disabled: !!underWay,
        onClick: () => (show("thread"), act()),
    });
    return (
        <header className="float-head" data-drag>
            <Zizo state={asks ? "asks" : underWay ? "works" : "listens"} />
            <div className="subject" data-tip={dotted(applicationSummary(pointed), element)}>
                <p className="as-fits">
                    <strong>
                        <WindowTitle title={title || name || "Zizo"} />
                    </strong>
                    {name && title && <span className="note">{name} · </span>}
                </p>
                {underWay?.run && !asks ? (
                    <p className="note clip">Zizo is working · Esc to stop</p>
                ) : (
                    element && <p className="note clip">{element}</p>
                )}
            </div>
            <IconButton label="Explain what's here" {...inThread(() => ask("", []))}>
                <Eye />
            </IconButton>
            {hasTurns && (
                <IconButton label="New chat" {...inThread(beginAnew)}>
                    <Plus />
                </IconButton>
            )}
            <IconButton label="Recent chats" disabled={!!underWay} {...toggle("history")}>
                <History />
            </IconButton>
            <IconButton label="Look: glass, transparency" {...toggle("look")}>
                <SlidersHorizontal />
            </IconButton>
            <IconButton label="Open Zuze Vuvurar" onClick={openInMain}>
                <Maximize2 className="small" />
            </IconButton>
            <IconButton
                label={underWay?.run ? "Stop the task" : "Close"}
                onClick={underWay?.run ? stopTask : close}
            >
                <X className="small" />
            </IconButton>
        </header>
    );
}

function LookPanel() {
    return useLookRows().map((row) => <Setting key={row.name} {...row} />);
}

// The window fits when it opens or shows something else. Otherwise it only grows with what comes.
function useFit(box: RefObject<HTMLElement | null>, opened: number | null, shown: Shown) {
    const isEmpty = turns.use().length === 0;
    const before = useRef(shown);
    const wasEmpty = useRef(isEmpty);
    useLayoutEffect(() => {
        const closesLook = before.current === "look";
        before.current = shown;
        if (opened === null) return;
        if (shown === "look") fit(box.current!, 560, { growOnly: true });
        else if (closesLook) fit(box.current!, 480);
        else fit(box.current!, shown === "thread" && turns.get().length === 0 ? 320 : answerHeight());
    }, [box, opened, shown]);
    useLayoutEffect(() => {
        if (opened === null) return;
        // Before the first turn there is nothing that a larger window would be good for.
        const grow = () =>
            fit(box.current!, answerHeight(), {
                growOnly: !isEmpty || shown !== "thread" || isSizedByUser(),
            });
        const observer = new MutationObserver(grow);
        observer.observe(box.current!, { childList: true, subtree: true, attributeFilter: ["open"] });
        if (shown === "thread" && isEmpty !== wasEmpty.current) grow();
        wasEmpty.current = isEmpty;
        return () => observer.disconnect();
    }, [box, opened, shown, isEmpty]);
}

// `opened`: when. Closed it is only unseen, and keeps the caret: keys may come before the page hears that it opens.
export function AskBox({ opened }: { opened: number | null }) {
    const box = useRef<HTMLElement>(null);
    const field = useRef<HTMLTextAreaElement>(null);
    const [shown, show] = useState<Shown>("thread");
    const underWay = busy.use();
    const isEmpty = turns.use().length === 0;
    const waiting = questions.use().filter(({ owner }) => owner === underWay?.run?.get().id);
    const isOpen = opened !== null;

    useFit(box, opened, shown);
    useActionKeys();
    useLayoutEffect(() => {
        show("thread");
        field.current!.focus();
    }, [opened]);
    useEffect(() => {
        if (underWay) show("thread");
        if (shown === "thread" && waiting.length === 0) field.current!.focus();
    }, [underWay, shown === "thread", waiting.length === 0, isEmpty]);
    // Whoever begins to write means the field. At an approval, the blank after the first word would allow it.
    useWindowEvent("keydown", ({ key, ctrlKey, altKey }) => {
        if (/^\S$/u.test(key) && !ctrlKey && !altKey) field.current!.focus();
    });
    useWindowEvent("keydown", ({ key, repeat, isComposing, defaultPrevented }) => {
        if (key !== "Escape" || repeat || isComposing || defaultPrevented) return;
        if (waiting[0]) void answer(waiting[0], false);
        else if (shown !== "thread") show("thread");
        else if (underWay) stopTask();
        else close();
    });

    return (
        <>
            <section
                ref={box}
                className="float lens"
                aria-label="Ask Zizo"
                data-open={isOpen ? "" : undefined}
                data-asks={waiting.length > 0}
            >
                <Head shown={shown} show={show} asks={waiting.length > 0} />
                <div className="scrolls">
                    <div className={`lens-${shown}`}>
                        <Boundary key={shown}>
                            {shown === "history" && <RecentChats onOpened={() => show("thread")} />}
                            {shown === "look" && <LookPanel />}
                            {shown === "thread" && (isEmpty ? <Keypad /> : <Turns />)}
                        </Boundary>
                    </div>
                </div>
                <Approvals waiting={waiting} />
                <Composer field={field} opened={opened} />
            </section>
            {isOpen && (
                <>
                    <i
                        className="grip"
                        onPointerDown={() =>
                            void invoke("plugin:window|start_resize_dragging", { value: "SouthEast" })
                        }
                    />
                    <Notices />
                </>
            )}
        </>
    );
}
