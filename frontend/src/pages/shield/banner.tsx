import "./banner.css";

import { Mic, X } from "lucide-react";
import { type CSSProperties, useState } from "react";

import { emitTo, invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { answeringWindow } from "../../run/run";
import { useBeat } from "../../ui/beat";
import { Button, IconButton } from "../../ui/button";
import { Mark } from "../../ui/character";
import { Lamp, Scale } from "../../ui/marks";
import { type Shown, shownAfter, step } from "./step";

// The banner that stands on the desktop while Zizo uses mouse and keyboard. All of it moves its window.
export function Banner() {
    const [shown, setShown] = useState<Shown>({
        step: step("plan", "Starting…"),
        plans: {},
        atWork: [],
        source: "",
        questions: [],
    });
    const [listening, setListening] = useState(false);
    const [escapeStops, setEscapeStops] = useState(true);
    const say = (kind: string, text: string) => setShown((shown) => ({ ...shown, step: step(kind, text) }));
    const { step: now, atWork } = shown;
    const question = shown.questions.at(-1);
    const plan = shown.plans[shown.source];
    const walking = useBeat<SVGSVGElement>(32, 250, !question && !["done", "error"].includes(now.kind));

    useEvent("agent-progress", (progress) => setShown((shown) => shownAfter(shown, progress)));
    useEvent("shield-show", (run) => say("plan", run?.task ? `Task: ${run.task}` : "Starting…"));
    useEvent("shield-microphone", setListening);
    useEvent("shield-escape", setEscapeStops);
    useEvent("shield-stopping", () => say("done", "Stopping… (Esc)"));
    useEvent("question-answered", (id) =>
        setShown((shown) => ({
            ...shown,
            questions: shown.questions.filter((question) => question.id !== id),
        })),
    );

    const stop = () => {
        say("done", "Stopping…");
        // The runs say themselves what becomes of them, and Escape is left.
        invoke("agent_cancel_all").catch(() => {});
    };
    const hide = () => void invoke("plugin:window|hide").catch(() => {});

    return (
        <section className="float banner" data-drag data-kind={question ? "confirm" : now.kind}>
            <svg className="walk" ref={walking} aria-hidden="true">
                {[18, 15, 12, 9, 6, 3].map((tail) => (
                    <rect key={tail} pathLength="100" style={{ "--tail": `${tail}px` } as CSSProperties} />
                ))}
            </svg>
            {question ? <Lamp state="asks" label="" /> : <Mark />}
            <div className="now" role="status">
                <strong>
                    {question ? "Zizo asks" : listening ? "Zizo is listening" : "Zizo is working"}
                </strong>
                {now.paused && !question && <span className="pause">Waiting for you to finish…</span>}
                <span className="clip">{question?.text ?? now.text}</span>
            </div>
            {plan && !now.paused && !question && <Scale done={plan.done} of={plan.titles.length} />}
            {/* An open microphone stays in sight. */}
            {listening ? (
                <Mic
                    className="microphone"
                    role="img"
                    aria-label="The microphone is open"
                    aria-hidden={false}
                />
            ) : (
                <IconButton
                    label={escapeStops ? "Hide this banner (Esc still stops Zizo)" : "Hide this banner"}
                    onClick={hide}
                >
                    <X className="small" />
                </IconButton>
            )}
            {question && (
                <Button
                    kind="lit"
                    onClick={() =>
                        void emitTo(answeringWindow(question.source), "show-question", question.id)
                    }
                >
                    Answer
                </Button>
            )}
            <Button kind="line" onClick={stop}>
                {atWork.length > 1 ? `Stop all ${atWork.length}` : "Stop"}
                {escapeStops && <kbd>Esc</kbd>}
            </Button>
        </section>
    );
}
