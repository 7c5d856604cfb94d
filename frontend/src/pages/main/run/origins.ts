import { openTabs, type Tab } from "../tabs";
import { runOf } from "./tasks";

export const tabOfRun = (run: string): Tab | undefined =>
    openTabs().find(({ id, view }) => view === "chat" && runOf(id) === run);

const origins: [RegExp, string][] = [
    [/^browser:/, "A task from the browser"],
    [/^api:/, "Another program's task"],
    [/^overlay\b/, "A task from the Lens"],
    [/^copilot$/, "A task from the Pilot bar"],
    [/^sub:/, "A part of a task"],
];

// Of a run that has no tab.
export const originOf = (run: string): string =>
    origins.find(([source]) => source.test(run))?.[1] ?? "A task";
