import "./agents.css";

import { useLayoutEffect, useRef, useState } from "react";

import type { JobSummary } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { usePolled } from "../../../native/use-polled";
import { JobEnd } from "../../../run/job-end";
import { Button } from "../../../ui/button";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import { Setting } from "../../../ui/setting";

function duration(seconds: number): string {
    const minutes = Math.floor(seconds / 60);
    if (minutes === 0) return `${seconds} s`;
    return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}

function State({ running, exit_code, seconds }: JobSummary) {
    if (running) return <Badge mark={<Lamp state="works" label="" />}>Running for {duration(seconds)}</Badge>;
    return <JobEnd exitCode={exit_code} />;
}

// Stays at its end, unless the user has scrolled up to read.
function Output({ jobId, shown }: { jobId: string; shown: boolean }) {
    const { value, failure } = usePolled(() => invoke("agent_job_output", { jobId }), shown);
    const text = useRef<HTMLPreElement>(null);
    const follows = useRef(true);
    useLayoutEffect(() => {
        if (follows.current) text.current!.scrollTop = text.current!.scrollHeight;
    }, [value]);
    return (
        <pre
            className="job-output"
            ref={text}
            tabIndex={0}
            aria-label="Output"
            onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
                follows.current = scrollTop + clientHeight > scrollHeight - 8;
            }}
        >
            {failure ?? (value?.trim() ? value : value !== undefined && "No output yet")}
        </pre>
    );
}

function Job({ job, shown, onStopped }: { job: JobSummary; shown: boolean; onStopped: () => void }) {
    const [open, setOpen] = useState(false);
    const [stopping, setStopping] = useState(false);
    const stop = async () => {
        setStopping(true);
        await invoke("agent_job_stop", { jobId: job.job_id }).catch(tellFailure);
        setStopping(false);
        onStopped();
    };
    return (
        <Setting
            name={job.name}
            why={job.command}
            control={
                <>
                    <State {...job} />
                    <Button aria-expanded={open} onClick={() => setOpen(!open)}>
                        {open ? "Hide output" : "Show output"}
                    </Button>
                    {job.running && (
                        <Button kind="line" disabled={stopping} onClick={() => void stop()}>
                            Stop
                        </Button>
                    )}
                </>
            }
            below={open && <Output jobId={job.job_id} shown={shown} />}
        />
    );
}

export function Jobs({ shown }: { shown: boolean }) {
    const { value: jobs, failure, ask } = usePolled(() => invoke("agent_jobs_list"), shown);
    return (
        <section className="jobs">
            <h2>Background jobs</h2>
            {failure && <p role="alert">{failure}</p>}
            {jobs?.length === 0 && (
                <p className="none">
                    None. Zizo starts one for a command that keeps running, such as a server. All end with
                    Zizo.
                </p>
            )}
            {jobs?.map((job) => (
                <Job key={job.job_id} {...{ job, shown }} onStopped={ask} />
            ))}
        </section>
    );
}
