import "../../ui/floating.css";
import "./pilot.css";

import { AppWindow, Ellipsis, Maximize2, Mic, Minus, Pause, X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";

import { answerTitle, AnswerView } from "../../meeting/answer-view";
import { answers, assist } from "../../meeting/answers";
import { AssistKeys, useAssistKeys } from "../../meeting/assist-keys";
import { change, continueCall, followCall, pauseCall, sheets, startCall, status } from "../../meeting/call";
import { CallState, Said, SeenWhenShared, useUnfinishedLines, Warnings } from "../../meeting/call-parts";
import type { BrowserPage } from "../../native/meeting-records";
import { emitTo, invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { focusAllow } from "../../run/question";
import { Button, IconButton } from "../../ui/button";
import { Notices, tellFailure } from "../../ui/notices";
import { Ask, type AskProps } from "./ask";
import { useFittedWindow } from "./fit-window";
import { Inserting, insertKeys } from "./insert";
import { task, TaskView, useRuns } from "./task";

const hide = () => void invoke("copilot_hide").catch(tellFailure);
const takeKeyboard = () => void invoke("copilot_focus").catch(tellFailure);

function openMeetingView() {
    Promise.all([invoke("show_main_window"), emitTo("main", "open-meeting-view", null)]).catch(tellFailure);
}

function Head() {
    const { live, resumable } = status.use();
    const changing = change.use();
    const end = () => void pauseCall().then(hide);
    return (
        <header className="call-head" data-drag>
            <CallState atRest="Pilot" />
            <span className="spacer" />
            <SeenWhenShared>Seen in a shared screen</SeenWhenShared>
            <span className="call-keys">
                {!live && !changing && resumable && (
                    <Button onClick={() => void continueCall()}>Continue</Button>
                )}
                {!live && !changing && (
                    <Button onClick={() => void startCall()}>
                        <Mic />
                        {resumable ? "New call" : "Start listening"}
                    </Button>
                )}
                {live && (
                    <IconButton label="Pause" onClick={() => void pauseCall()}>
                        <Pause className="small" />
                    </IconButton>
                )}
                {live && (
                    <IconButton label="Hide" onClick={hide}>
                        <Minus className="small" />
                    </IconButton>
                )}
                <IconButton
                    label={live || changing ? "End" : "Close"}
                    onClick={live || changing ? end : hide}
                >
                    <X className="small" />
                </IconButton>
            </span>
        </header>
    );
}

// All that stays of a hidden bar while the microphone is open and no other window says so.
function Folded() {
    const { live } = status.use();
    useEffect(() => {
        if (!live) hide();
    }, [live]);
    return (
        <header className="call-head" data-drag>
            <CallState atRest="Pilot" brief />
            <span className="spacer" />
            <span className="call-keys">
                <IconButton label="Pause" onClick={() => void pauseCall()}>
                    <Pause className="small" />
                </IconButton>
                <IconButton
                    label="Show the bar"
                    onClick={() => void invoke("copilot_show").catch(tellFailure)}
                >
                    <Maximize2 className="small" />
                </IconButton>
            </span>
        </header>
    );
}

function NewestLines() {
    const finished = sheets.use().slice(-2).flat();
    return <Said lines={[...finished, ...useUnfinishedLines()].slice(-2)} />;
}

function Shelf({ name, onClose, children }: { name: string; onClose?: () => void; children: ReactNode }) {
    return (
        <section className="shelf" aria-label={name}>
            <div>{children}</div>
            {onClose && (
                <IconButton label="Put away" onClick={onClose}>
                    <X className="small" />
                </IconButton>
            )}
        </section>
    );
}

function Whole({ page, onPage }: AskProps) {
    const [more, setMore] = useState(false);
    const [putAway, setPutAway] = useState<string>();
    const [first, others] = useAssistKeys();
    // What the main window has asked for is read there, and would lie over it here.
    const newest = answers
        .use()
        .filter(({ asked_in }) => asked_in !== "main")
        .at(-1);
    const answer = newest?.id === putAway ? undefined : newest;
    const given = task.use();
    return (
        <>
            <Head />
            <Warnings />
            <NewestLines />
            {answer && (
                <Shelf name={answerTitle(answer)} onClose={() => setPutAway(answer.id)}>
                    {answer.question && <p className="note clip">{answerTitle(answer)}</p>}
                    <AnswerView key={answer.id} answer={answer} keysFor={insertKeys} />
                </Shelf>
            )}
            {given && (
                <Shelf name="Task" onClose={given.result && (() => task.set(null))}>
                    <TaskView {...given} />
                </Shelf>
            )}
            <Notices />
            <footer className="pilot-keys call-keys">
                <AssistKeys keys={first} leads={!answer && !given} />
                <span className="spacer" />
                <Inserting />
                <IconButton label="More" aria-expanded={more} onClick={() => setMore(!more)}>
                    <Ellipsis />
                </IconButton>
            </footer>
            {more && (
                <div className="pilot-more call-keys">
                    <AssistKeys keys={others} />
                    <span className="spacer" />
                    <Button onClick={openMeetingView}>
                        <AppWindow />
                        Full view
                    </Button>
                </div>
            )}
            {(more || page) && <Ask page={page} onPage={onPage} />}
        </>
    );
}

// Floats over the program that the user works in, and takes the keyboard only when he clicks into it.
export function Pilot() {
    const panel = useRef<HTMLElement>(null);
    const [folded, setFolded] = useState(false);
    const [page, setPage] = useState<BrowserPage | null>(null);
    useFittedWindow(panel);
    useEffect(followCall, []);
    useRuns();
    useEvent("copilot-folded", setFolded);
    useEvent("copilot-assist", (action) => void assist(action));
    useEvent("show-question", () => {
        invoke("copilot_show")
            .then(() => invoke("copilot_focus"))
            .then(() => focusAllow(panel.current!), tellFailure);
    });
    useEvent("auth-changed", ({ has_left }) => {
        if (has_left) setPage(null);
    });
    useEvent("copilot-context", (context) => {
        setPage(context);
        takeKeyboard();
    });
    return (
        <section
            className="float pilot"
            aria-label="Pilot"
            data-folded={folded || undefined}
            ref={panel}
            onPointerDown={takeKeyboard}
        >
            {folded && <Folded />}
            <div className="whole-bar" hidden={folded}>
                <Whole page={page} onPage={setPage} />
            </div>
        </section>
    );
}
