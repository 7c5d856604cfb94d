import "./learned.css";

import { X } from "lucide-react";
import { useEffect } from "react";

import type { MemoryEntry } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { IconButton } from "../../../ui/button";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { Store } from "../../../ui/store";
import { ForgetAll } from "./forget-all";

const everywhere = "global";
const kinds: Record<string, string> = {
    port: "Port",
    command: "Command",
    backend: "Server",
    gotcha: "Pitfall",
    preference: "Preference",
};

const learned = new Store<readonly MemoryEntry[] | null>(null); // null until the program has answered

const load = () => invoke("agent_memory_list").then((entries) => learned.set(entries), tellFailure);

// Gone at once; what is still there comes back when it cannot be forgotten.
function forget(stays: (entry: MemoryEntry) => boolean, forgotten: Promise<unknown>) {
    learned.set(learned.get()!.filter(stays));
    forgotten.catch((failure) => {
        tellFailure(failure);
        void load();
    });
}

// Commands and paths stand between backticks.
function FactText({ children }: { children: string }) {
    const pieces = children.split("`");
    return <p>{pieces.map((piece, index) => (index % 2 ? <code key={index}>{piece}</code> : piece))}</p>;
}

function Facts({ entries }: { entries: readonly MemoryEntry[] }) {
    return (
        <ul className="facts">
            {entries.map(({ id, kind, text, uses, noted_while_reading }) => (
                <li key={id}>
                    <FactText>{text}</FactText>
                    <span className="note">
                        {kinds[kind] ?? "Fact"}
                        {uses > 1 && `, confirmed ${uses - 1 === 1 ? "once" : `${uses - 1} times`}`}
                        {noted_while_reading && `, noted while reading ${noted_while_reading}`}
                    </span>
                    <IconButton
                        label="Forget"
                        onClick={() =>
                            forget((entry) => entry.id !== id, invoke("agent_memory_forget", { id }))
                        }
                    >
                        <X />
                    </IconButton>
                </li>
            ))}
        </ul>
    );
}

export function useLearned(): readonly SettingRow[] {
    useEffect(() => void load(), []);
    const entries = learned.use();
    if (!entries) return [];
    const count = entries.length === 1 ? "One fact" : `${entries.length} facts`;
    const projects = new Set(entries.map(({ scope }) => scope).filter((scope) => scope !== everywhere));
    const facts = (scope: string, name: string): SettingRow => ({
        name,
        below: <Facts entries={entries.filter((entry) => entry.scope === scope)} />,
    });
    return [
        {
            name: "Facts from earlier work",
            alsoCalled: "memory",
            why:
                entries.length === 0
                    ? "None so far."
                    : `${count}. Zizo starts from them and checks what matters.`,
            control: entries.length > 0 && (
                <ForgetAll lost={count} onForget={() => forget(() => false, invoke("agent_memory_clear"))} />
            ),
        },
        ...(entries.some(({ scope }) => scope === everywhere) ? [facts(everywhere, "On this computer")] : []),
        ...[...projects].map((project) => facts(project, project)),
    ];
}
