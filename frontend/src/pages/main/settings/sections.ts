import {
    BookOpen,
    Cable,
    CircleUser,
    Globe,
    Cpu,
    Info,
    Keyboard,
    Lightbulb,
    type LucideIcon,
    PanelsTopLeft,
    Plug,
    Scan,
    ShieldCheck,
    SpellCheck,
    SunMoon,
} from "lucide-react";
import type { ComponentType } from "react";

import type { SettingRow } from "../../../ui/setting";
import { useOwnModelRows } from "../own-model/rows";
import { DirectChat } from "../own-model/direct-chat-view";
import { useAbout } from "./about";
import { useAccount } from "./account";
import { useAgentApi } from "./agent-api";
import { useAgentSafety } from "./agent-safety";
import { useBrowserLink } from "./browser-link";
import { useLearned } from "./learned";
import { useLens } from "./lens";
import { useLook } from "./look";
import { useMcpServers } from "./mcp-servers";
import { useShortcuts } from "./shortcuts";
import { useSkills } from "./skills";
import { useWindowAndPrivacy } from "./window-and-privacy";
import { useWriting } from "./writing";

export interface Section {
    id: string;
    name: string;
    icon: LucideIcon;
    about: string;
    useRows: () => readonly SettingRow[];
    More?: ComponentType; // what is no row: a list, an editor; below the rows
}

// Everything that can be set, in the order of the side bar. Search finds every row by itself.
export const sections: readonly Section[] = [
    {
        id: "account",
        name: "Account",
        icon: CircleUser,
        about: "Who you are for Zizo, and what it knows about you.",
        useRows: useAccount,
    },
    {
        id: "window",
        name: "Window and privacy",
        icon: PanelsTopLeft,
        about: "Where Zizo shows itself, and what others get to see.",
        useRows: useWindowAndPrivacy,
    },
    {
        id: "lens",
        name: "Lens",
        icon: Scan,
        about: "The small character next to your cursor, and the box it opens.",
        useRows: useLens,
    },
    {
        id: "shortcuts",
        name: "Shortcuts",
        icon: Keyboard,
        about: "They work in every program.",
        useRows: useShortcuts,
    },
    {
        id: "own-model",
        name: "My AI model",
        icon: Cpu,
        about: "An open model of your own, on a free Kaggle GPU. It can answer your chats and drive the agent.",
        useRows: useOwnModelRows,
        More: DirectChat,
    },
    {
        id: "writing",
        name: "Writing",
        icon: SpellCheck,
        about: "How Quill checks what you write in other programs.",
        useRows: useWriting,
    },
    {
        id: "safety",
        name: "Agent safety",
        icon: ShieldCheck,
        about: "What Zizo may do on this computer while it works for you.",
        useRows: useAgentSafety,
    },
    {
        id: "skills",
        name: "Skills",
        icon: BookOpen,
        about: "Playbooks that Zizo follows when a job fits one.",
        useRows: useSkills,
    },
    {
        id: "mcp",
        name: "MCP servers",
        icon: Plug,
        about: "Tools of other programs. Zizo starts a server only when a job needs it.",
        useRows: useMcpServers,
    },
    {
        id: "browser",
        name: "Browser link",
        icon: Globe,
        about: "Zizo and the agent in your browser hand each other work.",
        useRows: useBrowserLink,
    },
    {
        id: "api",
        name: "Agent API",
        icon: Cable,
        about: "Other agents on this computer can give Zizo tasks, over MCP.",
        useRows: useAgentApi,
    },
    {
        id: "learned",
        name: "What Zizo learned",
        icon: Lightbulb,
        about: "Found out while it worked for you, about your projects and this computer.",
        useRows: useLearned,
    },
    { id: "look", name: "Look", icon: SunMoon, about: "For all windows of Zizo.", useRows: useLook },
    {
        id: "about",
        name: "About",
        icon: Info,
        about: "Zuze Vuvurar, the assistant on this desktop.",
        useRows: useAbout,
    },
];
