# A text field in GTK. Its first argument is the version of GTK, and the file of the second one holds what it holds.
# With a third one it has a single line.

import sys

import gi

gi.require_version("Gtk", sys.argv[1])
from gi.repository import GLib, Gtk


def save(content):
    with open(sys.argv[2], "w") as file:
        file.write(content.get_property("text"))


Gtk.init(*[None] if sys.argv[1] == "3.0" else [])
window = Gtk.Window(title="Field")
field = Gtk.TextView() if len(sys.argv) == 3 else Gtk.Entry()
(field.get_buffer() if len(sys.argv) == 3 else field).connect("changed", save)
if sys.argv[1] == "3.0":
    window.add(field)
    window.show_all()
else:
    window.set_child(field)
    window.present()
    field.grab_focus()
GLib.MainLoop().run()
