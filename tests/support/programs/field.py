# A text field in GTK. Its first argument is the version of GTK, and the file of the second one holds what it holds.
# With a third one it has a single line, with "selecting" selects that whenever it gets the keyboard, with "chat" takes
# Enter before its input method does, with "late" puts in what is pasted some time after it has fetched that, or with
# "dialog" opens one with a field of its own, which closes at Enter.

import sys

import gi

gi.require_version("Gdk", sys.argv[1])
gi.require_version("Gtk", sys.argv[1])
from gi.repository import Gdk, GLib, Gtk


def save(content):
    with open(sys.argv[2], "w") as file:
        file.write(content.get_property("text"))


def keep_enter(_, symbol, *__):
    if symbol == Gdk.KEY_Return:
        field.get_buffer().insert_at_cursor("\n")
    return symbol == Gdk.KEY_Return


def paste_late(field):
    def put_in(text):
        field.get_buffer().delete_selection(True, True)
        field.get_buffer().insert_at_cursor(text)

    field.stop_emission_by_name("paste-clipboard")
    copied = Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD)
    copied.request_text(lambda _, text: GLib.timeout_add(150, put_in, text))


is_chat, is_late, has_dialog = (sys.argv[3:] == [kind] for kind in ("chat", "late", "dialog"))
is_entry = len(sys.argv) > 3 and not (is_chat or is_late or has_dialog)
Gtk.init(*[None] if sys.argv[1] == "3.0" else [])
window = Gtk.Window(title="Field")
field = Gtk.Entry() if is_entry else Gtk.TextView()
(field if is_entry else field.get_buffer()).connect("changed", save)
if is_chat:
    keys = Gtk.EventControllerKey(propagation_phase=Gtk.PropagationPhase.CAPTURE)
    keys.connect("key-pressed", keep_enter)
    field.add_controller(keys)
if is_late:
    field.connect("paste-clipboard", paste_late)
if sys.argv[3:] == ["selecting"]:
    field.connect_after("focus-in-event", lambda *_: GLib.idle_add(field.select_region, 0, -1) and False)
if sys.argv[1] == "3.0":
    window.add(field)
    window.show_all()
else:
    window.set_child(field)
    window.present()
    field.grab_focus()
if has_dialog:
    name = Gtk.Entry()
    dialog = Gtk.Window(title="Name", transient_for=window, child=name)
    name.connect("activate", lambda _: dialog.set_visible(False))
    dialog.present()
GLib.MainLoop().run()
