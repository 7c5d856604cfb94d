import { openTab, openTabs, shownTab, showTab } from "../tabs";
import { conversationOf } from "./conversation";

// What a user had typed when he was signed out, and nobody has answered. Nobody else gets to see it.
interface Unsent {
    subject: string | null;
    title: string;
    text: string;
}

const keyOf = (user: string) => `vedid-av-unsent-${user}`;

export function keepUnsent(user: string) {
    const unsent = openTabs()
        .filter(({ view }) => view === "chat")
        .map(({ id, subject, title }): Unsent => ({ subject, title, text: conversationOf(id).takeUnsent() }))
        .filter(({ text }) => text.trim());
    if (unsent.length > 0) localStorage.setItem(keyOf(user), JSON.stringify(unsent));
}

// In a tab of its own again, beside the one that is shown.
export function bringBack({ subject, title, text }: Unsent) {
    const shown = shownTab();
    const { draft } = conversationOf(openTab("chat", title, subject));
    draft.set([text, draft.get()].filter(Boolean).join("\n\n"));
    if (shown) showTab(shown.id);
}

export function bringBackUnsent(user: string) {
    const unsent = JSON.parse(localStorage.getItem(keyOf(user)) ?? "[]") as Unsent[];
    for (const { subject, title, text } of unsent)
        conversationOf(openTab("chat", title, subject)).draft.set(text);
    localStorage.removeItem(keyOf(user));
}
