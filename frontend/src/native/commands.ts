import type {
    MeetingProfile,
    MeetingStatus,
    SavedSession,
    SessionSummary,
    TranscriptEntry,
} from "./meeting-records";
import type {
    ChatMsg,
    ConfigUpdate,
    ResearchConfigView,
    ResearchProgress,
    ResearchSummary,
    ResearchTestResult,
} from "./own-model";
import type {
    AgentApiInfo,
    AuthState,
    ChatReply,
    DirEntryInfo,
    DocxPreview,
    FileInfo,
    FoundEntries,
    MentionedFile,
    GitFileVersions,
    GitStatusEntry,
    GlassRect,
    GuardConfig,
    HistoryChanges,
    HistoryConversation,
    HistoryMessage,
    JobSummary,
    LinkInfo,
    LinkTask,
    MemoryEntry,
    MentionResult,
    NewerText,
    PtyInfo,
    SheetWindow,
    ShellInfo,
    QuillCapture,
    ShortcutInfo,
    ShownGuardConfig,
    SlideInfo,
    TextDraft,
    WindowPrefs,
    Skill,
} from "./records";

// Every command of the program, with its argument keys and what it answers. The table in the program is the
// truth; a test there compares names, keys and types with this list, so the form stays as it is: a command a
// row, its keys in one pair of braces. An answer is `unknown` until a view uses it and says what it is.
export interface Commands {
    // Window and run
    application_name(args: { program: string; windowClass: string }): string;
    agent_active_runs(): string[];
    agent_cancel(args: { source?: string }): void;
    agent_steer(args: { source?: string; text: string }): boolean;
    analytics_track(args: { name: string; params?: unknown }): void;
    get_cursor_position(): [number, number];
    note_unsent_text(args: { waits: boolean }): void;
    shortcuts_list(): ShortcutInfo[];
    stealth_get(): boolean;
    stealth_set(args: { enabled: boolean }): boolean;
    window_prefs_get(): WindowPrefs;
    window_prefs_set(args: { prefs: WindowPrefs }): WindowPrefs;

    // Account
    account_picture(): string | null;
    ensure_session(): AuthState;
    get_auth_state(): AuthState;
    sign_out(): void;

    // Chat, the Lens and the screen
    analyze_at_cursor(args: { userQuestion?: string; radius?: number; turnId?: string }): ChatReply;
    ask_about_hover(args: {
        question?: string;
        x: number;
        y: number;
        appName?: string;
        windowTitle?: string;
        elementText?: string;
        webSearch?: boolean;
        extraContext?: string;
        imageDataUrl?: string;
        targetHwnd?: number;
        turnId?: string;
    }): ChatReply;
    ask_at_cursor(): void;
    cancel_chat(args: { turnId: string }): void;
    cancel_google_signin(): void;
    capture_at_cursor(args: { radius?: number }): unknown;
    capture_region(args: { x: number; y: number; width: number; height: number }): unknown;
    capture_screen(): unknown;
    collapse_overlay(): void;
    copied_files(): string[];
    copy_text(args: { text: string }): void;
    delete_conversation(args: { id: string }): void;
    expand_overlay(args: { width?: number; height?: number }): void;
    get_ai_active(): boolean;
    get_backend_url(): string;
    get_conversation_messages(args: { id: string; limit?: number }): HistoryMessage[];
    get_conversations(args: { limit?: number }): HistoryConversation[];
    get_cursor_context(): unknown;
    get_history_changes(args: { since?: string }): HistoryChanges;
    get_history_stats(): unknown;
    get_mcp_servers(): string;
    hide_overlay(): void;
    install_kind(): string;
    new_conversation(): void;
    open_in_main(args: { conversationId?: string }): void;
    overlay_pill_size(args: { width: number; height: number }): void;
    project_notes_append(args: { project: string; title: string; text: string }): unknown;
    project_notes_read(args: { project: string }): unknown;
    quit_app(): void;
    resolve_mention(args: {
        kind: string;
        x?: number;
        y?: number;
        path?: string;
        targetHwnd?: number;
    }): MentionResult;
    send_chat(args: { text: string; imageDataUrl?: string; webSearch?: boolean; turnId?: string }): ChatReply;
    set_ai_active(args: { active: boolean }): boolean;
    set_backend_url(args: { url: string }): unknown;
    set_conversation_id(args: { id?: string }): void;
    set_mcp_servers(args: { json: string }): string;
    question_waits(args: { waits: boolean }): void;
    show_main_window(args?: { focus?: boolean }): void;
    sign_in_with_token(args: { accessToken: string }): AuthState;
    start_google_signin(): AuthState;
    test_backend(): unknown;
    toggle_ai_active(): boolean;
    update_download_page(): string;
    update_feed_version(): string;
    verify_session(): AuthState;

