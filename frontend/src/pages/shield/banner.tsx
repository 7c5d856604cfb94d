import "./banner.css";

import { X } from "lucide-react";
import { useState } from "react";

import { invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { Button, IconButton } from "../../ui/button";
import { Mark } from "../../ui/character";
import { step } from "./step";

// The banner that stands on the desktop while Zizo uses mouse and keyboard. All of it moves its window.
export function Banner() {
    const [now, setNow] = useState(() => step("plan", "Starting…"));

    useEvent("agent-progress", ({ source, kind, message }) => {
        if (source) setNow(step(kind, kind === "done" ? "" : message));
    });
    useEvent("shield-show", (shown) =>
        setNow(step("plan", shown?.task ? `Task: ${shown.task}` : "Starting…")),
    );
    useEvent("shield-stopping", () => setNow(step("done", "Stopping… (Esc)")));

    const stop = () => {
        setNow(step("done", "Stopping…"));
        // The runs say themselves what becomes of them, and Escape is left.
        invoke("agent_cancel_all").catch(() => {});
    };
    const hide = () => void invoke("plugin:window|hide").catch(() => {});

    return (
        <section className="float banner" data-drag data-kind={now.kind}>
            <svg className="walk" aria-hidden="true">
                {[0, 1, 2, 3, 4, 5].map((stroke) => (
                    <rect key={stroke} pathLength="100" />
                ))}
            </svg>
            <Mark />
            <div className="now" role="status">
                <strong>Zizo is working</strong>
                <span className="clip">{now.text}</span>
            </div>
            {now.paused && <span className="pause">Waiting for you to finish…</span>}
            <IconButton label="Hide this banner (Esc still stops Zizo)" onClick={hide}>
                <X className="small" />
            </IconButton>
            <Button kind="line" title="Stop the task (Esc)" onClick={stop}>
                Stop<kbd>Esc</kbd>
            </Button>
        </section>
    );
}
