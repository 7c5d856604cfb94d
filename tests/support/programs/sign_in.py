# A text and passwords on a page of a notebook, in the GTK that is named: sign_in.py 3.0

import sys

import gi

gi.require_version("Gtk", sys.argv[1])
from gi.repository import GLib, Gtk

is_gtk_4 = Gtk.get_major_version() == 4
window, notebook = Gtk.Window(title="Sign in"), Gtk.Notebook()
window.set_default_size(600, 600)


def page_of(*widgets):
    column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL, homogeneous=True)
    for widget in widgets:
        column.append(widget) if is_gtk_4 else column.add(widget)
    return column


def text_view(text):
    view = Gtk.TextView()
    view.get_buffer().set_text(text)
    return Gtk.ScrolledWindow(child=view)


other_password = Gtk.PasswordEntry(text="hunter2") if is_gtk_4 else Gtk.Entry(text="hunter2", visibility=False)
front = page_of(text_view("Dear Ann"), Gtk.Entry(text="hunter2", visibility=False), other_password)
notebook.append_page(page_of(text_view("Behind")), Gtk.Label(label="Other"))
notebook.append_page(front, Gtk.Label(label="Account"))
if is_gtk_4:
    window.set_child(notebook)
    window.present()
else:
    window.add(notebook)
    window.show_all()
notebook.set_current_page(1)
GLib.MainLoop().run()
