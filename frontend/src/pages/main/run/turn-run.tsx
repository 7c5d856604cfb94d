import { useEffect, useState } from "react";

import { invoke } from "../../../native/shell";
import { FinishedRun, RunFeed } from "../../../run/feed";
import type { Run } from "../../../run/run";
import { questions } from "../../../run/runs";
import { Button } from "../../../ui/button";
import { tellFailure } from "../../../ui/notices";
import type { Store } from "../../../ui/store";
import { conversationOf } from "../chat/conversation";
import { goOn, working } from "./tasks";

interface TurnRunProps {
    run: Store<Run>;
    tab: number;
    last: boolean; // of the conversation, and not failed: only from there it can go on
}

// The program remembers for a day how far a job has come. After that all of it is done again.
function useKnown(id: string, canGoOn: boolean): boolean {
    const [known, setKnown] = useState(true);
    useEffect(() => {
        if (!canGoOn) return;
        const look = () => void invoke("agent_can_resume", { source: id }).then(setKnown, tellFailure);
        look();
        const everyHour = setInterval(look, 3_600_000);
        return () => clearInterval(everyHour);
    }, [id, canGoOn]);
    return known;
}

// Between a request and its answer: how the work goes, and later how it went.
export function TurnRun({ run, tab, last }: TurnRunProps) {
    const now = run.use();
    const asked = questions.use().filter(({ owner }) => owner === now.id);
    const waitsForAnswer = working.use().includes(tab); // which comes a moment after the end
    const canGoOn = last && !waitsForAnswer && (now.end === "unfinished" || now.end === "stopped");
    const isKnown = useKnown(now.id, canGoOn);
    const wayOn = isKnown ? "Continue" : "Start again";
    const proceed = () => goOn(conversationOf(tab), tab, isKnown);
    const reason = now.reason.charAt(0).toUpperCase() + now.reason.slice(1);
    if (!now.end) return <RunFeed run={now} questions={asked} />;
    if (now.end === "unfinished" && last)
        return (
            <RunFeed run={now} questions={[]}>
                <div className="question">
                    <h3>Stopped before finishing</h3>
                    {reason && <p>{reason}</p>}
                    <div className="answers">
                        <Button kind="lit" disabled={waitsForAnswer} onClick={proceed}>
                            {wayOn}
                        </Button>
                    </div>
                </div>
            </RunFeed>
        );
    return (
        <FinishedRun run={now}>
            {now.hasNoReport && <span className="note">{reason}</span>}
            {now.end === "stopped" && last && (
                <Button small kind="line" disabled={waitsForAnswer} onClick={proceed}>
                    {wayOn}
                </Button>
            )}
        </FinishedRun>
    );
}
