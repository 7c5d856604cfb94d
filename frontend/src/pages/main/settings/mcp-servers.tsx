import { useEffect } from "react";

import { invoke } from "../../../native/shell";
import { Button } from "../../../ui/button";
import { Switch } from "../../../ui/controls";
import { tell, tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { Store } from "../../../ui/store";
import { Complaint, Editor } from "./editor";
import { type Entry, faultOf, isEntry, summaryOf } from "./mcp-entries";

const entries = new Store<readonly unknown[] | null>(null); // null until the program has answered
const draft = new Store<string | null>(null); // the list holds keys, so it is only shown on request

const example = `{
  "mcpServers": {
    "files": {
      "command": "npx",
      "args": ["-y", "@modelcontextprotocol/server-filesystem", "/home/me/Documents"]
    }
  }
}`;

async function load() {
    const stored: unknown = JSON.parse(await invoke("get_mcp_servers"));
    entries.set(Array.isArray(stored) ? stored : []);
}

async function save(json: string): Promise<string> {
    const said = await invoke("set_mcp_servers", { json });
    await load();
    return said;
}

// In the form of the servers' own instructions, so that another can be pasted beside those that are there.
function textOf(all: readonly unknown[]): string {
    if (all.length === 0) return "";
    const named = all.filter(isEntry).map(({ name, ...rest }) => [name, rest] as const);
    const fits =
        new Set(named.map(([name]) => name).filter((name) => typeof name === "string")).size === all.length;
    return JSON.stringify(fits ? { mcpServers: Object.fromEntries(named) } : all, null, 2);
}

function ListEditor({ text }: { text: string }) {
    const saveDraft = async () => {
        tell(await save(text));
        draft.set(null);
    };
    return (
        <Editor saves="Save servers" onSave={saveDraft} onCancel={() => draft.set(null)}>
            <textarea
                autoFocus
                className="field"
                aria-label="Servers as JSON"
                rows={12}
                spellCheck={false}
                placeholder={example}
                value={text}
                onChange={(event) => draft.set(event.currentTarget.value)}
            />
        </Editor>
    );
}

function rowOf(entry: unknown, place: number, all: readonly unknown[]): SettingRow {
    const given = isEntry(entry) && typeof entry.name === "string" ? entry.name.trim() : "";
    const isFirst = all.findIndex((other) => isEntry(other) && other.name === given) === place;
    const name = isFirst && given ? given : `${given || "Entry"} (${place + 1})`;
    const fault = faultOf(entry);
    if (fault)
        return {
            name,
            below: (
                <div className="settings-editor">
                    <Complaint>{fault}</Complaint>
                </div>
            ),
        };
    const sound = entry as Entry;
    const turn = (on: boolean) =>
        void save(
            JSON.stringify(all.map((each) => (each === entry ? { ...sound, disabled: !on } : each))),
        ).catch(tellFailure);
    return {
        name,
        why: summaryOf(sound),
        control: <Switch on={!sound.disabled} disabled={draft.get() !== null} onChange={turn} />,
    };
}

export function useMcpServers(): readonly SettingRow[] {
    useEffect(() => void load().catch(tellFailure), []);
    const all = entries.use();
    const text = draft.use();
    if (!all) return [];
    return [
        {
            name: "Your servers",
            alsoCalled: "plugins, integrations, connectors",
            why: "Paste the JSON from a server's instructions. A server runs with your rights.",
            control: text === null && (
                <Button kind="line" onClick={() => draft.set(textOf(all))}>
                    {all.length === 0 ? "Add servers" : "Edit the list"}
                </Button>
            ),
            below: text !== null && <ListEditor text={text} />,
        },
        ...all.map(rowOf),
    ];
}
