import { useEffect, useState } from "react";

import type { RunningJob } from "../native/records";
import { invoke } from "../native/shell";
import { usePolled } from "../native/use-polled";
import { Button } from "../ui/button";
import { tellFailure } from "../ui/notices";
import { Store } from "../ui/store";
import { JobEnd } from "./job-end";

const stopped = new Store<readonly string[]>([]); // the ids of those that were stopped here

async function stop({ job_id }: RunningJob) {
    try {
        await invoke("agent_job_stop", { jobId: job_id });
        stopped.set([...stopped.get(), job_id]);
    } catch (failure) {
        tellFailure(failure);
    }
}

// Jobs that outlast their run, servers that a stop has left alone, and programs in which the user may be at work.
export function StillRunning({ jobs }: { jobs: readonly RunningJob[] }) {
    const over = stopped.use();
    const [awaited, setAwaited] = useState(true);
    const { value: known } = usePolled(() => invoke("agent_jobs_list"), awaited, 3000);
    const ended = (id: string) => known?.find(({ job_id, running }) => job_id === id && !running);
    const allEnded = jobs.every(({ job_id }) => over.includes(job_id) || ended(job_id));
    useEffect(() => setAwaited(!allEnded), [allEnded]);
    return (
        <ul className="still-running" aria-label="Still running">
            {jobs.map((job) => (
                <li key={job.job_id}>
                    <span>{job.name}</span>
                    <code>{job.command}</code>
                    {over.includes(job.job_id) ? (
                        <span className="note">Stopped</span>
                    ) : ended(job.job_id) ? (
                        <JobEnd exitCode={ended(job.job_id)!.exit_code} />
                    ) : (
                        <Button
                            small
                            kind="line"
                            aria-label={`Stop ${job.name}`}
                            onClick={() => void stop(job)}
                        >
                            Stop
                        </Button>
                    )}
                </li>
            ))}
        </ul>
    );
}
