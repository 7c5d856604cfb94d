import { act, configure } from "@testing-library/react";
import { afterEach, beforeEach, vi } from "vitest";

import type { Commands, ShellCommands } from "../src/native/commands";
import type { Events } from "../src/native/events";
import type { MeetingStatus } from "../src/native/meeting-records";

configure({ asyncUtilTimeout: 20_000 }); // nothing waits so long unless something is wrong

type All = Commands & ShellCommands;
type Answers = {
    [Name in keyof All]?: (
        args: Parameters<All[Name]>[0],
    ) => ReturnType<All[Name]> | Promise<ReturnType<All[Name]>>;
};

// The program as the page under test sees it. A test says what it answers; everything else answers nothing.
export class Program {
    answers: Answers = {};
    readonly calls: [command: string, args?: object][] = [];
    readonly toldOthers: [window: string, event: string, payload?: unknown][] = [];
    private readonly handlers = new Map<string, Set<(payload: unknown) => void>>();

    constructor() {
        window.shell = {
            invoke: async (command, args) => {
                this.calls.push(args === undefined ? [command] : [command, args]);
                return this.answers[command as keyof All]?.(args as never) ?? null;
            },
            listen: async (event, handler) => {
                const handlers = this.handlers.get(event) ?? new Set();
                this.handlers.set(event, handlers.add(handler));
                return () => handlers.delete(handler);
            },
            emitTo: async (...told) => void this.toldOthers.push(told),
            assetUrl: (path) => path,
        };
    }

    emit<Name extends keyof Events>(event: Name, payload: Events[Name]) {
        act(() => this.handlers.get(event)?.forEach((handler) => handler(payload)));
    }

    called(command: keyof All): (object | undefined)[] {
        return this.calls.filter(([name]) => name === command).map(([, args]) => args);
    }
}

export const noCall: MeetingStatus = {
    live: false,
    mode: "",
    mic: false,
    system: false,
    started_at_ms: null,
    warning: null,
    streaming: false,
    resumable: false,
};

// For a user who is signed in and has no conversations yet.
export function signedIn(): Answers {
    const state = {
        signed_in: true,
        user: { id: "ana", name: "Ana", email: null, picture: null, plan: null },
    };
    return {
        "plugin:window|is_maximized": () => false,
        ensure_session: () => state,
        verify_session: () => state,
        get_auth_state: () => state,
        get_conversations: () => [],
        skills_list: () => [],
        meeting_status: () => noCall,
        meeting_transcript: () => [],
        get_history_changes: () => ({ now: "now", conversations: [], deleted: [] }),
    };
}

// A page that is gone does nothing more; else what it wanted to do later would reach the next test's program.
function endTimersWithTheirPage() {
    const start = globalThis.setTimeout;
    const started: ReturnType<typeof start>[] = [];
    globalThis.setTimeout = ((...given: Parameters<typeof start>) => {
        const timer = start(...given);
        started.push(timer);
        return timer;
    }) as typeof start;
    afterEach(() => started.splice(0).forEach(clearTimeout));
}

// What jsdom lacks and every page uses.
export function prepareWindow() {
    endTimersWithTheirPage();
    beforeEach(() => {
        localStorage.clear();
        sessionStorage.clear();
        document.body.innerHTML = '<div id="page"></div>';
        window.matchMedia = vi.fn((media) =>
            Object.assign(new EventTarget(), { media, matches: false }),
        ) as never;
        Element.prototype.scrollIntoView = () => {};
        document.elementFromPoint = () => null;
        window.IntersectionObserver = window.ResizeObserver = class {
            observe() {}
            disconnect() {}
        } as never;
        const before = new WeakMap<HTMLDialogElement, HTMLElement>();
        HTMLDialogElement.prototype.showModal = function () {
            before.set(this, document.activeElement as HTMLElement);
            this.open = true;
        };
        HTMLDialogElement.prototype.close = function () {
            this.open = false;
            before.get(this)?.focus();
        };
    });
    afterEach(() => vi.resetModules());
}
