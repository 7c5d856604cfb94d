import "./character.css";

import { useBeat } from "./beat";

// The sign of the program, for title bars.
export function Mark() {
    return (
        <svg className="mark" viewBox="0 0 20 20" fill="none" stroke="currentColor" aria-hidden="true">
            <circle cx="10" cy="10" r="8.75" strokeWidth="1.5" />
            <path d="M7 7v3.2M12 7v3.2" strokeWidth="2" strokeLinecap="round" />
        </svg>
    );
}

// Eyes shut: rests. To the cursor: listens. Down, with light running around the dial: works. To you, all lit: asks.
export type ZizoState = "rests" | "listens" | "works" | "asks";

export function Zizo({ state }: { state: ZizoState }) {
    const dial = useBeat<HTMLSpanElement>(24, 125, state === "works");
    return (
        <span ref={dial} className="zizo" data-state={state}>
            <svg viewBox="0 0 54 54" aria-hidden="true">
                <circle className="dial" cx="27" cy="27" r="23.5" />
                <circle className="ring" cx="27" cy="27" r="20" pathLength="120" />
                <circle className="light" cx="27" cy="27" r="20" pathLength="120" />
                <path className="eyes open" d="M21 21v6.5M33 21v6.5" />
                <path className="eyes shut" d="M18.5 26h5M30.5 26h5" />
            </svg>
        </span>
    );
}
