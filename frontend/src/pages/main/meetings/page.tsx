import "../../../ui/page.css";
import "./meetings.css";

import { useEffect, useState, useSyncExternalStore } from "react";

import { answers } from "../../../meeting/answers";
import { sheets, status } from "../../../meeting/call";
import { Segment } from "../../../ui/controls";
import { CallView } from "./call-view";
import { History } from "./history";
import { Profile } from "./profile";
import { Setup } from "./setup";

const parts = [
    { value: "call", name: "Call" },
    { value: "profile", name: "Profile" },
    { value: "history", name: "History" },
] as const;

function Call() {
    const { live } = status.use();
    const [wantsNew, setWantsNew] = useState(false);
    const hasLines = useSyncExternalStore(sheets.watch, () => sheets.get().length > 0);
    const hasAnswers = useSyncExternalStore(answers.watch, () => answers.get().length > 0);
    const isEmpty = !hasLines && !hasAnswers;
    useEffect(() => setWantsNew(false), [live]);
    if (live || !(isEmpty || wantsNew)) return <CallView onNew={() => setWantsNew(true)} />;
    return <Setup onBack={isEmpty ? undefined : () => setWantsNew(false)} />;
}

export default function MeetingsPage() {
    const [part, setPart] = useState<(typeof parts)[number]["value"]>("call");
    return (
        <div className="meetings">
            <header>
                <h1>Meetings</h1>
                <Segment label="Part" options={parts} value={part} onChange={setPart} />
            </header>
            {part === "call" && <Call />}
            <Profile hidden={part !== "profile"} />
            {part === "history" && <History onReopened={() => setPart("call")} />}
        </div>
    );
}
