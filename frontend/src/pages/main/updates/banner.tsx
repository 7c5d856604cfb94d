import { useEffect } from "react";

import { questions } from "../../../run/runs";
import { Button } from "../../../ui/button";
import { UpdateActions } from "./actions";
import { checkOnSchedule, dismiss, hasFailed, isUnderWay, update } from "./update";

export function UpdateBanner() {
    const now = update.use();
    useEffect(checkOnSchedule, []);
    const offered = now.phase === "available" && now.version !== now.dismissed;
    const asks = questions.use().length > 0; // whose keys it could cover
    if (asks || !now.version || !(offered || isUnderWay(now) || hasFailed(now, "install"))) return null;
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
