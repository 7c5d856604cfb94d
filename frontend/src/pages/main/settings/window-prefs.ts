import { useEffect } from "react";

import type { WindowPrefs } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";

const stored = new Store<WindowPrefs | null>(null);
const wanted = new Store<Partial<WindowPrefs>>({}); // shown already, not yet saved
let saving = Promise.resolve();

// One change after the other, each on top of what is stored by then: the tray changes the same record.
function change(edit: Partial<WindowPrefs>) {
    wanted.set({ ...wanted.get(), ...edit });
    saving = saving.then(async () => {
        try {
            const now = await invoke("window_prefs_get");
            // Without a position the banner stays where the user left it.
            stored.set(await invoke("window_prefs_set", { prefs: { ...now, ...edit, banner_pos: null } }));
        } catch (failure) {
            tellFailure(failure);
        }
        const left = Object.entries(wanted.get()).filter(
            ([key, value]) => !(key in edit) || edit[key as keyof WindowPrefs] !== value,
        );
        wanted.set(Object.fromEntries(left));
    });
}

// Null until the program has answered.
export function useWindowPrefs(): [WindowPrefs | null, typeof change] {
    const prefs = stored.use();
    const edits = wanted.use();
    useEvent("window-prefs", (changed) => stored.set(changed));
    useEffect(() => void invoke("window_prefs_get").then((prefs) => stored.set(prefs), tellFailure), []);
    return [prefs && { ...prefs, ...edits }, change];
}
