import { useEffect, useState } from "react";

import { type CallSetup, change, keepSetup, lastSetup, startCall } from "../../../meeting/call";
import { Warnings } from "../../../meeting/call-parts";
import { invoke } from "../../../native/shell";
import { Button } from "../../../ui/button";
import { Segment, Switch } from "../../../ui/controls";
import { Setting } from "../../../ui/setting";
import { useSession } from "../account/session";

export const modes = [
    { value: "meeting", name: "Meeting", why: "Zizo suggests what to say and writes the notes." },
    { value: "interview", name: "Interview", why: "Zizo helps you answer from your own experience." },
    { value: "practice", name: "Practice", why: "Zizo asks interview questions and rates your answers." },
] as const;

// Said before anybody speaks in vain.
function useWhatIsMissing(): string | null {
    const signedIn = useSession()?.signed_in;
    const [missing, setMissing] = useState<string | null>(null);
    useEffect(() => {
        let isWanted = true;
        const say = (reason: string | null) => isWanted && setMissing(reason);
        invoke("meeting_what_is_missing").then(say, () => say(null));
        return () => void (isWanted = false);
    }, [signedIn]);
    return missing;
}

export function Setup({ onBack }: { onBack?: () => void }) {
    const [setup, setSetup] = useState(lastSetup);
    const starting = change.use() === "starting";
    const missing = useWhatIsMissing();
    const choose = (changed: Partial<CallSetup>) => {
        keepSetup({ ...setup, ...changed });
        setSetup({ ...setup, ...changed });
    };
    const toggle = (key: Exclude<keyof CallSetup, "mode">) => (
        <Switch on={setup[key]} onChange={(on) => choose({ [key]: on })} />
    );
    return (
        <div className="scroll call-setup">
            <Setting
                name="Kind of call"
                why={modes.find(({ value }) => value === setup.mode)?.why}
                control={<Segment options={modes} value={setup.mode} onChange={(mode) => choose({ mode })} />}
            />
            <Setting name="Microphone" why="What you say." control={toggle("captureMic")} />
            <Setting
                name="System audio"
                why="What the others say: all that your speakers or headphones play."
                control={toggle("captureSystem")}
            />
            <Setting
                name="Pilot bar"
                why="Floats over the call. When you share your screen, the others see it too."
                control={toggle("showBar")}
            />
            <Warnings />
            <footer className="call-keys">
                <Button kind="solid" disabled={starting} onClick={() => void startCall()}>
                    {starting ? "Starting" : "Start listening"}
                </Button>
                {onBack && <Button onClick={onBack}>Back to the last call</Button>}
                {missing && (setup.captureMic || setup.captureSystem) && (
                    <p className="note" role="status">
                        {missing}
                    </p>
                )}
            </footer>
        </div>
    );
}
