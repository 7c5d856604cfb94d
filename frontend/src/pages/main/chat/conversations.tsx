import { AppWindow, Globe, Trash2 } from "lucide-react";
import { useState } from "react";

import { conversationTitle } from "../../../content/asked";
import type { HistoryConversation } from "../../../native/records";
import { Button, IconButton } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Item } from "../../../ui/list";
import { Lamp } from "../../../ui/marks";
import { openConversation } from "../open";
import { type Tab, useTabs } from "../tabs";
import { dayName } from "./days";
import { deleteConversation } from "./saved";

function Origin({ app }: { app: string | null }) {
    if (app === "extension") return <AppWindow className="small" aria-label="From the browser" />;
    if (app === "web") return <Globe className="small" aria-label="From the web" />;
    return null;
}

interface RowProps {
    conversation: HistoryConversation;
    tab: Tab | undefined; // in which it is open
    current: boolean;
    onOpen?: () => void;
    onDelete: () => void;
}

function Row({ conversation, tab, current, onOpen, onDelete }: RowProps) {
    const title = conversationTitle(conversation.title);
    return (
        <div className="conversation">
            <Item
                current={current}
                end={tab?.lamp ? <Lamp state={tab.lamp} /> : <Origin app={conversation.app} />}
                aria-keyshortcuts="Delete"
                onClick={() => {
                    openConversation(conversation.id, title);
                    onOpen?.();
                }}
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

interface ConversationsProps {
    conversations: readonly HistoryConversation[];
    onOpen?: () => void;
}

// By days, the newest first.
export function Conversations({ conversations, onOpen }: ConversationsProps) {
    const { open, shown } = useTabs();
    const [leaving, setLeaving] = useState<HistoryConversation | null>(null);
    const days = new Map<string, HistoryConversation[]>();
    for (const conversation of conversations) {
        const day = dayName(new Date(conversation.updated_at));
        days.set(day, [...(days.get(day) ?? []), conversation]);
    }
    return (
        <>
            {[...days].map(([day, list]) => (
                <section key={day} aria-label={day}>
                    <h2 className="list-label">{day}</h2>
                    {list.map((conversation) => {
                        const tab = open.find(
                            ({ view, subject }) => view === "chat" && subject === conversation.id,
                        );
                        return (
                            <Row
                                key={conversation.id}
                                {...{ conversation, tab, onOpen }}
                                current={tab !== undefined && tab === shown}
                                onDelete={() => setLeaving(conversation)}
                            />
                        );
                    })}
                </section>
            ))}
            {leaving && (
                <Dialog
                    title="Delete this chat?"
                    onClose={() => setLeaving(null)}
                    answers={
                        <>
                            <Button onClick={() => setLeaving(null)}>Keep it</Button>
                            <Button
                                kind="line"
                                danger
                                onClick={() => {
                                    setLeaving(null);
                                    void deleteConversation(leaving.id);
                                }}
                            >
                                Delete chat
                            </Button>
                        </>
                    }
                >
                    <p>“{conversationTitle(leaving.title)}” cannot be brought back.</p>
                </Dialog>
            )}
        </>
    );
}
