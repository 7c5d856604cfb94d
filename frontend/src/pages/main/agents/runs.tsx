import { useState } from "react";

import { asked } from "../../../content/asked";
import { invoke } from "../../../native/shell";
import { usePolled } from "../../../native/use-polled";
import { firstLine } from "../../../run/action-text";
import { RunFeed } from "../../../run/feed";
import { currentStep } from "../../../run/run";
import { questions, stop, useRun } from "../../../run/runs";
import { Button } from "../../../ui/button";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import { Setting } from "../../../ui/setting";
import { conversationOf } from "../chat/conversation";
import { originOf, tabOfRun } from "../run/origins";
import { showTab, type Tab, useTabs } from "../tabs";

// What was asked for last there: a chat may have had many jobs.
function jobOf({ id, title }: Tab): string {
    const request = conversationOf(id).turns.get().at(-1)?.request;
    return (request && asked(request).text.trim().split("\n")[0]) || title;
}

function RunRow({ id }: { id: string }) {
    const [open, setOpen] = useState(false);
    const store = useRun(id);
    const run = store.use();
    const asks = questions.use().some(({ owner }) => owner === id);
    const tab = tabOfRun(id);
    return (
        <Setting
            name={(tab && jobOf(tab)) ?? originOf(id)}
            why={run.steps[currentStep(run)]?.title ?? (run.doing ? firstLine(run.doing) : "Thinking")}
            control={
                <>
                    <Badge mark={<Lamp state={asks ? "asks" : "works"} label="" />}>
                        {asks ? "Waiting for you" : "Working"}
                    </Badge>
                    {tab ? (
                        <Button onClick={() => showTab(tab.id)}>Show</Button>
                    ) : (
                        <Button aria-expanded={open} onClick={() => setOpen(!open)}>
                            {open ? "Hide" : "Show"}
                        </Button>
                    )}
                    <Button kind="line" disabled={run.stopping && !run.end} onClick={() => stop(store)}>
                        Stop
                    </Button>
                </>
            }
            below={open && <RunFeed run={run} questions={[]} />}
        />
    );
}

// Every run that works or waits, wherever it was started. The program knows which those are.
export function Runs({ shown }: { shown: boolean }) {
    useTabs();
    const { value, failure, ask } = usePolled(() => invoke("agent_active_runs"), shown);
    const active = value?.filter((id) => !id.startsWith("sub:")) ?? [];
    return (
        <section className="jobs runs">
            <h2>
                At work
                {active.length > 1 && (
                    <Button
                        kind="line"
                        small
                        onClick={() => void invoke("agent_cancel_all").then(ask, tellFailure)}
                    >
                        Stop all
                    </Button>
                )}
            </h2>
            {failure && <p role="alert">{failure}</p>}
            {value && active.length === 0 && <p className="none">Nothing at the moment.</p>}
            {active.map((id) => (
                <RunRow key={id} id={id} />
            ))}
        </section>
    );
}
