import { Check, X } from "lucide-react";
import type { ReactNode } from "react";

import { clockText, hasFailed, secondsText } from "./action-text";
import { ActionText, DoingText } from "./log";
import { currentStep, type Entry, isAction, type Run } from "./run";

export interface Row {
    title: ReactNode;
    state: "done" | "now" | "next" | "failed";
    time?: string;
    wrong?: boolean; // an action that went wrong, which isn't the end of the run
}

export const isReached = ({ state }: Row) => state === "now" || state === "failed";

export const actionsInSight = 5;

// The plan, or without one what was done last. The row that the run has reached stands among them until it has ended.
export function rowsOf(run: Run, now: number): Row[] {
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
        rows.push({
            title: run.end ? "Finish" : <DoingText doing={run.doing ?? { text: "Thinking" }} />,
            state: reached,
        });
    return rows;
}

function rowOf(action: Entry): Row {
    const time = secondsText(action.ended! - action.began);
    return { title: <ActionText action={action} />, state: "done", time, wrong: hasFailed(action) };
}

interface PlanProps {
    rows: readonly Row[];
    children?: ReactNode; // below the row that the run has reached
}

export function Plan({ rows, children }: PlanProps) {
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
