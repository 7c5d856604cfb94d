import type { LinkTask } from "../../../native/records";
import { taskOf } from "../../../run/runs";
import { openTabs, runOf, type Tab } from "../tabs";

export const tabOfRun = (run: string): Tab | undefined =>
    openTabs().find(({ id, view }) => view === "chat" && runOf(id) === run);

const origins: [RegExp, string][] = [
    [/^browser:/, "A task from the browser"],
    [/^api:/, "Another program's task"],
    [/^overlay\b/, "A task from the Lens"],
    [/^copilot$/, "A task from the Pilot bar"],
    [/^sub:/, "A part of a task"],
];

// In their own words, by the runs that carry them out.
const fromTheBrowser = new Map<string, string>();

export function rememberTask({ id, direction, title }: LinkTask) {
    if (direction === "from_browser") fromTheBrowser.set(`browser:${id}`, title);
}

// Of a run that has no tab.
export function originOf(run: string): string {
    const origin = origins.find(([source]) => source.test(run))?.[1] ?? "A task";
    const task = fromTheBrowser.get(run) ?? taskOf(run)?.trim().split("\n")[0]!.slice(0, 120);
    return task ? `${origin}: “${task}”` : origin;
}
