import { AppWindow, Clipboard, FileText, Globe, Link, type LucideIcon, Monitor } from "lucide-react";

import type { HoverPayload, MentionResult } from "../../native/records";
import { invoke, sentence } from "../../native/shell";
import { Store } from "../../ui/store";
import { askForFiles } from "../main/projects/files";

// What goes along with a question or a task.

export interface Mention {
    kind: string;
    label: string;
    path?: string;
    read?: MentionResult; // a file, when it was picked
}

export const offered = [
    { kind: "screen", label: "Screen", about: "Screenshot of the whole screen" },
    { kind: "window", label: "Window", about: "The window under your cursor - its text and a screenshot" },
    { kind: "clipboard", label: "Clipboard", about: "What you last copied" },
    { kind: "file", label: "File", about: "A file from your PC (text, code or an image)" },
    { kind: "web", label: "Web", about: "Search the web for this" },
] as const;

export const icons: Record<string, LucideIcon> = {
    screen: Monitor,
    window: AppWindow,
    clipboard: Clipboard,
    file: FileText,
    web: Globe,
    link: Link,
};

export const attached = new Store<readonly Mention[]>([]);

export function including(mentions: readonly Mention[], added: Mention): readonly Mention[] {
    const isThere = mentions.some(({ kind, path }) => kind === added.kind && path === added.path);
    return isThere ? mentions : [...mentions, added];
}

export const attach = (mention: Mention) => attached.set(including(attached.get(), mention));
export const detach = (mention: Mention | undefined) =>
    attached.set(attached.get().filter((other) => other !== mention));

// Rejects with the reasons when some cannot be attached.
export async function pickFiles() {
    const paths = await askForFiles("Attach a file");
    void invoke("plugin:window|set_focus"); // the desktop would give the keyboard to the program below
    const failures: string[] = [];
    for (const path of paths)
        try {
            const read = await invoke("resolve_mention", { kind: "file", path });
            attach({ kind: "file", label: read.label, path, read });
        } catch (failure) {
            failures.push(sentence(failure));
        }
    if (failures.length > 0) throw failures.join("\n");
}

export function linksIn(text: string): Mention[] {
    // The end of a sentence is not part of its link, nor is a bracket that was opened before it.
    const links = (text.match(/https?:\/\/[^\s<>"]+/g) ?? []).map((link) =>
        link.replace(link.includes("(") ? /[.,;:!?']+$/ : /[.,;:!?')\]]+$/, ""),
    );
    return [...new Set(links)]
        .slice(0, 3)
        .map((path) => ({ kind: "link", label: path.split(/[/?#]/)[2]!, path }));
}

export interface Resolved {
    text: string;
    picture: string | null;
    failures: string[]; // the model is told of them in the text
}

export async function resolve(mentions: readonly Mention[], { x, y, hwnd }: HoverPayload): Promise<Resolved> {
    const failures: string[] = [];
    const one = async ({ kind, path, read }: Mention) => {
        try {
            return read ?? (await invoke("resolve_mention", { kind, x, y, path, targetHwnd: hwnd }));
        } catch (failure) {
            failures.push(`${kind} could not be attached: ${sentence(failure)}`);
            return { text: `[${failures.at(-1)}]`, image_data_url: null };
        }
    };
    const all = await Promise.all(mentions.filter(({ kind }) => kind !== "web").map(one));
    return {
        text: all.flatMap(({ text }) => text ?? []).join("\n\n"),
        picture: all.find(({ image_data_url }) => image_data_url)?.image_data_url ?? null,
        failures,
    };
}