    // Agent runs
    agent_cancel_all(): number;
    // With `resume` it goes on with what was interrupted there, however long ago.
    agent_run(args: {
        task: string;
        x?: number;
        y?: number;
        source?: string;
        autonomous?: boolean;
        imageDataUrl?: string;
        targetHwnd?: number;
        live?: boolean;
        voice?: boolean;
        resume?: boolean;
    }): ChatReply;
    agent_can_resume(args: { source: string }): boolean;

    // Skills
    skill_delete(args: { name: string }): null;
    skill_save(args: { name: string; description: string; body: string; replaces?: string }): string;
    skills_list(): Skill[];

    // Safety
    agent_confirm(args: { requestId: string; approved: boolean }): boolean;
    guard_get(): ShownGuardConfig;
    guard_set(args: { config: GuardConfig }): GuardConfig;

    // What the agent keeps: jobs and memory
    agent_job_output(args: { jobId: string }): string;
    agent_job_stop(args: { jobId: string }): void;
    agent_jobs_list(): JobSummary[];
    agent_memory_clear(): number;
    agent_memory_forget(args: { id: string }): boolean;
    agent_memory_list(): MemoryEntry[];

    // Floating windows and writing
    copilot_agent_run(args: { task: string; project?: string }): { text: string };
    copilot_focus(): void;
    copilot_hide(): void;
    copilot_insert(args: { text: string; mode: string }): { completed: boolean };
    copilot_insert_cancel(): void;
    copilot_resize(args: { width: number; height: number }): void;
    copilot_show(): void;
    glass_set(args: { blur: boolean; rects: GlassRect[] }): unknown;
    memory_api(args: { method: string; path: string; body?: unknown }): unknown;
    quill_apply(args: { text: string; own?: boolean }): void;
    quill_hide(): void;
    quill_pending(): QuillCapture | null;
    window_frame(args: { dark: boolean }): boolean;
    writing_api(args: { method: string; path: string; body?: unknown }): unknown;

    // Meetings
    meeting_add_entry(args: { speaker: string; text: string }): TranscriptEntry;
    meeting_assist(args: {
        action: string;
        question?: string;
        includeScreen?: boolean;
        requestId?: string;
    }): { text: string; screen: string | null };
    meeting_clear(): void;
    meeting_context_append(args: { field: string; text: string }): MeetingProfile;
    meeting_get_profile(): MeetingProfile;
    meeting_research(args: { urls: string[] }): MeetingProfile;
    meeting_restore(args: { id: string }): { status: MeetingStatus; session: SavedSession };
    meeting_save_notes(args: { notes: string; includeTranscript: boolean }): string;
    meeting_set_profile(args: { profile: MeetingProfile }): void;
    meeting_start(args: {
        mode: string;
        captureMic: boolean;
        captureSystem: boolean;
        showBar?: boolean;
        resume?: boolean;
    }): MeetingStatus;
    meeting_status(): MeetingStatus;
    meeting_stop(): MeetingStatus;
    meeting_transcript(): TranscriptEntry[];
    meeting_what_is_missing(): string | null; // for words to be transcribed
    session_delete(args: { id: string }): void;
    session_get(args: { id: string }): SavedSession;
    session_list(): SessionSummary[];
    session_save(args: { id: string; session: unknown }): void;

    // Browser link and agent API
    agent_api_info(): AgentApiInfo;
    agent_api_new_token(): AgentApiInfo;
    agent_api_set(args: { enabled: boolean; allowDesktop: boolean }): AgentApiInfo;
    bridge_status(): { connected: boolean; port: number };
    link_cancel_task(args: { id: string }): void;
    link_clear_finished(): LinkTask[];
    link_info(): LinkInfo;
    link_new_pair_code(): LinkInfo;
    link_set_accept_tasks(args: { accept: boolean }): LinkInfo;
    link_tasks(): LinkTask[];
    zizo_file_save(args: { name: string; b64: string; dir?: string }): string;

