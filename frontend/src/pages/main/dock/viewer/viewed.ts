import type { TextDraft } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { Store } from "../../../../ui/store";
import { enlarged, shrink, unfold } from "../section";
import { nameOf } from "../paths";
import { afterSaving, type Unsaved, unsaved } from "./unsaved";

export interface Viewed {
    path: string;
    head?: string; // its text in the last commit, to be shown beside it
    compared?: { folder: string; change: string }; // how git is asked for that
    deleted?: boolean; // only that is left
    isNew?: boolean; // made here just now, so its user goes on writing in it
}

// What was typed and not saved outlasts a crash.
const left = await invoke("editor_draft").catch(() => null);
export const draft = new Store<TextDraft | null>(left);
// Whoever turns to another file before its editor is there is asked as well.
const restored = (path: string): Unsaved => ({
    name: nameOf(path),
    focus() {},
    save: () =>
        new Promise((resolve) => {
            const stop = unsaved.watch(() => {
                stop();
                resolve(unsaved.get()?.save() ?? true);
            });
        }),
    discard: () => draft.set(null),
});
if (left) unsaved.set(restored(left.path));
draft.watch(() => void invoke("editor_keep_draft", { draft: draft.get() }).catch(() => {}));

export const viewed = new Store<Viewed | null>(left && { path: left.path });

export function view(file: Viewed, then?: () => void) {
    const show = () => {
        viewed.set(file);
        unfold("viewer");
        if (enlarged.get()) enlarged.set("viewer");
        then?.();
    };
    if (file.path === viewed.get()?.path) show();
    else afterSaving(show);
}

export function closeViewer() {
    afterSaving(() => {
        viewed.set(null);
        shrink("viewer");
    });
}
