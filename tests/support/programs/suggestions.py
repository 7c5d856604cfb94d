# A form in GTK 3 whose field "City" suggests what is written there. Its title says when the order was sent.

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gtk

window = Gtk.Window(title="Form: open", default_width=400, default_height=400)
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
window.add(column)

cities = Gtk.ListStore(str)
for city in ["Bergen", "Berlin", "Bern"]:
    cities.append([city])
suggestions = Gtk.EntryCompletion(model=cities, text_column=0)
field = Gtk.Entry(completion=suggestions)
field.get_accessible().set_name("City")
column.pack_start(field, False, False, 0)

order = Gtk.Button(label="Order")
order.connect("clicked", lambda _: window.set_title("Form: ordered from " + field.get_text()))
column.pack_end(order, False, False, 0)

window.connect("destroy", Gtk.main_quit)
window.show_all()
Gtk.main()
