import { useEffect } from "react";

import { sentence } from "../../../native/shell";
import { askingAsNow, presentUser } from "../../../native/user";
import { Changes } from "../../../ui/changes";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";

// What the user's account knows about him, for the answers.

export interface Profile {
    name?: string;
    about?: string;
    style?: string; // how he likes his answers
}

export interface Memory {
    id: string;
    text: string;
}

interface Personal {
    profile: Profile;
    remembers: boolean;
    memories: readonly Memory[];
}

const personal = new Store<Personal | null>(null);
const changes = new Changes<Profile>("unsent-profile");
let owner = "";
const missing = new Store<string | null>(null); // why it could not be had
let saving = Promise.resolve();

type Ask = (method: string, path: string, body?: object) => Promise<any>;

function asNow(): Ask {
    const invoke = askingAsNow();
    return (method, path, body) => invoke("memory_api", { method, path, body });
}

async function load(ask: Ask) {
    const [{ profile }, { enabled }, { memories }] = await Promise.all([
        ask("GET", "/api/profile"),
        ask("GET", "/api/memory-settings"),
        ask("GET", "/api/memory"),
    ]);
    personal.set({
        profile: { ...(typeof profile === "string" ? { about: profile } : profile), ...changes.of(owner) },
        remembers: enabled === true,
        memories: Array.isArray(memories) ? memories : [],
    });
}

// After what is still being saved, or that would seem lost.
export function loadPersonal() {
    missing.set(null);
    const ask = asNow();
    saving = saving
        .then(() => load(ask))
        .then(
            () => void (changes.of(owner) && changeProfile({})),
            (failure) => missing.set(sentence(failure)),
        );
}

export const useWhyNotPersonal = (): string | null => missing.use();

// Shown at once, saved in order. What could not be saved shows again as it was, except what he has written of himself.
function change(shown: Partial<Personal>, save: (ask: Ask) => Promise<unknown>) {
    const ask = asNow();
    const user = presentUser();
    personal.set({ ...personal.get()!, ...shown });
    const saved = saving.then(() => save(ask));
    saving = saved.then(
        () => {},
        (failure) => {
            if (user !== presentUser()) return;
            tellFailure(failure);
            return load(ask).catch(tellFailure);
        },
    );
    return saved;
}

export function changeProfile(edit: Profile) {
    const profile = { ...personal.get()!.profile, ...edit };
    const taken = changes.add(owner, edit);
    change({ profile }, (ask) => ask("PUT", "/api/profile", { profile }).then(taken));
}

export function setRemembers(remembers: boolean) {
    change({ remembers }, (ask) => ask("PUT", "/api/memory-settings", { enabled: remembers }));
}

export function addMemory(text: string) {
    return change({}, async (ask) => {
        await ask("POST", "/api/memory", { text });
        await load(ask).catch(tellFailure);
    });
}

export function changeMemory({ id }: Memory, text: string | null) {
    const path = `/api/memory/${encodeURIComponent(id)}`;
    const memories = personal
        .get()!
        .memories.flatMap((memory) => (memory.id !== id ? [memory] : text === null ? [] : [{ id, text }]));
    return change({ memories }, (ask) => (text === null ? ask("DELETE", path) : ask("PUT", path, { text })));
}

export function forgetAll() {
    change({ memories: [] }, (ask) => ask("DELETE", "/api/memory"));
}

// Null until the backend has answered, and for nobody.
export function usePersonal(user: string | undefined): Personal | null {
    useEffect(() => {
        owner = user ?? "";
        personal.set(null);
        if (user !== undefined) loadPersonal();
    }, [user]);
    return personal.use();
}
