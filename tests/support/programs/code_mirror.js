// The editor that many pages have for code. Its title is the text, with "|" for a line end.
import { defaultKeymap } from "@codemirror/commands";
import { EditorView, keymap } from "@codemirror/view";

const [doc, anchor] = JSON.parse(decodeURIComponent(location.hash.slice(1)));
const tell = () => (document.title = "Text: " + view.state.doc.toString().replaceAll("\n", "|"));
const view = new EditorView({
    doc,
    selection: { anchor },
    extensions: [keymap.of(defaultKeymap), EditorView.updateListener.of(({ docChanged }) => docChanged && tell())],
    parent: document.body,
});
onfocus = () => {
    view.focus();
    tell();
};
if (document.hasFocus()) onfocus();
