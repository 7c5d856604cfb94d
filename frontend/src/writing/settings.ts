// What the user has told the checker. It lies in local storage, where Quill and the main window both find it.
import { Store } from "../ui/store";

export interface WritingSettings {
    enabled: boolean;
    picky: boolean;
    dictionary: string[]; // in lower case
    disabledRules: string[];
    ignored: string[]; // by ignoreKey
    pendingRemove: string[]; // words that are removed here, and that the backend may still hold
    prefsDirty: boolean; // the backend doesn't know `picky` and `disabledRules` yet
    account: string; // whose words these are; empty until somebody has signed in
}

const key = "vedid-av-quill";

export const textsIn = (value: unknown): string[] =>
    Array.isArray(value) ? value.filter((each) => typeof each === "string") : [];

function parsed(json: string | null): Partial<Record<keyof WritingSettings, unknown>> {
    try {
        return JSON.parse(json ?? "") ?? {};
    } catch {
        return {};
    }
}

// From the storage itself: another window may have written a moment ago.
export function readSettings(place = key): WritingSettings {
    const stored = parsed(localStorage.getItem(place));
    return {
        enabled: stored.enabled !== false,
        picky: stored.picky === true,
        dictionary: textsIn(stored.dictionary),
        disabledRules: textsIn(stored.disabledRules),
        ignored: textsIn(stored.ignored),
        pendingRemove: textsIn(stored.pendingRemove),
        prefsDirty: stored.prefsDirty === true,
        account: typeof stored.account === "string" ? stored.account : "",
    };
}

export const writingSettings = new Store(readSettings());
addEventListener("storage", (event) => (event.key ?? key) === key && writingSettings.set(readSettings()));

export function updateSettings(change: (now: WritingSettings) => Partial<WritingSettings>) {
    const now = readSettings();
    const changed = { ...now, ...change(now) };
    if (JSON.stringify(changed) === JSON.stringify(now)) return;
    localStorage.setItem(key, JSON.stringify(changed));
    writingSettings.set(changed);
}

// What the last user has told the checker stays theirs, and is put aside until they come back.
export function belongTo(account: string) {
    const placeOf = (id: string) => `${key}:${id}`;
    updateSettings((last) => {
        if (last.account === account || !last.account) return { account };
        localStorage.setItem(placeOf(last.account), JSON.stringify(last));
        return { ...readSettings(placeOf(account)), enabled: last.enabled, account };
    });
}

const including = (all: string[], one: string) => (all.includes(one) ? all : [...all, one]);
const without = (all: string[], one: string) => all.filter((each) => each !== one);

export const setEnabled = (enabled: boolean) => updateSettings(() => ({ enabled }));
export const setPicky = (picky: boolean) => updateSettings(() => ({ picky, prefsDirty: true }));
export const ignoreIssue = (key: string) =>
    updateSettings(({ ignored }) => ({ ignored: including(ignored, key) }));
export const forgetIgnored = () => updateSettings(() => ({ ignored: [] }));

export function setRuleEnabled(id: string, enabled: boolean) {
    updateSettings(({ disabledRules }) => ({
        disabledRules: (enabled ? without : including)(disabledRules, id),
        prefsDirty: true,
    }));
}

export function addWord(written: string) {
    const word = written.trim().toLowerCase();
    if (!word) return;
    updateSettings(({ dictionary, pendingRemove }) => ({
        dictionary: including(dictionary, word),
        pendingRemove: without(pendingRemove, word),
    }));
}

export function removeWord(word: string) {
    updateSettings(({ dictionary, pendingRemove }) => ({
        dictionary: without(dictionary, word),
        pendingRemove: including(pendingRemove, word),
    }));
}
