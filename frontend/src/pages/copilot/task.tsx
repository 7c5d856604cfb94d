import { useEffect } from "react";

import { AnswerView } from "../../meeting/answer-view";
import type { Answer } from "../../meeting/answers";
import { invoke, sentence } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { nextUser } from "../../native/user";
import { FinishedRun, RunFeed } from "../../run/feed";
import { ended, type Run } from "../../run/run";
import { closeQuestion, followRuns, questions, startRun, steer, stop, unread } from "../../run/runs";
import { Button } from "../../ui/button";
import { tellFailure } from "../../ui/notices";
import { Store } from "../../ui/store";
import { insertKeys } from "./insert";

// What the agent was last given from the bar.
interface Task {
    run: Store<Run>;
    result?: Answer;
}

const source = "copilot";
export const task = new Store<Task | null>(null);

// Without a text it looks for what has just gone wrong. While it works, a text steers it. Returns what nobody has read.
export async function giveTask(text: string, project: string | null): Promise<string> {
    const last = task.get();
    if (last && !last.result) {
        if (text) await steer(last.run, text);
        return "";
    }
    const run = startRun(source);
    task.set({ run });
    const end = await invoke("copilot_agent_run", { task: text, project }).catch((failure) => ({
        text: "",
        failure: sentence(failure),
    }));
    run.set(ended(run.get(), "failure" in end ? "failed" : "done", Date.now()));
    closeQuestion(({ owner }) => owner === source);
    if (task.get()?.run !== run) return ""; // he who asked has left
    task.set({ run, result: { id: source, action: "ask", question: null, at_ms: Date.now(), ...end } });
    return ["failure" in end && text, unread(run.get().told)].filter(Boolean).join("\n");
}

export function useRuns() {
    useEvent("auth-changed", ({ has_left }) => {
        if (!has_left) return;
        nextUser();
        task.set(null);
    });
    useEffect(() => {
        const following = followRuns();
        return () => void following.then((stop) => stop());
    }, []);
}

export function TaskView({ run, result }: Task) {
    const now = run.use();
    const asked = questions.use().filter(({ owner }) => owner === source);
    const newest = asked.at(-1)?.id;
    useEffect(() => {
        if (newest) invoke("copilot_show").catch(tellFailure); // whoever has hidden the bar still has to be asked
    }, [newest]);
    if (result)
        return (
            <>
                <FinishedRun run={now} />
                <AnswerView answer={result} keysFor={insertKeys} />
            </>
        );
    return (
        <>
            <RunFeed run={now} questions={asked} />
            <Button className="stop" small kind="line" disabled={now.stopping} onClick={() => stop(run)}>
                Stop
            </Button>
        </>
    );
}
