import type {
    AnswerCard,
    BrowserPage,
    MeetingProfile,
    MeetingStatus,
    TranscriptEntry,
} from "./meeting-records";
import type { ResearchConfigView, ResearchDelta, ResearchProgress } from "./own-model";
import type {
    AgentProgress,
    AuthChange,
    HoverPayload,
    LinkInfo,
    LinkTask,
    MovedConversation,
    QuillCapture,
    WindowPrefs,
} from "./records";

// What the program and the other pages announce, with what comes along.
export interface Events {
    "agent-progress": AgentProgress;
    "ai-state": boolean;
    "ai-toast": boolean;
    "auth-changed": AuthChange;
    "bridge-status": Pick<LinkInfo, "connected" | "paired" | "via" | "browsers" | "port"> & {
        pairedBrowsers: number;
    };
    "bridge-task": LinkTask;
    "capture-analyze": null;
    closing: null; // the program ends, and what a page says now is still heard
    "conversation-moved": MovedConversation;
    "copilot-assist": "screen" | "suggest";
    "copilot-context": BrowserPage;
    "copilot-folded": boolean;
    "desktop-blends": boolean; // what a window leaves clear shows what is below it
    "desktop-dark": boolean; // what the user prefers there
    "files-dropped": string[]; // paths
    "hover-dwell": HoverPayload;
    "hover-element": HoverPayload; // the last one again, with the element that a slow program has told since
    "meeting-answer-delta": { id: string; delta: string };
    "meeting-card": AnswerCard & { asked_in?: string }; // the label of a window
    "meeting-hotkey": null;
    "meeting-level": { mic: number | null; system: number | null };
    "meeting-profile": MeetingProfile;
    "meeting-replaced": { cards: unknown }; // by another call, or by none
    "meeting-research-progress": string;
    "meeting-status": MeetingStatus;
    "meeting-transcribing": boolean;
    "meeting-transcript": TranscriptEntry;
    "meeting-transcript-partial": { speaker: "them" | "me"; text: string }; // no text: the line is over
    "meeting-warning-over": string; // one of a status that is no longer true
    notice: string; // a sentence for the user
    "open-conversation": string;
    "open-meeting-view": null;
    "overlay-closed": null; // by the desktop, or with the Lens
    "pty-exit": { id: string; code: number | null };
    "pty-output": { id: string; data: string };
    "question-answered": string; // its id
    "quill-capture": QuillCapture;
    "quit-requested": null; // from the tray, while runs are at work
    "research-config": ResearchConfigView;
    "research-delta": ResearchDelta;
    "research-progress": ResearchProgress;
    "shield-escape": boolean; // Esc comes to us from every program; so it is until told otherwise
    "shield-microphone": boolean; // a live session has it open
    "shield-show": { source?: string; task?: string } | null;
    "shield-stopping": unknown;
    "shortcut-unavailable": { id: string; shortcut: string; error: string };
    "show-question": string; // its id
    "sign-in-page": string; // its address: nobody can tell whether a browser has opened
    "stealth-changed": boolean;
    "surface-theme": boolean;
    "trigger-ask": HoverPayload;
    "update-progress": {
        event: "Started" | "Progress" | "Finished";
        contentLength?: number;
        chunkLength?: number;
    };
    "window-prefs": WindowPrefs;
}
