import { Search } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";

import { conversationTitle } from "../../../content/asked";
import { Field } from "../../../ui/controls";
import { Store } from "../../../ui/store";
import { Conversations } from "./conversations";
import { useSaved } from "./saved";

const open = new Store(false);
export const searchChats = () => open.set(true);

function SearchDialog() {
    const dialog = useRef<HTMLDialogElement>(null);
    const [words, setWords] = useState("");
    const wanted = words.toLowerCase().split(/\s+/);
    const found = useSaved().filter(({ title }) => {
        const name = conversationTitle(title).toLowerCase();
        return wanted.every((word) => name.includes(word));
    });
    useEffect(() => dialog.current!.showModal(), []);

    const onKeyDown = (event: KeyboardEvent) => {
        event.stopPropagation();
        const stops = [...dialog.current!.querySelectorAll<HTMLElement>("input, .item")];
        const at = stops.indexOf(document.activeElement as HTMLElement);
        if (event.key === "ArrowDown") stops[at + 1]?.focus();
        else if (event.key === "ArrowUp") stops[at - 1]?.focus();
        else if (event.key === "Enter" && at === 0) stops[1]?.click();
        else return;
        event.preventDefault();
    };
    return (
        <dialog
            className="dialog search-chats"
            ref={dialog}
            aria-label="Search chats"
            onClose={() => open.set(false)}
            onKeyDown={onKeyDown}
            onClick={(event) => event.target === dialog.current && open.set(false)}
        >
            <Field
                mark={<Search />}
                type="search"
                label="Search chats"
                placeholder="Search chats"
                value={words}
                onChange={setWords}
            />
            <div className="results">
                <Conversations conversations={found} onOpen={() => open.set(false)} />
                {found.length === 0 && <p className="note">No chat has this in its title.</p>}
            </div>
        </dialog>
    );
}

// All saved chats in one list, also where the side bar has no room for them.
export function SearchChats() {
    useEffect(() => {
        const press = (event: globalThis.KeyboardEvent) => {
            if (!event.ctrlKey || event.altKey || event.shiftKey || event.key !== "k") return;
            event.preventDefault();
            searchChats();
        };
        addEventListener("keydown", press);
        return () => removeEventListener("keydown", press);
    }, []);
    return open.use() && <SearchDialog />;
}
