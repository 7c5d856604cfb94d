// Whether anything lies over it. While it unfolds, what holds it is seen in its place.
export function isCovered(element: Element): boolean {
    const { x, y, width, height } = element.getBoundingClientRect();
    const seen = document.elementFromPoint(x + width / 2, y + height / 2);
    return seen !== null && !element.contains(seen) && !seen.contains(element);
}
