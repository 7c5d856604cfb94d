import { FinishedRun, RunFeed } from "../../../run/feed";
import type { Run } from "../../../run/run";
import { questions } from "../../../run/runs";
import { Button } from "../../../ui/button";
import type { Store } from "../../../ui/store";
import { conversationOf } from "../chat/conversation";
import { giveTask } from "./tasks";

interface TurnRunProps {
    run: Store<Run>;
    tab: number;
    last: boolean; // of the conversation: only from there it can go on
}

// Between a request and its answer: how the work goes, and later how it went.
export function TurnRun({ run, tab, last }: TurnRunProps) {
    const now = run.use();
    const asked = questions.use().filter(({ owner }) => owner === now.id);
    const goOn = () => void giveTask(conversationOf(tab), tab, "continue");
    if (!now.end) return <RunFeed run={now} questions={asked} />;
    if (now.end === "unfinished" && last)
        return (
            <RunFeed run={now} questions={[]}>
                <div className="question">
                    <h3>Stopped before finishing</h3>
                    {now.reason && <p>{`${now.reason[0]!.toUpperCase()}${now.reason.slice(1)}`}</p>}
                    <div className="answers">
                        <Button kind="lit" onClick={goOn}>
                            Continue
                        </Button>
                    </div>
                </div>
            </RunFeed>
        );
    return (
        <FinishedRun run={now}>
            {now.end === "stopped" && last && (
                <Button small kind="line" onClick={goOn}>
                    Continue
                </Button>
            )}
        </FinishedRun>
    );
}
