import { ArrowLeft } from "lucide-react";
import { useEffect, useMemo, useState } from "react";

import { markupOf } from "../../../content/markdown";
import { answerTitle } from "../../../meeting/answer-view";
import { cardsIn } from "../../../meeting/answers";
import { inSheets } from "../../../meeting/call";
import { speakers } from "../../../meeting/call-parts";
import type { SavedSession, SessionSummary, TranscriptEntry } from "../../../native/meeting-records";
import { invoke } from "../../../native/shell";
import { countText } from "../../../run/action-text";
import { Button, IconButton } from "../../../ui/button";
import { CopyButton } from "../../../ui/copy";
import { tellFailure } from "../../../ui/notices";
import { timeText } from "../chat/days";
import { Answers, DeleteCall, Transcript } from "./call-view";
import { modes } from "./setup";

interface Opened extends SessionSummary {
    saved: SavedSession;
}

function linesIn(transcript: unknown): TranscriptEntry[] {
    return Array.isArray(transcript) ? transcript.filter((line) => typeof line?.text === "string") : [];
}

function SavedCall({
    call,
    onBack,
    onReopened,
}: {
    call: Opened;
    onBack: () => void;
    onReopened: () => void;
}) {
    const lines = useMemo(() => linesIn(call.saved.transcript), [call]);
    const cards = useMemo(() => cardsIn(call.saved.cards), [call]);
    const asText = [
        `# ${call.title}`,
        lines.map(({ speaker, text }) => `${speakers[speaker] ?? speaker}: ${text}`).join("\n"),
        ...cards.map((card) => `## ${answerTitle(card)}\n\n${card.text}`),
    ].join("\n\n");
    const reopen = () => invoke("meeting_restore", { id: call.id }).then(onReopened, tellFailure);
    return (
        <>
            <header className="call-head saved-call">
                <IconButton label="All calls" onClick={onBack}>
                    <ArrowLeft />
                </IconButton>
                <strong className="clip">{call.title}</strong>
                <span className="spacer" />
                <CopyButton text={asText} markupOf={markupOf} />
                <Button kind="line" onClick={() => void reopen()}>
                    Reopen
                </Button>
            </header>
            <div className="call-columns">
                <Transcript all={inSheets(lines)} />
                <Answers all={cards} readOnly />
            </div>
        </>
    );
}

function facts({ mode, started_ms, lines, answers }: SessionSummary): string {
    return [
        typeof started_ms === "number" && timeText(new Date(started_ms)),
        modes.find(({ value }) => value === mode)?.name,
        countText(lines, "line"),
        answers > 0 && countText(answers, "answer"),
    ]
        .filter(Boolean)
        .join(" · ");
}

export function History({ onReopened }: { onReopened: () => void }) {
    const [calls, setCalls] = useState<readonly SessionSummary[]>();
    const [opened, setOpened] = useState<Opened>();
    const list = () => invoke("session_list").then(setCalls, tellFailure);
    useEffect(() => void list(), []);
    if (opened)
        return <SavedCall call={opened} onBack={() => setOpened(undefined)} onReopened={onReopened} />;

    const open = (call: SessionSummary) =>
        invoke("session_get", { id: call.id }).then((saved) => setOpened({ ...call, saved }), tellFailure);
    return (
        <div className="scroll call-history">
            {calls?.length === 0 && <p className="note">No calls yet. Each one is kept here by itself.</p>}
            <ul>
                {calls?.map((call, place) => (
                    <li key={place}>
                        <button type="button" onClick={() => void open(call)}>
                            <strong className="clip">{call.title || "Call"}</strong>
                            <span className="note clip">{facts(call)}</span>
                        </button>
                        <DeleteCall
                            label={`Delete ${call.title}`}
                            remove={() => invoke("session_delete", { id: call.id }).then(list)}
                        />
                    </li>
                ))}
            </ul>
        </div>
    );
}
