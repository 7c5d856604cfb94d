import { Store } from "../../../../ui/store";
import { remembered } from "../remembered";
import { enlarged, shrink, unfold } from "../section";
import { afterSaving } from "./unsaved";

export interface Viewed {
    path: string;
    head?: string; // its text in the last commit, to be shown beside it
    deleted?: boolean; // only that is left
}

// What was typed and not saved outlasts a crash.
export interface Draft {
    path: string;
    text: string;
    began: number; // the checksum of the file that it began from
}

export const draft = remembered<Draft | null>("draft", null);

const left = draft.get();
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
