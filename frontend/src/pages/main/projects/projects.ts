import { Store } from "../../../ui/store";

// A project is a folder that the user works in. All windows read these; the main window changes them.
const activeKey = "vedid-av-active-project";
const allKey = "vedid-av-projects";

function stored(): string[] {
    try {
        const folders: unknown = JSON.parse(localStorage.getItem(allKey) ?? "[]");
        return Array.isArray(folders) ? folders.filter((folder) => typeof folder === "string") : [];
    } catch {
        return [];
    }
}

export const projects = new Store<readonly string[]>(stored()); // the one used last comes first
export const activeProject = new Store<string | null>(localStorage.getItem(activeKey) || null);

addEventListener("storage", ({ key }) => {
    if (key === allKey) projects.set(stored());
    if (key === activeKey) activeProject.set(localStorage.getItem(activeKey) || null);
});

function keep(folders: readonly string[]) {
    localStorage.setItem(allKey, JSON.stringify(folders));
    projects.set(folders);
}

export function chooseProject(folder: string | null) {
    if (folder === null) localStorage.removeItem(activeKey);
    else {
        localStorage.setItem(activeKey, folder);
        if (projects.get()[0] !== folder)
            keep([folder, ...projects.get().filter((other) => other !== folder)]);
    }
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
