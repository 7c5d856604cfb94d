import { useSyncExternalStore } from "react";

import { remembered } from "../../../ui/remembered";
import { enlarged } from "./section";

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
