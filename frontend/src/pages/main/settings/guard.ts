import { useEffect } from "react";

import type { GuardConfig, ShownGuardConfig } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";

const guard = new Store<ShownGuardConfig | null>(null);
let saving = Promise.resolve();

const load = () => invoke("guard_get").then((stored) => guard.set(stored), tellFailure);

// Shown at once, saved in order. Only this page changes the settings.
function change(edit: Partial<GuardConfig>) {
    const shown = { ...guard.get()!, ...edit };
    guard.set(shown);
    const { unreadable_file: _, ...config } = shown;
    saving = saving.then(async () => {
        try {
            const saved = await invoke("guard_set", { config });
            if (guard.get() === shown) guard.set(saved);
        } catch (failure) {
            tellFailure(failure);
            await load();
        }
    });
}

// Null until the program has answered.
export function useGuard(): [ShownGuardConfig | null, typeof change] {
    useEffect(() => void load(), []);
    return [guard.use(), change];
}
