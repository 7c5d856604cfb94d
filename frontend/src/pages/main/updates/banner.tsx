import { useEffect } from "react";

import { Button } from "../../../ui/button";
import { UpdateActions } from "./actions";
import { checkOnSchedule, dismiss, hasFailed, isUnderWay, update } from "./update";

export function UpdateBanner() {
    const now = update.use();
    useEffect(checkOnSchedule, []);
    const offered = now.phase === "available" && now.version !== now.dismissed;
    if (!now.version || !(offered || isUnderWay(now) || hasFailed(now, "install"))) return null;
    return (
        <aside className="update-banner" aria-label="Update">
            <strong role="status">Zuze Vuvurar v{now.version} is available</strong>
            <UpdateActions update={now}>
                {!isUnderWay(now) && (
                    <Button small onClick={dismiss}>
                        Not now
                    </Button>
                )}
            </UpdateActions>
        </aside>
    );
}
