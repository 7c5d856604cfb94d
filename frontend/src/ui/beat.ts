import { type RefObject, useEffect, useRef } from "react";

// Counts `--beat` of an element from 0 up and round again, for a sign of life that moves for hours. Under a CSS animation
// the engine works sixty times a second, however few steps it has; here it draws once for each beat.
export function useBeat<Moved extends HTMLElement | SVGElement>(
    beats: number,
    every: number,
    moves: boolean,
): RefObject<Moved | null> {
    const moved = useRef<Moved>(null);
    useEffect(() => {
        if (!moves || window.matchMedia?.("(prefers-reduced-motion: reduce)").matches) return;
        const { style } = moved.current!;
        let timer = 0;
        // On the clock, so that all that moves is drawn in one go.
        const beat = () => {
            style.setProperty("--beat", `${Math.round(Date.now() / every) % beats}`);
            timer = window.setTimeout(beat, every - (Date.now() % every));
        };
        const followSight = () => {
            clearTimeout(timer);
            if (!document.hidden) beat();
        };
        followSight();
        document.addEventListener("visibilitychange", followSight);
        return () => {
            document.removeEventListener("visibilitychange", followSight);
            clearTimeout(timer);
            style.removeProperty("--beat");
        };
    }, [beats, every, moves]);
    return moved;
}
