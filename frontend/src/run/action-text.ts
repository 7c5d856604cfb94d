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

import type { Entry } from "./run";

// How a finished action reads: "Reading notes.md" has become "Read notes.md", with "12 lines" of it.

const icons: [RegExp, LucideIcon][] = [
    [/^\$|\bjobs?\b|^Starting in background/, SquareTerminal],
    [/^(Searching for|Finding)/, Search],
    [
        /^(Searching|Fetching|Watching|Downloading|🌐|Reading \d+ pages|Collecting browser|Opening https?:)/,
        Globe,
    ],
    [/^(Editing|Writing|Creating|Deleting|Undoing)/, PencilLine],
    [/^(Looking at the screen|Reading (screen context|app content))/, Monitor],
    [/^(Reading|Listing|Inspecting)/, FileText],
    [/^(Clicking|Double-clicking|Scrolling|Using a control)/, MousePointer2],
    [/^(Typing|Pressing|Filling)/, Keyboard],
    [/^(Opening|Focusing|Listing open windows)/, AppWindow],
    [/^(Remembering|Recalling|Forgetting)/, Brain],
    [/sub-agent/, Users],
];

export function actionIcon(text: string): LucideIcon {
    return icons.find(([pattern]) => pattern.test(text))?.[1] ?? Wrench;
}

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

export const isCommand = ({ text }: { text: string }): boolean => text.startsWith("$ ");
export const withoutSign = (text: string): string => text.replace(/^(\$|🌐) /u, "");
export const hasFailed = ({ result }: Entry): boolean =>
    /^error: |\[(exit -?[1-9]\d*|timed out)\]$/.test(result ?? "");

export function finishedText(action: Entry): string {
    const text = withoutSign(action.text);
    if (isCommand(action) || hasFailed(action) || action.result === undefined) return text;
    return text.replace(/^\S+ing\b/, (word) => irregular[word] ?? word.replace(/ing$/, "ed"));
}

export const firstLine = (text: string): string => withoutSign(text.trim().split("\n")[0]!);

// What the text of the action doesn't say already: the output, the failure, an amount, or something else.
export function whatCame(action: Entry): string {
    const { text, result } = action;
    if (result === undefined) return "";
    // These are written for the model.
    if (/^(error: )?(The user (declined|clicked Deny)|Denied: the user)/.test(result)) return "Not allowed";
    if (result.startsWith("The user clicked Allow")) return "Allowed";
    if (isCommand(action) || hasFailed(action)) return result.replace(/^error: /, "");
    const amount = /\((\d[^()]*)\)\.?$/.exec(result)?.[1] ?? /^\d+ .*?(?= in |\n|$)/.exec(result)?.[0];
    if (amount) return withPlural(amount);
    return result.includes(text.split(/[\s/]/).at(-1)!) ? "" : result;
}

// "1 match(es)" is one match.
const withPlural = (amount: string): string =>
    amount.replace(/\((e?s)\)/, (_, ending: string) => (amount.startsWith("1 ") ? "" : ending));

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
