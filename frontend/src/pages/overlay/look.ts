import { keepText, keptText } from "../../ui/kept-text";
import { Store } from "../../ui/store";

// How the Lens looks. It and the settings of the main window both change this, and the other one follows at once.

export interface Look {
    alpha: number; // of the ground, 10 to 100
    shine: boolean;
    halo: boolean; // behind the text, where the ground is too clear to carry it
    blur: boolean; // kept for desktops that can
}

export interface Bot {
    size: "s" | "m" | "l";
    bubble: boolean;
}

// What is stored may be anything: a field that is not valid has its usual value.
class Kept<Value extends object> extends Store<Value> {
    constructor(
        private readonly key: string,
        private readonly usual: Value,
        private readonly isValid: Partial<Record<keyof Value, (stored: never) => boolean>>,
    ) {
        super(usual);
        this.load();
        addEventListener("storage", (event) => event.key === key && this.load());
    }

    change(change: Partial<Value>) {
        this.set({ ...this.get(), ...change });
        keepText(this.key, JSON.stringify(this.get()));
    }

    private load() {
        const value = { ...this.usual };
        try {
            const stored = JSON.parse(keptText(this.key) ?? "{}");
            for (const name of Object.keys(value) as (keyof Value)[])
                if (
                    typeof stored[name] === typeof value[name] &&
                    this.isValid[name]?.(stored[name] as never) !== false
                )
                    value[name] = stored[name];
        } catch {
            // As if there were none.
        }
        this.set(value);
    }
}

export const usualLook: Look = { alpha: 72, shine: true, halo: true, blur: true };
export const look = new Kept<Look>("vedid-av-lens-look", usualLook, {
    alpha: (alpha: number) => alpha >= 10 && alpha <= 100,
});
export const bot = new Kept<Bot>(
    "vedid-av-lens-bot",
    { size: "m", bubble: true },
    { size: (size: string) => ["s", "m", "l"].includes(size) },
);

// The side of the pill's window.
export const pillSize = ({ size, bubble }: Bot): number =>
    ({ s: 26, m: 32, l: 40 })[size] + (bubble ? 12 : 0) + 10;
