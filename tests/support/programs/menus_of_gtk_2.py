# A window with two menus in GTK 2, as GIMP still has them: its title says what was chosen last. There are no bindings
# for Python any more.

from ctypes import CDLL, CFUNCTYPE, c_char_p, c_int, c_void_p

gtk = CDLL("libgtk-x11-2.0.so.0")
gobject = CDLL("libgobject-2.0.so.0")
Chosen = CFUNCTYPE(None, c_void_p, c_void_p)
kept = []


def call(name, *arguments):
    function = getattr(gtk, name)
    function.restype = c_void_p
    return function(*arguments)


def item(menu, name):
    entry = c_void_p(call("gtk_menu_item_new_with_label", c_char_p(name.encode())))
    call("gtk_menu_shell_append", menu, entry)
    return entry


def add_menu(bar, name, entries):
    menu = c_void_p(call("gtk_menu_new"))
    call("gtk_menu_item_set_submenu", item(bar, name), menu)
    for each in entries:
        title = c_char_p(f"Picture: {each}".encode())
        chosen = Chosen(lambda *_, title=title: call("gtk_window_set_title", window, title))
        kept.append(chosen)
        gobject.g_signal_connect_data(item(menu, each), b"activate", chosen, None, None, 0)


call("gtk_init", None, None)
window = c_void_p(call("gtk_window_new", c_int(0)))
call("gtk_window_set_title", window, c_char_p(b"Picture: open"))
call("gtk_window_set_default_size", window, c_int(500), c_int(300))
column, bar = c_void_p(call("gtk_vbox_new", 0, 0)), c_void_p(call("gtk_menu_bar_new"))
call("gtk_container_add", window, column)
call("gtk_box_pack_start", column, bar, 0, 0, 0)
add_menu(bar, "Edit", ["Undo", "Cut to the selection"])
add_menu(bar, "Image", ["Scale", "Crop"])
call("gtk_widget_show_all", window)
call("gtk_main")
