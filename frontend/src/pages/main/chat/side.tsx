import { Plus, Search } from "lucide-react";

import { Item } from "../../../ui/list";
import { newChat, openConversation } from "../open";
import { Conversations, walk } from "./conversations";
import { useSaved, useWhyNotSaved } from "./saved";
import { searchChats } from "./search";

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
                <Conversations conversations={saved} onChoose={openConversation} />
                {saved.length === 0 && whyNot && <p className="note">{whyNot}</p>}
            </div>
        </>
    );
}
