import { Check, Unplug } from "lucide-react";
import { useEffect, useState } from "react";

import type { LinkInfo } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Switch } from "../../../ui/controls";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { Credential, Renew } from "./credential";

// An extension knows no other port of a backend on this computer, as another user's copy may have left us.
const isFoundByExtensions = (backend: string) => !/^http:\/\/127\.0\.0\.1:(?!47850$)/.test(backend);

function stateOf(
    { port, connected, paired, via, browsers }: LinkInfo,
    byAccount: boolean,
): Pick<SettingRow, "why" | "control"> {
    if (port === 0)
        return {
            why: "Other programs use the ports 47821 to 47825. End one, and start Zizo again.",
            control: <Badge mark={<Lamp state="failed" label="" />}>No free port</Badge>,
        };
    if (!connected)
        return {
            why: "Open a browser that has the extension Vere Dedovaz.",
            control: <Badge mark={<Unplug />}>Not connected</Badge>,
        };
    if (!paired)
        return {
            why: byAccount
                ? "Sign in to the extension with your account, or give it the pairing code."
                : "Give the extension the pairing code.",
            control: <Badge mark={<Lamp state="asks" label="" />}>Not linked yet</Badge>,
        };
    const others = browsers > 1 ? ` ${browsers} browsers are connected.` : "";
    return {
        why: (via === "account" ? "Signed in to your account." : "Paired with the code.") + others,
        control: <Badge mark={<Check />}>Linked</Badge>,
    };
}

// The first two rows are all that it takes to get linked.
export function useBrowserLink(): readonly SettingRow[] {
    const [link, setLink] = useState<LinkInfo | null>(null);
    const [byAccount, setByAccount] = useState(true);
    const show = (answer: Promise<LinkInfo>) => void answer.then(setLink, tellFailure);
    useEffect(() => {
        show(invoke("link_info"));
        void invoke("get_backend_url").then((url) => setByAccount(isFoundByExtensions(url)), tellFailure);
    }, []);
    useEvent("bridge-status", () => show(invoke("link_info")));
    if (!link) return [];
    return [
        { name: "Browser extension", ...stateOf(link, byAccount) },
        {
            name: "Pairing code",
            why: byAccount
                ? "For an extension that is not signed in to your account."
                : "It belongs in the extension's settings.",
            control: (
                <>
                    <Credential text={link.pair_code} />
                    <Renew what="code" onRenew={() => show(invoke("link_new_pair_code"))}>
                        Browsers that were paired with the old code are locked out until they get the new one.
                    </Renew>
                </>
            ),
        },
        {
            name: "Take tasks from the browser",
            why: "It may have Zizo use the terminal, files and programs, within your rules for the agent.",
            control: (
                <Switch
                    on={link.accept_tasks}
                    onChange={(accept) => show(invoke("link_set_accept_tasks", { accept }))}
                />
            ),
        },
    ];
}
