import { useEffect, useRef, useState } from "react";

import { sentence } from "./shell";

export interface Polled<Value> {
    value?: Value;
    failure?: string; // then it is not asked again
    ask: () => void; // now, since something has just changed
}

// What the program does not announce, asked for again and again while somebody can see it.
export function usePolled<Value>(load: () => Promise<Value>, shown: boolean, every = 1000): Polled<Value> {
    const [state, set] = useState<Omit<Polled<Value>, "ask">>({});
    const newest = useRef(load);
    newest.current = load;
    const ask = useRef(() => {});

    useEffect(() => {
        if (!shown) return;
        let next = 0;
        let over = false;
        ask.current = async () => {
            clearTimeout(next);
            try {
                const value = document.hidden ? undefined : await newest.current();
                if (over) return;
                // To draw the same again costs more than to ask for it.
                if (value !== undefined)
                    set((last) => (JSON.stringify(last) === JSON.stringify({ value }) ? last : { value }));
                clearTimeout(next);
                next = window.setTimeout(ask.current, every);
            } catch (failure) {
                if (!over) set((last) => ({ ...last, failure: sentence(failure) }));
            }
        };
        ask.current();
        return () => {
            over = true;
            clearTimeout(next);
        };
    }, [shown, every]);
    return { ...state, ask: () => ask.current() };
}
