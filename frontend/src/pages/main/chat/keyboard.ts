import { isCovered } from "../../../ui/covered";

// Whether the user last wrote or clicked in the dock, which stands beside the chat. What he types once the keyboard has
// nowhere to be, since an editor or a button has gone, is meant for the chat only if he was there.
let inDock = false;
export const isInDock = (): boolean => inDock && document.querySelector(".dock:not([hidden])") !== null;
export const hasNoPlace = (target: EventTarget | null = document.activeElement): boolean =>
    target === document.body && !isInDock();

for (const turn of ["focusin", "pointerdown"])
    addEventListener(
        turn,
        ({ target }) => {
            const place = target instanceof Element && target.closest(".dock, .talk, .side, .tabs");
            if (place) inDock = place.matches(".dock");
        },
        true,
    );

// From a terminal, which keeps all other keys: to the chat's field, or to the head of the section where the dock lies over that.
export function leaveTerminal(terminal: Element) {
    const field = document.querySelector<HTMLElement>(".panel:not([hidden]) .composer textarea");
    const head = terminal.closest("section")!.querySelector<HTMLElement>(".dock-head button");
    (field && !isCovered(field) ? field : head)?.focus();
}

// He comes from another window, and to a chat.
export function turnToChat() {
    inDock = false;
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
