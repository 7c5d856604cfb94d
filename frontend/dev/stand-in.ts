import type { AuthState } from "../src/native/records";
import type { Shell } from "../src/native/shell";
import { pretendedRuns } from "./pretended-run";

// Answers the pages in an ordinary browser, well enough to see them.
const prefs = {
    hide_from_taskbar: false,
    start_in_background: false,
    hide_from_screen_share: true,
    share_usage_stats: true,
    working_banner: "auto",
    banner_pos: null,
    lens_on: false,
};
const taken = "Another program uses this combination already.";
const shortcuts = [
    ["ask", "Zizo Lens: ask at cursor (anywhere)", "Ctrl+Shift+Space", null],
    ["lens", "Turn Zizo Lens on or off", "Ctrl+Shift+Q", null],
    ["capture", "Screenshot & analyze (in a call: solve what's on screen)", "Ctrl+Shift+S", taken],
    ["suggest", "Zizo Pilot: what should I say?", "Ctrl+Shift+Enter", null],
    ["pilot", "Show / hide the Pilot bar", "Ctrl+Shift+\\", null],
    ["quill", "Zizo Quill: check the text you are writing", "Ctrl+Alt+G", null],
    ["move", "Move the Pilot bar (while it is shown)", "Ctrl+Alt+Arrow keys", null],
] as const;

let guard = {
    mode: "standard",
    deny: ["~/private/*", "run_command:*git push*"],
    allow: ["run_command:npm test*"],
    pre_tool: [{ tool: "write_file | edit_file", command: "~/bin/check-license", timeout_seconds: 0 }],
    post_tool: [],
    unrestricted: false,
};

let learned = [
    ["global", "preference", "Invoices belong into Documents/Invoices, one folder a year", 2],
    ["global", "port", "The printer's page is on port 631", 1],
    [
        "/home/ana/shop",
        "command",
        "`pnpm test` works (cwd /home/ana/shop, exit 0, took 41s - pass timeout_seconds >= 82)",
        6,
    ],
    ["/home/ana/shop", "gotcha", "The tests need a running database: `docker compose up -d db` first", 1],
].map(([scope, kind, text, uses], index) => ({
    id: `m${index}`,
    scope,
    kind,
    text,
    uses,
    created: 0,
    updated: 0,
}));

const user = { id: "1", name: "Ana Berg", email: "ana@example.org", picture: null, plan: "Free" };
let session: AuthState = { signed_in: true, user };

const ago = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
const titles = [
    ["Supplier invoices", 0, null],
    ["Back up the laptop", 0, null],
    ["What the new lease changes", 0, "extension"],
    ["Four days in Lisbon", 1, "web"],
    ["Why the printer drops jobs", 1, null],
    ["Slides for the budget talk", 6, "web"],
    ["Dinners without nuts", 40, null],
] as const;
const conversations = titles.map(([title, days, app], index) => ({
    id: `c${index}`,
    title,
    created_at: ago(days),
    updated_at: ago(days),
    message_count: 2,
    app,
    kind: null,
}));

const job = {
    job_id: "j1a2b3",
    name: "dev server",
    command: "npm run dev -- --port 5173",
    cwd: "/home/ana/shop",
    pid: 4711,
    running: true,
    exit_code: null as number | null,
    seconds: 340,
    source: "main:1",
    unread_bytes: 0,
};
const jobs = [
    job,
    {
        ...job,
        job_id: "j2",
        name: "build",
        command: "make -j8 all",
        running: false,
        exit_code: 2,
        seconds: 95,
    },
    { ...job, job_id: "j3", name: "npm", command: "npm install", running: false, exit_code: 0, seconds: 95 },
];

const answer = `# Three of 38 invoices do not match

The other 35 are paid in full. In total you have paid **285.80 €** too much.

| Invoice | Supplier | Invoiced | Paid | Difference |
|---|---|---|---|---|
| 2041 | Northside Print | 1,240.50 | 1,204.50 | −36.00 |
| 2017 | Harbour Paper | 418.00 | 836.00 | +418.00 |

## What happened

- 2041: two digits were swapped when the transfer was typed.
- 2017 was paid twice, on 4 and 11 August. See [the bank](https://example.org).

1. Take \`match.py\`.
2. Run it:

\`\`\`shell
# compares every PDF in the folder with the bank export
python3 match.py --invoices 2026/Q4 --bank bank-q4.csv
\`\`\`

The swap of two digits $a$ and $b$ is always a multiple of nine: $$10a + b - (10b + a) = 9(a - b)$$

\`\`\`mermaid
flowchart LR
    Invoice --> Bank{Paid?}
    Bank -->|yes| Done
    Bank -->|no| Letter
\`\`\`

> Nothing leaves this computer.
`;

