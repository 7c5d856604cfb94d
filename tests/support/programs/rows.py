# A program with rows of settings as GNOME's own have them, in GTK 4. It says in its title what was done last.

import gi

gi.require_version("Gtk", "4.0")
gi.require_version("Adw", "1")
from gi.repository import Adw, GLib, Gtk

Adw.init()
window = Gtk.Window(title="Shop: open", default_width=400, default_height=300)


def tell(what):
    window.set_title("Shop: " + what)


name, snooze, rows = Adw.EntryRow(title="Name"), Adw.ComboRow(title="Snooze"), Adw.PreferencesGroup()
snooze.set_model(Gtk.StringList.new(["1 minute", "5 minutes", "10 minutes"]))
add = Gtk.Button(icon_name="list-add-symbolic", tooltip_text="Add alarm")
name.connect("changed", lambda _: tell("for " + name.get_text()))
snooze.connect("notify::selected-item", lambda *_: tell(snooze.get_selected_item().get_string()))
add.connect("clicked", lambda _: tell("added"))
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
rows.add(name)
rows.add(snooze)
column.append(rows)
column.append(add)
window.set_child(column)
window.present()
GLib.MainLoop().run()
