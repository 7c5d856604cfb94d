// What crosses between the pages and the program about the user's own model.

interface ResearchChoices {
    kaggle_username: string;
    kernel_slug: string;
    preset: "quality" | "fast";
    idle_minutes: number;
    max_minutes: number;
    auto_start: boolean;
    thinking: boolean;
    chat_model: "gemini" | "my_ai";
    enabled: boolean;
    agent_tool: boolean;
    temperature: number;
    top_p: number;
    max_answer_tokens: number; // 0: no limit
    system_prompt: string;
    context_tokens: number; // 0: as many as the server's memory allows
}

// No secret ever comes back.
export interface ResearchConfigView extends ResearchChoices {
    has_kaggle_token: boolean;
    kaggle_token_hint: string;
    has_hf_token: boolean;
    has_server: boolean;
}

// An empty token removes the one that is there.
export type ConfigUpdate = Partial<ResearchChoices & { kaggle_token: string; hf_token: string }>;

export interface ResearchProgress {
    state: "off" | "starting" | "ready" | "error";
    message: string;
    log: string[];
    elapsed_secs: number;
    latency_ms: number | null;
    model: string | null;
    configured: boolean;
}

export interface ResearchTestResult {
    token_ok: boolean;
    username: string | null;
    kernel_status: string | null;
    server_ok: boolean;
    message: string;
}

export interface ChatMsg {
    role: "user" | "assistant";
    content: string;
}

export interface ResearchDelta {
    id: string;
    kind: "status" | "reasoning" | "content";
    text: string;
}

export interface ResearchSummary {
    seconds: number;
    tokens: number | null;
    reasoning_chars: number;
    thinking: boolean;
    cut_off: boolean;
}
