import { keepUnsent, takeUnsent, type Unsent } from "../../../ui/unsent";
import { changeTab, openTab, openTabs, shownTab, showTab } from "../tabs";
import { conversationOf } from "./conversation";

export function keepUnsentChats(user: string) {
    const chats = openTabs().filter(({ view }) => view === "chat");
    keepUnsent(
        user,
        "main",
        chats.map(({ id, subject, title, mode, project }) => ({
            subject,
            title,
            ...conversationOf(id).takeUnsent(),
            mode,
            project,
        })),
    );
}

function typeAgain({ subject, title, text, files = [], mode, project }: Unsent) {
    const tab = openTab("chat", title, subject);
    if (mode) changeTab(tab, { mode, project });
    const conversation = conversationOf(tab);
    const { draft } = conversation;
    draft.set([text, draft.get()].filter(Boolean).join("\n\n"));
    conversation.attachFiles(files);
}

export const bringBackUnsent = (user: string) => takeUnsent(user).forEach(typeAgain);

// Beside the tab that is shown.
export function bringBack(unsent: Unsent) {
    const shown = shownTab();
    typeAgain(unsent);
    if (shown) showTab(shown.id);
}
