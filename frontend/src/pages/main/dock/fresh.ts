import { useEffect, useRef, useState } from "react";

import { sentence } from "../../../native/shell";
import { Store } from "../../../ui/store";

// Nobody watches the disk, so an idle dock costs nothing. It looks again when something may have written there: the
// agent, a terminal, the dock itself, or another program while the window was not in front.
const revision = new Store(0);
const streamed = new Store(0); // revisions that nobody waits for
let soon: number | undefined;

// For what somebody waits for, such as what a run has done at its end.
export function lookAgain() {
    revision.set(revision.get() + 1);
}

// For what comes in streams.
export function lookAgainSoon() {
    soon ??= window.setTimeout(() => {
        soon = undefined;
        streamed.set(streamed.get() + 1);
    }, 700);
}

export interface Fresh<Value> {
    value?: Value; // the last one, also when there is a failure now
    failure?: string;
}

// What a load costs is followed by so many times as long a rest, before a stream has it done again.
const restAfterStream = 200;

// What `load` finds on the disk about `subject`, kept up to date while it is `shown`. What JSON holds of it tells
// whether it is new. One load runs at a time, and a slow one is followed by a rest, so that a huge folder cannot keep
// the window busy.
export function useFresh<Value>(subject: string, load: () => Promise<Value>, shown = true): Fresh<Value> {
    const [state, set] = useState<Fresh<Value> & { subject?: string }>({});
    const newest = useRef(load);
    newest.current = load;

    useEffect(() => {
        if (!shown) return;
        let [over, loading, wanted] = [false, false, false];
        let [restedAt, later] = [0, undefined as number | undefined];
        let shownNow: string | undefined; // to draw the same again costs more than to find it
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
                const said = JSON.stringify(found);
                if (said !== shownNow)
                    set((last) => ({
                        subject,
                        value: last.subject === subject ? last.value : undefined,
                        ...found,
                    }));
                shownNow = said;
                const cost = performance.now() - start;
                restedAt = performance.now() + Math.min(restAfterStream * cost, 60_000);
                await new Promise((rested) => setTimeout(rested, Math.min(3 * cost, 5000)));
            }
            loading = false;
        };
        const askWhenRested = () => {
            later ??= window.setTimeout(() => {
                later = undefined;
                void ask();
            }, restedAt - performance.now());
        };
        void ask();
        const stops = [revision.watch(ask), streamed.watch(askWhenRested)];
        return () => {
            over = true;
            clearTimeout(later);
            for (const stop of stops) stop();
        };
    }, [subject, shown]);
    return state.subject === subject ? state : {};
}
