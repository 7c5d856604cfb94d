import type { AgentProgress } from "../native/records";

export type Asked = Pick<AgentProgress, "tool" | "subject" | "folder" | "risk" | "risky_part" | "change">;

interface Wording {
    title: string;
    why?: string;
    part?: string; // of a long text, what the reason speaks of
    what?: string; // exactly what would be done
    isProse?: boolean; // it is no code but a sentence
    change?: string; // and what that does to the file
}

const titles = new Map([
    ["click", "Click there?"],
    ["click_element", "Use this control?"],
    ["control_program", "Let Zizo control this program?"],
    ["create_document", "Create this document?"],
    ["create_skill", "Save this skill?"],
    ["delete_file", "Delete this file?"],
    ["double_click", "Double-click there?"],
    ["download_file", "Download this file?"],
    ["edit_file", "Change this file?"],
    ["focus_window", "Turn to this window?"],
    ["job_start", "Start this in the background?"],
    ["job_write", "Type this into a running program?"],
    ["open_app", "Open this program?"],
    ["open_url", "Open this page?"],
    ["press_key", "Press this key?"],
    ["request_confirmation", "Go ahead?"],
    ["run_command", "Run this command?"],
    ["scroll", "Scroll there?"],
    ["set_value", "Fill in this field?"],
    ["type_command", "Type this command?"],
    ["type_text", "Type this?"],
    ["undo_edit", "Undo the last change?"],
    ["write_file", "Write this file?"],
]);

// The title is ours alone: what a model wrote stands below it, and all of it.
export function wording({ tool = "", subject, folder, risk, risky_part, change }: Asked): Wording {
    const title = titles.get(tool);
    if (!title) return { title: "Use this tool?", what: `${tool} ${subject ?? ""}`.trim() };
    const what = subject && withoutGaps(subject);
    if (tool === "request_confirmation" || tool === "control_program") return { title, what, isProse: true };
    const isLong = what && (what.length > 600 || what.split("\n").length > 8);
    const part = isLong ? risky_part : undefined;
    const why = [risk && `Risky: ${risk}${part ? ":" : "."}`, folder && `In ${folder}`];
    return {
        title,
        why: (part ? why.reverse() : why).filter(Boolean).join("\n") || undefined,
        part: part && withoutGaps(part.length > 300 ? `${part.slice(0, 300)}…` : part),
        what,
        change: change && withoutGaps(change),
    };
}

// Empty lines could push what follows them out of sight.
function withoutGaps(text: string): string {
    return text.replace(
        /\n([+-]?)[^\S\n]*\n(?:\1[^\S\n]*\n){3,}/g,
        (gap) => `\n⋯ ${gap.split("\n").length - 2} empty lines ⋯\n`,
    );
}
