import { ChevronRight, CircleHelp, TriangleAlert, X } from "lucide-react";
import { useState } from "react";

import {
    actionIcon,
    countText,
    finishedText,
    firstLine,
    hasFailed,
    isCommand,
    secondsText,
    whatCame,
} from "./action-text";
import { type Doing, type Entry, isAction, type Run } from "./run";

// One that is under way, or what the run waits for.
export function DoingText({ doing }: { doing: Doing }) {
    return isCommand(doing) ? <code>{firstLine(doing)}</code> : firstLine(doing);
}

// An action in one line, with what came of it.
export function ActionText({ action }: { action: Entry }) {
    const came = whatCame(action).trim().split("\n")[0];
    return (
        <>
            {isCommand(action) ? <code>{finishedText(action)}</code> : finishedText(action)}
            {came && <span className="came">{came}</span>}
        </>
    );
}

function LogEntry({ entry }: { entry: Entry }) {
    if (!isAction(entry))
        return (
            <li data-kind={entry.kind}>
                {entry.kind === "error" && <TriangleAlert />}
                {entry.kind === "question" && <CircleHelp />}
                <span className="text">{entry.text}</span>
            </li>
        );
    const Icon = actionIcon(entry);
    const failed = hasFailed(entry);
    const inFull = (isCommand(entry) || failed) && whatCame(entry);
    return (
        <li>
            {failed ? <X className="wrong" /> : <Icon />}
            <span className="clip" data-tip={entry.text}>
                <ActionText action={inFull ? { ...entry, result: undefined } : entry} />
            </span>
            {entry.ended !== undefined && (
                <span className="time">{secondsText(entry.ended - entry.began)}</span>
            )}
            {inFull && <pre>{inFull}</pre>}
        </li>
    );
}

export function Entries({ entries }: { entries: readonly Entry[] }) {
    return (
        <ol>
            {entries.map((entry, index) => (
                <LogEntry key={index} entry={entry} />
            ))}
        </ol>
    );
}

// Finished actions stay folded until someone asks for them.
export function Log({ run }: { run: Run }) {
    const [open, setOpen] = useState(false);
    const finished = run.log.filter((entry) => isAction(entry) && entry.ended !== undefined).length;
    if (finished === 0) return null;
    return (
        <details className="log" onToggle={(event) => setOpen(event.currentTarget.open)}>
            <summary>
                <ChevronRight />
                {countText(finished, "finished action")}
            </summary>
            {open && <Entries entries={run.log} />}
        </details>
    );
}
