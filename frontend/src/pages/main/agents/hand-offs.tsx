import "./agents.css";

import { useEffect, useState } from "react";

import type { LinkTask } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { secondsText } from "../../../run/action-text";
import { questions } from "../../../run/runs";
import { Button } from "../../../ui/button";
import { Badge, Lamp, type LampState } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import { Setting } from "../../../ui/setting";
import { useBrowserLink } from "../settings/browser-link";

const states: Record<LinkTask["status"], [text: string, lamp?: LampState]> = {
    queued: ["Queued"],
    running: ["Working", "works"],
    waiting: ["Waiting for you", "asks"],
    stalled: ["No news for a while", "works"],
    done: ["Done"],
    failed: ["Failed", "failed"],
    cancelled: ["Stopped"],
};

const hasEnded = ({ status }: LinkTask) => ["done", "failed", "cancelled"].includes(status);

// What is told replaces the task of its id. Of those that have ended the program keeps as many as we do.
function withTask(tasks: readonly LinkTask[], task: LinkTask): readonly LinkTask[] {
    const all = [...tasks.filter(({ id }) => id !== task.id), task];
    all.sort((one, other) => one.started_ms - other.started_ms || one.id.localeCompare(other.id));
    const forgotten = all.filter(hasEnded).slice(0, -30);
    return all.filter((each) => !forgotten.includes(each));
}

function Story({ title, steps, started_ms, result, error }: LinkTask) {
    return (
        <div className="hand-off-story" role="group" aria-label="Steps" tabIndex={0}>
            <p>{title}</p>
            {steps.length > 0 && (
                <ol>
                    {steps.map(({ message, at_ms }, place) => (
                        <li key={place}>
                            <span>{message}</span>
                            <span className="note">{secondsText(at_ms - started_ms)}</span>
                        </li>
                    ))}
                </ol>
            )}
            {(result ?? error) && <p>{result ?? error}</p>}
        </div>
    );
}

// The record of one of our runs says "waiting" until its next step, which comes when the allowed action is over.
function useStatus({ id, direction, status }: LinkTask): LinkTask["status"] {
    const asks = questions.use().some(({ owner }) => owner === `browser:${id}`);
    return status === "waiting" && direction === "from_browser" && !asks ? "running" : status;
}

// Of a stopped task the reason, if it has one: its last steps only tell how it was wound up.
function latestNews({ status, steps, result, error }: LinkTask): string | undefined {
    const told = status === "cancelled" ? steps.filter(({ kind }) => kind === "error") : steps;
    return result ?? error ?? told.at(-1)?.message;
}

function HandOff({ task }: { task: LinkTask }) {
    const [open, setOpen] = useState(false);
    const [state, lamp] = states[useStatus(task)];
    const way = task.direction === "from_browser" ? "From the browser" : "To the browser";
    const latest = latestNews(task);
    return (
        <Setting
            name={task.title}
            why={latest ? `${way}: ${latest}` : way}
            control={
                <>
                    <Badge mark={lamp && <Lamp state={lamp} label="" />}>
                        {task.queue_position ? `${state}, place ${task.queue_position}` : state}
                    </Badge>
                    <Button aria-expanded={open} onClick={() => setOpen(!open)}>
                        {open ? "Hide" : "Show"}
                    </Button>
                    {!hasEnded(task) && (
                        <Button
                            kind="line"
                            onClick={() =>
                                void invoke("link_cancel_task", { id: task.id }).catch(tellFailure)
                            }
                        >
                            Stop
                        </Button>
                    )}
                </>
            }
            below={open && <Story {...task} />}
        />
    );
}

// The tasks that Zizo and the browser's agent give each other, the newest first, and the link between the two.
export function HandOffs() {
    const [tasks, setTasks] = useState<readonly LinkTask[] | null>(null);
    useEvent("bridge-task", (task) => setTasks((known) => withTask(known ?? [], task)));
    useEffect(() => void invoke("link_tasks").then(setTasks, tellFailure), []);
    const clear = () => void invoke("link_clear_finished").then(setTasks, tellFailure);
    return (
        <section className="hand-offs">
            <h2>
                Hand-offs
                {tasks?.some(hasEnded) && (
                    <Button kind="line" small onClick={clear}>
                        Clear finished
                    </Button>
                )}
            </h2>
            {tasks?.length === 0 && (
                <p className="none">
                    None. Zizo and the agent in your browser give each other what the other does better.
                </p>
            )}
            {tasks?.map((task) => <HandOff key={task.id} task={task} />).reverse()}
        </section>
    );
}

export function BrowserLink() {
    return (
        <section>
            <h2>Browser link</h2>
            {useBrowserLink()
                .slice(0, 2)
                .map((row) => (
                    <Setting key={row.name} {...row} />
                ))}
        </section>
    );
}
