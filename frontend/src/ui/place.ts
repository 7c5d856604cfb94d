const gap = 4;
const edge = 8;

// Puts something that floats below its anchor, or above where there is more room, and always inside the window.
export function placeBeside(floating: HTMLElement, anchor: HTMLElement) {
    const at = anchor.getBoundingClientRect();
    const { width, height } = floating.getBoundingClientRect();
    const below = innerHeight - at.bottom - gap - edge;
    const fits = height <= below || below >= at.top - gap - edge;
    const top = fits ? at.bottom + gap : at.top - gap - height;
    floating.style.top = `${Math.max(edge, Math.min(top, innerHeight - height - edge))}px`;
    floating.style.left = `${Math.max(edge, Math.min(at.left, innerWidth - width - edge))}px`;
}
