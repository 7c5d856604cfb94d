import {
    AppWindow,
    Brain,
    FileText,
    Globe,
    Keyboard,
    type LucideIcon,
    Monitor,
    MousePointer2,
    PencilLine,
    Search,
    SquareTerminal,
    Users,
    Wrench,
} from "lucide-react";

import type { Doing, Entry } from "./run";

// How a finished action reads: "Reading notes.md" has become "Read notes.md", with "12 lines" of it.

const toolsByIcon: [LucideIcon, string][] = [
    [SquareTerminal, "run_command job_start job_read job_write job_stop job_list"],
    [Search, "search_in_files find_files find_elements"],
    [Globe, "web_search web_search_many web_fetch web_fetch_many watch_video download_file open_url"],
    [Globe, "delegate_to_browser check_browser_task"],
    [PencilLine, "edit_file write_file create_document delete_file undo_edit"],
    [Monitor, "capture_screen get_screen_context read_app_content"],
    [FileText, "read_file list_directory inspect_workspace get_clipboard"],
    [MousePointer2, "click double_click scroll click_element"],
    [Keyboard, "type_text press_key set_value"],
    [AppWindow, "open_app focus_window list_windows"],
    [Brain, "remember recall forget"],
    [Users, "spawn_agents"],
];
const icons = new Map(
    toolsByIcon.flatMap(([icon, tools]) => tools.split(" ").map((tool) => [tool, icon] as const)),
);

export const actionIcon = ({ tool }: Entry): LucideIcon => icons.get(tool ?? "") ?? Wrench;

const irregular: Record<string, string> = {
    Copying: "Copied",
    Finding: "Found",
    Forgetting: "Forgot",
    Notifying: "Notified",
    Reading: "Read",
    Running: "Ran",
    Undoing: "Undid",
    Writing: "Wrote",
};

export const isCommand = ({ tool }: Doing): boolean => tool === "run_command";
export const hasFailed = ({ failure }: Entry): boolean => failure !== undefined;

// A command stands for itself, and an icon for the sign before a label.
const textOf = (action: Doing): string =>
    (isCommand(action) && action.subject) || action.text.replace(/^🌐 /u, "");

export function finishedText(action: Entry): string {
    const text = textOf(action);
    if (isCommand(action) || hasFailed(action) || action.result === undefined || text === action.tool)
        return text;
    return text.replace(/^\S+ing\b/, (word) => irregular[word] ?? word.replace(/ing$/, "ed"));
}

export const firstLine = (doing: Doing): string => textOf(doing).trim().split("\n")[0]!;

// When they have succeeded, these say only to the model what came of them.
const silent = new Set(
    (
        "app_status ask_research_model capture_screen delegate_to_browser get_screen_context inspect_workspace " +
        "job_start job_write read_app_content type_text use_skill wait"
    ).split(" "),
);

// What the text of the action doesn't say already: the output, the failure, an amount, or something else.
export function whatCame(action: Entry): string {
    const { text, tool, result, amount, failure } = action;
    if (result === undefined) return "";
    // What the result says of these is written for the model.
    if (failure === "declined") return "Not allowed";
    if (tool === "request_confirmation" && !failure) return "Allowed";
    if (isCommand(action) || failure) return result.replace(/^error: /, "");
    if (silent.has(tool ?? "")) return "";
    return amount ?? (result.includes(text.split(/[\s/]/).at(-1)!) ? "" : result);
}

// "0:52", "1:12:03"
export function clockText(milliseconds: number): string {
    const seconds = Math.max(0, Math.floor(milliseconds / 1000));
    const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
    return parts
        .slice(parts[0] ? 0 : 1)
        .map((part, at) => (at ? String(part).padStart(2, "0") : part))
        .join(":");
}

// The same, but exact for what takes no time: "0.3 s"
export function secondsText(milliseconds: number): string {
    return milliseconds < 10_000 ? `${(milliseconds / 1000).toFixed(1)} s` : clockText(milliseconds);
}

export const countText = (count: number, what: string): string => `${count} ${what}${count === 1 ? "" : "s"}`;
