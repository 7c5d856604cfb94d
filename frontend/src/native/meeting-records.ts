export type MeetingMode = "meeting" | "interview" | "practice";

export interface MeetingStatus {
    live: boolean;
    mode: MeetingMode | "";
    mic: boolean;
    system: boolean;
    started_at_ms: number | null;
    warning: string | null; // only in the one status that tells it
    streaming: boolean;
    resumable: boolean;
}

export interface TranscriptEntry {
    id: number;
    speaker: "them" | "me" | "note" | "coach";
    text: string;
    at_ms: number;
}

export type AssistAction =
    | "ask"
    | "suggest"
    | "assist"
    | "screen"
    | "followups"
    | "notes"
    | "summary"
    | "insights"
    | "explain"
    | "practice_question"
    | "practice_feedback";

export interface AnswerCard {
    id: string;
    action: AssistAction;
    question: string | null;
    text: string;
    at_ms: number;
}

export interface SourceNote {
    url: string;
    title: string;
    chars: number;
    error: string; // empty: it was read
    fetched_at_ms: number;
}

export interface MeetingProfile {
    about: string;
    projects: string;
    session_context: string;
    style: string;
    sources: SourceNote[];
    research: string;
    skip_context: boolean;
}

// A file that anybody may have written.
export interface SavedSession {
    transcript?: unknown;
    cards?: unknown;
}

export interface SessionSummary {
    id: string;
    title: string;
    mode: string;
    preview: string;
    lines: number;
    answers: number;
    ended: boolean;
    started_ms: unknown;
    updated_ms: unknown;
}

export interface BrowserPage {
    url?: string;
    title?: string;
    text?: string;
    selection?: string;
}
