# Tells its folder in the way of one of the real file managers, which would bring whole desktops along:
#   file_manager.py KIND TITLE BUTTONS FIELD TAB...
# BUTTONS is the path bar, with "|" between the names and "*" before one that is pressed in. FIELD is the text of the
# location field, which is hidden if it begins with "-". Each TAB is the address of one that is open.

import os
import sys

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gio, GLib

kind, title, buttons, field, *tabs = sys.argv[1:]
GLib.set_prgname(kind)  # the class of its window, which is settled when GTK is loaded

from gi.repository import Gtk


def serve(bus, path, interface, answer=None, value=None):
    described = Gio.DBusNodeInfo.new_for_xml(f"<node>{interface}</node>").interfaces[0]
    bus.register_object(path, described, answer, value)


def list_tabs(bus):
    serve(
        bus,
        "/org/freedesktop/FileManager1",
        """<interface name="org.freedesktop.FileManager1">
             <property name="OpenWindowsWithLocations" type="a{sas}" access="read"/></interface>""",
        value=lambda *_: GLib.Variant("a{sas}", {"/org/example/Files/window/1": tabs}),
    )


def confirm_tabs(bus):
    serve(
        bus,
        "/dolphin/Dolphin_1",
        """<interface name="org.kde.dolphin.MainWindow">
             <method name="isUrlOpen"><arg type="s"/><arg type="b" direction="out"/></method></interface>""",
        answer=lambda *call: call[-1].return_value(GLib.Variant("(b)", (call[-2][0] in tabs,))),
    )
    Gio.bus_own_name_on_connection(bus, f"org.kde.dolphin-{os.getpid()}", Gio.BusNameOwnerFlags.NONE)


def path_bar():
    bar = Gtk.Box()
    if kind == "dolphin":
        bar.add(Gtk.CheckButton(label="Edit mode"))
    for name in buttons.split("|"):
        toggles = kind == "nemo"
        bar.add(Gtk.ToggleButton(label=name.lstrip("*"), active="*" in name) if toggles else Gtk.Button(label=name))
    bar.add(Gtk.Entry(text=field.lstrip("-"), no_show_all=field.startswith("-")))
    return bar


def open_window(application):
    if kind in ["nautilus", "dolphin"]:
        (list_tabs if kind == "nautilus" else confirm_tabs)(application.get_dbus_connection())
    pages, column = Gtk.Notebook(), Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
    for tab in tabs:
        pages.append_page(Gtk.Box(), Gtk.Label(label=os.path.basename(tab)))
    column.add(path_bar())
    column.add(pages)
    Gtk.ApplicationWindow(application=application, title=title, role="Dolphin#1", child=column).show_all()


application = Gtk.Application(application_id="org.example.Files", flags=Gio.ApplicationFlags.NON_UNIQUE)
application.connect("activate", open_window)
application.run()
