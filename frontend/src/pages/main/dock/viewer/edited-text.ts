import { Text } from "@codemirror/state";

import { invoke } from "../../../../native/shell";
import { tellFailure } from "../../../../ui/notices";
import { Store } from "../../../../ui/store";
import { lookAgain } from "../fresh";
import { nameOf } from "../paths";
import { type Unsaved, unsaved } from "./unsaved";
import { draft } from "./viewed";

const longestDraft = 1_000_000; // local storage is small, and shared with the chats

// FNV-1a
function checksum(text: string): number {
    let sum = 0x811c9dc5;
    for (let at = 0; at < text.length; ++at) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193);
    return sum;
}

// Where line ends are mixed, a carriage return stays as a character of its line: no line changes by being saved.
function linesOf(content: string) {
    const lineEnd = content.includes("\r\n") && !/(?<!\r)\n/.test(content) ? "\r\n" : "\n";
    return { lineEnd, text: Text.of(content.split(lineEnd)) };
}

// A file's text between the disk and the editor. Others write the file too, the agent above all: their changes are
// taken over while there are none here, and never overwritten without a question.
export class EditedText implements Unsaved {
    readonly name: string;
    readonly text: Store<Text>;
    readonly overtaken = new Store(false); // saving has found somebody else's changes, and waits for an answer
    private file: { lineEnd: string; text: Text };
    private began: number;
    private writes = 0; // begun or ended
    private saving = Promise.resolve(true);
    private keeping: number | undefined;

    static async open(path: string, deleted = false): Promise<EditedText> {
        const content = await invoke("fs_read_text_file", { path }).catch((failure) => {
            if (deleted || draft.get()?.path === path) return "";
            throw failure;
        });
        return new EditedText(path, content);
    }

    private constructor(
        readonly path: string,
        content: string,
    ) {
        const left = draft.get()?.path === path ? draft.get() : null;
        this.name = nameOf(path);
        this.file = linesOf(content);
        this.began = left?.began ?? checksum(content);
        this.text = new Store(left ? linesOf(left.text).text : this.file.text);
    }

    // While it is in the editor. Returns the function that ends it.
    attend(): () => void {
        const stop = this.text.watch(this.noteChanges);
        this.noteChanges();
        addEventListener("pagehide", this.keepDraft);
        return () => {
            stop();
            clearTimeout(this.keeping);
            removeEventListener("pagehide", this.keepDraft);
            if (unsaved.get() !== this) return;
            this.keepDraft();
            unsaved.set(null);
        };
    }

    async followFile() {
        const writes = this.writes;
        const content = await invoke("fs_read_text_file", { path: this.path });
        const sum = checksum(content);
        if (sum === this.began || writes !== this.writes || this.isChanged()) return;
        [this.file, this.began] = [linesOf(content), sum];
        this.text.set(this.file.text);
    }

    save(overwrite = false): Promise<boolean> {
        const failed = (failure: unknown) => (tellFailure(failure), false);
        return (this.saving = this.saving.then(() => this.write(overwrite).catch(failed)));
    }

    discard() {
        this.text.set(this.file.text);
        lookAgain();
    }

    private async write(overwrite: boolean): Promise<boolean> {
        if (!this.isChanged()) return true;
        const [text, content] = [this.text.get(), this.content()];
        const found = await invoke("fs_read_text_file", { path: this.path }).catch(() => undefined);
        this.overtaken.set(!overwrite && found !== undefined && checksum(found) !== this.began);
        if (this.overtaken.get()) return false;

        ++this.writes;
        await invoke("fs_write_text_file", { path: this.path, content }).finally(() => ++this.writes);
        [this.file, this.began] = [{ ...this.file, text }, checksum(content)];
        this.noteChanges();
        lookAgain();
        return !this.isChanged(); // the user may have typed meanwhile
    }

    private isChanged = () => !this.text.get().eq(this.file.text);
    private content = () => this.text.get().sliceString(0, undefined, this.file.lineEnd);

    private noteChanges = () => {
        const changed = this.isChanged();
        unsaved.set(changed ? this : null);
        clearTimeout(this.keeping);
        if (changed) this.keeping = window.setTimeout(this.keepDraft, 300);
        else this.keepDraft();
    };

    private keepDraft = () => {
        const keeps = this.isChanged() && this.text.get().length <= longestDraft;
        draft.set(keeps ? { path: this.path, text: this.content(), began: this.began } : null);
    };
}
