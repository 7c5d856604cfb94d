import { MessageSquare } from "lucide-react";

import { conversationTitle } from "../../../content/asked";
import { Item } from "../../../ui/list";
import { Lamp, type LampState } from "../../../ui/marks";
import { openConversation } from "../open";
import { showTab, useTabs } from "../tabs";
import { dayName } from "./days";
import { useSaved } from "./saved";

const most = 3;
const states: Record<LampState, string> = {
    asks: "waits for your answer",
    works: "working",
    failed: "has no answer",
};

// In a new chat: what is alive elsewhere, then what was talked about last.
export function Starts() {
    const { open } = useTabs();
    const alive = open.filter(({ lamp }) => lamp);
    const earlier = useSaved().filter(({ id }) => !alive.some(({ subject }) => subject === id));
    if (alive.length + earlier.length === 0) return null;
    return (
        <section className="starts" aria-label="At hand">
            <h2 className="list-label">At hand</h2>
            {alive.slice(0, most).map(({ id, lamp, title }) => (
                <Item
                    key={id}
                    mark={<Lamp state={lamp!} label="" />}
                    end={states[lamp!]}
                    onClick={() => showTab(id)}
                >
                    {title}
                </Item>
            ))}
            {earlier.slice(0, Math.max(0, most - alive.length)).map(({ id, title, updated_at }) => (
                <Item
                    key={id}
                    mark={<MessageSquare />}
                    end={dayName(new Date(updated_at ?? 0)).toLowerCase()}
                    onClick={() => openConversation(id, conversationTitle(title))}
                >
                    {conversationTitle(title)}
                </Item>
            ))}
        </section>
    );
}
