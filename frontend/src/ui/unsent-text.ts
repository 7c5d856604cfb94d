import { invoke } from "../native/shell";

// While somebody writes to us, the agent must not take the keyboard away: the rest of the sentence, with its Enter,
// would go into the program that it drives.
export function tellOfUnsentText() {
    let waits = false;
    let toldAt = 0;
    const tell = () => {
        toldAt = Date.now();
        void invoke("note_unsent_text", { waits });
    };
    const look = () => {
        const holdsText = document.hasFocus() && textIn(document.activeElement) !== "";
        if (holdsText === waits) return;
        waits = holdsText;
        tell();
        // A field is emptied without an event when its text is sent.
        if (waits) lookUntilSent();
    };
    const lookUntilSent = () => {
        look();
        if (waits) setTimeout(lookUntilSent, 300);
    };
    document.addEventListener("input", () => {
        look();
        if (waits && Date.now() - toldAt > 1000) tell(); // still at it
    });
    for (const event of ["focusin", "focusout"]) document.addEventListener(event, () => setTimeout(look));
    window.addEventListener("focus", look);
    window.addEventListener("blur", look);
}

function textIn(element: Element | null): string {
    if (element instanceof HTMLTextAreaElement) return element.value.trim();
    // A check box has a value too, but nowhere to write.
    if (element instanceof HTMLInputElement)
        return element.selectionStart === null ? "" : element.value.trim();
    return element instanceof HTMLElement && element.isContentEditable ? element.innerText.trim() : "";
}
