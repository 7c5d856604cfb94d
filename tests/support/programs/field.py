# A text field in GTK. Its first argument is the version of GTK, and the file of the second one holds what it holds.
# With a third one it has a single line, or with "chat" takes Enter before its input method does.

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


is_chat = sys.argv[3:] == ["chat"]
is_entry = len(sys.argv) > 3 and not is_chat
Gtk.init(*[None] if sys.argv[1] == "3.0" else [])
window = Gtk.Window(title="Field")
field = Gtk.Entry() if is_entry else Gtk.TextView()
(field if is_entry else field.get_buffer()).connect("changed", save)
if is_chat:
    keys = Gtk.EventControllerKey(propagation_phase=Gtk.PropagationPhase.CAPTURE)
    keys.connect("key-pressed", keep_enter)
    field.add_controller(keys)
if sys.argv[1] == "3.0":
    window.add(field)
    window.show_all()
else:
    window.set_child(field)
    window.present()
    field.grab_focus()
GLib.MainLoop().run()
