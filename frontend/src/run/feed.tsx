import "./run.css";

import { Check, ChevronRight, CornerDownRight, Minus, Square } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";

import { clockText, countText, secondsText } from "./action-text";
import { ActionText, DoingText, Entries, Log } from "./log";
import { actionsInSight, isReached, Plan, rowsOf } from "./plan";
import { QuestionCard } from "./question";
import { currentStep, isAction, type Run, type RunEnd } from "./run";
import type { Question } from "./runs";
import { StillRunning } from "./still-running";

function useNow(running: boolean): number {
    const [now, setNow] = useState(Date.now);
    useEffect(() => {
        if (!running) return;
        // On the second, as everything else that moves here.
        const next = setTimeout(() => setNow(Math.max(Date.now(), now + 1)), 1000 - (Date.now() % 1000));
        return () => clearTimeout(next);
    }, [running, now]);
    return now;
}

// What it does at the moment and each of its helpers, or what came of it until something else is done.
function Doing({ run }: { run: Run }) {
    const since = run.steps[currentStep(run)]?.began ?? 0;
    const last = run.log.filter((entry) => isAction(entry) && entry.began >= since).at(-1);
    if (run.helpers.length > 0)
        return run.helpers.map(({ id, name, doing }) => (
            <p className="doing" key={id}>
                <span className="who">{name}</span>
                <DoingText doing={doing} />
            </p>
        ));
    if (run.doing)
        return (
            <p className="doing whole">
                <DoingText doing={run.doing} />
            </p>
        );
    return <p className="doing">{last && <ActionText action={last} />}</p>;
}

// What the user has said in between. A run that has ended reads no more.
function ToldTexts({ run: { told, end } }: { run: Run }) {
    return told
        .filter(({ state }) => !end || state === "read")
        .map(({ text, state, reply }, index) => (
            <p className="told" key={index}>
                <CornerDownRight />
                <span>{state === "later" ? `Queued for after this task: ${text}` : text}</span>
                <span className="note">{state === "sent" && "Zizo reads it next"}</span>
                {reply && <span className="says">{reply}</span>}
            </p>
        ));
}

function headingOf({ end, stopping }: Run, asks: boolean): string {
    if (end) return "Stopped";
    if (stopping) return "Stopping";
    return asks ? "Waiting for you" : "Working";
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
    const heading = headingOf(run, questions.length > 0);
    const place = at >= 0 && at < run.steps.length && `Step ${at + 1} of ${run.steps.length}`;
    const beat = Math.floor(now / 1000) % 2; // the index breathes with the clock, so that both are drawn in one go
    const hasPlan = run.steps.length > 0;
    const isLong = hasPlan || run.log.filter(isAction).length > actionsInSight;
    return (
        <section className="run" data-beat={beat} data-state={state} aria-label="Run" aria-live="off">
            <p className="unseen" role="status">
                {[heading, place, run.steps[at]?.title].filter(Boolean).join(", ")}
            </p>
            <header className="run-head">
                <strong>{heading}</strong>
                {place && <span>{place}</span>}
                <span>{clockText((run.ended ?? now) - run.began)}</span>
            </header>
            <Plan rows={rows}>
                {!run.end && run.says && <p className="says">{run.says}</p>}
                {!run.end && questions.length === 0 && (hasPlan || run.helpers.length > 0) && (
                    <Doing run={run} />
                )}
                {questions.map((question, index) => (
                    <QuestionCard key={question.id} question={question} first={index === 0} />
                ))}
                {children}
            </Plan>
            <ToldTexts run={run} />
            {isLong && <Log run={run} />}
        </section>
    );
}

const endings: Record<RunEnd, string> = {
    done: "Done in",
    answered: "Answered in",
    fell_short: "Not finished after",
    stopped: "Stopped after",
    unfinished: "Stopped after",
    failed: "Failed after",
};

const marks: Record<RunEnd, ReactNode> = {
    done: <Check />,
    answered: <Minus />,
    fell_short: <Square className="halt short" />,
    stopped: <Square className="halt" />,
    unfinished: <Square className="halt short" />,
    failed: <Square className="halt short" />,
};

// "Done in 0:37, 6 steps, 7 actions"
export function summary(run: Run): string {
    const { length } = run.steps;
    const actions = run.log.filter(isAction);
    const lastFailure = actions.at(-1)?.failure;
    const done = run.steps.filter(({ ended }) => ended !== undefined).length;
    // Models forget to tick off their steps, and the job is done all the same.
    const isTicked = done === length || (run.end !== "done" && run.end !== "answered");
    return [
        `${endings[run.end!]} ${secondsText(run.ended! - run.began)}`,
        length > 0 && isTicked && (done < length ? `${done} of ` : "") + countText(length, "step"),
        countText(actions.length, "action"),
        run.end === "fell_short" && lastFailure === "failed" && "the last one failed",
        (run.end === "fell_short" || run.end === "answered") &&
            (lastFailure === "declined" || lastFailure === "refused") &&
            "not allowed",
    ]
        .filter(Boolean)
        .join(", ");
}

// The line of a run of which nothing else is left.
export function PastRunLine({ did, end }: { did: string; end?: RunEnd }) {
    return (
        <div className="run">
            <div className={end ? "run-done" : "run-done bare"}>
                <p className="run-line">
                    {end && marks[end]}
                    {did}
                </p>
            </div>
        </div>
    );
}

// One line above the answer, which unfolds.
export function FinishedRun({ run, children }: { run: Run; children?: ReactNode }) {
    const [open, setOpen] = useState(false);
    const told = <ToldTexts run={run} />;
    if (!run.log.some(isAction))
        return (
            <div className="run">
                {told}
                {children && <div className="run-done bare">{children}</div>}
            </div>
        );
    return (
        <div className="run" data-state={run.end}>
            <div className="run-done">
                <button
                    type="button"
                    className="run-line"
                    aria-expanded={open}
                    onClick={() => setOpen(!open)}
                >
                    {marks[run.end!]}
                    {summary(run)}
                    <ChevronRight />
                </button>
                {children}
            </div>
            {run.stillRunning && <StillRunning jobs={run.stillRunning} />}
            {open && (
                <div className="log">
                    {run.steps.length > 0 && <Plan rows={rowsOf(run, run.ended!)} />}
                    <Entries entries={run.log} />
                </div>
            )}
            {told}
        </div>
    );
}
