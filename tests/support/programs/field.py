# A text field in GTK. Its first argument is the version of GTK, and the file of the second one holds what it holds.

import sys

import gi

gi.require_version("Gtk", sys.argv[1])
from gi.repository import GLib, Gtk


def save(content):
    with open(sys.argv[2], "w") as file:
        file.write(content.get_text(content.get_start_iter(), content.get_end_iter(), False))


Gtk.init(*[None] if sys.argv[1] == "3.0" else [])
window = Gtk.Window(title="Field")
field = Gtk.TextView()
field.get_buffer().connect("changed", save)
if sys.argv[1] == "3.0":
    window.add(field)
    window.show_all()
else:
    window.set_child(field)
    window.present()
    field.grab_focus()
GLib.MainLoop().run()
