import { invoke } from "../../../native/shell";
import { keepText, keptText } from "../../../ui/kept-text";
import { activeProject } from "./projects";

const key = "vedid-av-files-from";

// The next file mostly lies where the last one did.
export async function askForFiles(title: string): Promise<readonly string[]> {
    const defaultPath = keptText(key) ?? activeProject.get();
    const paths = (await invoke("plugin:dialog|open", { title, multiple: true, defaultPath })) ?? [];
    if (paths[0]) keepText(key, paths[0].replace(/[^/]*$/, "")); // with its "/" it names no file if it is gone
    return paths;
}
