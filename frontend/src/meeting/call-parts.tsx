import "./meeting.css";

import { Eye, X } from "lucide-react";
import { Fragment, memo, useEffect, useState } from "react";

import type { TranscriptEntry } from "../native/meeting-records";
import { clockText } from "../run/action-text";
import { IconButton } from "../ui/button";
import { Badge, Lamp, Meter } from "../ui/marks";
import { change, closeWarning, levels, status, stillSpeaking, transcribing, warnings } from "./call";

function Elapsed({ since }: { since: number }) {
    const [now, setNow] = useState(Date.now);
    useEffect(() => {
        const every = setInterval(() => setNow(Date.now()), 1000);
        return () => clearInterval(every);
    }, []);
    return <time>{clockText(now - since)}</time>;
}

function Level({ of, name }: { of: "mic" | "system"; name: string }) {
    return (
        <span className="level">
            {name}
            <Meter level={levels.use()[of]} label={name} />
        </span>
    );
}

// Whether Zizo listens, for how long, and how loud each side is.
export function CallState({ atRest, brief }: { atRest: string; brief?: boolean }) {
    const { live, mic, system, started_at_ms, resumable } = status.use();
    const changing = change.use();
    if (!live) return <strong>{changing === "starting" ? "Starting" : resumable ? "Paused" : atRest}</strong>;
    const hears = changing !== "stopping" && (mic || system);
    return (
        <>
            <strong role="status">
                <Lamp state="works" label="" />
                {changing === "stopping" ? "Writing the last lines" : hears ? "Listening" : "Taking notes"}
            </strong>
            {started_at_ms !== null && <Elapsed since={started_at_ms} />}
            {hears && system && !brief && <Level of="system" name="Call" />}
            {hears && mic && !brief && <Level of="mic" name="You" />}
        </>
    );
}

export function Transcribing() {
    const { streaming } = status.use();
    return <span>{transcribing.use() ? "Transcribing" : streaming && "Word by word"}</span>;
}

export function SeenWhenShared({ children }: { children: string }) {
    return <Badge mark={<Eye />}>{children}</Badge>;
}

export function Warnings() {
    const all = warnings.use();
    return all.map((text) => (
        <div className="call-warning" role="alert" key={text}>
            <Lamp state="failed" label="" />
            <p>{text}</p>
            <IconButton label="Close" onClick={() => closeWarning(text)}>
                <X className="small" />
            </IconButton>
        </div>
    ));
}

export const speakers = { them: "Call", me: "You", note: "Note", coach: "Coach" } as const;

type Line = Pick<TranscriptEntry, "speaker" | "text"> & { id: number | string };

export const Said = memo(function Said({ lines }: { lines: readonly Line[] }) {
    if (lines.length === 0) return null;
    return (
        <dl className="said">
            {lines.map(({ id, speaker, text }) => (
                <Fragment key={id}>
                    <dt>{speakers[speaker]}</dt>
                    <dd data-unfinished={typeof id === "string" || undefined}>
                        <span>{text}</span>
                    </dd>
                </Fragment>
            ))}
        </dl>
    );
});

export function useUnfinishedLines(): Line[] {
    const now = stillSpeaking.use();
    return (["them", "me"] as const)
        .filter((speaker) => now[speaker])
        .map((speaker) => ({ id: speaker, speaker, text: now[speaker] }));
}
