import type { Shell } from "../src/native/shell";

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

const answers: Record<string, (args: any) => unknown> = {
    "plugin:app|version": () => "0.2.26",
    "plugin:window|is_maximized": () => false,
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
    guard_get: () => guard,
    guard_set: ({ config }) => (guard = config),
    set_conversation_id: () => null,
    send_chat: async ({ text }) => {
        await new Promise((done) => setTimeout(done, 800));
        return { text: `You said: ${text}`, conversation_id: null };
    },
    window_frame: () => false,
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
