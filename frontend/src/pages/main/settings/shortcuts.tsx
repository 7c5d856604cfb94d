import { useEffect, useState } from "react";

import type { ShortcutInfo } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Keys } from "../../../ui/controls";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";

export function useShortcuts(): readonly SettingRow[] {
    const [shortcuts, setShortcuts] = useState<readonly ShortcutInfo[]>([]);
    const load = () => void invoke("shortcuts_list").then(setShortcuts, tellFailure);
    useEffect(load, []);
    useEvent("shortcut-unavailable", load);

    return shortcuts.map(({ label, display, available, error }) => ({
        name: label,
        alsoCalled: "hotkeys, keyboard",
        why: error ?? undefined,
        control: (
            <>
                {!available && <Badge mark={<Lamp state="failed" label="" />}>Does not work</Badge>}
                <Keys combination={display} />
            </>
        ),
    }));
}
