import type { Commands, ShellCommands } from "./commands";
import type { Events } from "./events";

// The road between a page and the program. The window shell gives each of our pages one global object; everything
// here only adds the types.
export interface Shell {
    invoke(command: string, args?: object): Promise<unknown>;
    listen(event: string, handler: (payload: unknown) => void): Promise<() => void>;
    emitTo(label: string, event: string, payload?: unknown): Promise<unknown>;
    assetUrl(path: string): string;
}

declare global {
    interface Window {
        shell: Shell;
    }
}

type All = Commands & ShellCommands;
// A key that may be left out may as well be null.
type Given<Args> = { [Key in keyof Args]: undefined extends Args[Key] ? Args[Key] | null : Args[Key] };
type Arguments<Name extends keyof All, Taken = Parameters<All[Name]>> = Taken extends [infer Args]
    ? [Given<Args>]
    : Taken;

// Answers what the command answers. What fails is rejected with one sentence, to be shown as it is: a plain string, or an
// Error that has a kind too.
export function invoke<Name extends keyof All>(
    command: Name,
    ...args: Extract<Arguments<Name>, unknown[]>
): Promise<ReturnType<All[Name]>> {
    return window.shell.invoke(command, (args as [object?])[0]) as Promise<ReturnType<All[Name]>>;
}

// Resolves with the function that ends the listening.
export function listen<Name extends keyof Events>(
    event: Name,
    handler: (payload: Events[Name]) => void,
): Promise<() => void> {
    return window.shell.listen(event, handler as (payload: unknown) => void);
}

export type WindowLabel = "main" | "overlay" | "copilot" | "quill" | "shield";

export function emitTo<Name extends keyof Events>(label: WindowLabel, event: Name, payload: Events[Name]) {
    return window.shell.emitTo(label, event, payload);
}

// Where a page finds a file of this computer, for pictures, sound and video.
export function assetUrl(path: string): string {
    return window.shell.assetUrl(path);
}

// A rule forbids it as it was asked: there may be another way.
export const isRefused = (failure: unknown): boolean =>
    failure instanceof Error && "kind" in failure && failure.kind === "refused";

// The sentence for whatever a call was rejected with.
export function sentence(failure: unknown): string {
    if (typeof failure === "string") return failure;
    return failure instanceof Error ? failure.message : "Something went wrong inside Zuze Vuvurar.";
}
