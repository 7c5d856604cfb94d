import type { EditorView } from "@codemirror/view";

import { keyboardIsBack } from "./dialog";

// After a dialog the browser puts the caret at the start of an editable text. CodeMirror believes it to be where it was,
// and takes the new place over a moment later.
export function focusAtCaret(view: EditorView) {
    view.focus();
    const { anchor, head } = view.state.selection.main;
    const [from, to] = [view.domAtPos(anchor), view.domAtPos(head)];
    getSelection()!.setBaseAndExtent(from.node, from.offset, to.node, to.offset);
}

export const keepCaretAfterDialogs = (view: EditorView) =>
    view.contentDOM.addEventListener(keyboardIsBack, () => focusAtCaret(view));
