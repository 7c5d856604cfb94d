import { keepUnsent, takeUnsent, type Unsent } from "../../../ui/unsent";
import { openTab, openTabs, shownTab, showTab } from "../tabs";
import { conversationOf } from "./conversation";

export function keepUnsentChats(user: string) {
    const chats = openTabs().filter(({ view }) => view === "chat");
    const unsentOf = (id: number) => conversationOf(id).takeUnsent();
    keepUnsent(
        user,
        "main",
        chats.map(({ id, subject, title }) => ({ subject, title, text: unsentOf(id) })),
    );
}

function typeAgain({ subject, title, text }: Unsent) {
    const { draft } = conversationOf(openTab("chat", title, subject));
    draft.set([text, draft.get()].filter(Boolean).join("\n\n"));
}

export const bringBackUnsent = (user: string) => takeUnsent(user).forEach(typeAgain);

// Beside the tab that is shown.
export function bringBack(unsent: Unsent) {
    const shown = shownTab();
    typeAgain(unsent);
    if (shown) showTab(shown.id);
}
