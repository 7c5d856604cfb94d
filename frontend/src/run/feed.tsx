import "./run.css";

import { Check, ChevronRight, CornerDownRight, Square, TriangleAlert, X } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";

import {
    actionIcon,
    clockText,
    finishedText,
    hasFailed,
    isCommand,
    secondsText,
    whatCame,
    withoutSign,
} from "./action";
import { QuestionCard } from "./question";
import { currentStep, type Entry, isAction, type Run, type RunEnd, type Told } from "./run";
import type { Question } from "./runs";

// The first line of what a model says, without its markup.
function firstLine(text: string): string {
    return withoutSign(text.trim().split("\n")[0]!).replace(/[`*_]{1,3}(?=\S)|(?<=\S)[`*_]{1,3}/g, "");
}

function useNow(running: boolean): number {
    const [now, setNow] = useState(Date.now);
    useEffect(() => {
        if (!running) return;
        const every = setInterval(() => setNow(Date.now()), 1000);
        return () => clearInterval(every);
    }, [running]);
    return now;
}

interface Row {
    title: ReactNode;
    state: "done" | "now" | "next" | "failed";
    time?: string;
    wrong?: boolean; // an action that went wrong, which isn't the end of the run
}

const isReached = ({ state }: Row) => state === "now" || state === "failed";

const actionsInSight = 5;

// The plan, or without one what was done last. The row that the run has reached stands among them until it has ended.
function rowsOf(run: Run, now: number): Row[] {
    const reached = run.end === "unfinished" ? "failed" : run.end ? "next" : "now";
    const current = currentStep(run);
    const rows: Row[] = run.steps.map(({ title, began, ended }, at) => ({
        title,
        state: ended !== undefined ? "done" : at === current ? reached : "next",
        time: began === undefined ? undefined : clockText((ended ?? run.ended ?? now) - began),
    }));
    if (run.steps.length === 0)
        for (const action of run.log.filter(isAction).slice(-actionsInSight))
            if (action.ended !== undefined) rows.push(rowOf(action));
    if (reached !== "next" && !rows.some(isReached))
        rows.push({ title: run.end ? "Finish" : firstLine(run.doing) || "Thinking", state: reached });
    return rows;
}

function rowOf(action: Entry): Row {
    const time = secondsText(action.ended! - action.began);
    return { title: <ActionText action={action} />, state: "done", time, wrong: hasFailed(action) };
}

// An action in one line, with what came of it.
function ActionText({ action }: { action: Entry }) {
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
                <span className="text">{entry.text}</span>
            </li>
        );
    const Icon = actionIcon(entry.text);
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

function Entries({ entries }: { entries: readonly Entry[] }) {
    return (
        <ol>
            {entries.map((entry, index) => (
                <LogEntry key={index} entry={entry} />
            ))}
        </ol>
    );
}

function finishedActions({ log }: Run): string {
    const count = log.filter((entry) => isAction(entry) && entry.ended !== undefined).length;
    return count === 1 ? "1 finished action" : `${count} finished actions`;
}

// Finished actions stay folded until someone asks for them.
function Log({ run }: { run: Run }) {
    const [open, setOpen] = useState(false);
    return (
        <details className="log" onToggle={(event) => setOpen(event.currentTarget.open)}>
            <summary>
                <ChevronRight />
                {finishedActions(run)}
            </summary>
            {open && <Entries entries={run.log} />}
        </details>
    );
}

interface PlanProps {
    rows: readonly Row[];
    children?: ReactNode; // below the row that the run has reached
}

function Plan({ rows, children }: PlanProps) {
    return (
        <ol className="plan">
            {rows.map((row, index) => (
                <li
                    key={index}
                    className="step"
                    data-state={row.state}
                    aria-current={isReached(row) ? "step" : undefined}
                >
                    <span className="tick">{row.wrong ? <X /> : row.state === "done" && <Check />}</span>
                    <span className="title">{row.title}</span>
                    {row.time && <span className="time">{row.time}</span>}
                    {isReached(row) && children}
                </li>
            ))}
        </ol>
    );
}

