import { useEffect } from "react";

import { conversationTitle } from "../../../content/asked";
import type { HistoryConversation, MovedConversation } from "../../../native/records";
import { invoke, sentence } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { lookAtSession, useSession } from "../account/session";
import { openConversation } from "../open";
import { changeTab, closeTabs, openTabs, runOf } from "../tabs";
import { turnToChat } from "./keyboard";

// The user's conversations, as the backend keeps them for all his devices. The newest first.
const saved = new Store<readonly HistoryConversation[]>([]);
export const useSaved = (): readonly HistoryConversation[] => saved.use();

// All that there were when a search began.
const searched = new Store<readonly HistoryConversation[]>([]);

// Why the list could not be had.
const missing = new Store<string | null>(null);
export const useWhyNotSaved = (): string | null => missing.use();

const most = 100;
let since: string | null = null; // what we know is from then
let owners = 0; // counts whose list it was: a late answer is not for the next one

async function stillWanted<Answer>(asked: Promise<Answer>): Promise<Answer | null> {
    const owner = owners;
    const answer = await asked;
    return owner === owners ? answer : null;
}

// Nobody asked for it, and the next time comes soon.
const ignore = () => {};

const isUntitled = ({ title }: HistoryConversation) =>
    !title?.trim() || /^new (chat|conversation)$/i.test(title.trim());

const changedAt = ({ updated_at }: HistoryConversation) => Date.parse(updated_at ?? "") || 0;

function show(conversations: readonly HistoryConversation[]) {
    const sorted = [...conversations].sort((one, other) => changedAt(other) - changedAt(one));
    saved.set(sorted.slice(0, most));
    for (const tab of openTabs()) {
        const same = tab.view === "chat" && sorted.find(({ id }) => id === tab.subject);
        if (!same || isUntitled(same)) continue;
        const title = conversationTitle(same.title);
        if (title !== tab.title) changeTab(tab.id, { title });
    }
}

function drop(ids: readonly string[]) {
    for (const list of [saved, searched]) list.set(list.get().filter(({ id }) => !ids.includes(id)));
}

async function loadAll() {
    const owner = owners;
    try {
        const conversations = await stillWanted(invoke("get_conversations", { limit: 50 }));
        if (!conversations) return;
        show(conversations);
        missing.set(null);
    } catch (failure) {
        if (owner === owners) missing.set(sentence(failure));
    }
}

async function loadChanges() {
    const first = since === null;
    const changes = await stillWanted(invoke("get_history_changes", { since }));
    if (!changes) return;
    since = changes.now;
    if (first) return;
    const merged = new Map(saved.get().map((conversation) => [conversation.id, conversation]));
    for (const changed of changes.conversations)
        merged.set(changed.id, { ...merged.get(changed.id), ...changed });
    for (const id of changes.deleted) merged.delete(id);
    show([...merged.values()]);
    drop(changes.deleted);
}

// Changes tell nothing to whom the list never came: the computer may have started without a network.
async function catchUp() {
    const knowsNothing = since === null || missing.get() !== null;
    await loadChanges().catch(lookAtSession); // it may have ended at a request of another window
    if (knowsNothing) await loadAll();
}

// The backend finds a title when a conversation has begun, and that takes it a moment.
let asking = 0;
function askForTitles(again: readonly number[] = [3500, 9000, 18_000]) {
    clearTimeout(asking);
    const isNew = (conversation: HistoryConversation) =>
        isUntitled(conversation) && Date.now() - changedAt(conversation) < 300_000;
    if (again.length === 0 || !saved.get().some(isNew)) return;
    asking = window.setTimeout(() => void loadAll().then(() => askForTitles(again.slice(1))), again[0]);
}

export async function refreshConversations() {
    await catchUp();
    askForTitles();
}

// Returns the function that ends it and forgets them.
function followConversations(): () => void {
    void refreshConversations();
    const look = () => void (document.visibilityState === "visible" && catchUp());
    const every = setInterval(look, 20_000);
    addEventListener("focus", look);
    return () => {
        clearInterval(every);
        clearTimeout(asking);
        removeEventListener("focus", look);
        ++owners;
        since = null;
        saved.set([]);
        searched.set([]);
        missing.set(null);
    };
}

function follow({ earlier, now }: MovedConversation) {
    for (const { id, view, subject } of openTabs())
        if (view === "chat" && (subject === earlier || runOf(id) === earlier))
            changeTab(id, { subject: now });
    drop([earlier]);
    void refreshConversations();
}

// Keeps the list that of whoever is signed in.
export function useFollowedConversations() {
    const session = useSession();
    const owner = session?.signed_in ? (session.user?.id ?? "") : null;
    useEffect(() => (owner === null ? undefined : followConversations()), [owner]);
    useEvent("conversation-moved", follow);
}

// Also those for which the list has no room, as soon as they are there.
export function useAllSaved(): readonly HistoryConversation[] {
    useEffect(() => {
        const all = stillWanted(invoke("get_conversations", { limit: 10_000 }));
        all.then((conversations) => conversations && searched.set(conversations), ignore);
    }, []);
    const newest = saved.use();
    const known = new Set(newest.map(({ id }) => id));
    return [...newest, ...searched.use().filter(({ id }) => !known.has(id))];
}

// Another window asks for it, by its id alone.
export function openSaved(id: string) {
    turnToChat();
    const title = saved.get().find((conversation) => conversation.id === id)?.title;
    openConversation(id, title ? conversationTitle(title) : "Chat");
    void refreshConversations();
}

export async function deleteConversation(id: string) {
    drop([id]);
    try {
        await invoke("delete_conversation", { id });
        drop([id]); // a list that was on its way may have brought it back
        closeTabs((tab) => tab.view === "chat" && tab.subject === id);
    } catch (failure) {
        tellFailure(failure);
        await loadAll();
    }
}
