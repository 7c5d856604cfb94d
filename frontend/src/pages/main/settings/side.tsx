import { ArrowLeft } from "lucide-react";

import { Item } from "../../../ui/list";
import { useWindowEvent } from "../../../ui/window-event";
import { showChats } from "../open";
import { search, section } from "./place";
import { SearchSettings } from "./search";
import { sections } from "./sections";

export default function SettingsSide() {
    const searched = search.use();
    const current = section.use();

    useWindowEvent("keydown", (event) => {
        if (event.key !== "Escape" || event.defaultPrevented) return;
        if (search.get()) search.set("");
        else showChats();
    });

    return (
        <>
            <div className="side-top">
                <Item mark={<ArrowLeft />} end="Esc" onClick={showChats}>
                    Back to chats
                </Item>
                <SearchSettings className="item" />
            </div>
            <div className="side-list">
                {sections.map(({ id, name, icon: Icon }) => (
                    <Item
                        key={id}
                        mark={<Icon />}
                        current={!searched && id === current}
                        onClick={() => {
                            search.set("");
                            section.set(id);
                        }}
                    >
                        {name}
                    </Item>
                ))}
            </div>
        </>
    );
}
