# The shop in GTK. Like shop.cpp and shop.html it has the controls that programs usually have, and says in its title
# what was done last.

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gtk

window = Gtk.Window(title="Shop: open", default_width=500)
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)


def tells(widget, signal, what):
    widget.connect(signal, lambda *_: window.set_title("Shop: " + (what() if callable(what) else what)))
    return widget


def add_row(*widgets):
    row = Gtk.Box()
    for widget in widgets:
        row.pack_start(widget, True, True, 0)
    column.add(row)


def add_field(name, field):
    add_row(Gtk.Label(label=name, mnemonic_widget=field), field)


def view_of(rows):
    view = Gtk.TreeView(model=rows, headers_visible=False, height_request=60)
    view.append_column(Gtk.TreeViewColumn("", Gtk.CellRendererText(), text=0))
    return view


def add_menu():
    menu, ask, bar = Gtk.Menu(), Gtk.MenuItem(label="Ask"), Gtk.MenuBar()
    ask.connect("activate", lambda _: Gtk.Dialog(title="Question", transient_for=window).run())
    menu.add(tells(Gtk.MenuItem(label="Archive"), "activate", "archived"))
    menu.add(ask)
    bar.add(Gtk.MenuItem(label="Order", submenu=menu))
    add_row(bar)


def add_fields():
    customer, copies, size = Gtk.Entry(), Gtk.SpinButton.new_with_range(0, 99, 1), Gtk.ComboBoxText()
    size.append_text("Small")
    size.append_text("Large")
    size.set_active(0)
    by_air = Gtk.RadioButton(label="By air")
    add_field("Customer", tells(customer, "changed", lambda: "for " + customer.get_text()))
    add_field("Copies", tells(copies, "value-changed", lambda: f"{copies.get_value_as_int()} copies"))
    add_row(
        tells(Gtk.CheckButton(label="Express"), "toggled", "express"),
        by_air,
        tells(Gtk.RadioButton(label="By ship", group=by_air), "toggled", "by ship"),
    )
    add_field("Size", tells(size, "changed", size.get_active_text))


def add_lists():
    goods, kinds, tabs = Gtk.ListStore(str), Gtk.TreeStore(str), Gtk.Notebook()
    goods.append(["Apples"])
    goods.append(["Pears"])
    kinds.append(kinds.append(None, ["Fruit"]), ["Cherry"])
    listed, tree = view_of(goods), view_of(kinds)
    chosen = listed.get_selection()
    tells(chosen, "changed", lambda: "".join(goods[row][0] for row in chosen.get_selected_rows()[1]))
    tabs.append_page(listed, Gtk.Label(label="Goods"))
    tabs.append_page(Gtk.Box(), Gtk.Label(label="Remarks"))
    tabs.show_all()
    add_row(
        tells(tabs, "switch-page", "Remarks"),
        tells(tells(tree, "row-expanded", "expanded"), "row-collapsed", "collapsed"),
    )


def add_buttons():
    scrolled = Gtk.ScrolledWindow(height_request=80)
    scrolled.add(tells(Gtk.Button(label="Far away", margin_top=110), "clicked", "far away"))
    add_row(scrolled)
    for row in "123":
        add_row(tells(Gtk.Button(label="Delete"), "clicked", "deleted " + row))
    add_row(tells(Gtk.Button(label="Refund", sensitive=False), "clicked", "refunded"))


add_menu()
add_fields()
add_lists()
add_buttons()
window.add(column)
window.show_all()
Gtk.main()
