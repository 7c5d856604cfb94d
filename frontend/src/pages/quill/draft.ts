// The text in the Quill window, from its capture until it is given back.
import type { ChangeDesc } from "@codemirror/state";

import type { QuillCapture } from "../../native/records";
import { invoke, sentence } from "../../native/shell";
import { keepText, keptText } from "../../ui/kept-text";
import { Store } from "../../ui/store";
import { Checker, type Outcome } from "../../writing/checker";
import { autofixable, endOf, fixesOf, ignoreKey, type Issue, textOf } from "../../writing/issue";
import { writingSettings } from "../../writing/settings";
import type { Statistics } from "../../writing/statistics";
import { QuillEditor } from "./editor";

const afterTyping = 120; // milliseconds
const afterWriting = 300;
const mostKept = 20;
const keptAs = "vedid-av-quill-texts";
const mostChecked = 100_000; // characters

export interface DraftState {
    capture?: QuillCapture;
    text: string;
    issues: readonly Issue[]; // always of `text`, in its order
    selected?: Issue;
    statistics?: Statistics;
    checking?: boolean;
    applying?: boolean;
    error?: string;
}

// Of the user's own text there is none.
export const originOf = ({ capture }: DraftState) => (capture?.error ? undefined : capture);

export const canApply = ({ capture, text, applying }: DraftState) =>
    text !== "" && text !== capture?.text && !applying;

export function remarkOn({ text, error }: DraftState): string | undefined {
    if (error || text.length <= mostChecked) return error;
    return "This text is very long: only its first 100,000 characters are checked.";
}

export class Draft {
    readonly state = new Store<DraftState>({ text: "", issues: [] });
    readonly editor = new QuillEditor({
        changed: (text, changes) => this.follow(text, changes),
        pointedAt: (offset) => this.set({ selected: this.issueAt(offset) }),
    });
    private readonly checker = new Checker((outcome) => this.show(outcome));
    private waiting?: number;
    private givenBack?: string; // the text as he last had it applied or copied it
    // What the user has made of them and not given back, by the text as it was taken. It outlasts the program.
    private readonly texts = new Map<string, string>(JSON.parse(keptText(keptAs) ?? "[]"));
    // What he has copied, applied or cut, by the same. It may be nowhere else by now.
    private readonly copied = new Map<string, string>();
    private keeping?: number;

    constructor() {
        let { account } = writingSettings.get();
        writingSettings.watch(() => {
            const before = account;
            account = writingSettings.get().account;
            if (before && account !== before) this.forget();
            this.setIssues(this.state.get().issues);
            this.checkAfter(afterTyping);
        });
    }

    load(capture: QuillCapture) {
        // A key pressed in the wrong place must not cost the text that the user is working on.
        if (capture.error && this.isUnfinished) return this.set({ error: capture.error });
        // Nor must the key that brings the window back.
        if (this.isUnfinished && capture.text === this.state.get().capture?.text) {
            this.set({ capture, error: undefined });
            return this.checkAfter(0);
        }
        this.keep();
        this.givenBack = undefined;
        const copied = this.copied.get(capture.text);
        this.editor.load(copied ?? capture.text);
        if (copied) this.editor.replace([{ offset: 0, length: copied.length, value: capture.text }]);
        this.state.set({ capture, text: capture.text, issues: [], error: capture.error ?? undefined });
        const value = this.texts.get(capture.text);
        if (value) this.editor.replace([{ offset: 0, length: capture.text.length, value }]);
        this.checkAfter(0);
    }

    select(issue: Issue) {
        this.set({ selected: issue });
        this.editor.reveal(issue);
    }

    underline() {
        const { issues, selected } = this.state.get();
        this.editor.underline(issues, selected);
    }

    replace(issue: Issue, value: string) {
        this.editor.replace([{ ...issue, value }]);
    }

    fixAll() {
        this.editor.replace(fixesOf(this.state.get().issues.filter(autofixable)));
    }

    async apply() {
        if (!canApply(this.state.get())) return;
        this.set({ applying: true, error: undefined });
        try {
            const { text } = this.state.get();
            await invoke("quill_apply", { text, own: originOf(this.state.get()) ? undefined : true });
            this.giveBack(text);
        } catch (failure) {
            this.fail(failure);
        }
        this.set({ applying: false });
    }

    giveBack = (text: string) => {
        this.givenBack = text;
        this.keep();
    };

    // The next user finds nothing of the last one's.
    forget() {
        this.texts.clear();
        this.giveBack(this.state.get().text);
        this.copied.clear();
        this.editor.load("");
        this.state.set({ text: "", issues: [] });
        this.checkAfter(0);
    }

    hide() {
        this.checker.cancel();
        invoke("quill_hide").catch(this.fail);
    }

    fail = (failure: unknown) => this.set({ error: sentence(failure) });

    private get isUnfinished(): boolean {
        const { text } = this.state.get();
        return text !== "" && text !== this.givenBack;
    }

    private set(change: Partial<DraftState>) {
        this.state.set({ ...this.state.get(), ...change });
    }

    // The innermost: a long sentence holds others.
    private issueAt(offset: number): Issue | undefined {
        return this.state
            .get()
            .issues.filter((issue) => issue.offset <= offset && offset <= endOf(issue))
            .at(-1);
    }

    // Until the next check, the issues that an edit left alone move along with their words.
    private follow(text: string, changes: ChangeDesc) {
        const issues = this.state
            .get()
            .issues.filter((issue) => !changes.touchesRange(issue.offset, endOf(issue)))
            .map((issue) => ({ ...issue, offset: changes.mapPos(issue.offset) }));
        this.set({ text, issues, selected: undefined });
        this.checkAfter(afterTyping);
        clearTimeout(this.keeping);
        this.keeping = window.setTimeout(() => this.keep(), afterWriting);
    }

    private keep() {
        clearTimeout(this.keeping);
        const { capture, text } = this.state.get();
        if (capture) {
            const written = text || this.texts.get(capture.text); // which he may have cut
            this.texts.delete(capture.text); // the newest is the last
            if (written && written !== capture.text)
                (this.isUnfinished ? this.texts : this.copied).set(capture.text, written);
        }
        keepText(keptAs, JSON.stringify([...this.texts].slice(-mostKept)));
    }

    private checkAfter(delay: number) {
        clearTimeout(this.waiting);
        this.checker.cancel();
        const { text } = this.state.get();
        const { enabled, picky, disabledRules, dictionary } = writingSettings.get();
        if (!enabled || text.trim() === "")
            return this.set({ issues: [], selected: undefined, statistics: undefined, checking: false });
        this.set({ checking: true });
        const part = text.length > mostChecked ? text.slice(0, mostChecked).replace(/\S{0,50}$/, "") : text;
        this.waiting = window.setTimeout(
            () => this.checker.check(part, { picky, disabledRules, dictionary }),
            delay,
        );
    }

    private show(outcome: Outcome) {
        if ("failure" in outcome) return this.set({ checking: false, error: outcome.failure });
        this.setIssues(outcome.issues);
        this.set({ statistics: outcome.statistics, checking: !outcome.done });
    }

    // Whoever goes through the list by keys keeps their place in it.
    private setIssues(found: readonly Issue[]) {
        const { text, selected } = this.state.get();
        const ignored = new Set(writingSettings.get().ignored);
        const issues = found.filter((issue) => !ignored.has(ignoreKey(issue.id, textOf(issue, text))));
        const same = issues.find(({ id, offset }) => id === selected?.id && offset === selected.offset);
        this.set({ issues, selected: same });
    }
}
