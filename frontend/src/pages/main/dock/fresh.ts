import { useEffect, useRef, useState } from "react";

import { sentence } from "../../../native/shell";
import { Store } from "../../../ui/store";

// Nobody watches the disk, so an idle dock costs nothing. It looks again when something may have written there: the
// agent, a terminal, the dock itself, or another program while the window was not in front.
const revision = new Store(0);
let soon: number | undefined;

export function lookAgain() {
    revision.set(revision.get() + 1);
}

// For what comes in streams.
export function lookAgainSoon() {
    soon ??= window.setTimeout(() => {
        soon = undefined;
        lookAgain();
    }, 700);
}

export interface Fresh<Value> {
    value?: Value; // the last one, also when there is a failure now
    failure?: string;
}

// What `load` finds on the disk about `subject`, kept up to date while it is `shown`. One load runs at a time, and a
// slow one is followed by a rest, so that a huge folder cannot keep the window busy.
export function useFresh<Value>(subject: string, load: () => Promise<Value>, shown = true): Fresh<Value> {
    const [state, set] = useState<Fresh<Value> & { subject?: string }>({});
    const newest = useRef(load);
    newest.current = load;

    useEffect(() => {
        if (!shown) return;
        let [over, loading, wanted] = [false, false, false];
        const ask = async () => {
            wanted = true;
            if (loading) return;
            loading = true;
            while (wanted && !over) {
                wanted = false;
                const start = performance.now();
                const found = await newest.current().then(
                    (value) => ({ value }),
                    (failure) => ({ failure: sentence(failure) }),
                );
                if (over) return;
                set((last) => ({
                    subject,
                    value: last.subject === subject ? last.value : undefined,
                    ...found,
                }));
                const rest = Math.min(3 * (performance.now() - start), 5000);
                await new Promise((rested) => setTimeout(rested, rest));
            }
            loading = false;
        };
        void ask();
        const stop = revision.watch(ask);
        return () => {
            over = true;
            stop();
        };
    }, [subject, shown]);
    return state.subject === subject ? state : {};
}
