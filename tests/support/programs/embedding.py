# A window in which another program draws and tells of its own controls, as some browsers do with their pages.

import subprocess
import sys

import gi

gi.require_version("Atk", "1.0")
gi.require_version("Gtk", "3.0")
from gi.repository import Atk, GLib, Gtk


def show_inner(socket):
    inner = Gtk.Plug.new(socket)
    inner.add(Gtk.Button(label="Reply"))
    inner.show_all()
    described = Atk.Plug()
    described.set_child(inner.get_accessible())
    print(described.get_id(), flush=True)
    return described


def show_outer():
    window = Gtk.Window(title="Mail", default_width=500, default_height=200)
    socket = Gtk.Socket()
    column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
    column.add(Gtk.Button(label="Archive"))
    column.add(socket)
    window.add(column)
    window.show_all()
    inner = subprocess.Popen([sys.executable, __file__, str(socket.get_id())], stdout=subprocess.PIPE, text=True)

    def take_in(*_):
        socket.get_accessible().ref_accessible_child(0).embed(inner.stdout.readline().strip())

    GLib.io_add_watch(inner.stdout, GLib.PRIORITY_DEFAULT, GLib.IO_IN, take_in)
    return window


shown = show_inner(int(sys.argv[1])) if len(sys.argv) > 1 else show_outer()
Gtk.main()
