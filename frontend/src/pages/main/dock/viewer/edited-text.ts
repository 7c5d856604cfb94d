import type { Text } from "@codemirror/state";

import { checksum } from "../../../../content/checksum";
import { invoke, isRefused, listen, sentence } from "../../../../native/shell";
import { tellFailure } from "../../../../ui/notices";
import { Store } from "../../../../ui/store";
import { lookAgain } from "../fresh";
import { nameOf } from "../paths";
import { contentOf, type Lines, linesOf } from "./line-ends";
import { type Unsaved, unsaved } from "./unsaved";
import { draft } from "./viewed";

const readWhole = (path: string) => invoke("fs_read_newer_text", { path, length: 0, sum: 0 });
const base64 = (text: string) =>
    btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(""));
const isGone = (path: string) => `There is no ${path} any more.`;

// A file's text between the disk and the editor. Others write the file too, the agent above all: their changes are
// taken over while there are none here, and never overwritten without a question.
export class EditedText implements Unsaved {
    readonly name: string;
    readonly text: Store<Text>;
    history: unknown; // of the editor that showed it last, so that the next one can undo
    focus = () => {}; // the editor that shows it
    // Saving has found somebody else's changes, or can't see what it would replace, and waits for an answer.
    readonly overtaken = new Store<{ unreadable?: string } | null>(null);
    // The file's old encoding lacks a letter: why it wasn't saved.
    readonly lacking = new Store<string | null>(null);
    private becomesUtf8 = false;
    private file: Lines;
    private origin: Lines; // of what is in the editor
    private began: number;
    private length: number; // of the content, with its line ends
    private isAttended = false;
    private writes = 0; // begun or ended
    private saving = Promise.resolve(true);
    private keeping: number | undefined;

    static async open(path: string, deleted = false): Promise<EditedText> {
        const hasDraft = draft.get()?.path === path;
        const { text, missing } = await readWhole(path).catch((failure) => {
            if (!hasDraft) throw failure;
            return { text: "", missing: false };
        });
        if (missing && !deleted && !hasDraft) throw isGone(path);
        return new EditedText(path, text);
    }

    private constructor(
        readonly path: string,
        content: string,
    ) {
        const left = draft.get()?.path === path ? draft.get() : null;
        this.name = nameOf(path);
        this.file = linesOf(content);
        this.began = left?.began ?? checksum(content);
        this.length = content.length;
        this.origin = left ? linesOf(left.text, left.line_end) : this.file;
        this.text = new Store(this.origin.text);
    }

    // While it is in the editor. Returns the function that ends it.
    attend(): () => void {
        this.isAttended = true;
        const stop = this.text.watch(this.noteChanges);
        this.noteChanges();
        const closing = listen("closing", this.keepDraft);
        return () => {
            this.isAttended = false;
            stop();
            clearTimeout(this.keeping);
            void closing.then((stopListening) => stopListening());
            if (unsaved.get() !== this) return;
            this.keepDraft();
            unsaved.set(null);
        };
    }

    async followFile() {
        const { path, writes, length, began: sum } = this;
        const { grown, text, missing } = await invoke("fs_read_newer_text", { path, length, sum });
        if (missing) throw isGone(path);
        if ((grown && !text) || writes !== this.writes || this.isChanged()) return;
        if (grown) this.append(text);
        else [this.file, this.began, this.length] = [linesOf(text), checksum(text), text.length];
        this.showFile();
    }

    // A log may be long, and gets a line every moment.
    private append(more: string) {
        const { text, lineEnd, mixed } = this.file;
        const added = linesOf(more, lineEnd);
        const fits =
            !mixed && !added.mixed && added.lineEnd === lineEnd && text.sliceString(text.length - 1) !== "\r";
        this.file = fits
            ? { lineEnd, text: text.append(added.text) }
            : linesOf(contentOf(this.file, text) + more, lineEnd);
        this.began = checksum(more, this.began);
        this.length += more.length;
    }

    save(overwrite = false): Promise<boolean> {
        const failed = (failure: unknown) => (tellFailure(failure), false);
        return (this.saving = this.saving.then(() => this.write(overwrite).catch(failed)));
    }

    saveAsUtf8() {
        this.becomesUtf8 = true;
        return this.save();
    }

    discard() {
        this.began = checksum(contentOf(this.file, this.file.text));
        this.showFile();
        lookAgain();
    }

    private showFile() {
        this.origin = this.file;
        this.text.set(this.file.text);
    }

    private async write(overwrite: boolean): Promise<boolean> {
        const inTheWay = overwrite ? null : await this.whatWouldBeLost();
        if (!this.isChanged()) return true; // perhaps given up meanwhile
        const content = this.content();
        this.overtaken.set(inTheWay);
        if (inTheWay) return false;

        ++this.writes;
        const { path } = this;
        const written = this.becomesUtf8
            ? invoke("fs_write_base64", { path, b64: base64(content) })
            : invoke("fs_write_text_file", { path, content });
        try {
            await written.finally(() => ++this.writes);
        } catch (failure) {
            if (!isRefused(failure)) throw failure;
            this.lacking.set(sentence(failure));
            return false;
        }
        this.becomesUtf8 = false;
        this.file = this.origin = linesOf(content, this.origin.lineEnd);
        [this.began, this.length] = [checksum(content), content.length];
        if (this.isAttended) this.noteChanges(); // else another text is in the editor
        lookAgain();
        return !this.isChanged(); // the user may have typed meanwhile
    }

    private whatWouldBeLost = () =>
        readWhole(this.path).then(
            ({ text, missing }) => (missing || checksum(text) === this.began ? null : {}),
            (failure) => ({ unreadable: sentence(failure) }),
        );

    private isChanged = () =>
        this.origin.lineEnd !== this.file.lineEnd || !this.text.get().eq(this.file.text);
    private content = () => contentOf(this.origin, this.text.get());

    private noteChanges = () => {
        const changed = this.isChanged();
        unsaved.set(changed ? this : null);
        clearTimeout(this.keeping);
        // All of it is kept each time, so a long text waits for a longer pause.
        const pause = 300 + this.text.get().length / 1000;
        if (changed) this.keeping = window.setTimeout(this.keepDraft, pause);
        else this.keepDraft();
    };

    private keepDraft = () => {
        const { path, origin, began } = this;
        if (this.isChanged()) draft.set({ path, text: this.content(), line_end: origin.lineEnd, began });
        else if (draft.get()?.path === path) draft.set(null);
    };
}
