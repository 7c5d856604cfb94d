import { startTransition, useEffect, useRef, useState } from "react";

// Of a text that has not been seen yet.
export function likelyHeight(text: string): number {
    return 24 * text.split("\n").reduce((sum, line) => sum + Math.ceil((line.length + 1) / 90), 0);
}

const scrolls = (element: Element) => /auto|scroll/.test(getComputedStyle(element).overflowY);

function scrollerOf(element: Element): Element | null {
    let around = element.parentElement;
    while (around && !scrolls(around)) around = around.parentElement;
    return around;
}

// Whether an element has come near to what is in sight. What costs time to show waits for that.
export function useNear<Type extends Element>(atOnce: boolean) {
    const place = useRef<Type>(null);
    const [near, setNear] = useState(atOnce);
    useEffect(() => {
        if (near) return;
        // In small steps, so that what scrolls does not halt.
        const comesNear = (seen: readonly IntersectionObserverEntry[]) =>
            seen.at(-1)!.isIntersecting && startTransition(() => setNear(true));
        const observer = new IntersectionObserver(comesNear, {
            root: scrollerOf(place.current!),
            rootMargin: "2000px 0px",
        });
        observer.observe(place.current!);
        return () => observer.disconnect();
    }, [near]);
    return [place, near] as const;
}
