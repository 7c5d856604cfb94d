import { useEffect, useRef } from "react";

import type { Events } from "./events";
import { listen } from "./shell";

// Listens as long as the component is shown; always calls the newest handler.
export function useEvent<Name extends keyof Events>(event: Name, handler: (payload: Events[Name]) => void) {
    const newest = useRef(handler);
    newest.current = handler;
    useEffect(() => {
        const listening = listen(event, (payload) => newest.current(payload));
        return () => void listening.then((stop) => stop());
    }, [event]);
}
