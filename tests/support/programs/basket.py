# The shop's basket in GTK. Like basket.cpp and basket.html it has controls that are easily taken for one another, and
# says in its title what was done last.

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gtk

window = Gtk.Window(title="Basket: open", default_width=400)
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
rows = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
articles = ["Apples", "Pears", "Plums", "Figs"]


def tell(what):
    window.set_title("Basket: " + what)


def button(name, pressed):
    made = Gtk.Button(label=name)
    made.connect("clicked", lambda _: pressed() if callable(pressed) else tell(pressed))
    return made


def draw_list():
    for row in rows.get_children():
        row.destroy()
    for article in articles:
        row, name = Gtk.Box(), Gtk.Label(label=article)
        row.add(name)
        row.add(button("Remove", lambda name=name: remove(name.get_text())))
        rows.add(row)
    rows.show_all()


def remove(article):
    articles.remove(article)
    tell("without " + article)
    draw_list()


def sort():  # in the same rows
    articles.reverse()
    for article, row in zip(articles, rows.get_children()):
        row.get_children()[0].set_text(article)
    tell("sorted")


def add_buttons():
    def toggle():
        tell(start.get_label())
        start.set_label("Pause" if start.get_label() == "Start" else "Start")

    start, folded = button("Start", toggle), Gtk.Expander(label="More")
    folded.add(button("Forget all", "forgotten"))
    for widget in [start, button("Restart", "restarted"), button("Delete account", "account deleted"), folded]:
        column.add(widget)


def add_notes():
    def turn_page():
        notes.set_text("Tuesday")
        tell("next page")

    notes = Gtk.Entry(text="Monday")
    notes.get_accessible().set_name("Notes")
    notes.connect("changed", lambda _: tell("noted " + notes.get_text()))
    column.add(notes)
    column.add(button("Next page", turn_page))


def add_what_is_covered():
    size, place = Gtk.ComboBoxText(), Gtk.Overlay()
    size.get_accessible().set_name("Size")
    for name in ["Small", "Medium", "Large"]:
        size.append_text(name)
    size.set_active(0)
    size.connect("changed", lambda _: tell(size.get_active_text()))
    place.add(button("Gift wrap", "wrapped"))
    place.add_overlay(button("Buy now", "bought"))
    for widget in [size, button("Amount", "amount"), place]:
        column.add(widget)


def ask_first():
    dialog = Gtk.MessageDialog(transient_for=window, modal=True, text="Really?")
    dialog.add_button("Certainly", 1)
    if dialog.run() == 1:
        tell("given away")
    dialog.destroy()


def add_what_only_gtk_has():
    by_picture = button("", "emptied")
    by_picture.set_tooltip_text("Empty basket")
    coupons, inside = Gtk.Popover(), Gtk.Box()
    inside.add(button("Ten percent", "cheaper"))
    inside.add(button("Give away", ask_first))
    inside.show_all()
    coupons.add(inside)
    greeting, place = Gtk.TextView(height_request=60), Gtk.Overlay()
    greeting.get_accessible().set_name("Greeting")
    greeting.get_buffer().connect("changed", lambda text: tell("greeted " + text.props.text))
    place.add(greeting)
    place.add_overlay(Gtk.Button(label="Stamp", halign=Gtk.Align.END, width_request=250))
    column.pack_end(by_picture, False, False, 0)
    column.pack_end(Gtk.MenuButton(label="Coupons", popover=coupons), False, False, 0)
    column.pack_end(place, False, False, 0)


def add_orders():
    orders = Gtk.ListStore(str)
    for day in ["Monday", "Friday"]:
        orders.append([f"Order of {day}"])
    view = Gtk.TreeView(model=orders, headers_visible=False)
    view.append_column(Gtk.TreeViewColumn("", Gtk.CellRendererText(), text=0))
    chosen = view.get_selection()
    chosen.select_path(0)
    view.connect("row-activated", lambda *_: tell(orders[chosen.get_selected()[1]][0]))
    column.pack_end(view, False, False, 0)


draw_list()
column.add(rows)
column.add(button("Sort", sort))
add_buttons()
add_notes()
add_what_is_covered()
add_what_only_gtk_has()
add_orders()
window.add(column)
window.show_all()
Gtk.main()
