import { useEffect, useState } from "react";

import { invoke } from "../../../native/shell";
import { Button } from "../../../ui/button";
import { Switch } from "../../../ui/controls";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { Trouble, UpdateActions, WebsiteLink } from "../updates/actions";
import { check, hasFailed, isUnderWay, setAutoCheck, type Update, update } from "../updates/update";

function isOffered(now: Update): boolean {
    return now.phase === "available" || isUnderWay(now) || hasFailed(now, "install");
}

function status(now: Update): string {
    if (now.phase === "checking") return "Checking for updates…";
    if (now.phase === "uptodate") return "You're up to date.";
    if (isOffered(now)) return `Version ${now.version} is available.`;
    return "Updates come from the signed Zuze Vuvurar releases.";
}

export function useAbout(): readonly SettingRow[] {
    const [version, setVersion] = useState("");
    useEffect(() => void invoke("plugin:app|version").then(setVersion, tellFailure), []);
    const now = update.use();
    return [
        {
            name: `Version ${version}`,
            alsoCalled: "upgrade",
            why: status(now),
            control: !isUnderWay(now) && (
                <Button kind="line" disabled={now.phase === "checking"} onClick={() => check("manual")}>
                    Check for updates
                </Button>
            ),
            below: hasFailed(now, "check") ? (
                <div className="update-actions">
                    <Trouble>Couldn't check for updates: {now.error}</Trouble>
                    <WebsiteLink />
                </div>
            ) : (
                isOffered(now) && <UpdateActions update={now} />
            ),
        },
        {
            name: "Automatically check for updates",
            why: "At launch, every hour and when you open Zizo. Nothing installs without your click.",
            control: <Switch on={now.autoCheck} onChange={setAutoCheck} />,
        },
    ];
}
