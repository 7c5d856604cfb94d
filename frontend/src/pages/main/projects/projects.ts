import { keepText, keptText } from "../../../ui/kept-text";
import { Store } from "../../../ui/store";

// A project is a folder that the user works in. All windows read these; the main window changes them.
const activeKey = "vedid-av-active-project";
const allKey = "vedid-av-projects";

const stored = () => JSON.parse(keptText(allKey) ?? "[]") as string[];

export const projects = new Store<readonly string[]>(stored()); // the one used last comes first
export const activeProject = new Store(keptText(activeKey));

addEventListener("storage", ({ key }) => {
    if (key === allKey) projects.set(stored());
    if (key === activeKey) activeProject.set(keptText(activeKey));
});

function keep(folders: readonly string[]) {
    keepText(allKey, JSON.stringify(folders));
    projects.set(folders);
}

export function chooseProject(folder: string | null) {
    keepText(activeKey, folder);
    if (folder !== null && projects.get()[0] !== folder)
        keep([folder, ...projects.get().filter((other) => other !== folder)]);
    activeProject.set(folder);
}

// The folder itself stays as it is.
export function forgetProject(folder: string) {
    if (activeProject.get() === folder) chooseProject(null);
    keep(projects.get().filter((other) => other !== folder));
}

export const projectName = (folder: string): string => folder.split("/").filter(Boolean).at(-1) ?? folder;

// The agent reads its project from the beginning of its task.
export const inProject = (folder: string | null, task: string): string =>
    folder
        ? `[Project folder: ${folder} - work inside this folder and use absolute paths under it for files and shell commands.]\n\n${task}`
        : task;