const answers: Record<string, (args: any) => unknown> = {
    "plugin:app|version": () => "0.2.26",
    "plugin:window|is_maximized": () => false,
    get_ai_active: () => prefs.lens_on,
    set_ai_active: ({ active }) => {
        announce("ai-state", active);
        return (prefs.lens_on = active);
    },
    window_prefs_get: () => prefs,
    window_prefs_set: (args) => {
        Object.assign(prefs, args.prefs);
        announce("window-prefs", { ...prefs });
        return { ...prefs };
    },
    shortcuts_list: () =>
        shortcuts.map(([id, label, display, error]) => ({
            id,
            label,
            combo: display,
            display,
            available: !error,
            error,
        })),
    agent_jobs_list: () => jobs.map((each) => ({ ...each })),
    agent_job_output: () => "VITE v6.0.0  ready in 320 ms\n\n  Local:   http://localhost:5173/\n",
    agent_job_stop: ({ jobId }) =>
        void Object.assign(jobs.find((each) => each.job_id === jobId)!, { running: false, exit_code: -1 }),
    guard_get: () => guard,
    guard_set: ({ config }) => (guard = config),
    link_tasks: () => [],
    link_info: () => ({ connected: false, port: 47821, pair_code: "1A2B-3C4D-5E6F", accept_tasks: true }),
    agent_api_info: () => ({
        enabled: true,
        running: true,
        url: "http://127.0.0.1:47830/mcp",
        token: "zizo_1a2b",
    }),
    agent_memory_list: () => learned,
    agent_memory_forget: ({ id }) => {
        learned = learned.filter((entry) => entry.id !== id);
        return true;
    },
    agent_memory_clear: () => learned.splice(0).length,
    ensure_session: () => session,
    get_auth_state: () => session,
    verify_session: () => session,
    start_google_signin: async () => {
        await new Promise((done) => setTimeout(done, 2000));
        return (session = { signed_in: true, user });
    },
    sign_out: () => void (session = { signed_in: false, user: null }),
    get_conversations: () => conversations,
    get_history_changes: () => ({ now: "", conversations: [], deleted: [] }),
    get_conversation_messages: ({ id }) => [
        { id: "1", role: "user", content: `What was ${id} about?`, created_at: ago(1) },
        { id: "2", role: "assistant", content: answer, created_at: ago(1) },
    ],
    delete_conversation: () => null,
    memory_api: ({ path }) =>
        path === "/api/memory"
            ? { memories: [{ id: "1", text: "My sister is called Ines" }] }
            : { profile: { name: "Ana" }, enabled: true },
    set_conversation_id: () => null,
    send_chat: async ({ text }) => {
        await new Promise((done) => setTimeout(done, 800));
        if (text === "fail") throw "Can't reach the server. Check your internet connection.";
        return { text: answer, conversation_id: "c0" };
    },
    research_config_get: () => null,
    window_frame: () => false,
    ...pretendedRuns((progress) => announce("agent-progress", progress)),
};

const listeners = new Map<string, Set<(payload: unknown) => void>>();

function announce(event: string, payload: unknown) {
    for (const handler of listeners.get(event) ?? []) handler(payload);
}

const shell: Shell = {
    async invoke(command, args) {
        console.debug(command, args);
        const answer = answers[command];
        if (!answer && command.startsWith("plugin:")) return null;
        if (!answer) throw `${command} needs the program; this is only its page.`;
        return answer(args);
    },
    async listen(event, handler) {
        if (!listeners.has(event)) listeners.set(event, new Set());
        listeners.get(event)!.add(handler);
        return () => listeners.get(event)!.delete(handler);
    },
    async emitTo(_label, event, payload) {
        announce(event, payload);
    },
    assetUrl: (path) => `/@fs${path}`,
};

Object.assign(window, { shell, announce });
