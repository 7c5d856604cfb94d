import "./marks.css";

import type { CSSProperties, ReactNode } from "react";

// What is alive: Zizo asks (waits for the user), works, or has failed. Whatever rests or is done has no lamp.
export type LampState = "asks" | "works" | "failed";

const meanings: Record<LampState, string> = { asks: "Waiting for you", works: "Working", failed: "Failed" };

// `label` is for readers of the screen; empty where a text beside the lamp says it already.
export function Lamp({ state, label = meanings[state] }: { state: LampState; label?: string }) {
    return (
        <i
            className="lamp"
            data-state={state}
            role={label ? "img" : undefined}
            aria-label={label || undefined}
        />
    );
}

// Steps as ticks: the finished ones dark, the next one lit.
export function Scale({ done, of }: { done: number; of: number }) {
    const label = done < of ? `Step ${done + 1} of ${of}` : `All ${of} steps done`;
    return (
        <i
            className="scale"
            style={{ "--done": done, "--of": of } as CSSProperties}
            role="img"
            aria-label={label}
            data-tip={label}
        />
    );
}

// A sound's level, from 0 to 1.
export function Meter({ level, label }: { level: number; label: string }) {
    return (
        <i
            className="meter"
            style={{ "--level": Math.min(1, Math.max(0, level)) } as CSSProperties}
            role="meter"
            aria-label={label}
            aria-valuemin={0}
            aria-valuemax={1}
            aria-valuenow={level}
        />
    );
}

// A word with a mark before it.
export function Badge({ mark, children }: { mark: ReactNode; children: ReactNode }) {
    return (
        <span className="badge">
            {mark}
            {children}
        </span>
    );
}
