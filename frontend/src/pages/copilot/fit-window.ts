import { type RefObject, useEffect } from "react";

import { invoke } from "../../native/shell";

const margin = 6;

// The window is as large as the panel and cut to it, so that all around it belongs to the programs below.
export function useFittedWindow(panel: RefObject<HTMLElement | null>) {
    useEffect(() => {
        const fit = () => {
            const { offsetWidth: width, offsetHeight: height } = panel.current!;
            const withEdge = { x: margin - 1, y: margin - 1, w: width + 1, h: height + 1, r: 11 }; // the program adds one
            void invoke("copilot_resize", { width: width + 2 * margin, height: height + 2 * margin });
            void invoke("glass_set", { blur: true, rects: [withEdge] });
        };
        const observer = new ResizeObserver(fit);
        observer.observe(panel.current!);
        fit(); // a hidden window is not drawn, and its observers are told nothing
        return () => observer.disconnect();
    }, [panel]);
}
