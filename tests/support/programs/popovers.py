# A program in GTK 4 with a menu, a popover and two tabs. It says in its title what was done last.

import gi

gi.require_version("Gtk", "4.0")
from gi.repository import Gdk, Gio, GLib, Gtk

Gtk.init()
window = Gtk.Window(title="Shop: open", default_width=400, default_height=400)
actions = Gio.SimpleActionGroup()
window.insert_action_group("shop", actions)


def button(label, what):
    made = Gtk.Button(label=label)
    made.connect("clicked", lambda _: window.set_title("Shop: " + what))
    return made


def context_menu(owner):
    items = Gio.Menu()
    for name in ["Cut", "Copy", "Trash", "Properties"]:
        action = Gio.SimpleAction(name=name)
        action.connect("activate", lambda chosen, _: window.set_title("Shop: " + chosen.get_name()))
        actions.add_action(action)
        items.append(name, "shop." + name)
    menu = Gtk.PopoverMenu(menu_model=items, has_arrow=False)
    place = Gdk.Rectangle()
    place.x, place.y, place.width, place.height = 120, 30, 1, 1
    menu.set_pointing_to(place)
    menu.set_parent(owner)
    return menu


column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL, margin_start=40, margin_top=40)
menu = context_menu(column)
opener = Gtk.Button(label="_Invoice", use_underline=True)
opener.connect("clicked", lambda _: menu.popup())
column.append(opener)
column.append(Gtk.MenuButton(label="Delivery", popover=Gtk.Popover(child=button("Express", "express"))))
size = Gtk.DropDown.new_from_strings(["Small", "Large"])
size.connect("notify::selected-item", lambda *_: window.set_title("Shop: " + size.get_selected_item().get_string()))
row = Gtk.Box(spacing=10)
row.append(Gtk.Label(label="Size"))
row.append(size)
column.append(row)
ring = Gtk.Box(accessible_role=Gtk.AccessibleRole.COMBO_BOX, spacing=50)  # as a row of settings is in libadwaita
ring.update_property([Gtk.AccessibleProperty.LABEL], ["Ring time"])
for text in ["Ring time", "5 minutes"]:
    ring.append(Gtk.Label(label=text))
column.append(ring)
tabs = Gtk.Notebook()
tabs.append_page(button("Send order", "sent"), Gtk.Label(label="Goods"))
clear = button("Clear", "cleared")
clear.props.margin_top = 40
tabs.append_page(clear, Gtk.Label(label="Remarks"))
column.append(tabs)
window.set_child(column)
window.present()
GLib.MainLoop().run()
