import "./own-model.css";

import { listen } from "../../../native/shell";
import { Store } from "../../../ui/store";

const line = new Store("");

// Listens from before the question: the first line comes sooner than the turn is drawn.
export function followingWakeUp<Reply>(ask: () => Promise<Reply>): Promise<Reply> {
    const listening = [
        listen("research-delta", ({ id, text }) => id === "main-chat" && line.set(text)),
        listen("research-progress", ({ state }) => state !== "starting" && line.set("")),
    ];
    return ask().finally(() => {
        for (const each of listening) void each.then((stop) => stop());
        line.set("");
    });
}

// Why an answer takes minutes: the model that should give it is still starting.
export function WakeUp() {
    const text = line.use();
    return text ? <span className="wake-up">{text}</span> : null;
}
