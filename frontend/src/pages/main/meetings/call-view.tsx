import { PanelTop, Trash2 } from "lucide-react";
import { type FormEvent, type ReactNode, useState } from "react";

import { answerTitle, AnswerView } from "../../../meeting/answer-view";
import { type Answer, answers, assist } from "../../../meeting/answers";
import { AssistKeys, useAssistKeys } from "../../../meeting/assist-keys";
import { change, continueCall, pauseCall, type Sheet, sheets, status } from "../../../meeting/call";
import {
    CallState,
    Said,
    SeenWhenShared,
    Transcribing,
    useUnfinishedLines,
    Warnings,
} from "../../../meeting/call-parts";
import { invoke } from "../../../native/shell";
import { Button, IconButton } from "../../../ui/button";
import { Field, Tickbox } from "../../../ui/controls";
import { Asking } from "../../../ui/dialog";
import { tellFailure } from "../../../ui/notices";
import { typedText } from "../../../ui/typed-text";
import { timeText } from "../chat/days";

export function DeleteCall({ label, remove }: { label: string; remove: () => Promise<unknown> }) {
    return (
        <Asking
            button={(ask) => (
                <IconButton label={label} onClick={ask}>
                    <Trash2 />
                </IconButton>
            )}
            title="Delete this call?"
            keep="Keep it"
            goOn="Delete call"
            danger
            onGoOn={() => void remove().catch(tellFailure)}
        >
            <p>Its transcript and its answers are gone for good.</p>
        </Asking>
    );
}

function Head({ onNew }: { onNew: () => void }) {
    const { live, resumable } = status.use();
    const changing = change.use();
    return (
        <header className="call-head">
            <CallState atRest="Ended" />
            <span className="spacer" />
            <span className="call-keys">
                <IconButton
                    label="Show the Pilot bar"
                    onClick={() => void invoke("copilot_show").catch(tellFailure)}
                >
                    <PanelTop />
                </IconButton>
                <DeleteCall label="Delete this call" remove={() => invoke("meeting_clear")} />
                {!live && <Button onClick={onNew}>New call</Button>}
                {!live && resumable && (
                    <Button kind="solid" disabled={changing !== null} onClick={() => void continueCall()}>
                        Continue
                    </Button>
                )}
                {live && (
                    <Button kind="line" disabled={changing === "stopping"} onClick={() => void pauseCall()}>
                        Pause
                    </Button>
                )}
            </span>
        </header>
    );
}

const sheetsAtHand = 4;

function Sheets({ all }: { all: readonly Sheet[] }) {
    const [showsAll, setShowsAll] = useState(false);
    const first = showsAll ? 0 : Math.max(0, all.length - sheetsAtHand);
    return (
        <>
            {first > 0 && (
                <Button className="earlier" kind="line" onClick={() => setShowsAll(true)}>
                    Show earlier lines
                </Button>
            )}
            {all.slice(first).map((lines, place) => (
                <Said key={first + place} lines={lines} />
            ))}
        </>
    );
}

function Unfinished() {
    return <Said lines={useUnfinishedLines()} />;
}

// Stays at its end by itself, unless the user has scrolled up to read.
export function Transcript({ all, children }: { all: readonly Sheet[]; children?: ReactNode }) {
    return (
        <section className="transcript" aria-label="Transcript" tabIndex={0}>
            <div>
                <Sheets all={all} />
                {children}
            </div>
        </section>
    );
}

function LiveTranscript() {
    const all = sheets.use();
    return (
        <Transcript all={all}>
            <Unfinished />
            {all.length === 0 && <p className="note">What is said appears here.</p>}
        </Transcript>
    );
}

// The newest first, below the glance.
export function Answers({ all, readOnly }: { all: readonly Answer[]; readOnly?: boolean }) {
    const glance = all.filter(({ action }) => action === "insights");
    const cards = all.filter(({ action }) => action !== "insights").reverse();
    return (
        <section className="call-answers" aria-label="Answers" tabIndex={0}>
            {[...glance, ...cards].map((answer) => (
                <article key={answer.id} data-action={answer.action}>
                    <header>
                        <h2>{answerTitle(answer)}</h2>
                        {answer.at_ms > 0 && <time className="note">{timeText(new Date(answer.at_ms))}</time>}
                    </header>
                    <AnswerView answer={answer} readOnly={readOnly} />
                </article>
            ))}
            {all.length === 0 && <p className="note">{readOnly ? "No answers." : "Answers appear here."}</p>}
        </section>
    );
}

function LiveAnswers() {
    return <Answers all={answers.use()} />;
}

const useQuestion = typedText("");

function Foot() {
    const { live } = status.use();
    const [first, others] = useAssistKeys();
    const [text, setText, typed] = useQuestion();
    const [withScreen, setWithScreen] = useState(false);
    const wanted = text.trim();
    const ask = (event: FormEvent) => {
        event.preventDefault();
        if (!wanted) return;
        void assist("ask", wanted, withScreen).then(
            (hasFailed) => hasFailed && setText(`${wanted} ${typed()}`.trim()),
        );
        setText("");
    };
    const note = () =>
        invoke("meeting_add_entry", { speaker: "note", text }).then(() => setText(""), tellFailure);
    return (
        <footer className="call-foot">
            <div className="call-keys">
                <AssistKeys keys={first} leads={live} withScreen={withScreen} />
            </div>
            <div className="call-keys">
                <AssistKeys keys={others} withScreen={withScreen} />
                <span className="spacer" />
                <Tickbox on={withScreen} onChange={setWithScreen}>
                    with my screen
                </Tickbox>
            </div>
            <form className="call-keys" onSubmit={ask}>
                <Field
                    label="Question or note"
                    placeholder="Ask, or write a note"
                    value={text}
                    onChange={setText}
                />
                <Button type="submit" kind="line" disabled={!wanted}>
                    Ask
                </Button>
                <Button kind="line" disabled={!wanted} onClick={() => void note()}>
                    Add as note
                </Button>
            </form>
            <div className="call-keys note">
                <SeenWhenShared>This window and the Pilot bar are seen in a shared screen</SeenWhenShared>
                <span className="spacer" />
                <Transcribing />
            </div>
        </footer>
    );
}

export function CallView({ onNew }: { onNew: () => void }) {
    return (
        <>
            <Head onNew={onNew} />
            <Warnings />
            <div className="call-columns">
                <LiveTranscript />
                <LiveAnswers />
            </div>
            <Foot />
        </>
    );
}
