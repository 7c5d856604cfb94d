import { backToChat, newChatTitle, openTab } from "./tabs";

export function newChat() {
    openTab("chat", newChatTitle);
}

export function openConversation(id: string, title: string) {
    openTab("chat", title, id);
}

export function showChats() {
    if (!backToChat()) newChat();
}

// Views other than chats are open once at most.
export function openView(view: { id: string; name: string }) {
    openTab(view.id, view.name, "");
}
