import { keepText, keptText } from "./kept-text";

// What a user had typed when he was signed out, and nobody has answered. Nobody else gets to see it.
export interface Unsent {
    subject: string | null; // the conversation
    title: string;
    text: string;
    files?: readonly string[]; // paths of what was attached
    mode?: "chat" | "agent"; // of a chat in the main window, with its project
    project?: string | null;
    cutOff?: { tab: number }; // a task, as the main window keeps it
}

// Each window has a key of its own: they write at the same moment.
const windows = ["main", "lens"] as const;
const keyOf = (user: string, window: (typeof windows)[number]) =>
    `vedid-av-unsent-${window === "main" ? "" : `${window}-`}${user}`;

export function keepUnsent(user: string, window: (typeof windows)[number], all: readonly Unsent[]) {
    const unsent = all.filter(({ text, files, cutOff }) => text.trim() || files?.length || cutOff);
    if (unsent.length > 0) keepText(keyOf(user, window), JSON.stringify(unsent));
}

export function takeUnsent(user: string): Unsent[] {
    const keys = windows.map((window) => keyOf(user, window));
    const unsent = keys.flatMap((key) => JSON.parse(keptText(key) ?? "[]") as Unsent[]);
    for (const key of keys) keepText(key, null);
    return unsent;
}
