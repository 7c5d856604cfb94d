import { useEffect, useState } from "react";

import { conversationTitle } from "../../content/asked";
import { friendlyError } from "../../content/friendly-error";
import type { HistoryConversation } from "../../native/records";
import { invoke, sentence } from "../../native/shell";
import { Item } from "../../ui/list";
import { cut } from "./summaries";
import { continueChat, conversation, giveUpChat } from "./thread";

function timeAgo(stamp: string): string {
    const then = new Date(stamp);
    const minutes = Math.floor((Date.now() - then.getTime()) / 60_000);
    if (Number.isNaN(minutes)) return "";
    if (minutes < 1) return "just now";
    if (minutes < 60) return `${minutes}m ago`;
    if (minutes < 24 * 60) return `${Math.floor(minutes / 60)}h ago`;
    const days = Math.floor(minutes / (24 * 60));
    return days < 30 ? `${days}d ago` : then.toLocaleDateString();
}

export function RecentChats({ onOpened }: { onOpened: () => void }) {
    const [chats, setChats] = useState<HistoryConversation[]>();
    const [failure, setFailure] = useState<string>();
    const fail = (failure: unknown) => setFailure(friendlyError(sentence(failure)));
    useEffect(() => giveUpChat, []);
    useEffect(() => void invoke("get_conversations", { limit: 25 }).then(setChats, fail), []);
    const remark = failure ?? (!chats ? "Loading…" : chats.length === 0 && "No saved chats yet.");
    return (
        <nav aria-label="Recent chats">
            <h2 className="list-label">Recent chats</h2>
            {remark && (
                <p className="note" role={failure ? "alert" : "status"}>
                    {remark}
                </p>
            )}
            {chats?.map(({ id, title, updated_at }) => (
                <Item
                    key={id}
                    end={timeAgo(updated_at ?? "")}
                    current={id === conversation.get()}
                    onClick={() => void continueChat(id).then((isOpened) => isOpened && onOpened(), fail)}
                >
                    {cut(conversationTitle(title), 46, "…")}
                </Item>
            ))}
        </nav>
    );
}
