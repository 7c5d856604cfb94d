import { Square } from "lucide-react";

import type { KeysFor } from "../../meeting/answer-view";
import { invoke } from "../../native/shell";
import { Button } from "../../ui/button";
import { closeFailure, tell, tellFailure } from "../../ui/notices";
import { Store } from "../../ui/store";

type Mode = "paste" | "type";

const inserting = new Store<Mode | null>(null);

let lastFailure: unknown;

async function insert(text: string, mode: Mode) {
    inserting.set(mode);
    try {
        const { completed } = await invoke("copilot_insert", { text, mode });
        closeFailure(lastFailure);
        if (!completed) tell("Stopped - you clicked away or pressed Stop.");
    } catch (failure) {
        closeFailure(lastFailure);
        tellFailure((lastFailure = failure));
    }
    inserting.set(null);
}

function InsertKeys({ text, main }: { text: string; main?: boolean }) {
    const disabled = inserting.use() !== null;
    return (
        <span className="insert-keys">
            <Button small={!main} disabled={disabled} onClick={() => void insert(text, "type")}>
                Type
            </Button>
            <Button
                small={!main}
                kind={main ? "solid" : "plain"}
                disabled={disabled}
                onClick={() => void insert(text, "paste")}
            >
                Paste
            </Button>
        </span>
    );
}

// They put a text into the program that the user was in.
export const insertKeys: KeysFor = (text, main) => <InsertKeys text={text} main={main} />;

export function Inserting() {
    const mode = inserting.use();
    if (!mode) return null;
    return (
        <button
            type="button"
            className="chip"
            onClick={() => void invoke("copilot_insert_cancel").catch(tellFailure)}
        >
            <Square />
            {mode === "type" ? "Stop typing" : "Pasting"}
        </button>
    );
}
