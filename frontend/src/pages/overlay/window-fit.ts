import { invoke } from "../../native/shell";

// The window takes the size of what is in the ask box, and the shape of what is drawn in it.

const usualWidth = 480;
const leastHeight = 132;
const chrome = 14; // the clear margin on both sides of the box

export const answerHeight = (): number => Math.round(Math.min(760, Math.max(520, screen.availHeight * 0.75)));

// As if nothing had to scroll, in a window of that width.
function naturalHeight(box: HTMLElement, width: number): number {
    box.style.width = `${width - chrome}px`;
    const parts = [...box.querySelectorAll<HTMLElement>(":scope > :not(.scrolls), .scrolls > *")];
    const heightOf = (part: HTMLElement) => Math.max(part.scrollHeight, part.getBoundingClientRect().height);
    const height = Math.ceil(parts.reduce((sum, part) => sum + heightOf(part), chrome));
    box.style.width = "";
    return height;
}

let given = { width: 0, height: 0 };

export const isSizedByUser = (): boolean =>
    Math.abs(innerWidth - given.width) > 2 || Math.abs(innerHeight - given.height) > 2;

let wanted: { most: number; growOnly: boolean } | null = null;

// Growing only, a window that the user has made larger stays so.
export function fit(box: HTMLElement, most: number, { growOnly = false } = {}) {
    const isDue = wanted !== null;
    if (!wanted || wanted.growOnly || !growOnly) wanted = { most, growOnly };
    if (isDue) return;
    requestAnimationFrame(() => {
        const { most, growOnly } = wanted!;
        wanted = null;
        if (box.dataset.open === undefined) return; // it would be opened again
        const width = Math.max(usualWidth, growOnly ? innerWidth : 0);
        const height = Math.max(leastHeight, Math.min(naturalHeight(box, width), most));
        if (growOnly && height <= innerHeight + 2) return;
        given = { width, height };
        void invoke("expand_overlay", given);
    });
}

// Outside of this, in the middle of the window, eye and mouse get what lies below. Without it: all of the window.
export function cutWindow(shape?: { width: number; height: number; margin: number; radius: number }) {
    if (!shape) return void invoke("glass_set", { blur: false, rects: [] });
    const { width, height, margin, radius } = shape;
    const spare = 1 / devicePixelRatio; // the program adds a pixel at the right and at the bottom
    const rect = {
        x: margin,
        y: margin,
        w: width - 2 * margin - spare,
        h: height - 2 * margin - spare,
        r: radius,
    };
    void invoke("glass_set", { blur: true, rects: [rect] });
}
