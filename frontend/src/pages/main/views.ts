import { AudioLines, Bot, Folder, type LucideIcon, MessageSquare, SlidersHorizontal } from "lucide-react";
import type { ComponentType } from "react";

import { late } from "../../ui/late";
import { ChatPage } from "./chat/page";
import { ChatSide } from "./chat/side";
import { WorkingCount } from "./run/working-count";
import type { Tab } from "./tabs";

export interface View {
    id: string;
    name: string;
    icon: LucideIcon;
    Page: ComponentType<{ tab: Tab }>;
    // Takes the whole side bar while the view is shown. Without it the side bar keeps the chats.
    Side?: ComponentType;
    End?: ComponentType; // in the side bar, at the end of its row
}

// Every view of the main window, in the order of the side bar. What is not here cannot be seen anywhere. Only the chat
// is there from the start; all others are loaded when they are first opened.
export const chat: View = {
    id: "chat",
    name: "New chat",
    icon: MessageSquare,
    Page: ChatPage,
    Side: ChatSide,
};

export const views: readonly View[] = [
    { id: "projects", name: "Projects", icon: Folder, Page: late(() => import("./projects/page")) },
    { id: "meetings", name: "Meetings", icon: AudioLines, Page: late(() => import("./meetings/page")) },
    {
        id: "agents",
        name: "Agents",
        icon: Bot,
        Page: late(() => import("./agents/page")),
        End: WorkingCount,
    },
    {
        id: "settings",
        name: "Settings",
        icon: SlidersHorizontal,
        Page: late(() => import("./settings/page")),
        Side: late(() => import("./settings/side")),
    },
];
