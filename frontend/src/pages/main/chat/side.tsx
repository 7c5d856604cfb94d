import { Plus, Search } from "lucide-react";
import { useEffect } from "react";

import { Item } from "../../../ui/list";
import { useSession } from "../account/session";
import { newChat } from "../open";
import { Conversations } from "./conversations";
import { followConversations, forgetConversations, useSaved } from "./saved";
import { searchChats } from "./search";

export function ChatSide() {
    const signedIn = useSession()?.signed_in;
    useEffect(() => (signedIn ? followConversations() : forgetConversations()), [signedIn]);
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
            <div className="side-list conversations">
                <Conversations conversations={useSaved()} />
            </div>
        </>
    );
}
