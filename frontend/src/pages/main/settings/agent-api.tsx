import { useEffect, useState } from "react";

import type { AgentApiInfo } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { Switch } from "../../../ui/controls";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { Credential, Renew } from "./credential";

export function useAgentApi(): readonly SettingRow[] {
    const [api, setApi] = useState<AgentApiInfo | null>(null);
    const show = (answer: Promise<AgentApiInfo>) => void answer.then(setApi, tellFailure);
    useEffect(() => show(invoke("agent_api_info")), []);
    if (!api) return [];
    const allow = (enabled: boolean, allowDesktop: boolean) =>
        show(invoke("agent_api_set", { enabled, allowDesktop }));
    const switches = [
        {
            name: "Let other agents use Zizo",
            why: "With the token they can have things done in your browser, where you are signed in.",
            control: <Switch on={api.enabled} onChange={(on) => allow(on, api.allow_desktop)} />,
        },
        {
            name: "Allow tasks on the desktop",
            why: "They may also have Zizo use the terminal, files and programs, within your rules for the agent.",
            control: (
                <Switch on={api.allow_desktop} disabled={!api.enabled} onChange={(on) => allow(true, on)} />
            ),
        },
    ];
    if (!api.enabled) return switches; // a token lasts only once the API has been switched on
    return [
        ...switches,
        api.running
            ? {
                  name: "Address",
                  why: "Add it to the other agent as an MCP server over HTTP.",
                  control: <Credential text={api.url} />,
              }
            : {
                  name: "Address",
                  why: "Other programs use the ports 47830 to 47834. End one, and start Zizo again.",
                  control: <Badge mark={<Lamp state="failed" label="" />}>No free port</Badge>,
              },
        {
            name: "Token",
            alsoCalled: "key",
            why: "Its bearer token. Keep it like a password.",
            control: (
                <>
                    <Credential text={api.token} shown={`••••••••${api.token.slice(-4)}`} />
                    <Renew what="token" onRenew={() => show(invoke("agent_api_new_token"))}>
                        Agents that have the old token are locked out, and the tasks that they wait for are
                        stopped.
                    </Renew>
                </>
            ),
        },
    ];
}
