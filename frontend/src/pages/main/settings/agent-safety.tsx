import "./agent-safety.css";

import type { HookCfg } from "../../../native/records";
import { Segment, Switch } from "../../../ui/controls";
import { Asking } from "../../../ui/dialog";
import { DraftField } from "../../../ui/draft-field";
import { Badge, Lamp } from "../../../ui/marks";
import type { SettingRow } from "../../../ui/setting";
import { Remove, TextList } from "../../../ui/text-list";
import { useGuard } from "./guard";

const modes = [
    { value: "standard", name: "Standard" },
    { value: "approve", name: "Ask first" },
    { value: "read_only", name: "Read only" },
] as const;
const meanings = {
    standard: "Zizo works by itself, and asks before risky commands.",
    approve: "Zizo asks before it changes a file or runs a command that changes something.",
    read_only: "Zizo looks at files, windows and web pages, and changes nothing.",
};

interface ListProps<Value> {
    values: readonly Value[];
    onChange: (values: Value[]) => void;
}

// Without a value it goes away; behind the last one it is new.
function change<Value>({ values, onChange }: ListProps<Value>, index: number, value: Value | null) {
    onChange([...values.slice(0, index), ...(value === null ? [] : [value]), ...values.slice(index + 1)]);
}

const orNone = (text: string) => (text.trim() ? text : null);

// What is no time means the usual one.
const asSeconds = (text: string) => Math.min(Math.max(Number.parseInt(text) || 0, 0), 120);

function Rules({ example, ...list }: ListProps<string> & { example: string }) {
    return (
        <div className="rules">
            <TextList
                label="Rule"
                placeholder={`New rule, such as ${example}`}
                values={list.values}
                onChange={(index, rule) => change(list, index, rule)}
            />
        </div>
    );
}

function Hooks(list: ListProps<HookCfg>) {
    return (
        <div className="rules text-list">
            {list.values.map((hook, index) => (
                <div key={index} className="hook">
                    <DraftField
                        label="Tools"
                        data-tip="Names of tools with | between them, or * for all"
                        value={hook.tool}
                        onFinish={(tool) => change(list, index, { ...hook, tool: orNone(tool) ?? "*" })}
                    />
                    <DraftField
                        label="Command"
                        value={hook.command}
                        onFinish={(command) =>
                            change(list, index, orNone(command) === null ? null : { ...hook, command })
                        }
                    />
                    <DraftField
                        label="Seconds it may take"
                        data-tip="Seconds it may take, 120 at most"
                        inputMode="numeric"
                        placeholder="15"
                        value={hook.timeout_seconds ? String(hook.timeout_seconds) : ""}
                        onFinish={(seconds) =>
                            change(list, index, { ...hook, timeout_seconds: asSeconds(seconds) })
                        }
                    />
                    <Remove onClick={() => change(list, index, null)} />
                </div>
            ))}
            <div>
                <DraftField
                    label="New command"
                    placeholder="New bash command"
                    value=""
                    onFinish={(command) =>
                        command.trim() &&
                        change(list, list.values.length, { tool: "*", command, timeout_seconds: 0 })
                    }
                />
            </div>
        </div>
    );
}

function Unrestricted({ on, onChange }: { on: boolean; onChange: (on: boolean) => void }) {
    return (
        <Asking
            button={(ask) => <Switch on={on} onChange={(wanted) => (wanted ? ask() : onChange(false))} />}
            title="Run every command?"
            keep="Keep the protection"
            goOn="Run every command"
            danger
            onGoOn={() => onChange(true)}
        >
            <p>
                Zizo then also runs commands that can delete your files or this system. It asks before them
                only under “Ask first”. What you never allow stays forbidden.
            </p>
        </Asking>
    );
}

export function useAgentSafety(): readonly SettingRow[] {
    const [guard, set] = useGuard();
    if (!guard) return [];
    const mode = guard.mode in meanings ? guard.mode : "standard"; // the file may have been edited by hand
    const lost: SettingRow = {
        name: "Your rules cannot be read",
        why: `None of them holds. They stay in ${guard.unreadable_file}, and beside it once you change something here.`,
        control: <Badge mark={<Lamp state="failed" label="" />}>Damaged</Badge>,
    };
    return [
        ...(guard.unreadable_file ? [lost] : []),
        {
            name: "What Zizo may do",
            alsoCalled: "permissions, approval, read only, ask first",
            why: meanings[mode],
            control: <Segment options={modes} value={mode} onChange={(mode) => set({ mode })} />,
        },
        {
            name: "Unrestricted commands",
            why: guard.unrestricted
                ? "No command is refused or asked about for its risk. A wrong one can delete your files."
                : "Commands that would destroy files or this system are refused, risky ones asked about.",
            control: (
                <Unrestricted on={guard.unrestricted} onChange={(unrestricted) => set({ unrestricted })} />
            ),
        },
        {
            name: "Never allow",
            alsoCalled: "block, deny, forbid, blacklist",
            why: "Part of a command, path or web address; * stands for anything. Before a colon, the one tool it is for.",
            below: <Rules values={guard.deny} onChange={(deny) => set({ deny })} example="~/private/*" />,
        },
        {
            name: "Allow without asking",
            alsoCalled: "permissions, approve, trust, whitelist",
            why: "Written the same way. What you never allow stays forbidden.",
            below: (
                <Rules
                    values={guard.allow}
                    onChange={(allow) => set({ allow })}
                    example="run_command:npm test*"
                />
            ),
        },
        {
            name: "Run before a tool",
            alsoCalled: "hooks",
            why: "Your own commands get the call as JSON. One that ends with exit code 2 stops it.",
            below: <Hooks values={guard.pre_tool} onChange={(pre_tool) => set({ pre_tool })} />,
        },
        {
            name: "Run after a tool",
            alsoCalled: "hooks",
            why: "Zizo reads what they print.",
            below: <Hooks values={guard.post_tool} onChange={(post_tool) => set({ post_tool })} />,
        },
    ];
}
