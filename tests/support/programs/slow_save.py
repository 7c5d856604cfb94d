# A letter in GTK 3 with the dialog that saves it, which closes only a second after it was answered. The file of the
# argument holds what is written in the letter.

import sys
import time

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gtk


def keep(text):
    with open(sys.argv[1], "w") as file:
        file.write(text.get_property("text"))


def show_dialog(window, _):
    window.disconnect_by_func(show_dialog)
    dialog = Gtk.Dialog(title="Save As", transient_for=window, modal=True, default_width=400)
    dialog.get_content_area().add(Gtk.Entry(activates_default=True))
    dialog.add_button("Save", Gtk.ResponseType.OK)
    dialog.set_default_response(Gtk.ResponseType.OK)
    dialog.connect("response", save)
    dialog.show_all()


def save(dialog, _):
    time.sleep(1)
    dialog.destroy()


window, letter = Gtk.Window(title="Letter", default_width=600, default_height=400), Gtk.TextView()
letter.get_buffer().connect("changed", keep)
window.add(letter)
window.connect("notify::is-active", show_dialog)
window.connect("destroy", Gtk.main_quit)
window.show_all()
Gtk.main()
