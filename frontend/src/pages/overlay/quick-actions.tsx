import { useWindowEvent } from "../../ui/window-event";
import { isOpen } from "./face";
import { attached, including } from "./mentions";
import { ask, busy } from "./thread";

const actions = [
    {
        label: "Summarize this",
        prompt: "Summarize what is in this window in a few clear bullet points. Keep every number, name and date exactly as shown.",
    },
    {
        label: "Key facts",
        prompt: "Extract the key facts from this window as a clean list: names, numbers, dates, decisions, links. Group related facts. Do not interpret, just organize.",
    },
    {
        label: "Make a checklist",
        prompt: "Turn what is in this window into an actionable checklist, one task per line, in a sensible order.",
    },
    { label: "What is this?", prompt: "Explain what this is and what I can do with it, in plain language." },
];

// Always a question, whatever word its prompt begins with: none of them is to use mouse and keyboard.
function take({ label, prompt }: (typeof actions)[number]) {
    const mentions = including(attached.get(), { kind: "window", label: "Window" });
    attached.set([]);
    void ask(prompt, mentions, label);
}

// With Alt, since a question may well begin with a digit. They hold also when the keypad has made way for answers.
export function useActionKeys() {
    useWindowEvent("keydown", (event) => {
        const action = actions[Number(/^Digit(\d)$/.exec(event.code)?.[1]) - 1];
        if (!action || !event.altKey || event.ctrlKey || !isOpen()) return;
        event.preventDefault();
        if (!busy.get()) take(action);
    });
}

// What one mostly wants of a window.
export function Keypad() {
    return (
        <div className="keypad">
            {actions.map((action, index) => (
                <button type="button" key={action.label} onClick={() => take(action)}>
                    {action.label}
                    <kbd>Alt {index + 1}</kbd>
                </button>
            ))}
        </div>
    );
}
