import { Search } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";

import { conversationTitle } from "../../../content/asked";
import { Field } from "../../../ui/controls";
import { shortcutKey } from "../../../ui/shortcut";
import { Store } from "../../../ui/store";
import { useWindowEvent } from "../../../ui/window-event";
import { openConversation } from "../open";
import { type Choose, Conversations, walk } from "./conversations";
import { useAllSaved } from "./saved";

interface Purpose {
    name: string;
    choose: Choose;
}

const open = new Store<Purpose | null>(null);
export const searchChats = () => open.set({ name: "Search chats", choose: openConversation });
export const chooseChat = (choose: Choose) => open.set({ name: "Attach a saved chat", choose });

const mostShown = 100;
const plain = (text: string) =>
    text
        .normalize("NFD")
        .replace(/[\u0300-\u036f]/g, "")
        .toLowerCase();

function SearchDialog({ name, choose }: Purpose) {
    const dialog = useRef<HTMLDialogElement>(null);
    const [words, setWords] = useState("");
    const wanted = plain(words).split(/\s+/);
    const all = useAllSaved();
    const found = all.filter(({ title }) => {
        const text = plain(conversationTitle(title));
        return wanted.every((word) => text.includes(word));
    });
    useEffect(() => dialog.current!.showModal(), []);

    const close = () => {
        dialog.current!.close(); // gives the keyboard back
        open.set(null);
    };
    const onKeyDown = (event: KeyboardEvent) => {
        event.stopPropagation();
        walk(event);
        if (event.key === "Escape") close(); // the field would only empty itself
        if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return;
        event.preventDefault();
        dialog.current!.querySelector<HTMLElement>(".item")?.click();
    };
    return (
        <dialog
            className="dialog search-chats"
            ref={dialog}
            aria-label={name}
            onClose={(event) => event.target === dialog.current && open.set(null)}
            onKeyDown={onKeyDown}
            onClick={(event) => event.target === dialog.current && close()}
        >
            <Field
                mark={<Search />}
                type="search"
                label={name}
                placeholder={name}
                value={words}
                onChange={setWords}
            />
            <div className="results">
                <Conversations
                    conversations={found.slice(0, mostShown)}
                    onChoose={(id, title) => {
                        close();
                        choose(id, title);
                    }}
                />
                {found.length === 0 && (
                    <p className="note">
                        {all.length ? "No chat has this in its title." : "No saved chats yet."}
                    </p>
                )}
            </div>
        </dialog>
    );
}

// All saved chats in one list, also where the side bar has no room for them.
export function SearchChats() {
    useWindowEvent("keydown", (event) => {
        if (!event.ctrlKey || event.altKey || event.shiftKey || shortcutKey(event) !== "k") return;
        event.preventDefault();
        searchChats();
    });
    const purpose = open.use();
    return purpose && <SearchDialog {...purpose} />;
}
