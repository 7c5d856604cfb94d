import "./own-model.css";

import { useState } from "react";

import { useEvent } from "../../../native/use-event";

// Why an answer takes minutes: the model that should give it is still starting.
export function WakeUp() {
    const [line, setLine] = useState("");
    useEvent("research-delta", ({ id, text }) => id === "main-chat" && setLine(text));
    useEvent("research-progress", ({ state }) => state !== "starting" && setLine(""));
    return line ? <span className="wake-up">{line}</span> : null;
}
