# A dialog in GTK 4 without a title of its own: it is shown under that of the window behind it, and described by
# another name.

import gi

gi.require_version("Gtk", "4.0")
from gi.repository import GLib, Gtk

GLib.set_prgname("Characters")
GLib.set_application_name("Characters")
window = Gtk.Window(title="Characters", default_width=800, default_height=600, child=Gtk.Button(label="Search"))
window.present()
dialog = Gtk.Window(transient_for=window, modal=True, default_width=360, default_height=500)
dialog.set_child(Gtk.Button(label="Copy"))
dialog.present()
GLib.MainLoop().run()
