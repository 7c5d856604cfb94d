import { Scan } from "lucide-react";
import { useEffect, useState } from "react";

import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Segment, Switch } from "../../../ui/controls";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { bot } from "../../overlay/look";
import { useLookRows } from "../../overlay/look-rows";

// Its shortcut and the tray switch it too.
function useLensSwitch(): [boolean, (active: boolean) => void] {
    const [on, setOn] = useState(false);
    useEvent("ai-state", setOn);
    useEffect(() => void invoke("get_ai_active").then((active) => setOn(!!active), tellFailure), []);
    return [on, (active) => void invoke("set_ai_active", { active }).catch(tellFailure)];
}

// For the title bar.
export function LensKey() {
    const [on, turn] = useLensSwitch();
    const name = "Zizo Lens (Ctrl+Shift+Q)";
    return (
        <button
            type="button"
            className="bar-key"
            aria-label={name}
            data-tip={name}
            aria-pressed={on}
            onClick={() => turn(!on)}
        >
            <Scan />
        </button>
    );
}

const sizes = [
    { value: "s", name: "Small" },
    { value: "m", name: "Medium" },
    { value: "l", name: "Large" },
] as const;

export function useLens(): readonly SettingRow[] {
    const [on, turn] = useLensSwitch();
    const { size, bubble } = bot.use();
    return [
        {
            name: "Show Zizo next to the cursor",
            alsoCalled: "mouse, pointer, bubble, character",
            why: "It comes where the cursor rests. Ctrl+Shift+Space opens the ask box also without it.",
            control: <Switch on={on} onChange={turn} />,
        },
        {
            name: "Size of Zizo",
            control: <Segment options={sizes} value={size} onChange={(size) => bot.change({ size })} />,
        },
        {
            name: "Ring around Zizo",
            why: "Without it Zizo covers less of what you read.",
            control: <Switch on={bubble} onChange={(bubble) => bot.change({ bubble })} />,
        },
        ...useLookRows(),
    ];
}
