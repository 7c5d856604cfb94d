import { PanelRight } from "lucide-react";
import { useRef, useSyncExternalStore } from "react";

import { Boundary } from "../../../ui/boundary";
import { late } from "../../../ui/late";
import { remembered } from "../../../ui/remembered";
import { enlarged } from "./section";
import { UnsavedDialog } from "./viewer/unsaved";

// All that the main window knows of the dock. The rest is loaded when it is first shown.
const Dock = late(() => import("./dock"));

export const dockOpen = remembered("dock-open", false);

export function useMatches(media: MediaQueryList): boolean {
    return useSyncExternalStore(
        (changed) => {
            media.addEventListener("change", changed);
            return () => media.removeEventListener("change", changed);
        },
        () => media.matches,
    );
}

export const narrowWindow = matchMedia("(max-width: 759px)");

// Whether it lies over what the tab shows.
export function useDockOverTab(): boolean {
    const [open, large, narrow] = [dockOpen.use(), enlarged.use(), useMatches(narrowWindow)];
    return open && (narrow || large !== null);
}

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
