import { useEffect, useState } from "react";

import { FinishedRun, RunFeed } from "../../../run/feed";
import type { Run } from "../../../run/run";
import { questions } from "../../../run/runs";
import { Button } from "../../../ui/button";
import type { Store } from "../../../ui/store";
import { conversationOf } from "../chat/conversation";
import { giveTask, working } from "./tasks";

interface TurnRunProps {
    run: Store<Run>;
    tab: number;
    last: boolean; // of the conversation, and not failed: only from there it can go on
}

// The program takes a job up for half an hour. After that the same task is a new one, and all of it is done again.
function useForgotten({ again, ended }: Run): boolean {
    const [forgotten, setForgotten] = useState(false);
    useEffect(() => {
        if (!again) return;
        const timer = setTimeout(() => setForgotten(true), Math.max(0, ended! + 30 * 60_000 - Date.now()));
        return () => clearTimeout(timer);
    }, [again, ended]);
    return forgotten;
}

// Between a request and its answer: how the work goes, and later how it went.
export function TurnRun({ run, tab, last }: TurnRunProps) {
    const now = run.use();
    const asked = questions.use().filter(({ owner }) => owner === now.id);
    const waitsForAnswer = working.use().includes(tab); // which comes a moment after the end
    const beginsAnew = useForgotten(now);
    const goOn = () => void giveTask(conversationOf(tab), tab, "continue");
    const reason = now.reason.charAt(0).toUpperCase() + now.reason.slice(1);
    if (!now.end) return <RunFeed run={now} questions={asked} />;
    if (now.end === "unfinished" && last)
        return (
            <RunFeed run={now} questions={[]}>
                <div className="question">
                    <h3>Stopped before finishing</h3>
                    {reason && <p>{reason}</p>}
                    <div className="answers">
                        <Button kind="lit" disabled={waitsForAnswer} onClick={goOn}>
                            {beginsAnew ? "Start again" : "Continue"}
                        </Button>
                    </div>
                </div>
            </RunFeed>
        );
    return (
        <FinishedRun run={now}>
            {now.hasNoReport && <span className="note">{reason}</span>}
            {now.end === "stopped" && last && (
                <Button small kind="line" disabled={waitsForAnswer} onClick={goOn}>
                    Continue
                </Button>
            )}
        </FinishedRun>
    );
}
