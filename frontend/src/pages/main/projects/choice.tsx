import { Folder, FolderPlus } from "lucide-react";

import { invoke } from "../../../native/shell";
import { MenuButton, type MenuEntry } from "../../../ui/menu";
import { tellFailure } from "../../../ui/notices";
import { changeTab, openTabs, shownTab, watchTabs } from "../tabs";
import { chooseProject, projectName, projects } from "./projects";

export const projectOf = (tab: number): string | null =>
    openTabs().find(({ id }) => id === tab)?.project ?? null;

// The active project, which the dock and the Lens go by, is that of the chat in front.
let inFront = shownTab()?.id;
watchTabs(() => {
    const tab = shownTab();
    if (tab?.id === inFront) return;
    inFront = tab?.id;
    if (tab?.project !== undefined) chooseProject(tab.project);
});

// Null: the user has chosen none.
export async function askForFolder(): Promise<string | null> {
    const asked = invoke("plugin:dialog|open", {
        title: "Choose a project folder",
        directory: true,
        multiple: true,
    });
    return (await asked.catch(tellFailure))?.[0] ?? null;
}

// In the composer: where the agent works.
export function ProjectChoice({ tab, disabled }: { tab: number; disabled: boolean }) {
    const all = projects.use();
    const current = projectOf(tab);
    const choose = (project: string | null) => {
        changeTab(tab, { project });
        chooseProject(project);
    };
    const hasTwin = (folder: string) =>
        all.some((other) => other !== folder && projectName(other) === projectName(folder));
    const entries: MenuEntry[] = [
        ...all.map((folder) => ({
            name: hasTwin(folder) ? folder : projectName(folder),
            chosen: folder === current,
            choose: () => choose(folder),
        })),
        { name: "No project", chosen: current === null, choose: () => choose(null) },
        {
            name: "Choose a folder…",
            mark: <FolderPlus />,
            parted: true,
            choose: () => void askForFolder().then((folder) => folder && choose(folder)),
        },
    ];
    return (
        <MenuButton
            label="Project"
            entries={entries}
            disabled={disabled}
            data-tip={current ?? "The folder in which Zizo works"}
        >
            <Folder />
            <span className="clip">{current ? projectName(current) : "No project"}</span>
        </MenuButton>
    );
}
