# Preferences as many programs have them, in GTK: fields and switches that have no name but a text beside them, check
# boxes that switch a field on, a long list, and a menu whose dialog runs before the menu's own call returns. What it holds is
# always in the file that it is started with.

import sys

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Atk, Gtk

held = {}


def hold(key, value):
    held[key] = value
    with open(sys.argv[1], "w") as file:
        file.writelines(f"{key}={value}\n" for key, value in held.items())


def ask_for_name(_):
    dialog = Gtk.Dialog(title="Save as", transient_for=window, modal=True)
    known = Gtk.ListStore(str)
    known.append(["letters.txt.old"])
    name = Gtk.Entry(completion=Gtk.EntryCompletion(model=known, text_column=0))
    dialog.get_content_area().add(Gtk.Label(label="File name"))
    dialog.get_content_area().add(name)
    dialog.add_button("Save", 1)
    dialog.show_all()
    if dialog.run() == 1:
        hold("saved as", name.get_text())
    dialog.destroy()


def menu_of(actions):
    menu = Gtk.Menu()
    for name, action in actions.items():
        item = Gtk.MenuItem(label=name)
        item.connect("activate", action)
        menu.add(item)
    menu.show_all()
    return menu


def add_menu():
    bar = Gtk.MenuBar()
    menu = menu_of({"Save As...": ask_for_name, "Remove": lambda _: hold("removed", "all")})
    shortcuts = Gtk.AccelGroup()
    window.add_accel_group(shortcuts)
    menu.get_children()[1].add_accelerator(
        "activate", shortcuts, *Gtk.accelerator_parse("<Control>a"), Gtk.AccelFlags.VISIBLE)
    bar.add(Gtk.MenuItem(label="File", submenu=menu))
    column.add(bar)


def add_fields():
    name, limit, limited = Gtk.Entry(), Gtk.SpinButton.new_with_range(-1, 900, 1), Gtk.CheckButton(label="Most connections")
    name.connect("changed", lambda _: hold("database", name.get_text()))
    limit.connect("value-changed", lambda _: hold("limit", limit.get_value_as_int()))
    limited.set_active(True)
    limited.connect("toggled", lambda _: hold("limited", limited.get_active()))
    fields = Gtk.Grid(column_spacing=10)
    fields.attach(Gtk.Label(label="Database Name:"), 0, 0, 1, 1)
    fields.attach(name, 1, 0, 1, 1)
    fields.attach(limited, 0, 1, 1, 1)
    fields.attach(limit, 1, 1, 1, 1)
    frame = Gtk.Frame(label="Account")
    frame.add(fields)
    column.add(frame)


# Which shows the lists of a page in windows of their own.
def list_as_in_webkit(names):
    shown = Gtk.Button(label=names[0])
    shown.get_accessible().set_role(Atk.Role.COMBO_BOX)
    entries = Gtk.TreeStore(str)
    for name in names:
        entries.append(None, [name])
    view = Gtk.TreeView(model=entries, headers_visible=False, activate_on_single_click=True)
    view.append_column(Gtk.TreeViewColumn("", Gtk.CellRendererText(), text=0))
    scrolled, opened = Gtk.ScrolledWindow(height_request=80), Gtk.Window(type=Gtk.WindowType.POPUP, transient_for=window)
    scrolled.add(view)
    opened.add(scrolled)

    def choose(_, row, __):
        opened.hide()
        shown.set_label(names[row.get_indices()[0]])
        hold("unit", shown.get_label())

    def show_below(_):
        place, origin = shown.get_allocation(), shown.get_window().get_origin()
        opened.move(origin.x + place.x, origin.y + place.y + place.height)
        opened.show_all()

    view.connect("row-activated", choose)
    shown.connect("clicked", show_below)
    return shown


def add_lists():
    size = Gtk.ComboBoxText()
    for name in ["Small", "Large", *(f"A{number}" for number in range(100)), "US Letter"]:
        size.append_text(name)
    size.set_active(0)
    size.connect("changed", lambda _: hold("size", size.get_active_text()))
    owner = Gtk.ComboBoxText.new_with_entry()
    for name in ["Bob", "Zoë"]:
        owner.append_text(name)
    owner.connect("changed", lambda _: hold("owner", owner.get_active_text()))
    sign = Gtk.ComboBoxText.new_with_entry()
    sign.get_child().set_editable(False)
    for name in ["Point", "Comma"]:
        sign.append_text(name)
    sign.set_active(0)
    sign.connect("changed", lambda _: hold("sign", sign.get_active_text()))
    row = Gtk.Box()
    for name, part in {"Paper size": size, "Owner": owner, "Sign": sign, "Unit": list_as_in_webkit(["Metre", "Mile"])}.items():
        row.add(Gtk.Label(label=name))
        row.add(part)
    column.add(row)


def add_switches():
    rows = Gtk.ListBox()
    for title, explanation in [("Sound", ""), ("Over-Amplification", "May be bad for the quality of sound.")]:
        switch = Gtk.Switch(valign=Gtk.Align.CENTER)
        switch.connect("notify::active", lambda switch, _, title=title: hold(title, switch.get_active()))
        texts, row = Gtk.Box(orientation=Gtk.Orientation.VERTICAL), Gtk.Box()
        for text in filter(None, [title, explanation]):
            texts.add(Gtk.Label(label=text, xalign=0))
        row.pack_start(texts, True, True, 0)
        row.add(switch)
        rows.add(row)
    column.add(rows)


def add_rows():
    rows = Gtk.ListStore(str)
    for number in range(200):
        rows.append([f"Row {number}"])
    view = Gtk.TreeView(model=rows, headers_visible=False)
    view.append_column(Gtk.TreeViewColumn("", Gtk.CellRendererText(), text=0))
    chosen = view.get_selection()
    chosen.connect("changed", lambda _: hold("row", "".join(rows[row][0] for row in chosen.get_selected_rows()[1])))
    menu = menu_of({"Rename": print, "Remove": lambda _: hold("removed", "row")})
    view.connect("button-press-event", lambda _, event: menu.popup_at_pointer(event) if event.button == 3 else None)
    scrolled = Gtk.ScrolledWindow(height_request=120)
    scrolled.add(view)
    column.add(scrolled)


window = Gtk.Window(title="Preferences", default_width=500)
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
add_menu()
add_fields()
add_lists()
add_switches()
add_rows()
window.add(column)
window.show_all()
Gtk.main()
