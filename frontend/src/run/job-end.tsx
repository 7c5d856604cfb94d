import { Badge, Lamp } from "../ui/marks";

export function JobEnd({ exitCode }: { exitCode: number | null }) {
    if (exitCode === 0) return <span className="job-end">Ended</span>;
    if (exitCode === -1) return <span className="job-end">Stopped</span>;
    return <Badge mark={<Lamp state="failed" label="" />}>Failed with exit code {exitCode}</Badge>;
}
