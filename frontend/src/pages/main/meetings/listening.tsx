import { useEffect } from "react";

import { assist } from "../../../meeting/answers";
import { followCall, pauseCall, status } from "../../../meeting/call";
import { useEvent } from "../../../native/use-event";
import { Button } from "../../../ui/button";
import { Lamp } from "../../../ui/marks";
import { openView } from "../open";

const open = () => openView({ id: "meetings", name: "Meetings" });

// In the title bar: an open microphone is seen, and can be closed, in every view.
export function Listening() {
    const { mic, system, resumable } = status.use();
    useEffect(followCall, []);
    useEvent("open-meeting-view", open);
    useEvent("meeting-hotkey", () => {
        open();
        if (resumable) void assist("suggest");
    });
    if (!mic && !system) return null;
    return (
        <Button style={{ alignSelf: "center", flex: "none" }} onClick={() => void pauseCall()}>
            <Lamp state="works" label="" />
            Stop listening
        </Button>
    );
}
