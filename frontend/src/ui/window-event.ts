import { useEffect, useRef } from "react";

// Listens to the whole window as long as the component is shown; always calls the newest handler.
export function useWindowEvent<Name extends keyof WindowEventMap>(
    name: Name,
    handler: (event: WindowEventMap[Name]) => void,
    capture = false,
) {
    const newest = useRef(handler);
    newest.current = handler;
    useEffect(() => {
        const listener = (event: WindowEventMap[Name]) => newest.current(event);
        addEventListener(name, listener, capture);
        return () => removeEventListener(name, listener, capture);
    }, [name, capture]);
}
