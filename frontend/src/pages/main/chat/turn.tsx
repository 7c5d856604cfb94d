import { FileText, Image } from "lucide-react";
import { memo, useEffect, useState } from "react";

import { asked } from "../../../content/asked";
import { Markdown, markupOf } from "../../../content/markdown";
import { clockText } from "../../../run/action-text";
import { PastRunLine } from "../../../run/feed";
import { classes } from "../../../ui/classes";
import { Button } from "../../../ui/button";
import { Chip } from "../../../ui/controls";
import { CopyButton } from "../../../ui/copy";
import { inShortTexts } from "../../../ui/long-text";
import { Lamp } from "../../../ui/marks";
import { likelyHeight, useNear } from "../../../ui/near";
import { plainName } from "../../../ui/plain-name";
import { WakeUp } from "../own-model/wake-up";
import { TurnRun } from "../run/turn-run";
import { isUnderWay, type Turn } from "./conversation";
import { timeText } from "./days";

function Request({ turn }: { turn: Turn }) {
    const { text, files } = asked(turn.request!);
    const names = [...turn.files, ...files];
    const wasAPicture = !text && names.length === 0 && !turn.picture; // nothing else is sent without words
    const lines = text.split("\n").length;
    const isLong = text.length > 140 || lines > 2;
    const hasToBeFolded = text.length > 900 || lines > 10; // or its answer would come out of sight
    const [isOpen, setOpen] = useState(false);
    return (
        <>
            <header className={classes("ask", isLong && "long")}>
                <p dir="auto" className={classes(hasToBeFolded && !isOpen && "folded")}>
                    {inShortTexts(text)}
                </p>
                {turn.time && <time dateTime={turn.time.toISOString()}>{timeText(turn.time)}</time>}
            </header>
            {hasToBeFolded && (
                <Button small className="unfold" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
                    {isOpen ? "Show less" : "Show all of it"}
                </Button>
            )}
            {turn.picture && <img className="shown" src={turn.picture.picture} alt={turn.picture.name} />}
            {wasAPicture && (
                <div className="chips">
                    <Chip mark={<Image />}>Picture</Chip>
                </div>
            )}
            {names.length > 0 && (
                <div className="chips">
                    {names.map((name, index) => (
                        <Chip key={index} mark={<FileText />}>
                            {plainName(name)}
                        </Chip>
                    ))}
                </div>
            )}
        </>
    );
}

// The time that goes by is the sign of life.
function Working() {
    const [seconds, setSeconds] = useState(0);
    useEffect(() => {
        const start = Date.now();
        const every = setInterval(() => setSeconds(Math.floor((Date.now() - start) / 1000)), 1000);
        return () => clearInterval(every);
    }, []);
    return (
        <p className="state" role="status">
            <Lamp state="works" label="" />
            <span>
                <strong>Working</strong>
                {seconds > 2 && (
                    <span className="note" aria-hidden="true">
                        {clockText(1000 * seconds)}
                    </span>
                )}
                <WakeUp />
            </span>
        </p>
    );
}

const heightOf = ({ request, answer }: Turn) => 100 + likelyHeight(`${request ?? ""}\n${answer ?? ""}`);

// Those that fill the window when one looks at the end.
export function turnsAtTheEnd(turns: readonly Turn[]): readonly Turn[] {
    let first = turns.length;
    for (let height = 0; first > 0 && height < innerHeight; ) height += heightOf(turns[--first]!);
    return turns.slice(first);
}

// A long conversation is there at once because what lies far away is not formatted, and nothing out of sight is laid
// out: it takes the height that it had when it was seen, and before that one that is about right. The engine watches
// those heights as a page could, and then complains to the page that it never gets to an end.
addEventListener("error", (event) => {
    if (event.message.startsWith("ResizeObserver loop")) event.preventDefault();
});

// A run that has stopped tells why, and offers the way on, by itself.
function shownAnswer({ answer, run }: Turn): string | undefined {
    if (!run) return answer;
    if (run.get().hasNoReport) return undefined;
    return run.get().end === "unfinished" ? answer?.replace(/\n\n_\([^\n]*\)_$/, "") : answer;
}

interface TurnProps {
    turn: Turn;
    tab: number;
    last: boolean;
    atOnce: boolean; // it will be seen
}

export const TurnView = memo(function TurnView({ turn, tab, last, atOnce }: TurnProps) {
    const { request, failure, run } = turn;
    const answer = shownAnswer(turn);
    const [place, near] = useNear<HTMLElement>(atOnce);
    const style = { containIntrinsicHeight: `auto ${heightOf(turn)}px` };
    if (!near)
        return (
            <article className="turn far" ref={place} style={style}>
                {inShortTexts(`${request ?? ""}\n\n${answer ?? ""}`)}
            </article>
        );
    return (
        <article className="turn" ref={place} style={style}>
            {request !== null && <Request turn={turn} />}
            {run ? (
                <TurnRun run={run} tab={tab} last={last && failure === undefined} />
            ) : (
                isUnderWay(turn) && <Working />
            )}
            {!run && turn.past && <PastRunLine {...turn.past} />}
            {answer && <Markdown text={answer} />}
            {answer === "" && (
                <p className="state">
                    <span>No answer</span>
                </p>
            )}
            {answer && (
                <div className="turn-keys">
                    <CopyButton text={answer} markupOf={markupOf} />
                </div>
            )}
            {failure !== undefined && (
                <p className="state" role="alert">
                    <Lamp state="failed" />
                    {failure}
                </p>
            )}
        </article>
    );
});
