# A news reader in GTK: it has room for a page, and shows none.

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Atk, Gtk

window = Gtk.Window(title="News", default_width=400, default_height=300)
parts = Gtk.Box()
parts.add(Gtk.Button(label="Fetch"))
page = Gtk.DrawingArea(hexpand=True)
page.get_accessible().set_role(Atk.Role.INTERNAL_FRAME)
parts.add(page)
window.add(parts)
window.show_all()
Gtk.main()
