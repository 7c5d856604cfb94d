import type { ShellInfo } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { Store } from "../../../../ui/store";
import { remembered } from "../../../../ui/remembered";
import { fold, unfold } from "../section";

export interface Session {
    id: string;
    folder: string;
    wanted: string | null; // the shell's id; none: the user's own
    starts: number; // one more starts it again
    shell?: ShellInfo; // once it runs
    ended?: string; // a sentence on why it doesn't
    unread?: boolean;
}

export const sessions = new Store<readonly Session[]>([]);
export const inFront = new Store<string | null>(null);
export const focusWanted = new Store(false); // by the one in front
const lastShell = remembered<string | null>("dock-shell", null);

// A page that was loaded again has lost the screens of its terminals, so their shells are ended.
const running = remembered<readonly string[]>("dock-terminals", []);
for (const id of running.get()) invoke("pty_kill", { id }).catch(() => {});
running.set([]);

function keep(all: readonly Session[]) {
    if (all.length !== sessions.get().length) running.set(all.map(({ id }) => id));
    sessions.set(all);
}

export function changeSession(id: string, change: Partial<Session>) {
    keep(sessions.get().map((session) => (session.id === id ? { ...session, ...change } : session)));
}

export function showSession(id: string) {
    inFront.set(id);
    focusWanted.set(true);
    unfold("terminals");
}

let last = Date.now();

export function addSession(folder: string, shell = lastShell.get()): string {
    const id = `terminal-${++last}`;
    lastShell.set(shell);
    keep([...sessions.get(), { id, folder, wanted: shell, starts: 1 }]);
    inFront.set(id);
    return id;
}

// Always a new one: nobody can tell what another would make of a line that we typed into it.
export const openInTerminal = (folder: string) => showSession(addSession(folder));

export function closeSession(id: string) {
    const at = sessions.get().findIndex((session) => session.id === id);
    const others = sessions.get().filter((session) => session.id !== id);
    const next = others[at] ?? others.at(-1);
    if (!next) fold("terminals");
    else if (inFront.get() === id) showSession(next.id);
    keep(others);
}

export async function isBusy(id: string): Promise<boolean> {
    return (await invoke("pty_busy", { ids: [id] }))[id] === true;
}

let ranProgram: Record<string, boolean> = {};

// For the lamps. A shell that loops runs nothing for a moment between two programs, so a lamp goes out at the second
// look that finds none.
export async function lookForPrograms(ids: string[]): Promise<Record<string, boolean>> {
    const [before, now] = [ranProgram, await invoke("pty_busy", { ids })];
    ranProgram = now;
    return Object.fromEntries(ids.map((id) => [id, now[id] || before[id] || false]));
}
