import { remembered } from "../../ui/remembered";
import { activeProject, projects } from "./projects/projects";

export type Mode = "chat" | "agent"; // whether a message is answered, or carried out

// How a chat goes on. Each has its own from its opening, whatever is active or in front later.
export interface ChatSetup {
    mode: Mode;
    project: string | null; // the folder in which the agent works
}

// The history knows nothing of it, so it is noted here by the conversation's id. The newest first.
const noted = remembered<readonly (readonly [conversation: string, setup: ChatSetup])[]>("chat-setups", []);
const most = 1000;

const setupNotedFor = (conversation: string | null) => noted.get().find(([id]) => id === conversation)?.[1];

export function noteSetup(conversation: string, { mode, project }: ChatSetup) {
    const last = setupNotedFor(conversation);
    if (last?.mode === mode && last.project === project) return;
    const others = noted.get().filter(([id]) => id !== conversation);
    noted.set([[conversation, { mode, project }] as const, ...others].slice(0, most));
}

const key = "vedid-av-mode";
export const chooseUsualMode = (mode: Mode) => localStorage.setItem(key, mode);

// That of a saved chat. A new one begins with the active project, and with the mode that was chosen last.
export function setupFor(conversation: string | null): ChatSetup {
    const last = setupNotedFor(conversation);
    if (last) return { ...last, project: projects.get().find((folder) => folder === last.project) ?? null };
    return { mode: localStorage.getItem(key) === "agent" ? "agent" : "chat", project: activeProject.get() };
}
