import { Plus, X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

import { classes } from "../../ui/classes";
import { Lamp } from "../../ui/marks";
import { MenuButton } from "../../ui/menu";
import { newChat } from "./open";
import { leaveTab } from "./run/leave-tab";
import { conversationOf } from "./chat/conversation";
import { newChatTitle, showTab, type Tab } from "./tabs";

// A chat that has none yet is known by what is typed there.
function titleOf({ id, view, title }: Tab): string {
    const isNew = view === "chat" && title === newChatTitle;
    return (isNew && conversationOf(id).draft.get().trim().split("\n")[0]) || title;
}

function TabKey({ tab, shown }: { tab: Tab; shown: boolean }) {
    return (
        <button
            type="button"
            className="tab"
            role="tab"
            id={`tab-${tab.id}`}
            aria-controls={`panel-${tab.id}`}
            aria-selected={shown}
            aria-keyshortcuts="Delete"
            tabIndex={shown ? 0 : -1}
            onClick={() => showTab(tab.id)}
            onAuxClick={(event) => event.button === 1 && leaveTab(tab.id)}
        >
            {tab.lamp && <Lamp state={tab.lamp} />}
            <span className="clip" dir="auto">
                {shown ? tab.title : titleOf(tab)}
            </span>
            <span
                className="close"
                aria-hidden="true"
                onClick={(event) => {
                    event.stopPropagation();
                    leaveTab(tab.id);
                }}
            >
                <X className="small" />
            </span>
        </button>
    );
}

// Whether there are more tabs than fit. The shown one stays in sight.
function useCrowded(list: RefObject<HTMLElement | null>, count: number, shown: number | undefined): boolean {
    const [crowded, setCrowded] = useState(false);
    useLayoutEffect(() => {
        const tabs = list.current!;
        const observer = new ResizeObserver(() => {
            const isCrowded = tabs.scrollWidth > tabs.clientWidth + 1;
            setCrowded(isCrowded);
            if (!isCrowded) return;
            tabs.querySelector("[aria-selected=true]")?.scrollIntoView({
                inline: "nearest",
                block: "nearest",
            });
        });
        observer.observe(tabs);
        return () => observer.disconnect();
    }, [list, count, shown]);
    return crowded;
}

function AllTabs({ open, shown }: { open: readonly Tab[]; shown: Tab | undefined }) {
    const others = open.filter((tab) => tab !== shown);
    const lamp = (["asks", "failed", "works"] as const).find((state) =>
        others.some((tab) => tab.lamp === state),
    );
    const entries = open.map((tab) => ({
        name: titleOf(tab),
        end: tab.lamp && <Lamp state={tab.lamp} />,
        chosen: tab === shown,
        choose: () => showTab(tab.id),
    }));
    return (
        <MenuButton
            className="all-tabs"
            label="All tabs"
            aria-label="All tabs"
            data-tip="All tabs"
            entries={entries}
        >
            {lamp && <Lamp state={lamp} label="" />}
        </MenuButton>
    );
}

// The keyboard walks through the tabs with the arrows and closes one with Delete.
export function TabBar({ open, shown }: { open: readonly Tab[]; shown: Tab | undefined }) {
    const list = useRef<HTMLDivElement>(null);
    const walking = useRef(false);
    const crowded = useCrowded(list, open.length, shown?.id);
    useEffect(() => {
        if (!walking.current || !shown) return;
        walking.current = false;
        list.current!.querySelector<HTMLElement>(`#tab-${shown.id}`)!.focus();
    }, [shown]);

    const onKeyDown = (event: KeyboardEvent) => {
        const at = open.findIndex((tab) => tab === shown);
        const goals: Record<string, number> = {
            ArrowLeft: (at - 1 + open.length) % open.length,
            ArrowRight: (at + 1) % open.length,
            Home: 0,
            End: open.length - 1,
        };
        const goal = open[goals[event.key] ?? -1];
        if (goal) showTab(goal.id);
        else if (event.key === "Delete" && shown) leaveTab(shown.id);
        else return;
        walking.current = true;
        event.preventDefault();
    };
    return (
        <>
            <div
                className={classes("tabs", crowded && "crowded")}
                role="tablist"
                aria-label="Open"
                ref={list}
                onKeyDown={onKeyDown}
                onWheel={({ deltaY }) => (list.current!.scrollLeft += deltaY)}
            >
                {open.map((tab) => (
                    <TabKey key={tab.id} tab={tab} shown={tab === shown} />
                ))}
            </div>
            {crowded && <AllTabs {...{ open, shown }} />}
            <button
                type="button"
                className="bar-key"
                aria-label="New chat"
                data-tip="New chat"
                onClick={newChat}
            >
                <Plus />
            </button>
        </>
    );
}
