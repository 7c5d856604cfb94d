import { Check, X } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";

import type { ResearchProgress, ResearchTestResult } from "../../../native/own-model";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { clockText } from "../../../run/action-text";
import { Button } from "../../../ui/button";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";

// Null until the program has looked at the server. It tells every later change.
function useProgress(): ResearchProgress | null {
    const [progress, setProgress] = useState<ResearchProgress | null>(null);
    useEvent("research-progress", setProgress);
    useEffect(() => {
        invoke("research_status").then((found) => setProgress((told) => told ?? found), tellFailure);
    }, []);
    return progress;
}

// Goes on between the program's reports.
function Elapsed({ progress }: { progress: ResearchProgress }) {
    const [seconds, setSeconds] = useState(progress.elapsed_secs);
    useEffect(() => {
        setSeconds(progress.elapsed_secs);
        const every = setInterval(() => setSeconds((before) => before + 1), 1000);
        return () => clearInterval(every);
    }, [progress]);
    return clockText(1000 * seconds);
}

function StartLog({ lines }: { lines: readonly string[] }) {
    const log = useRef<HTMLPreElement>(null);
    useLayoutEffect(() => void (log.current!.scrollTop = log.current!.scrollHeight), [lines.at(-1)]);
    return (
        <pre className="start-log" ref={log} role="log" aria-label="What the server told" tabIndex={0}>
            {lines.join("\n")}
        </pre>
    );
}

function stateText({ state, message, model, latency_ms }: ResearchProgress): string {
    if (state === "ready") return `Ready. ${model} answered in ${latency_ms} ms.`;
    return message || "Not running. The first start takes 8 to 10 minutes.";
}

function ServerKeys({ progress, hasToken }: { progress: ResearchProgress; hasToken: boolean }) {
    const [busy, setBusy] = useState(false);
    const { state } = progress;
    const runs = state === "starting" || state === "ready";
    const press = async () => {
        if (busy) return;
        setBusy(true);
        await invoke(runs ? "research_stop" : "research_start").catch(tellFailure);
        setBusy(false);
    };
    return (
        <>
            {state === "error" && <Lamp state="failed" />}
            {state === "starting" && (
                <Badge mark={<Lamp state="works" />}>
                    <Elapsed progress={progress} />
                </Badge>
            )}
            <Button
                kind={runs || !hasToken ? "line" : "solid"}
                disabled={!runs && !hasToken}
                aria-busy={busy}
                onClick={() => void press()}
            >
                {runs ? "Stop" : "Start"}
            </Button>
        </>
    );
}

export function useServerRow(hasToken: boolean): SettingRow {
    const progress = useProgress();
    if (!progress) return { name: "Server", why: "Looking whether it runs…" };
    return {
        name: "Server",
        why: stateText(progress),
        control: <ServerKeys {...{ progress, hasToken }} />,
        below: progress.state !== "ready" && progress.log.length > 0 && <StartLog lines={progress.log} />,
    };
}

function Checked({ what, ok }: { what: string; ok: boolean }) {
    const Mark = ok ? Check : X;
    return (
        <Badge mark={<Mark role="img" aria-hidden={false} aria-label={ok ? "Works" : "Does not work"} />}>
            {what}
        </Badge>
    );
}

export function useConnectionRow(tokenHint?: string): SettingRow {
    const [result, setResult] = useState<ResearchTestResult | "testing" | null>(null);
    useEffect(() => setResult(null), [tokenHint]); // it was about another token
    const test = async () => {
        setResult("testing");
        setResult((await invoke("research_test").catch(tellFailure)) ?? null);
    };
    const found = result === "testing" ? null : result;
    return {
        name: "Connection",
        why:
            result === "testing"
                ? "Asking…"
                : (found?.message ?? "Asks Kaggle and the server, and starts nothing."),
        control: (
            <>
                {found && <Checked what="Token" ok={found.token_ok} />}
                {found && <Checked what="Server" ok={found.server_ok} />}
                <Button kind="line" onClick={() => void test()}>
                    Test connection
                </Button>
            </>
        ),
    };
}
