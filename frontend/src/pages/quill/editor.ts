// The text with its underlines, in CodeMirror: undo, input methods and very long texts come with it.
import { history, historyKeymap, insertNewline, standardKeymap } from "@codemirror/commands";
import { type ChangeDesc, EditorState, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, keymap } from "@codemirror/view";

import { keepCaretAfterDialogs } from "../../ui/caret";
import { endOf, groupOf, type Issue, type Span } from "../../writing/issue";

const setUnderlines = StateEffect.define<DecorationSet>();
const underlines = StateField.define<DecorationSet>({
    create: () => Decoration.none,
    update: (marks, { effects, changes }) =>
        effects.find((each) => each.is(setUnderlines))?.value ?? marks.map(changes),
    provide: (field) => EditorView.decorations.from(field),
});

interface EditorListener {
    changed(text: string, changes: ChangeDesc): void;
    pointedAt(offset: number): void; // the user has put the caret there
}

export class QuillEditor {
    private readonly view: EditorView;

    constructor(private readonly listener: EditorListener) {
        this.view = new EditorView({ state: this.stateWith("") });
        keepCaretAfterDialogs(this.view);
    }

    get element(): HTMLElement {
        return this.view.dom;
    }

    load(text: string) {
        this.view.setState(this.stateWith(text));
    }

    focus() {
        this.view.focus();
    }

    // As one step that can be undone.
    replace(replacements: readonly (Span & { value: string })[]) {
        const changes = replacements.map((each) => ({
            from: each.offset,
            to: endOf(each),
            insert: each.value,
        }));
        this.view.dispatch({ changes, userEvent: "input.replace" });
    }

    reveal({ offset }: Span) {
        this.view.dispatch({ effects: EditorView.scrollIntoView(offset, { y: "center" }) });
    }

    underline(issues: readonly Issue[], selected?: Issue) {
        let drawnTo = 0;
        const marks = issues.flatMap((issue) => {
            if (issue.offset < drawnTo) return [];
            drawnTo = endOf(issue);
            const attributes = { "data-group": groupOf(issue), "aria-current": String(issue === selected) };
            return Decoration.mark({ tagName: "mark", attributes }).range(issue.offset, drawnTo);
        });
        this.view.dispatch({ effects: setUnderlines.of(Decoration.set(marks)) });
    }

    private stateWith(doc: string): EditorState {
        return EditorState.create({
            doc,
            extensions: [
                history(),
                keymap.of([
                    { key: "Enter", run: insertNewline, shift: insertNewline },
                    ...standardKeymap,
                    ...historyKeymap,
                ]),
                underlines,
                EditorView.lineWrapping,
                EditorView.contentAttributes.of({ "aria-label": "Your text" }),
                EditorView.updateListener.of(({ docChanged, selectionSet, state, changes }) => {
                    if (docChanged) this.listener.changed(state.doc.toString(), changes);
                    else if (selectionSet) this.listener.pointedAt(state.selection.main.head);
                }),
            ],
        });
    }
}
