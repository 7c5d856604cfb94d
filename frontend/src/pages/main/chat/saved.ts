import { conversationTitle } from "../../../content/asked";
import type { HistoryConversation } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { openConversation } from "../open";
import { changeTab, closeTabs, openTabs } from "../tabs";

// The user's conversations, as the backend keeps them for all his devices. The newest first.
const saved = new Store<readonly HistoryConversation[]>([]);
export const useSaved = (): readonly HistoryConversation[] => saved.use();

const most = 100;
let since: string | null = null; // what we know is from then

const isUntitled = ({ title }: HistoryConversation) =>
    !title?.trim() || /^new (chat|conversation)$/i.test(title.trim());

function show(conversations: readonly HistoryConversation[]) {
    const sorted = [...conversations].sort((one, other) => other.updated_at.localeCompare(one.updated_at));
    saved.set(sorted.slice(0, most));
    for (const tab of openTabs()) {
        const same = tab.view === "chat" && sorted.find(({ id }) => id === tab.subject);
        if (!same || isUntitled(same)) continue;
        const title = conversationTitle(same.title);
        if (title !== tab.title) changeTab(tab.id, { title });
    }
}

async function loadAll() {
    show(await invoke("get_conversations", { limit: 50 }));
}

async function loadChanges() {
    const changes = await invoke("get_history_changes", { since });
    const first = since === null;
    since = changes.now;
    if (first) return;
    const merged = new Map(saved.get().map((conversation) => [conversation.id, conversation]));
    for (const changed of changes.conversations)
        merged.set(changed.id, { ...merged.get(changed.id), ...changed });
    for (const id of changes.deleted) merged.delete(id);
    show([...merged.values()]);
}

// The backend finds a title when a conversation has begun, and that takes it a moment.
let asking = 0;
function askForTitles(again: readonly number[] = [3500, 9000, 18_000]) {
    clearTimeout(asking);
    const isNew = (conversation: HistoryConversation) =>
        isUntitled(conversation) && Date.now() - Date.parse(conversation.updated_at) < 300_000;
    if (again.length === 0 || !saved.get().some(isNew)) return;
    asking = window.setTimeout(
        () => void loadAll().then(() => askForTitles(again.slice(1)), ignore),
        again[0],
    );
}

// Nobody asked for it, and the next time comes soon.
const ignore = () => {};

export async function refreshConversations() {
    await loadChanges().then(() => askForTitles(), ignore);
}

// As long as the list is shown. Returns the function that ends it.
export function followConversations(): () => void {
    since = null;
    void loadChanges()
        .then(loadAll)
        .then(() => askForTitles(), ignore);
    const refresh = () => void (document.visibilityState === "visible" && refreshConversations());
    const every = setInterval(refresh, 20_000);
    addEventListener("focus", refresh);
    return () => {
        clearInterval(every);
        clearTimeout(asking);
        removeEventListener("focus", refresh);
    };
}

// Another window asks for it, by its id alone.
export function openSaved(id: string) {
    const title = saved.get().find((conversation) => conversation.id === id)?.title;
    openConversation(id, title ? conversationTitle(title) : "Chat");
    void refreshConversations();
}

export function forgetConversations() {
    saved.set([]);
}

export async function deleteConversation(id: string) {
    saved.set(saved.get().filter((conversation) => conversation.id !== id));
    try {
        await invoke("delete_conversation", { id });
        closeTabs((tab) => tab.view === "chat" && tab.subject === id);
    } catch (failure) {
        tellFailure(failure);
        await loadAll().catch(tellFailure);
    }
}
