import "./floating.css";

import { placeBeside } from "./place";

// What a tip says: the element's own `data-tip`, or the whole of a name that there was no room for.
function tipOf(element: HTMLElement): string | undefined {
    if (element.dataset.tip) return element.dataset.tip;
    const name = element.querySelector<HTMLElement>(".clip");
    return name && name.scrollWidth > name.clientWidth ? name.textContent! : undefined;
}

// Tips come after a moment under the pointer, and at once when the keyboard gets there.
export function showTips() {
    let tip: HTMLElement | null = null;
    let waiting = 0;
    let subject: HTMLElement | null = null;

    const hide = () => {
        clearTimeout(waiting);
        tip?.remove();
        tip = subject = null;
    };
    const show = (over: HTMLElement) => {
        const text = tipOf(over);
        hide();
        subject = over;
        if (!text) return;
        tip = document.createElement("div");
        tip.className = "tooltip";
        tip.setAttribute("role", "tooltip");
        tip.textContent = text;
        document.body.append(tip);
        placeBeside(tip, over);
    };
    const find = (event: Event) =>
        (event.target as Element).closest?.<HTMLElement>("[data-tip], button") ?? null;

    addEventListener("pointerover", (event) => {
        const over = find(event);
        if (over === subject) return;
        hide();
        if (!over) return;
        subject = over;
        waiting = window.setTimeout(() => show(over), 500);
    });
    addEventListener("focusin", (event) => {
        const over = find(event);
        if (over?.matches(":focus-visible")) show(over);
    });
    for (const event of ["focusout", "pointerdown", "keydown", "scroll", "blur"])
        addEventListener(event, hide, true);
    document.documentElement.addEventListener("pointerleave", hide);
}
