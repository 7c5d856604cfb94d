import { useEffect } from "react";

import { invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { usePresentUser } from "../../native/user";
import { Boundary } from "../../ui/boundary";
import { Mark } from "../../ui/character";
import { Item } from "../../ui/list";
import { Notices, tell } from "../../ui/notices";
import { shortcutKey } from "../../ui/shortcut";
import { followTheme, noteDesktopTheme } from "../../ui/theme";
import { ResizeEdges, useMaximized, WindowKeys } from "../../ui/window";
import { useWindowEvent } from "../../ui/window-event";
import { acceptChange, startSession } from "./account/session";
import { explainScreen } from "./chat/explain";
import { openSaved, useFollowedConversations } from "./chat/saved";
import { SearchChats } from "./chat/search";
import { followOwner } from "./chat/unsent";
import { dockOpen, narrowWindow, useMatches } from "./dock/open";
import { DockKey, DockPlace } from "./dock/place";
import { Listening } from "./meetings/listening";
import { LeaveTabDialog, leaveTab } from "./run/leave-tab";
import { LooseQuestions } from "./run/questions";
import { quit, QuitDialog } from "./run/quit";
import { newChat, openView } from "./open";
import { LensKey } from "./settings/lens";
import { stepTab, type Tab, useTabs } from "./tabs";
import { TabBar } from "./tab-bar";
import { UpdateBanner } from "./updates/banner";
import { chat, type View, views } from "./views";

const narrowBesideDock = matchMedia("(max-width: 1199px)");

const useNarrow = () => useMatches(dockOpen.use() ? narrowBesideDock : narrowWindow);

function viewOf(tab: Tab | undefined): View {
    return views.find((view) => view.id === tab?.view) ?? chat;
}

function SideBar({ shown }: { shown: View }) {
    const Side = shown.Side ?? chat.Side!;
    return (
        <nav className="side bench" aria-label={Side === chat.Side ? "Chats" : shown.name}>
            <Boundary key={shown.id}>
                <Side />
            </Boundary>
            {Side === chat.Side && (
                <div className="side-foot">
                    {views.map((view) => (
                        <Item
                            key={view.id}
                            mark={<view.icon />}
                            current={view === shown}
                            end={view.End && <view.End />}
                            onClick={() => openView(view)}
                        >
                            {view.name}
                        </Item>
                    ))}
                </div>
            )}
        </nav>
    );
}

function useKeys(shown: Tab | undefined) {
    const keys: Record<string, () => void> = {
        n: newChat,
        q: quit,
        w: () => shown && leaveTab(shown.id),
        Tab: () => stepTab(1),
        PageDown: () => stepTab(1),
        PageUp: () => stepTab(-1),
    };
    useWindowEvent("keydown", (event) => {
        if (!event.ctrlKey || event.altKey) return;
        const key = shortcutKey(event);
        const action = event.shiftKey ? key === "Tab" && (() => stepTab(-1)) : keys[key];
        if (!action) return;
        event.preventDefault();
        action();
    });
}

// The key that has led to a view may have gone with the side bar. The next Tab then goes on in the view.
function useKeyboardInView(shown: Tab | undefined) {
    useEffect(() => {
        if (document.activeElement === document.body) document.getElementById(`panel-${shown?.id}`)?.focus();
    }, [shown?.id]);
}

export function Frame() {
    const { open, shown } = useTabs();
    const maximized = useMaximized();
    const user = usePresentUser(); // each finds the pages as if they had just been opened
    useKeys(shown);
    useKeyboardInView(shown);
    useEffect(() => followTheme((dark) => void invoke("window_frame", { dark }).catch(() => {})), []);
    useEffect(() => {
        if (!shown) newChat();
    }, [shown]);
    useEffect(followOwner, []);
    useEffect(() => void startSession(), []);
    useFollowedConversations();
    useEvent("auth-changed", acceptChange);
    useEvent("open-conversation", openSaved);
    useEvent("capture-analyze", explainScreen);
    useEvent("notice", tell);
    useEvent("desktop-dark", noteDesktopTheme);

    return (
        <div className="window" data-side={useNarrow() ? "rail" : "full"}>
            <div className="brand bench" data-drag="maximize">
                <Mark />
                Zizo
            </div>
            <header className="bar bench">
                <TabBar open={open} shown={shown} />
                <div className="drag" data-drag="maximize" />
                <Listening />
                <LensKey />
                <DockKey />
                <WindowKeys maximized={maximized} />
            </header>
            <SideBar shown={viewOf(shown)} />
            <LooseQuestions />
            <main className="stage">
                {open.map((tab) => {
                    const { Page } = viewOf(tab);
                    return (
                        <section
                            key={tab.id}
                            className="panel"
                            role="tabpanel"
                            id={`panel-${tab.id}`}
                            aria-labelledby={`tab-${tab.id}`}
                            hidden={tab !== shown}
                            tabIndex={tab.view === chat.id ? undefined : -1}
                        >
                            <Boundary key={user}>
                                <Page tab={tab} />
                            </Boundary>
                        </section>
                    );
                })}
                <Notices />
                <DockPlace />
            </main>
            {!maximized && <ResizeEdges />}
            <SearchChats />
            <LeaveTabDialog />
            <UpdateBanner />
            <QuitDialog />
        </div>
    );
}
