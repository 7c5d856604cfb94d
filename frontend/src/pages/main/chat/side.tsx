import { Plus } from "lucide-react";

import { Item } from "../../../ui/list";
import { newChat } from "../open";

// The conversations stand below, in `.side-list.conversations`.
export function ChatSide() {
    return (
        <>
            <div className="side-top">
                <Item mark={<Plus />} end="Ctrl N" onClick={newChat}>
                    New chat
                </Item>
            </div>
            <div className="side-list conversations" />
        </>
    );
}
