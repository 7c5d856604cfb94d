import { useEffect, useState } from "react";

import { Store } from "./store";

// Colours of all windows. `public/theme.js` follows this choice, and the system's own setting, from before the first
// drawing on.
export type ThemeChoice = "system" | "light" | "dark";

const key = "vedid-av-theme";

function stored(): ThemeChoice {
    const choice = localStorage.getItem(key);
    return choice === "light" || choice === "dark" ? choice : "system";
}

const choice = new Store(stored());
addEventListener("storage", () => choice.set(stored()));

export function useThemeChoice(): ThemeChoice {
    return choice.use();
}

function store(key: string, value: string) {
    localStorage.setItem(key, value);
    dispatchEvent(new StorageEvent("storage", { key })); // the browser tells only the other windows
}

export function chooseTheme(wanted: ThemeChoice) {
    store(key, wanted);
}

// Kept, so that the next start has it before the desktop has answered.
export function noteDesktopTheme(dark: boolean) {
    store("vedid-av-desktop-theme", dark ? "dark" : "light");
}

// Calls now and after every change; returns the function that ends it.
export function followTheme(follow: (dark: boolean) => void): () => void {
    const page = document.documentElement;
    const tell = () => follow(page.dataset.theme === "dark");
    const observer = new MutationObserver(tell);
    observer.observe(page, { attributeFilter: ["data-theme"] });
    tell();
    return () => observer.disconnect();
}

export function useDark(): boolean {
    const [dark, setDark] = useState(false);
    useEffect(() => followTheme(setDark), []);
    return dark;
}
