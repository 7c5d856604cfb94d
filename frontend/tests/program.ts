import { act } from "@testing-library/react";
import { afterEach, beforeEach, vi } from "vitest";

import type { Commands, ShellCommands } from "../src/native/commands";
import type { Events } from "../src/native/events";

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
            emitTo: async () => null,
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

// What jsdom lacks and every page uses.
export function prepareWindow() {
    beforeEach(() => {
        localStorage.clear();
        document.body.innerHTML = '<div id="page"></div>';
        window.matchMedia = vi.fn((media) =>
            Object.assign(new EventTarget(), { media, matches: false }),
        ) as never;
        Element.prototype.scrollIntoView = () => {};
    });
    afterEach(() => vi.resetModules());
}
