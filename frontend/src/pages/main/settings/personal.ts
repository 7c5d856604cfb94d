import { useEffect } from "react";

import { invoke, sentence } from "../../../native/shell";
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
const missing = new Store<string | null>(null); // why it could not be had
let saving = Promise.resolve();

const ask = (method: string, path: string, body?: object) =>
    invoke("memory_api", { method, path, body }) as Promise<any>;

async function load() {
    const [{ profile }, { enabled }, { memories }] = await Promise.all([
        ask("GET", "/api/profile"),
        ask("GET", "/api/memory-settings"),
        ask("GET", "/api/memory"),
    ]);
    personal.set({
        profile: typeof profile === "string" ? { about: profile } : (profile ?? {}),
        remembers: enabled === true,
        memories: Array.isArray(memories) ? memories : [],
    });
}

// After what is still being saved, or that would seem lost.
export function loadPersonal() {
    missing.set(null);
    saving = saving.then(load).catch((failure) => missing.set(sentence(failure)));
}

export const useWhyNotPersonal = (): string | null => missing.use();

// Shown at once, saved in order. What could not be saved shows again as it was.
function change(shown: Partial<Personal>, save: () => Promise<unknown>) {
    personal.set({ ...personal.get()!, ...shown });
    saving = saving.then(save).then(
        () => {},
        (failure) => {
            tellFailure(failure);
            return load().catch(tellFailure);
        },
    );
}

export function changeProfile(edit: Profile) {
    const profile = { ...personal.get()!.profile, ...edit };
    change({ profile }, () => ask("PUT", "/api/profile", { profile }));
}

export function setRemembers(remembers: boolean) {
    change({ remembers }, () => ask("PUT", "/api/memory-settings", { enabled: remembers }));
}

export function addMemory(text: string) {
    change({}, async () => {
        await ask("POST", "/api/memory", { text });
        await load();
    });
}

export function changeMemory({ id }: Memory, text: string | null) {
    const path = `/api/memory/${encodeURIComponent(id)}`;
    const memories = personal
        .get()!
        .memories.flatMap((memory) => (memory.id !== id ? [memory] : text === null ? [] : [{ id, text }]));
    change({ memories }, () => (text === null ? ask("DELETE", path) : ask("PUT", path, { text })));
}

export function forgetAll() {
    change({ memories: [] }, () => ask("DELETE", "/api/memory"));
}

// Null until the backend has answered, and for nobody.
export function usePersonal(user: string | undefined): Personal | null {
    useEffect(() => {
        personal.set(null);
        if (user !== undefined) loadPersonal();
    }, [user]);
    return personal.use();
}
