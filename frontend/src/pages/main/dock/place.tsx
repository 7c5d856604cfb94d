import { PanelRight } from "lucide-react";
import { useRef } from "react";

import { Boundary } from "../../../ui/boundary";
import { late } from "../../../ui/late";
import { dockOpen } from "./open";
import { UnsavedDialog } from "./viewer/unsaved";

// Loaded when it is first shown.
const Dock = late(() => import("./dock"));

export function DockKey() {
    const open = dockOpen.use();
    const label = "Files, changes and terminal";
    return (
        <button
            type="button"
            className="bar-key dock-key"
            aria-label={label}
            data-tip={label}
            aria-pressed={open}
            onClick={() => dockOpen.set(!open)}
        >
            <PanelRight />
        </button>
    );
}

// Closing only hides it: terminals go on, and an unsaved text stays.
export function DockPlace() {
    const open = dockOpen.use();
    const wasOpened = useRef(false);
    wasOpened.current ||= open;
    return (
        <Boundary>
            {wasOpened.current && <Dock shown={open} />}
            <UnsavedDialog />
        </Boundary>
    );
}
