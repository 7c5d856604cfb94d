import { Plus, Search } from "lucide-react";

import { Item } from "../../../ui/list";
import { Lamp } from "../../../ui/marks";
import { newChat, openConversation } from "../open";
import { showTab, useTabs } from "../tabs";
import { Conversations, walk } from "./conversations";
import { useSaved, useWhyNotSaved } from "./saved";
import { searchChats } from "./search";

// The history learns of a chat with its first answer. Until then it stands here.
function Unfiled() {
    const { open, shown } = useTabs();
    const saved = useSaved();
    const alive = open.filter(
        ({ view, lamp, subject }) => view === "chat" && lamp && !saved.some(({ id }) => id === subject),
    );
    if (alive.length === 0) return null;
    return (
        <section aria-label="Now">
            <h2 className="list-label">Now</h2>
            {alive.reverse().map((tab) => (
                <Item
                    key={tab.id}
                    current={tab === shown}
                    end={<Lamp state={tab.lamp!} />}
                    onClick={() => showTab(tab.id)}
                >
                    {tab.title}
                </Item>
            ))}
        </section>
    );
}

export function ChatSide() {
    const saved = useSaved();
    const whyNot = useWhyNotSaved();
    return (
        <>
            <div className="side-top">
                <Item mark={<Plus />} end="Ctrl N" onClick={newChat}>
                    New chat
                </Item>
                <Item mark={<Search />} end="Ctrl K" onClick={searchChats}>
                    Search
                </Item>
            </div>
            <div className="side-list conversations" onKeyDown={walk}>
                <Unfiled />
                <Conversations conversations={saved} onChoose={openConversation} />
                {saved.length === 0 && whyNot && <p className="note">{whyNot}</p>}
            </div>
        </>
    );
}
