import { invoke } from "../native/shell";
import { tellFailure } from "./notices";

const controls = "button, input, textarea, select, a, [contenteditable], [role=tab]";

// Our windows have no frame: what carries `data-drag` moves its window, and a double click on it fills the screen.
// The system takes the pointer over when a move begins, so it begins only when the pointer really goes somewhere;
// otherwise the page would never see the second click.
export function moveWindowByDragging() {
    let pressed: PointerEvent | null = null;

    addEventListener("pointerdown", (event) => {
        const target = event.target as Element;
        const drags = event.button === 0 && target.closest("[data-drag]") && !target.closest(controls);
        pressed = drags ? event : null;
    });
    addEventListener("pointermove", (event) => {
        if (!pressed) return;
        if (!(event.buttons & 1)) pressed = null;
        else if (Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY) >= 4) {
            pressed = null;
            invoke("plugin:window|start_dragging").catch(tellFailure);
        }
    });
    addEventListener("pointerup", () => (pressed = null));
    addEventListener("dblclick", (event) => {
        const target = event.target as Element;
        if (target.closest("[data-drag=maximize]") && !target.closest(controls))
            invoke("plugin:window|internal_toggle_maximize").catch(tellFailure);
    });
}
