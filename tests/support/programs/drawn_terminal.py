# A terminal that its program draws by itself, beside an ordinary field. The name of each key that it gets stands in the
# file of the second argument; the first one is the version of GTK.

import sys

import gi

gi.require_version("Gdk", sys.argv[1])
gi.require_version("Gtk", sys.argv[1])
from gi.repository import Gdk, GLib, Gtk


def note(symbol):
    with open(sys.argv[2], "a") as file:
        file.write(Gdk.keyval_name(symbol) + "\n")


is_gtk_3 = sys.argv[1] == "3.0"
Gtk.init(*[None] if is_gtk_3 else [])
window = Gtk.Window(title="Workbench")
box = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
terminal = Gtk.DrawingArea(can_focus=True, vexpand=True)
if is_gtk_3:
    terminal.add_events(Gdk.EventMask.KEY_PRESS_MASK)
    terminal.connect("key-press-event", lambda _, event: note(event.keyval))
    box.add(Gtk.Entry())
    box.add(terminal)
    window.add(box)
    window.show_all()
else:
    terminal.set_focusable(True)
    keys = Gtk.EventControllerKey()
    keys.connect("key-pressed", lambda _, symbol, *__: note(symbol))
    terminal.add_controller(keys)
    box.append(Gtk.Entry())
    box.append(terminal)
    window.set_child(box)
    window.present()
terminal.grab_focus()
GLib.MainLoop().run()
