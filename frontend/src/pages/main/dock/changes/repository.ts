import type { GitStatusEntry } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { type Fresh, useFresh } from "../fresh";
import { folderOf, joined } from "../paths";

export interface Change extends GitStatusEntry {
    name: string; // from the repository's top, as it is called now; a new folder ends in "/"
    word: string;
}

export interface Repository {
    top: string;
    changes: readonly Change[];
    wordFor(path: string): string | undefined;
}

// Git writes unusual names as C does, byte by byte.
function unquoted(path: string): string {
    if (!path.startsWith('"')) return path;
    const controls: Record<string, string> = {
        a: "\x07",
        b: "\b",
        f: "\f",
        n: "\n",
        r: "\r",
        t: "\t",
        v: "\v",
    };
    const bytes = (run: string) => Uint8Array.from(run.split("\\").slice(1), (octal) => parseInt(octal, 8));
    return path
        .slice(1, -1)
        .replace(/((?:\\[0-7]{3})+)|\\(.)/g, (_, run: string | undefined, letter: string) =>
            run ? new TextDecoder().decode(bytes(run)) : (controls[letter] ?? letter),
        );
}

function wordOf(status: string): string {
    if (/U|AA|DD/.test(status)) return "conflict";
    if (status.includes("D")) return "deleted";
    if (status.includes("R")) return "renamed";
    return /[?AC]/.test(status) ? "new" : "changed";
}

export function readChange(entry: GitStatusEntry): Change {
    const afterRename = entry.path.replace(/^(?:"(?:[^"\\]|\\.)*"|[^" ]+) -> /, "");
    return { ...entry, name: unquoted(afterRename), word: wordOf(entry.status) };
}

// Null: the folder is in no repository.
async function read(folder: string): Promise<Repository | null> {
    // The file without a name is the repository's top.
    const found = await invoke("git_file_versions", { repoPath: folder, filePath: "" }).catch((failure) => {
        if (/not a git repository/i.test(String(failure))) return null; // git says it in no other way
        throw failure;
    });
    if (!found) return null;
    const changes = (await invoke("git_status", { repoPath: folder })).map(readChange);
    const words = new Map(changes.map(({ name, word }) => [joined(found.path, name), word]));
    const inNewFolder = (path: string): string | undefined =>
        path === "/" ? undefined : (words.get(`${path}/`) ?? inNewFolder(folderOf(path)));
    return { top: found.path, changes, wordFor: (path) => words.get(path) ?? inNewFolder(path) };
}

export function useRepository(folder: string | null, shown: boolean): Fresh<Repository | null> {
    return useFresh(folder ?? "", () => read(folder!), shown && folder !== null);
}
