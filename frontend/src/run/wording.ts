import type { AgentProgress } from "../native/records";

export type Asked = Pick<AgentProgress, "tool" | "subject" | "folder" | "risk">;

interface Wording {
    title: string;
    why?: string;
    what?: string; // exactly what would be done
}

const titles = new Map([
    ["control_program", "Let Zizo control this program?"],
    ["create_document", "Create this document?"],
    ["delete_file", "Delete this file?"],
    ["download_file", "Download this file?"],
    ["edit_file", "Change this file?"],
    ["job_start", "Start this in the background?"],
    ["job_write", "Type this into a running program?"],
    ["open_app", "Open this program?"],
    ["open_url", "Open this page?"],
    ["request_confirmation", "Go ahead?"],
    ["run_command", "Run this command?"],
    ["type_text", "Type this into a terminal?"],
    ["undo_edit", "Undo the last change?"],
    ["write_file", "Write this file?"],
]);

// The title is ours alone: what a model wrote stands below it, and all of it.
export function wording({ tool = "", subject, folder, risk }: Asked): Wording {
    const title = titles.get(tool);
    if (!title) return { title: "Use this tool?", what: `${tool} ${subject ?? ""}`.trim() };
    if (tool === "request_confirmation" || tool === "control_program") return { title, why: subject };
    const why = [risk && `Risky: ${risk}.`, folder && `In ${folder}`].filter(Boolean).join("\n");
    return { title, why: why || undefined, what: subject };
}
