import { invoke } from "../../../../native/shell";
import { Dialog } from "../../../../ui/dialog";
import { Store } from "../../../../ui/store";

export interface Unsaved {
    name: string;
    focus(): void; // its editor
    save(): Promise<boolean>; // false: it is still unsaved, and the user has been told why
    discard(): void;
}

// The text in the editor, while it differs from its file.
export const unsaved = new Store<Unsaved | null>(null);
// So that quitting from the tray asks too.
unsaved.watch(() => void invoke("editor_unsaved", { unsaved: unsaved.get() !== null }).catch(() => {}));
const waitsForSaving = new Store<(() => void) | null>(null);
let wantedLast: (() => void) | undefined;

// At once, or when the user has saved or given up his changes.
export function afterSaving(goOn: () => void) {
    wantedLast = goOn;
    if (unsaved.get()) waitsForSaving.set(goOn);
    else goOn();
}

export function UnsavedDialog() {
    const [goOn, text] = [waitsForSaving.use(), unsaved.use()];
    if (!goOn || !text) return null;
    return (
        <Dialog
            title={`Save the changes to ${text.name}?`}
            keep="Keep editing"
            goOn="Save"
            otherwise="Discard changes"
            onClose={() => waitsForSaving.set(null)}
            // In the list of files his next words would be keys.
            onKeep={() => document.activeElement?.closest(".dock") && text.focus()}
            // A slow folder may answer when the user has long turned to something else.
            onGoOn={() => void text.save().then((saved) => saved && wantedLast === goOn && goOn())}
            onOtherwise={() => {
                text.discard();
                goOn();
            }}
        >
            <p>They are not in the file yet.</p>
        </Dialog>
    );
}
