import { AppWindow, Globe, Trash2 } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";

import { conversationTitle } from "../../../content/asked";
import type { HistoryConversation } from "../../../native/records";
import { IconButton } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Item } from "../../../ui/list";
import { Lamp } from "../../../ui/marks";
import { isWorking } from "../run/tasks";
import { type Tab, useTabs } from "../tabs";
import { hasUnsentText } from "./conversation";
import { dayName } from "./days";
import { deleteConversation } from "./saved";

function Origin({ app }: { app: string | null }) {
    if (app === "extension") return <AppWindow className="small" aria-label="From the browser" />;
    if (app === "web") return <Globe className="small" aria-label="From the web" />;
    return null;
}

export type Choose = (id: string, title: string) => void;

// The arrows lead through the chats in an element, and to a field above them.
export function walk(event: KeyboardEvent) {
    const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("input, .item")];
    const at = stops.indexOf(event.target as HTMLElement);
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!by || at < 0) return;
    event.preventDefault();
    stops[at + by]?.focus();
}

interface RowProps {
    conversation: HistoryConversation;
    tab: Tab | undefined; // in which it is open
    current: boolean;
    entrance: boolean; // where the Tab key comes into the list
    onChoose: Choose;
    onDelete: () => void;
}

function Row({ conversation, tab, current, entrance, onChoose, onDelete }: RowProps) {
    const title = conversationTitle(conversation.title);
    return (
        <div className="conversation">
            <Item
                current={current}
                end={tab?.lamp ? <Lamp state={tab.lamp} /> : <Origin app={conversation.app} />}
                aria-keyshortcuts="Delete"
                tabIndex={entrance ? 0 : -1}
                onClick={() => onChoose(conversation.id, title)}
                onKeyDown={(event) => event.key === "Delete" && onDelete()}
            >
                {title}
            </Item>
            <IconButton label="Delete" tabIndex={-1} onClick={onDelete}>
                <Trash2 className="small" />
            </IconButton>
        </div>
    );
}

interface DeleteDialogProps {
    conversation: HistoryConversation;
    tab: Tab | undefined;
    onClose: () => void;
}

function DeleteDialog({ conversation, tab, onClose }: DeleteDialogProps) {
    return (
        <Dialog
            title="Delete this chat?"
            onClose={onClose}
            keep="Keep it"
            goOn="Delete chat"
            danger
            onGoOn={() => void deleteConversation(conversation.id)}
        >
            <p>“{conversationTitle(conversation.title)}” cannot be brought back.</p>
            {tab && isWorking(tab.id) && <p>Zizo has not finished its work there, and would stop.</p>}
            {tab && hasUnsentText(tab.id) && (
                <p>What you typed there has not been sent. It would be gone too.</p>
            )}
        </Dialog>
    );
}

interface ConversationsProps {
    conversations: readonly HistoryConversation[];
    onChoose: Choose;
}

// By days, the newest first.
export function Conversations({ conversations, onChoose }: ConversationsProps) {
    const { open, shown } = useTabs();
    const list = useRef<HTMLDivElement>(null);
    const [leaving, setLeaving] = useState<HistoryConversation | null>(null);
    // Where the keyboard was on the chat that has gone, it is on the one that has taken its place.
    useEffect(() => {
        if (!leaving) return;
        const at = conversations.indexOf(leaving);
        return () => {
            const rows = list.current?.querySelectorAll<HTMLElement>(".item");
            if (document.activeElement === document.body) rows?.[Math.min(at, rows.length - 1)]?.focus();
        };
    }, [leaving]);

    const entrance = conversations.find(({ id }) => id === shown?.subject) ?? conversations[0];
    const days = new Map<string, HistoryConversation[]>();
    for (const conversation of conversations) {
        const day = dayName(new Date(conversation.updated_at ?? 0));
        days.set(day, [...(days.get(day) ?? []), conversation]);
    }
    const tabOf = ({ id }: HistoryConversation) =>
        open.find(({ view, subject }) => view === "chat" && subject === id);
    const row = (conversation: HistoryConversation) => {
        const tab = tabOf(conversation);
        return (
            <Row
                key={conversation.id}
                {...{ conversation, tab, onChoose }}
                current={tab !== undefined && tab === shown}
                entrance={conversation === entrance}
                onDelete={() => setLeaving(conversation)}
            />
        );
    };
    return (
        <div ref={list}>
            {[...days].map(([day, ofTheDay]) => (
                <section key={day} aria-label={day}>
                    <h2 className="list-label">{day}</h2>
                    {ofTheDay.map(row)}
                </section>
            ))}
            {leaving && (
                <DeleteDialog conversation={leaving} tab={tabOf(leaving)} onClose={() => setLeaving(null)} />
            )}
        </div>
    );
}
