import { keepUnsent, takeUnsent, type Unsent } from "../../../ui/unsent";
import { changeTab, openTab, openTabs, shownTab, showTab } from "../tabs";
import { conversationOf } from "./conversation";

export function keepUnsentChats(user: string) {
    const chats = openTabs().filter(({ view }) => view === "chat");
    const unsentOf = (id: number) => conversationOf(id).takeUnsent();
    keepUnsent(
        user,
        "main",
        chats.map(({ id, subject, title, mode, project }) => ({
            subject,
            title,
            text: unsentOf(id),
            mode,
            project,
        })),
    );
}

function typeAgain({ subject, title, text, mode, project }: Unsent) {
    const tab = openTab("chat", title, subject);
    if (mode) changeTab(tab, { mode, project });
    const { draft } = conversationOf(tab);
    draft.set([text, draft.get()].filter(Boolean).join("\n\n"));
}

export const bringBackUnsent = (user: string) => takeUnsent(user).forEach(typeAgain);

// Beside the tab that is shown.
export function bringBack(unsent: Unsent) {
    const shown = shownTab();
    typeAgain(unsent);
    if (shown) showTab(shown.id);
}