// What it does at the moment and each of its helpers, or what came of it until something else is done.
function Doing({ run }: { run: Run }) {
    const last = run.log.at(-1);
    if (run.helpers.length > 0)
        return run.helpers.map(({ id, doing }) => (
            <p className="doing" key={id}>
                {firstLine(doing)}
            </p>
        ));
    if (!run.doing && !last) return null;
    return (
        <p className="doing">
            {run.doing ? firstLine(run.doing) : isAction(last!) && <ActionText action={last!} />}
        </p>
    );
}

const whenRead: Record<Told["state"], string> = { read: "", sent: "Zizo reads it next", later: "Next task" };

// What the user has said in between.
function ToldTexts({ told }: { told: readonly Told[] }) {
    return told.map(({ text, state }, index) => (
        <p className="told" key={index}>
            <CornerDownRight />
            <span>{text}</span>
            <span className="note">{whenRead[state]}</span>
        </p>
    ));
}

interface RunFeedProps {
    run: Run;
    questions: readonly Question[]; // of this run and its helpers
    children?: ReactNode; // the ways on, once it has stopped
}

// A run as it happens: the plan, the step under way with what is being done, questions, and what is finished.
export function RunFeed({ run, questions, children }: RunFeedProps) {
    const now = useNow(!run.end);
    const rows = rowsOf(run, now);
    const at = rows.findIndex(isReached);
    const state = run.end ?? (questions.length ? "asks" : "works");
    const heading =
        run.end || run.stopping
            ? run.end
                ? "Stopped"
                : "Stopping"
            : questions.length
              ? "Waiting for you"
              : "Working";
    const place = at >= 0 && at < run.steps.length && `Step ${at + 1} of ${run.steps.length}`;
    const hasPlan = run.steps.length > 0;
    const isLong = hasPlan || run.log.filter(isAction).length > actionsInSight;
    return (
        <section className="run" data-state={state} aria-label="Run" aria-live="off">
            <p className="unseen" role="status">
                {[heading, place, run.steps[at]?.title].filter(Boolean).join(", ")}
            </p>
            <header className="run-head">
                <strong>{heading}</strong>
                {place && <span>{place}</span>}
                <span>{clockText((run.ended ?? now) - run.began)}</span>
            </header>
            <Plan rows={rows}>
                {!run.end && questions.length === 0 && (hasPlan || run.helpers.length > 0) && (
                    <Doing run={run} />
                )}
                {questions.map((question, index) => (
                    <QuestionCard key={question.id} question={question} first={index === 0} />
                ))}
                {children}
            </Plan>
            <ToldTexts told={run.told} />
            {isLong && run.log.some(({ result }) => result !== undefined) && <Log run={run} />}
        </section>
    );
}

const endings: Record<RunEnd, string> = {
    done: "Done in",
    stopped: "Stopped after",
    unfinished: "Stopped after",
    failed: "Failed after",
};

function summary(run: Run): string {
    const count = (amount: number, what: string) => `${amount} ${what}${amount === 1 ? "" : "s"}`;
    const { length } = run.steps;
    const done = run.steps.filter(({ ended }) => ended !== undefined).length;
    return [
        `${endings[run.end!]} ${secondsText(run.ended! - run.began)}`,
        length > 0 && (done < length ? `${done} of ${count(length, "step")}` : count(length, "step")),
        count(run.log.filter(isAction).length, "action"),
    ]
        .filter(Boolean)
        .join(", ");
}

// One line above the answer, which unfolds.
export function FinishedRun({ run, children }: { run: Run; children?: ReactNode }) {
    const [open, setOpen] = useState(false);
    if (!run.log.some(isAction)) return children;
    return (
        <div className="run" data-state={run.end}>
            <div className="run-done">
                <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
                    {run.end === "done" ? <Check /> : <Square />}
                    {summary(run)}
                    <ChevronRight />
                </button>
                {children}
            </div>
            {open && (
                <div className="log">
                    {run.steps.length > 0 && <Plan rows={rowsOf(run, run.ended!)} />}
                    <Entries entries={run.log} />
                </div>
            )}
        </div>
    );
}
