import { invoke, listen } from "../native/shell";

// What the user has written outlasts the program. The pages' storage has room for a few million characters in all, so
// what is large, or finds none there, lies in our state folder.
const mostInPage = 50_000;
const large = new Map(Object.entries((await invoke("kept_texts").catch(() => null)) ?? {}));
const waiting = new Map<string, number>(); // to be written there

export const keptText = (name: string): string | null => large.get(name) ?? localStorage.getItem(name);

function hasRoom(name: string, text: string): boolean {
    if (text.length > mostInPage) return false;
    try {
        localStorage.setItem(name, text);
        return true;
    } catch {
        return false;
    }
}

async function write(name: string) {
    clearTimeout(waiting.get(name));
    waiting.delete(name);
    await invoke("keep_text", { name, text: large.get(name) }).catch(() => {});
    if (large.has(name)) localStorage.removeItem(name);
}

// Never fails, so nothing else depends on it. None: it is forgotten.
export function keepText(name: string, text: string | null) {
    if (text === null || hasRoom(name, text)) {
        if (text === null) localStorage.removeItem(name);
        if (large.delete(name)) void write(name);
        return;
    }
    large.set(name, text);
    // All of it is written each time, so a longer text waits for a longer pause.
    clearTimeout(waiting.get(name));
    waiting.set(
        name,
        window.setTimeout(() => void write(name), 300 + text.length / 1000),
    );
}

void listen("closing", () => [...waiting.keys()].forEach(write));
