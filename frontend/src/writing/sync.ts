// Keeps the user's words and preferences the same on all their devices. The user goes on meanwhile, so each answer
// is merged into the settings as they are when it comes. What fails stays to be done, and nobody is told.
import { invoke, listen } from "../native/shell";
import { askingAsNow, nextUser } from "../native/user";
import {
    belongTo,
    readSettings,
    textsIn,
    updateSettings,
    type WritingSettings,
    writingSettings,
} from "./settings";

const dictionaryPath = "/api/writing/dictionary";
const prefsPath = "/api/writing/prefs";

type Ask = (method: string, path: string, body?: unknown) => Promise<unknown>;

function asNow(): Ask {
    const invoke = askingAsNow();
    return (method, path, body) => invoke("writing_api", { method, path, body });
}

const succeeds = (request: Promise<unknown>) =>
    request.then(
        () => true,
        () => false,
    );

async function syncDictionary(ask: Ask) {
    const { words } = (await ask("GET", dictionaryPath)) as { words: { word?: unknown }[] };
    const theirs = new Set(textsIn(words.map(({ word }) => word)).map((word) => word.toLowerCase()));

    const removed = new Set<string>();
    for (const word of readSettings().pendingRemove) {
        if (
            theirs.has(word) &&
            !(await succeeds(ask("DELETE", `${dictionaryPath}/${encodeURIComponent(word)}`)))
        )
            continue;
        theirs.delete(word);
        removed.add(word);
    }
    const missing = readSettings().dictionary.filter((word) => !theirs.has(word));
    if (missing.length > 0) await succeeds(ask("POST", dictionaryPath, { words: missing }));

    updateSettings((now) => {
        const pendingRemove = now.pendingRemove.filter(
            (word) => !removed.has(word) || missing.includes(word),
        );
        const all = new Set([...now.dictionary, ...theirs]);
        return { pendingRemove, dictionary: [...all].filter((word) => !pendingRemove.includes(word)).sort() };
    });
}

const prefsOf = ({ picky, disabledRules }: WritingSettings) => ({ picky, disabledRules });

async function sendPrefs(ask: Ask) {
    const sent = prefsOf(readSettings());
    await ask("PUT", prefsPath, sent);
    updateSettings((now) => ({ prefsDirty: JSON.stringify(prefsOf(now)) !== JSON.stringify(sent) }));
}

async function fetchPrefs(ask: Ask) {
    const { prefs } = (await ask("GET", prefsPath)) as {
        prefs: { picky?: unknown; disabledRules?: unknown };
    };
    updateSettings((now) => {
        if (now.prefsDirty) return {};
        return {
            picky: typeof prefs.picky === "boolean" ? prefs.picky : now.picky,
            disabledRules: Array.isArray(prefs.disabledRules)
                ? textsIn(prefs.disabledRules)
                : now.disabledRules,
        };
    });
}

let queue: Promise<unknown> = Promise.resolve();

// One at a time.
export function syncSettings(): Promise<unknown> {
    return (queue = queue.then(async () => {
        const ask = asNow();
        const { user } = await invoke("get_auth_state").catch(() => ({ user: null }));
        if (!user) return;
        belongTo(user.id);
        await succeeds(syncDictionary(ask));
        await succeeds(readSettings().prefsDirty ? sendPrefs(ask) : fetchPrefs(ask));
    }));
}

// By Quill's page alone, which is always there and hears of the main window's changes too. What a run has stored
// leads to one more, which finds nothing to do.
export function keepSettingsInSync() {
    let soon: number | undefined;
    writingSettings.watch(() => {
        clearTimeout(soon);
        soon = window.setTimeout(syncSettings, 2000);
    });
    addEventListener("online", syncSettings);
    void listen("auth-changed", ({ has_left }) => {
        if (has_left) nextUser();
        void syncSettings();
    });
    setInterval(syncSettings, 300_000);
    void syncSettings();
}
