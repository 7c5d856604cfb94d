import type { RunningJob } from "../native/records";
import { invoke } from "../native/shell";
import { Button } from "../ui/button";
import { tellFailure } from "../ui/notices";
import { Store } from "../ui/store";

const stopped = new Store<readonly string[]>([]); // the ids of those that were stopped here

async function stop({ job_id }: RunningJob) {
    try {
        await invoke("agent_job_stop", { jobId: job_id });
        stopped.set([...stopped.get(), job_id]);
    } catch (failure) {
        tellFailure(failure);
    }
}

// Servers that a stop has left alone, since others may use them, and programs in which the user may be at work.
export function StillRunning({ jobs }: { jobs: readonly RunningJob[] }) {
    const over = stopped.use();
    return (
        <ul className="still-running" aria-label="Still running">
            {jobs.map((job) => (
                <li key={job.job_id}>
                    <span>{job.name}</span>
                    <code>{job.command}</code>
                    {over.includes(job.job_id) ? (
                        <span className="note">Stopped</span>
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
