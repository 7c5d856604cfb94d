// Records that cross between pages and program, named and spelled as the program does.

export interface WindowPrefs {
    hide_from_taskbar: boolean;
    start_in_background: boolean;
    hide_from_screen_share: boolean;
    share_usage_stats: boolean;
    working_banner: "always" | "auto" | "never";
    banner_pos: [number, number] | null;
    lens_on: boolean;
}

export interface HoverPayload {
    x: number;
    y: number;
    context: { x: number; y: number; window_title: string; process_name: string; class_name: string };
    element: { name: string; value: string; role: string; container: string }; // empty where nothing is told
    hwnd: number; // 0: no window of another program
}

export interface MentionResult {
    kind: string;
    label: string;
    text: string | null;
    image_data_url: string | null;
}

export interface QuillCapture {
    text: string;
    scope: "selection" | "all";
    app: string; // the title of its window
    error: string | null;
}

export interface ShortcutInfo {
    id: string;
    label: string;
    combo: string;
    display: string;
    available: boolean;
    error: string | null;
}

// "answered": it has changed nothing. "fell_short": it has answered, but not done all of its work.
export type RunEnd = "done" | "answered" | "fell_short" | "stopped" | "unfinished" | "failed";
export type CallFailure = "failed" | "declined" | "refused"; // it went wrong, the user said no, or a rule did

export interface PlanProgress {
    titles: string[];
    done: number;
}

// `message` is there to be shown, and may hold anything that a model wrote. What happened stands in the other fields.
export interface AgentProgress {
    source: string;
    kind: string;
    message: string;
    request_id?: string;
    tool?: string;
    subject?: string; // all of a call's command, path or address
    folder?: string;
    risk?: string;
    risky_part?: string; // of the subject, where that is long
    change?: string; // in a file: lines with "+", "-" or "@" in front
    amount?: string; // what a call brought: "12 lines"
    wrote?: boolean; // it has ended, and may have changed files
    failure?: CallFailure;
    plan?: PlanProgress;
    remark?: "status" | "waits_for_user" | "heard" | "wrapping_up"; // of a "thinking" that is not the model's
    helpers?: string[]; // the names of the sub-agents that start now
    end?: RunEnd;
    still_running?: RunningJob[]; // after a stop
}

// What a stopped task has left running: a server, or a program in a window.
export interface RunningJob {
    job_id: string;
    name: string;
    command: string;
}

// Somebody has signed in or out, or a session has ended by itself.
export interface AuthChange extends AuthState {
    has_left: boolean; // what the last user had open is not for whoever comes now
}

export interface Skill {
    name: string;
    description: string;
    body: string;
    user: boolean; // else it is built in
}

export interface HookCfg {
    tool: string; // names joined by "|", or "*"
    command: string;
    timeout_seconds: number; // 0: the usual limit
}

export interface GuardConfig {
    mode: "standard" | "read_only" | "approve";
    deny: string[];
    allow: string[];
    pre_tool: HookCfg[];
    post_tool: HookCfg[];
    unrestricted: boolean;
}

export interface ShownGuardConfig extends GuardConfig {
    unreadable_file?: string; // the user's own settings lie there and do not hold
}

export interface LinkInfo {
    connected: boolean;
    paired: boolean; // the current browser
    port: number; // 0: none was free
    pair_code: string;
    accept_tasks: boolean;
    via: "code" | "account" | null;
    browsers: number;
}

export interface LinkTask {
    id: string;
    direction: "from_browser" | "to_browser";
    title: string;
    status: "queued" | "running" | "waiting" | "stalled" | "done" | "failed" | "cancelled";
    steps: { kind: string; message: string; at_ms: number }[];
    started_ms: number;
    updated_ms: number;
    result: string | null;
    error: string | null;
    queue_position: number | null;
}

export interface AgentApiInfo {
    enabled: boolean;
    allow_desktop: boolean;
    url: string;
    token: string;
    running: boolean; // it has a port
}

export interface JobSummary {
    job_id: string;
    name: string;
    command: string;
    cwd: string;
    pid: number;
    running: boolean;
    exit_code: number | null; // -1 when it was stopped
    seconds: number; // since its start
    source: string; // the run that started it
    unread_bytes: number;
}

// What the agent found out while it worked.
export interface MemoryEntry {
    id: string;
    scope: string; // "global", or the folder of a project
    kind: string; // "port", "command", "backend", "gotcha", "preference" or "fact"
    text: string;
    uses: number; // how often it was found
    created: number; // Unix seconds
    updated: number;
    user?: string; // whose it is; else everybody's
    noted_while_reading?: string; // the page, mail or stranger's file that it may be from
}

export interface AuthUser {
    id: string;
    email: string | null;
    name: string | null;
    picture: string | null;
    plan: string | null;
}

export interface AuthState {
    signed_in: boolean;
    user: AuthUser | null;
}

export interface HistoryConversation {
    id: string;
    title: string | null;
    created_at: string | null;
    updated_at: string | null;
    message_count: number | null;
    app: string | null; // where it began: "extension" is the browser, "web" the web
    kind: string | null;
}

export interface HistoryMessage {
    id: string;
    role: string;
    content: string;
    created_at: string | null;
}

export interface HistoryChanges {
    now: string; // to be given as `since` the next time
    conversations: HistoryConversation[];
    deleted: string[];
}

export interface DirEntryInfo {
    name: string;
    path: string;
    is_dir: boolean;
}

export interface FoundEntries {
    entries: DirEntryInfo[];
    gave_up: boolean; // before it had looked at all
}

export interface MentionedFile {
    written: string;
    path: string;
    is_dir: boolean;
    is_own: boolean; // the user's, and not the system's
    size: number;
}

export interface FileInfo {
    size: number;
    modified: number; // another one for each time that it was written
    kind: "image" | "pdf" | "docx" | "pptx" | "sheet" | "audio" | "video" | "text" | "binary";
    crlf: boolean;
}

export interface NewerText {
    grown: boolean; // what was known stands there still, and this follows it; else it is the whole
    text: string;
    missing: boolean; // there is no such file
}

// What was typed in the dock's editor and not saved.
export interface TextDraft {
    path: string;
    text: string;
    line_end: string;
    began: number; // the checksum of the file's text that it began from
}

export interface GitStatusEntry {
    path: string; // as git prints it: from the repository's top, perhaps quoted, a rename as "old -> new"
    status: string;
    additions: number;
    deletions: number;
}

export interface GitFileVersions {
    head: string | null;
    working: string | null;
    path: string;
    binary: boolean;
}

export interface ShellInfo {
    id: string;
    label: string;
    kind: "bash" | "powershell";
    program: string;
}

export interface PtyInfo {
    shells: ShellInfo[];
    os: string;
    windowsBuild: number;
}

export interface DocxPreview {
    html: string; // a fragment with the classes docx-table, docx-link and docx-missing
    words: number;
    truncated: boolean;
}

export interface SlideLine {
    text: string;
    level: number;
}

export interface SlideInfo {
    number: number;
    title: string | null;
    lines: SlideLine[];
    notes: string | null;
    images: number;
}

export interface SheetWindow {
    sheets: string[];
    sheet: string;
    rows: string[][];
    first_row: number;
    first_col: number;
    total_rows: number;
    total_cols: number;
    truncated: boolean;
}

export interface ChatReply {
    text: string;
    conversation_id: string | null;
}

// Until the history has a chat, it goes by an id of the program's, or by that of its run.
export interface MovedConversation {
    earlier: string;
    now: string;
}

// Said in full by the views that come to use them.
export type GlassRect = object;
