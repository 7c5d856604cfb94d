const takesText = (element: Element | null): element is HTMLElement =>
    element instanceof HTMLInputElement
        ? element.selectionStart !== null // a check box has a value too, but nowhere to write
        : element instanceof HTMLElement && element.matches("textarea, [contenteditable=true]");

// Whoever clicks on a key or a choice while he writes, or opens a menu, goes on writing. The keyboard would stay there, and
// the next blank press the key again.
export function keepWriting() {
    let field: HTMLElement | null = null; // in which he wrote when he clicked
    const on = (event: string, act: (pressed: Element | null) => void) =>
        addEventListener(event, () => act(document.activeElement), true);
    on("keydown", () => (field = null));
    on("pointerdown", (focused) => (field = takesText(focused) ? focused : null));
    // Before the click has its effect, so that what it opens gives the keyboard back there too.
    const goBack = () => field?.focus({ preventScroll: true });
    const keys = "button, summary, [role=button], [type=radio], [type=checkbox]";
    on("click", (pressed) => pressed?.matches(keys) && goBack());
    on("contextmenu", (pressed) => !takesText(pressed) && goBack());
}
