import { keepText, keptText } from "../../ui/kept-text";
import type { LampState } from "../../ui/marks";
import { Store } from "../../ui/store";
import { type ChatSetup, noteSetup, setupFor } from "./chat-setup";

// A chat has its setup from its opening.
export interface Tab extends Partial<ChatSetup> {
    id: number;
    view: string; // in the table of views
    subject: string | null; // what the view shows there: a conversation, a project
    title: string;
    lamp: LampState | null;
}

interface Tabs {
    open: readonly Tab[]; // as they stand in the title bar
    recent: readonly number[]; // ids, the shown tab first
    last: number; // id that was given; none is given twice, since runs and drafts are known by it
}

const key = "vedid-av-tabs";

export const newChatTitle = "New chat";

// The tabs of the last time, with their numbers. What was never filed anywhere cannot be shown again.
function stored(): Tabs {
    try {
        const { open, recent, last } = JSON.parse(keptText(key)!) as Tabs;
        const again = ({ title, ...tab }: Tab) => ({
            ...(tab.view === "chat" && setupFor(tab.subject)),
            ...tab,
            title: tab.subject === null ? newChatTitle : title,
            lamp: null,
        });
        return { open: open.map(again), recent: [...recent], last };
    } catch {
        return { open: [], recent: [], last: 0 };
    }
}

const tabs = new Store<Tabs>(stored());
tabs.watch(() => keepText(key, JSON.stringify(tabs.get())));
tabs.watch(() => {
    for (const { subject, mode, project = null } of openTabs())
        if (mode && subject !== null) noteSetup(subject, { mode, project });
});

export function useTabs(): { open: readonly Tab[]; shown: Tab | undefined } {
    const { open, recent } = tabs.use();
    return { open, shown: open.find((tab) => tab.id === recent[0]) };
}

export const runOf = (tab: number): string => `main:${tab}`;
export const openTabs = (): readonly Tab[] => tabs.get().open;
export const shownTab = (): Tab | undefined => openTabs().find(({ id }) => id === tabs.get().recent[0]);
export const watchTabs = tabs.watch;

export function showTab(id: number) {
    const { recent, ...rest } = tabs.get();
    tabs.set({ ...rest, recent: [id, ...recent.filter((other) => other !== id)] });
}

// Shows the tab that has this subject already, else a new one. Without a subject a new one each time. Returns its id,
// which one that comes back has from before.
export function openTab(
    view: string,
    title: string,
    subject: string | null = null,
    earlier?: number,
): number {
    const { open, recent, last } = tabs.get();
    const found = subject !== null && open.find((tab) => tab.view === view && tab.subject === subject);
    if (found) {
        showTab(found.id);
        return found.id;
    }
    const setup = view === "chat" ? setupFor(subject) : {};
    const tab: Tab = { id: earlier ?? last + 1, view, subject, title, lamp: null, ...setup };
    tabs.set({ open: [...open, tab], recent: [tab.id, ...recent], last: Math.max(last, tab.id) });
    return tab.id;
}

// For what a view learns while it is open: the conversation's id and title, whether something works or asks there.
export function changeTab(id: number, change: Partial<Omit<Tab, "id" | "view">>) {
    const { open, ...rest } = tabs.get();
    tabs.set({ ...rest, open: open.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)) });
}

export function closeTabs(which: (tab: Tab) => boolean) {
    const { open, recent, last } = tabs.get();
    const left = open.filter((tab) => !which(tab));
    tabs.set({ open: left, recent: recent.filter((id) => left.some((tab) => tab.id === id)), last });
}

export function closeTab(id: number) {
    closeTabs((tab) => tab.id === id);
}

// From the shown tab to its neighbour, round and round.
export function stepTab(by: 1 | -1) {
    const { open, recent } = tabs.get();
    const at = open.findIndex((tab) => tab.id === recent[0]);
    const next = open[(at + by + open.length) % open.length];
    if (next) showTab(next.id);
}

// The chat that was shown last; none when all are closed.
export function backToChat(): boolean {
    const { open, recent } = tabs.get();
    const chat = recent.find((id) => open.some((tab) => tab.id === id && tab.view === "chat"));
    if (chat !== undefined) showTab(chat);
    return chat !== undefined;
}
