// CodeMirror, as an editor and as a comparison.
import { historyField, indentWithTab } from "@codemirror/commands";
import { HighlightStyle, indentUnit, LanguageDescription, syntaxHighlighting } from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { MergeView } from "@codemirror/merge";
import { EditorState, type Extension, StateEffect, Text, Transaction } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { basicSetup } from "codemirror";

import { focusAtCaret, keepCaretAfterDialogs } from "../../../../ui/caret";
import type { EditedText } from "./edited-text";

const colours = HighlightStyle.define([
    { tag: [tags.keyword, tags.tagName, tags.heading], color: "var(--code-keyword)" },
    { tag: [tags.string, tags.regexp, tags.link, tags.inserted], color: "var(--code-string)" },
    { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.typeName], color: "var(--code-value)" },
    { tag: [tags.comment, tags.meta], color: "var(--ink-3)" },
    { tag: [tags.invalid, tags.deleted], color: "var(--fault)" },
    { tag: tags.strong, fontWeight: "600" },
]);

function indentationOf(text: Text): string {
    const beginning = text.sliceString(0, 20_000);
    return /^\t/m.test(beginning) ? "\t" : /^ {2}\S/m.test(beginning) ? "  " : "    ";
}

// Only what differs is replaced, so that the caret and the place in the text stay.
function takeOver(view: EditorView, text: Text) {
    const { doc } = view.state;
    if (doc.eq(text)) return;
    const annotations = Transaction.addToHistory.of(false);
    if (text.length > doc.length && text.slice(0, doc.length).eq(doc))
        return view.dispatch({ changes: { from: doc.length, insert: text.slice(doc.length) }, annotations });
    const [old, now] = [doc.toString(), text.toString()];
    const most = Math.min(old.length, now.length);
    let [from, same] = [0, 0];
    while (from < most && old[from] === now[from]) ++from;
    while (same < most - from && old.at(-1 - same) === now.at(-1 - same)) ++same;
    view.dispatch({
        changes: { from, to: old.length - same, insert: text.slice(from, now.length - same) },
        annotations,
    });
}

export interface ShownEditor {
    showHead(head: string): void; // in a comparison
    remove(): void;
}

// With `head` on its left, if there is one.
export function showEditor(parent: HTMLElement, edited: EditedText, head?: string): ShownEditor {
    const doc = edited.text.get();
    const shared = (label: string): Extension => [
        basicSetup,
        syntaxHighlighting(colours),
        head === undefined ? [] : EditorView.lineWrapping, // a scroll bar would lie below the last line
        EditorView.contentAttributes.of({ "aria-label": label, tabindex: "0" }),
    ];
    const extensions = [
        shared(edited.name),
        indentUnit.of(indentationOf(doc)),
        keymap.of([indentWithTab]),
        edited.history === undefined ? [] : historyField.init(() => edited.history),
        EditorView.updateListener.of(({ docChanged, state }) => docChanged && edited.text.set(state.doc)),
    ];
    const comparison =
        head === undefined
            ? undefined
            : new MergeView({
                  parent,
                  a: { doc: head, extensions: [shared("In the last commit"), EditorState.readOnly.of(true)] },
                  b: { doc, extensions },
                  collapseUnchanged: { margin: 3, minSize: 8 },
                  // By default it gives up early, and makes one chunk of edits that lie far apart.
                  diffConfig: { scanLimit: 1e9, timeout: 1000 },
              });
    const editor = comparison?.b ?? new EditorView({ parent, doc, extensions });
    edited.focus = () => focusAtCaret(editor);
    keepCaretAfterDialogs(editor);

    let isShown = true;
    void LanguageDescription.matchFilename(languages, edited.name)
        ?.load()
        .then((language) => {
            if (!isShown) return;
            for (const view of [editor, comparison?.a])
                view?.dispatch({ effects: StateEffect.appendConfig.of(language) });
        });
    const stop = edited.text.watch(() => takeOver(editor, edited.text.get()));
    return {
        showHead: (head) => comparison && takeOver(comparison.a, Text.of(head.split("\n"))),
        remove() {
            isShown = false;
            stop();
            edited.history = editor.state.field(historyField);
            (comparison ?? editor).destroy();
        },
    };
}
