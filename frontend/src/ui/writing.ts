const takesText = (element: Element | null): element is HTMLElement =>
    element instanceof HTMLInputElement
        ? element.selectionStart !== null // a check box has a value too, but nowhere to write
        : element instanceof HTMLElement && element.matches("textarea, [contenteditable=true]");

// Whoever clicks on a key or a choice while he writes goes on writing. The keyboard would stay on it, and the next blank
// press it again.
export function keepWriting() {
    let field: HTMLElement | null = null; // in which he wrote when he clicked
    const note = (now: HTMLElement | null) => (field = now);
    addEventListener("keydown", () => note(null), true);
    addEventListener(
        "pointerdown",
        () => note(takesText(document.activeElement) ? document.activeElement : null),
        true,
    );
    // Before the click has its effect, so that a dialog that it opens gives the keyboard back there too.
    addEventListener(
        "click",
        () => {
            if (document.activeElement?.matches("button, [type=radio]"))
                field?.focus({ preventScroll: true });
        },
        true,
    );
}
