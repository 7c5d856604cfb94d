import type { DirEntryInfo } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { tellFailure } from "../../../../ui/notices";
import { lookAgain } from "../fresh";
import { folderOf, joined, liesIn } from "../paths";
import { afterSaving } from "../viewer/unsaved";
import { closeViewer, view, viewed } from "../viewer/viewed";

// A name that is being typed in the tree.
export type Naming = { what: "file" | "folder"; inside: string } | { what: "rename"; entry: DirEntryInfo };

export const reveal = (path: string) => void invoke("fs_reveal", { path }).catch(tellFailure);
export const openOutside = (path: string) => void invoke("fs_open_default", { path }).catch(tellFailure);

const holdsViewed = (path: string) => liesIn(viewed.get()?.path ?? "", path);

// What takes the viewed file from its place asks about unsaved changes first.
export function beforeMoving({ path }: DirEntryInfo, goOn: () => void) {
    if (holdsViewed(path)) afterSaving(goOn);
    else goOn();
}

// Answers the new path.
export async function giveName(naming: Naming, name: string): Promise<string> {
    const path = joined(naming.what === "rename" ? folderOf(naming.entry.path) : naming.inside, name);
    if (naming.what === "rename") {
        const from = naming.entry.path;
        if (from === path) return path;
        await invoke("fs_rename", { from, to: path });
        if (holdsViewed(from)) view({ path: path + viewed.get()!.path.slice(from.length) });
    } else if (naming.what === "file") {
        await invoke("fs_create_file", { path });
        view({ path, isNew: true });
    } else await invoke("fs_create_dir", { path });
    lookAgain();
    return path;
}

// The row goes, which says it.
export async function moveToTrash({ path }: DirEntryInfo) {
    await invoke("fs_delete", { path }).finally(lookAgain);
    if (holdsViewed(path)) closeViewer();
}
