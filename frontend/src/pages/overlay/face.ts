import type { HoverPayload } from "../../native/records";
import { invoke } from "../../native/shell";
import { Store } from "../../ui/store";
import { attached } from "./mentions";
import { beginAnew, busy, hover, stopTask, turns } from "./thread";

// What the window shows. The program places and shows it; put away, it is ready to come as the pill.
export type Face = { is: "pill" } | { is: "toast"; text: string } | { is: "box"; opened: number };

export const face = new Store<Face>({ is: "pill" });

const threadSurvives = 5 * 60_000;
let closed = 0;
let hiding = 0;

export const isOpen = (): boolean => face.get().is === "box";

function showFor(shown: Face, milliseconds: number) {
    face.set(shown);
    clearTimeout(hiding);
    hiding = window.setTimeout(async () => {
        await invoke("hide_overlay");
        if (face.get() === shown) face.set({ is: "pill" });
    }, milliseconds);
}

export function offerHelp(pointed: HoverPayload) {
    if (isOpen()) return;
    hover.set(pointed);
    showFor({ is: "pill" }, 4500);
}

export function toast(on: boolean) {
    if (!isOpen()) showFor({ is: "toast", text: on ? "Zizo Lens on" : "Zizo Lens off" }, 2200);
}

// A slow program has told its element after all.
export function learnElement(pointed: HoverPayload) {
    const { x, y, hwnd } = hover.get();
    if (pointed.x === x && pointed.y === y && pointed.hwnd === hwnd) hover.set(pointed);
}

export function open(pointed = hover.get()) {
    clearTimeout(hiding);
    // With the pointer on the box itself, the subject stays what it was.
    if (pointed.hwnd !== 0 || !isOpen()) hover.set(pointed);
    const isStale = !isOpen() && !busy.get() && Date.now() - closed > threadSurvives;
    if (isStale && turns.get().length > 0) beginAnew();
    face.set({ is: "box", opened: Date.now() });
}

// What is typed stays for the next time. What is attached might be sent unawares by then.
export function close() {
    if (!isOpen()) return;
    stopTask(); // nobody could see, answer or stop it any more
    attached.set([]);
    closed = Date.now();
    face.set({ is: "pill" });
    void invoke("collapse_overlay");
}