    // My AI model
    research_cancel(args: { id: string }): void;
    research_chat(args: {
        id: string;
        messages: ChatMsg[];
        system?: string;
        thinking?: boolean;
    }): ResearchSummary;
    research_config_get(): ResearchConfigView;
    research_config_set(args: { update: ConfigUpdate }): ResearchConfigView;
    research_start(): ResearchProgress;
    research_status(): ResearchProgress;
    research_stop(): ResearchProgress;
    research_test(): ResearchTestResult;

    // Workspace
    doc_read_docx(args: { path: string }): DocxPreview;
    doc_read_pptx(args: { path: string }): SlideInfo[];
    doc_read_sheet(args: { path: string; sheet?: string }): SheetWindow;
    editor_draft(): TextDraft | null;
    editor_keep_draft(args: { draft?: TextDraft }): void;
    editor_unsaved(args: { unsaved: boolean }): void;
    keep_text(args: { name: string; text?: string }): void;
    kept_texts(): Record<string, string>;
    terminal_focused(args: { focused: boolean }): void;
    fs_create_dir(args: { path: string }): void;
    fs_create_file(args: { path: string }): void;
    fs_delete(args: { path: string }): void;
    fs_extract_text(args: { path: string }): string;
    fs_file_info(args: { path: string }): FileInfo;
    fs_mentioned_files(args: { paths: string[] }): MentionedFile[];
    fs_home_dir(): string;
    fs_list_dir(args: { path: string }): DirEntryInfo[];
    fs_open_default(args: { path: string }): void;
    fs_parent_dir(args: { path: string }): string | null;
    fs_read_data_url(args: { path: string }): string;
    fs_read_newer_text(args: { path: string; length: number; sum: number }): NewerText;
    fs_read_text_file(args: { path: string }): string;
    fs_rename(args: { from: string; to: string }): void;
    fs_reveal(args: { path: string }): void;
    fs_search_files(args: { root: string; query: string; limit?: number }): FoundEntries;
    fs_write_base64(args: { path: string; b64: string }): void;
    fs_write_text_file(args: { path: string; content: string }): void;
    git_new_entries(args: { folder: string }): string[];
    git_diff_file(args: { repoPath: string; filePath: string }): string;
    git_file_versions(args: { repoPath: string; filePath: string }): GitFileVersions;
    git_status(args: { repoPath: string }): GitStatusEntry[];
    pty_busy(args: { ids: string[] }): Record<string, boolean>;
    pty_info(): PtyInfo;
    pty_kill(args: { id: string }): void;
    pty_pause(args: { id: string; paused: boolean }): void;
    pty_resize(args: { id: string; cols: number; rows: number }): void;
    pty_spawn(args: { id: string; cwd?: string; cols: number; rows: number; shell?: string }): ShellInfo;
    pty_write(args: { id: string; data: string }): void;
}

interface DialogOptions {
    title?: string;
    defaultPath?: string;
    filters?: { name: string; extensions: string[] }[];
}

type Direction = "North" | "NorthEast" | "East" | "SouthEast" | "South" | "SouthWest" | "West" | "NorthWest";

// What the window shell itself does for the window that calls.
export interface ShellCommands {
    "plugin:app|version"(): string;
    "plugin:dialog|open"(args: DialogOptions & { multiple: true; directory?: boolean }): string[] | null;
    "plugin:dialog|save"(args: DialogOptions): string | null;
    "plugin:opener|open_url"(args: { url: string }): void;
    "plugin:process|restart"(): void;
    "plugin:updater|check"(): { version: string; notes: string } | null;
    "plugin:updater|download_and_install"(): void; // tells "update-progress" meanwhile
    "plugin:window|close"(): void;
    "plugin:window|hide"(): void;
    "plugin:window|internal_toggle_maximize"(): void;
    "plugin:window|is_maximized"(): boolean;
    "plugin:window|minimize"(): void;
    "plugin:window|set_focus"(): void;
    "plugin:window|start_dragging"(): void;
    "plugin:window|start_resize_dragging"(args: { value: Direction }): void;
    "plugin:window|toggle_maximize"(): void;
}
