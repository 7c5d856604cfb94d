// Walks a window's AT-SPI accessibility tree.
#include "platform/linux/atspi/window_reader.h"

#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/unlisted_elements.h"

#include <algorithm>
#include <array>
#include <list>
#include <unordered_set>

namespace zizo {

using namespace bus_interface;
using namespace toolkits;

namespace {

struct Element;

// What the elements above an element mean for it.
struct Surroundings {
    Element* holder = nullptr;
    Role parent{};
    Rect parent_told;
    Placement placement;
    Rect view;             // what lies outside is scrolled out of sight
    bool closed = false;   // in a menu or a drop-down list that is not open
    bool unplaced = false; // in a popover of which nobody knows where it is
    bool in_menu = false, in_page = false, in_popup = false, in_large_table = false;
    bool folded_away = false; // with the part of the window that it is in
    bool put_off = false;     // in a part of a page that is out of sight
    ElementReference opener;  // the nearest one above that opens a menu or a list
};

struct Element {
    AccessibleNode node;
    Surroundings around;
    Role role{};
    std::uint64_t states = 0;
    Rect told;
    std::int64_t child_count = 0;
    std::vector<ElementReference> children;
    std::vector<std::string> actions; // of Qt's buttons alone
    bool asked = false, place_asked = false, place_known = false, children_placed = false;
    bool of_wanted_type = false, wanted = false;
    bool is_drawn = true, is_popover = false; // asked of GTK 4 alone

    bool is(ElementState state) const { return has(states, state); }
    Placement placement() const {
        return placement_of_child(around.placement, around.parent_told, role, told);
    }
    Rect box() const { return placement().on_screen(told); }
};

bool is_one_of(Role role, std::initializer_list<Role> roles) { return std::ranges::count(roles, role) > 0; }

bool is_part_of_menu(ControlType type) { return type == ControlType::menu || type == ControlType::menu_item; }

// Of its own, which tells what it is for.
bool has_label(ControlType type) {
    return type == ControlType::combo_box || type == ControlType::edit || has_number(type);
}

// Some programs offer a click on every line of text, so their word alone does not count.
bool is_pressed_to_act(ControlType type) {
    using enum ControlType;
    return std::ranges::count(
               std::array{button, hyperlink, menu_item, list_item, tree_item, data_item, header_item}, type) >
           0;
}

void note_what_it_can_do(const Element& element, AccessibleNode& node) {
    using enum ElementState;
    const ControlType type = node.type;
    node.enabled = element.is(sensitive) || element.is(enabled);
    node.checked = element.is(checked);
    node.selected = element.is(selected);
    node.expanded = element.is(expanded);
    node.has_focus = element.is(focused);
    node.has_value = element.is(editable) || type == ControlType::edit || has_number(type);
    const bool is_written = type == ControlType::edit || element.role == Role::document_web;
    node.read_only = element.is(read_only) || (is_written && !element.is(editable));
    // Qt would mark the item of a closed list, but not choose it.
    if (element.around.closed && type == ControlType::list_item) return;
    node.can_toggle =
        element.is(checkable) || is_one_of(element.role, {Role::check_box, Role::switch_button,
                                                          Role::toggle_button, Role::check_menu_item});
    node.can_select =
        element.is(selectable) || type == ControlType::radio_button || type == ControlType::tab_item;
    // Where a click does something else, Qt tells of that too, though it may call it the same.
    const auto ways_to_menu = std::ranges::count(element.actions, "ShowMenu");
    const bool only_opens_menu = ways_to_menu == 1 && std::ranges::count(element.actions, "Press") == 0;
    node.can_expand = element.is(expandable) || type == ControlType::combo_box || ways_to_menu > 0 ||
                      (type == ControlType::menu_item && element.child_count > 0);
    node.can_invoke =
        is_pressed_to_act(type) && !only_opens_menu && (!node.can_toggle || type == ControlType::menu_item);
}

// Finds the elements of one window that a question is after. They are read in the order of the tree, some
// hundreds at once, so that the answer is known without the rest of a large window.
class WindowReader {
public:
    WindowReader(BusConversation& bus, BusConversation& program, const ProgramWindow& window,
                 const Accessibility::Question& question)
        : bus_(bus), program_(program), window_(window), question_(question) {}

    std::vector<AccessibleNode> read() {
        const Surroundings desktop{.placement = window_.placement, .view = window_.screen};
        Surroundings over_window = desktop;
        over_window.in_popup = true;
        for (const ElementReference& menu : window_.menus)
            add(elements_.end(), menu, over_window);
        add(elements_.end(), window_.reference, desktop);
        read_on();
        if (window_.has_unlisted_menu) {
            std::vector<ElementReference> known;
            for (const Element& element : elements_)
                if (element.node.reference.program == window_.reference.program)
                    known.push_back(element.node.reference);
            const auto menus = unlisted_menus(program_, known);
            hides_menu_ = menus.empty();
            const auto first = elements_.begin();
            for (const ElementReference& menu : menus)
                add(first, menu, desktop);
            read_on();
        }
        if (window_.is_on(qt))
            for (const Element& element : elements_)
                if (element.node.type == ControlType::menu && element.is(ElementState::showing))
                    put_items_in_place(element);
        if (is_traced()) trace_elements();

        std::vector<AccessibleNode> found;
        for (Element& element : elements_) {
            if (is_found(element) && found.size() < question_.enough) found.push_back(finished(element));
        }
        return found;
    }

    // Until a browser describes its page there is an empty one, or in Firefox an empty frame, and then a page
    // that is nowhere.
    std::vector<ElementReference> empty_pages() const {
        std::vector<ElementReference> pages;
        for (const Element& each : elements_) {
            if (!each.is(ElementState::showing)) continue;
            const bool is_frame =
                each.role == Role::internal_frame && each.child_count == 0 && !each.around.in_page;
            const bool is_page = each.role == Role::document_web &&
                                 (each.told.width < 0 || (each.child_count == 0 && each.told.empty()));
            if (is_frame || is_page) pages.push_back(each.node.reference);
        }
        return pages;
    }

private:
    static constexpr int in_one_go = 150;
    static constexpr std::int64_t largest_family = 5000;

    void read_on() {
        while (!knows_enough() && ask_next() && finish())
            put_children_in_place();
    }

    // Part of a window may belong to another program.
    BusConversation& way_to(const ElementReference& element) {
        return element.program == window_.reference.program ? program_ : bus_;
    }
    template<class... Arguments>
    void ask(const Element& element, const char* interface, const char* method,
             BusConversation::Answered answered, const Arguments&... arguments) {
        const ElementReference& reference = element.node.reference;
        way_to(reference).ask(reference, interface, method, std::move(answered), arguments...);
    }
    void ask_property(const Element& element, const char* property, BusConversation::Answered answered) {
        way_to(element.node.reference)
            .ask_property(element.node.reference, accessible, property, std::move(answered));
    }
    bool finish() { return program_.finish() && bus_.finish(); }

    // A program may name an element twice, or as its own descendant.
    void add(std::list<Element>::iterator before, ElementReference reference, const Surroundings& around) {
        if (known_.insert(reference.program + reference.path).second)
            elements_.insert(before, Element{.node = {std::move(reference)}, .around = around});
    }

    void put_children_in_place() {
        for (auto element = elements_.begin(); element != elements_.end(); ++element) {
            if (!element->asked || std::exchange(element->children_placed, true) || element->child_count <= 0)
                continue;
            // A container of GTK 4 may have no room itself, and hold an open popover.
            if (is_page_behind(*element) && !(window_.is_on(gtk_4) && element->told.empty())) continue;
            if (element->is_popover) place_popover(*element);
            Surroundings inside = surroundings_in(*element);
            if (inside.closed && !question_.hidden_too) continue;
            if (question_.looks_into && !question_.looks_into(element->node.type)) continue;
            const ElementReference& reference = element->node.reference;
            if (element->child_count > largest_family)
                element->children =
                    visible_members(way_to(reference), reference,
                                    inside.placement.as_told(common_part(element->box(), inside.view)));
            // A long page is read only in part, and first of all what is in sight.
            const bool is_put_off = inside.in_page && !inside.put_off && !is_showing(*element);
            inside.put_off |= is_put_off;
            const auto after = is_put_off ? elements_.end() : std::next(element);
            for (ElementReference& child : std::exchange(element->children, {}))
                add(after, std::move(child), inside);
        }
    }

    void put_items_in_place(const Element& menu) {
        const auto is_elsewhere = [&](const Element& each) {
            return each.around.holder == &menu && each.place_known &&
                   (!each.is(ElementState::showing) || common_part(each.told, menu.told) != each.told);
        };
        if (std::ranges::none_of(elements_, is_elsewhere)) return;
        const auto places = places_in_menu(program_, menu.node.reference, menu.told);
        for (Element& item : elements_)
            if (const auto place = places.find(item.node.reference); place != places.end()) {
                item.told = place->second;
                item.states |= std::uint64_t{1} << int(ElementState::showing) |
                               std::uint64_t{1} << int(ElementState::visible);
            }
    }

    // What lies on a tab that is not in front may well be a twin of what the user sees, and is never meant.
    bool is_page_behind(const Element& element) const {
        using enum ElementState;
        const Surroundings& around = element.around;
        if (!element.place_known || around.in_page || element.is(showing)) return false;
        if (window_.is_on(gtk_4)) return !element.is_drawn;
        return element.role == Role::internal_frame ||                              // Firefox
               (around.parent == Role::page_tab && !around.holder->is(selected)) || // GTK 3
               (around.parent == Role::layered_pane && !element.is(visible));       // Qt
    }

    void place_popover(Element& popover) const {
        const auto placement = placement_of_popover(window_.placement.scale, popover.told, window_.popups);
        popover.around.placement = placement.value_or(window_.placement);
        popover.around.unplaced = !placement;
        popover.around.view = window_.screen;
        popover.around.in_popup = true;
    }

    // Qt calls everything in a window that is shown showing, so it is worked out here. A page knows it by
    // itself, and its elements may well stand outside of their parents.
    Surroundings surroundings_in(Element& element) const {
        using enum Role;
        Surroundings inside = element.around;
        inside.holder = &element;
        inside.parent = element.role;
        inside.parent_told = element.told;
        inside.placement = element.placement();
        inside.in_page |= element.role == document_web;
        inside.in_menu |= is_part_of_menu(element.node.type);
        inside.in_large_table = element.child_count > largest_family;
        if (element.node.type == ControlType::menu_item || element.role == combo_box)
            inside.opener = element.node.reference;
        const bool pops_up = is_part_of_menu(element.node.type) || element.around.parent == combo_box;
        inside.in_popup |= pops_up;
        if (pops_up) inside.closed |= !is_showing(element) || is_list_of_closed_combo_box(element);
        if (const auto popover =
                std::ranges::find(window_.popovers, element.node.reference, &Popover::reference);
            popover != window_.popovers.end()) {
            inside.in_popup = true;
            inside.closed |= !popover->is_open;
            inside.opener = popover->opener;
        }
        // Qt still calls the cells of a hidden table visible, but not what holds the table.
        inside.folded_away |= window_.is_on(qt) && element.role == Role::filler &&
                              inside.opener.path.empty() && !element.is(ElementState::visible);
        if (pops_up || element.role == combo_box || element.node.type == ControlType::window)
            inside.view = window_.screen;
        const bool cuts_off =
            is_one_of(element.role, {filler, viewport, scroll_pane, list, table, tree, tree_table, menu_bar});
        if (cuts_off && !inside.in_page && element.told.width > 0)
            inside.view = common_part(inside.view, element.box());
        return inside;
    }

    // Qt 5 calls what is in it showing, in the corner of the screen.
    bool is_list_of_closed_combo_box(const Element& element) const {
        const Element* holder = element.around.holder;
        if (!window_.is_on(qt) || !holder || holder->role != Role::combo_box) return false;
        const Rect box = element.box();
        const Point middle{box.x + box.width / 2, box.y + box.height / 2};
        return std::ranges::none_of(window_.popups,
                                    [&](const Rect& popup) { return popup.contains(middle); });
    }

    // False: all are known.
    bool ask_next() {
        int asked = 0;
        for (auto element = elements_.begin(); element != elements_.end() && asked < in_one_go; ++element) {
            if (element->asked) continue;
            element->asked = true;
            ask_role(*element);
            ask_texts(*element);
            ++asked;
        }
        return asked > 0;
    }

    // Closed menus and empty cells are many, and must not keep us from the rest.
    bool knows_enough() const {
        std::size_t found = 0, looked_at = 0;
        for (const Element& element : elements_) {
            if (found >= question_.enough || looked_at >= question_.most_looked_at) return true;
            if (!element.asked) return false;
            found += is_found(element);
            looked_at += element.of_wanted_type && !element.around.in_menu && !element.around.in_large_table;
        }
        return false;
    }

    void ask_role(Element& element) {
        ask(element, accessible, "GetRole", [this, &element](DBusMessage* answer) {
            if (!answer) return;
            take_role(role_in(answer), element);
            if (window_.is_on(gtk_3) && element.role == Role::toggle_button) ask_whether_switch(element);
        });
    }

    void take_role(Role role, Element& element) const {
        element.role = role;
        element.node.type = control_type_of(role, element.around.parent);
        // LibreOffice calls the arrow of a drop-down list one, too.
        if (window_.is_on(gtk_3) && role == Role::combo_box && element.around.parent == Role::combo_box)
            element.node.type = ControlType::button;
        const auto& types = question_.types;
        element.of_wanted_type = element.node.reference != window_.reference &&
                                 (types.empty() || std::ranges::count(types, element.node.type) > 0);
    }

    // Unlike a button it can't hold a picture.
    void ask_whether_switch(Element& element) {
        ask(element, accessible, "GetInterfaces", [this, &element](DBusMessage* answer) {
            if (!answer || std::ranges::count(texts_in(answer), "org.a11y.atspi.Image") > 0) return;
            take_role(Role::switch_button, element);
            if (element.of_wanted_type) ask_label(element);
        });
    }

    // A program answers in the order of the questions, so the role is known when the texts come.
    void ask_texts(Element& element) {
        if (window_.tells_all_at_once) {
            const auto take = [this, &element](DBusMessage* answer) {
                take_texts(BusAnswer(answer).inside(), element);
                if (element.of_wanted_type) ask_label(element);
            };
            return ask(element, "org.freedesktop.DBus.Properties", "GetAll", take, accessible);
        }
        ask_property(element, "ChildCount", [this, &element](DBusMessage* answer) {
            ask_children(element, BusAnswer(answer).inside().number());
        });
        ask_property(element, "Name", [this, &element](DBusMessage* answer) {
            element.node.name = name_in(answer);
            if (element.of_wanted_type) ask_label(element);
        });
    }

    void take_texts(BusAnswer properties, Element& element) {
        AccessibleNode& node = element.node;
        std::string own_id;
        while (!properties.at_end()) {
            BusAnswer property = properties.inside();
            const std::string key = property.text();
            if (key == "Name") node.name = readable(property.inside().text());
            if (key == "AccessibleId") own_id = property.inside().text();
            if (key == "Attributes") node.id = id_among(property.inside().inside());
            if (key == "ChildCount") ask_children(element, property.inside().number());
        }
        if (!own_id.empty()) node.id = std::move(own_id);
    }

    static std::string id_among(BusAnswer attributes) {
        while (!attributes.at_end()) {
            BusAnswer attribute = attributes.inside();
            const std::string key = attribute.text();
            std::string value = attribute.text();
            // Chromium's address bar has no id, but this in every language.
            if (key == "id" || value == "OmniboxViewViews") return value;
        }
        return {};
    }

    void ask_children(Element& element, std::int64_t count) {
        element.child_count = count;
        if (count > 0 || is_one_of(element.role, {Role::document_web, Role::internal_frame}) ||
            may_hide_content(element))
            ask_place(element);
        if (count <= 0 || count > largest_family) return;
        const ElementReference& reference = element.node.reference;
        ask_children_of(way_to(reference), reference, [&element](std::vector<ElementReference> children) {
            element.children = std::move(children);
        });
    }

    // LibreOffice makes some boxes in its tool bars before what is in them, and goes on calling them empty.
    // Asked what lies there, what is around such a box names it anew, with its content.
    bool may_hide_content(const Element& element) const {
        return window_.is_on(gtk_3) && element.role == Role::panel && element.child_count == 0 &&
               element.around.holder;
    }

    void ask_content_from_holder(Element& element) {
        const ElementReference& holder = element.around.holder->node.reference;
        const Rect told = element.told;
        const auto take = [this, &element](const std::optional<ElementReference>& box) {
            if (!box || *box == element.node.reference) return;
            ask_children_of(way_to(*box), *box, [&element](std::vector<ElementReference> children) {
                element.child_count = std::int64_t(children.size());
                element.children = std::move(children);
            });
        };
        ask_child_at(way_to(holder), holder, {told.x + told.width / 2, told.y + told.height / 2}, take);
    }

    // A field without a name is called by the label that stands next to it. So is a drop-down list, which
    // most programs call by what is chosen in it.
    void ask_label(Element& element) {
        const ControlType type = element.node.type;
        const bool has_name_of_its_class = window_.is_on(gtk_4) && element.node.name.starts_with("Gtk");
        if (is_named_after_its_group(element) || (has_name_of_its_class && has_label(type)))
            element.node.name.clear();
        const bool is_only_picture = element.node.name.empty() && is_pressed_to_act(type) && !is_row(type);
        if (is_only_picture || (has_name_of_its_class && is_control(type) && !has_label(type)))
            return ask_description(element);
        const bool lacks_name = element.node.name.empty() && has_label(type);
        lacks_name || type == ControlType::combo_box ? ask_name_of_label(element) : ask_value(element);
    }

    void ask_name_of_label(Element& element) {
        const auto take = [this, &element](const std::string& name) {
            AccessibleNode& node = element.node;
            const bool names_it = !name.empty() && name != node.name;
            if (names_it && (node.name.empty() || !element.around.in_page))
                node.value = std::exchange(node.name, name);
            ask_value(element);
        };
        ask(element, accessible, "GetRelationSet", [this, &element, take](DBusMessage* answer) {
            const auto label = related_in(answer, Relation::labelled_by);
            const Element* holder = element.around.holder;
            if (!label || (holder && *label == holder->node.reference)) return ask_value(element);
            BusConversation& way = way_to(*label);
            way.ask_property(*label, accessible, "Name", [&way, label, take](DBusMessage* answer) {
                const std::string name = property_text(answer);
                // GTK 4.18 has no name for the labels of its menus.
                name.empty() ? ask_text(way, *label, take) : take(name);
            });
        });
    }

    // A button that shows only a picture has a tip. GTK 4 calls it by the picture: "GtkImage".
    void ask_description(Element& element) {
        ask_property(element, "Description", [this, &element](DBusMessage* answer) {
            if (std::string told = property_text(answer); !told.empty()) element.node.name = std::move(told);
            element.node.name.empty() ? ask_name_of_label(element) : ask_value(element);
        });
    }

    // So Qt calls all fields in a group that have no label of their own.
    static bool is_named_after_its_group(const Element& element) {
        const Element* group = element.around.holder;
        return group && has_label(element.node.type) &&
               is_one_of(group->role, {Role::panel, Role::grouping}) && !element.node.name.empty() &&
               element.node.name == group->node.name;
    }

    void ask_value(Element& element) {
        const ElementReference& reference = element.node.reference;
        const auto take = [this, &element](std::string value) {
            element.node.value = std::move(value);
            ask_rest_if_wanted(element);
        };
        const auto count_dots = [this, &element, reference] {
            way_to(reference).ask_property(reference, text, "CharacterCount", [this, &element](auto* answer) {
                element.node.dots = std::size_t(std::max<std::int64_t>(property_number(answer), 0));
                ask_rest_if_wanted(element);
            });
        };
        if (element.role == Role::password_text)
            count_dots();
        else if (holds_text(element) && window_.is_on(gtk_4))
            ask_text_unless_masked(way_to(reference), reference, [=](std::string value) {
                if (value.empty()) return count_dots();
                take(std::move(value));
            });
        else if (holds_text(element))
            ask_text(way_to(reference), reference, take);
        else if (element.node.type == ControlType::spinner)
            // It may show a time, or a unit, which its number doesn't tell. Firefox tells none of a date's
            // parts.
            ask_text(way_to(reference), reference, [=, this](std::string shown) {
                if (shown.empty()) return ask_number(way_to(reference), reference, take);
                take(std::move(shown));
            });
        else if (has_number(element.node.type))
            ask_number(way_to(reference), reference, take);
        else if (element.node.type == ControlType::combo_box && element.node.value.empty())
            ask_choice(way_to(reference), reference, take);
        else
            ask_rest_if_wanted(element);
    }

    // Labels are called what they say; paragraphs, documents and terminals only hold it. The cell of a
    // spreadsheet is called by its place.
    static bool holds_text(const Element& element) {
        const ControlType type = element.node.type;
        if (type == ControlType::edit) return element.role != Role::password_text;
        return type == ControlType::document || element.role == Role::paragraph ||
               is_cell_of_sheet(element) || (type == ControlType::text && element.node.name.empty());
    }

    static bool is_cell_of_sheet(const Element& element) {
        return element.role == Role::table_cell && element.around.in_large_table;
    }

    // In a browser it is what is selected in the list within, or else what was typed.
    static void ask_choice(BusConversation& bus, const ElementReference& combo_box, Told<std::string> told) {
        const auto tell_name = [&bus, combo_box, told](DBusMessage* answer) {
            const auto chosen = BusAnswer(answer).reference();
            if (!chosen) return ask_text(bus, combo_box, told);
            bus.ask_property(*chosen, accessible, "Name",
                             [told](DBusMessage* answer) { told(property_text(answer)); });
        };
        ask_children_of(bus, combo_box, [&bus, tell_name](const std::vector<ElementReference>& lists) {
            if (lists.empty()) return tell_name(nullptr);
            bus.ask(lists.front(), selection, "GetSelectedChild", tell_name, std::int32_t{0});
        });
    }

    void ask_rest_if_wanted(Element& element) {
        element.wanted = !question_.wanted || question_.wanted(element.node);
        if (element.wanted) ask_place(element);
    }

    void ask_place(Element& element) {
        if (std::exchange(element.place_asked, true)) return;
        ask(element, accessible, "GetState", into(element.states, states_in));
        const ElementReference& reference = element.node.reference;
        zizo::ask_place(way_to(reference), reference, window_.toolkit, [this, &element](Rect told) {
            element.told = told;
            element.place_known = true;
            if (window_.is_on(gtk_4)) put_in_place_of_page(element);
            if (window_.is_on(gtk_4) && !element.is(ElementState::showing)) ask_whether_drawn(element);
            if (may_hide_content(element) && !element.told.empty()) ask_content_from_holder(element);
        });
        if (window_.is_on(gtk_4) && !window_.popups.empty()) ask_whether_popover(element);
        if (window_.is_on(qt) && element.node.type == ControlType::button) ask_actions(element);
    }

    // GTK 4.18 counts the margins of what a page holds twice, as it gives the page itself the same ones. But
    // an only child that is as large as its parent lies in its place.
    static void put_in_place_of_page(Element& element) {
        const Element* const page = element.around.holder;
        if (!page || page->child_count != 1 || page->told.width != element.told.width ||
            page->told.height != element.told.height)
            return;
        Placement& placement = element.around.placement;
        placement.right -= (element.told.x - page->told.x) * placement.scale;
        placement.down -= (element.told.y - page->told.y) * placement.scale;
    }

    void ask_actions(Element& element) {
        ask(element, action, "GetActions", [&element](DBusMessage* answer) {
            for (BusAnswer actions = BusAnswer(answer).inside(); !actions.at_end();)
                element.actions.push_back(actions.inside().text());
        });
    }

    void ask_whether_popover(Element& element) {
        constexpr std::int64_t over_window = 5;
        ask(element, component, "GetLayer", [&element](DBusMessage* answer) {
            element.is_popover = BusAnswer(answer).number() == over_window;
        });
    }

    void ask_whether_drawn(Element& element) {
        const ElementReference& reference = element.node.reference;
        const Rect told = element.told;
        const Point middle{told.x + told.width / 2, told.y + told.height / 2};
        ask_whether_at(way_to(reference), reference, gtk_4, middle,
                       [&element](bool is_drawn) { element.is_drawn = is_drawn; });
    }

    bool is_showing(const Element& element) const {
        if (element.around.closed || element.around.folded_away) return false;
        return element.is(window_.is_on(gtk_4) ? ElementState::visible : ElementState::showing) ||
               (window_.is_on(gtk_2) && element.around.in_menu && fills_popup(element.box()));
    }

    // What was in a menu keeps its place when that closes, and another one may open over it.
    bool fills_popup(Rect entry) const {
        constexpr std::int64_t widest_frame = 8;
        return std::ranges::any_of(window_.popups, [&](const Rect& popup) {
            const std::int64_t left = entry.x - popup.x, right = popup.right() - entry.right();
            return common_part(entry, popup) == entry && left == right && left <= widest_frame;
        });
    }

    bool is_found(const Element& element) const { return reason_to_leave_out(element).empty(); }

    std::string_view reason_to_leave_out(const Element& element) const {
        if (!element.asked) return "not read any more";
        if (!element.of_wanted_type) return "of another type";
        if (!element.wanted) return element.node.name.empty() ? "without a name" : "with another name";
        if (!element.place_known) return "tells no place";
        if (is_page_behind(element)) return "on a page behind";
        // The one that is meant may be its twin in the open menu.
        if (hides_menu_ && element.around.closed && element.node.type == ControlType::menu_item)
            return "in a closed menu, beside an open one that can't be read";
        if (question_.hidden_too) return {};
        if (element.node.type == ControlType::menu_item && !is_showing(element)) return "in a closed menu";
        if (element.told.width == 0 && element.told.height == 0) return "takes no room";
        if (is_cell_of_sheet(element) && element.node.value.empty()) return "an empty cell";
        return {};
    }

    // Roles are the numbers of `Role`. What is found is told with its place, as that may be wrong.
    void trace_elements() const {
        std::map<std::string, std::size_t> lines; // many are the same
        for (const Element& element : elements_) {
            const std::string_view reason = reason_to_leave_out(element);
            std::string line = fmt::format("role {}", int(element.role));
            if (element.wanted)
                line += fmt::format(", told {}, on the screen {}, in sight {}", text_of(element.told),
                                    text_of(element.box()),
                                    text_of(common_part(element.box(), element.around.view)));
            if (element.around.unplaced) line += ", in a popover of unknown place";
            if (element.place_known && !is_showing(element)) line += ", not showing";
            if (!element.children.empty())
                line += fmt::format(", {} children not entered ({})", element.children.size(),
                                    is_page_behind(element) ? "a page behind" : "closed");
            ++lines[fmt::format("{}: {}", reason.empty() ? "found" : reason, line)];
        }
        for (const auto& [line, count] : lines)
            trace("elements: {} {}", count, line);
    }

    // Where it is neither shown nor in a menu that can be opened, its program has put it away. What is
    // scrolled out of sight keeps its place in a list, or in a page.
    bool is_hidden(const Element& element) const {
        if (is_in_unseen_menu_bar(element) || element.around.folded_away) return true;
        if (element.around.closed || element.around.in_menu || is_showing(element)) return false;
        // Qt calls the rows of a list invisible that have been scrolled away.
        if (is_row(element.node.type) && element.around.holder) return is_hidden(*element.around.holder);
        if (!element.is(ElementState::visible)) return true;
        for (const Element* holder = element.around.holder; holder; holder = holder->around.holder)
            if (holder->is(ElementState::expandable) && !holder->is(ElementState::expanded) &&
                !is_part_of_menu(holder->node.type) && holder->role != Role::combo_box)
                return true;
        return false;
    }

    // LibreOffice tells of a second one, which is drawn nowhere.
    bool is_in_unseen_menu_bar(const Element& element) const {
        const Element* title = &element;
        for (const Element* holder = &element; holder; holder = holder->around.holder)
            if (holder->node.type == ControlType::menu_item) title = holder;
        return title->node.type == ControlType::menu_item && title->around.parent == Role::menu_bar &&
               title->place_known &&
               (!is_showing(*title) || common_part(title->box(), title->around.view).empty());
    }

    static std::vector<AccessibleHolder> holders_of(const Element& element) {
        std::vector<AccessibleHolder> holders;
        for (const Element* holder = element.around.holder; holder; holder = holder->around.holder)
            holders.push_back({holder->node.reference, holder->node.type});
        return holders;
    }

    AccessibleNode finished(Element& element) const {
        std::vector<AccessibleHolder> holders = holders_of(element);
        AccessibleNode node = element.node; // those inside it may still ask for it
        node.holders = std::move(holders);
        node.in_page = element.around.in_page;
        node.in_popup = element.around.in_popup;
        node.hidden = is_hidden(element);
        const Rect in_sight = common_part(element.box(), element.around.view);
        node.offscreen = !is_showing(element) || in_sight.empty();
        node.box = node.offscreen ? element.box() : in_sight;
        if (element.around.unplaced) node.box = {}; // so it is used by its action, and never clicked
        if (node.offscreen && (element.around.closed || element.around.in_menu))
            node.opener = element.around.opener;
        note_what_it_can_do(element, node);
        return node;
    }

    BusConversation& bus_;
    BusConversation& program_; // the same, or a shorter way
    const ProgramWindow& window_;
    const Accessibility::Question& question_;
    std::list<Element> elements_; // in the order of the tree
    std::unordered_set<std::string> known_;
    bool hides_menu_ = false; // one is open of which the program tells nothing
};

} // namespace

bool PagesToCome::may_come(const std::vector<ElementReference>& empty_ones) {
    constexpr Milliseconds time_to_come = 3s;
    const auto now = system_clock().steady_now();
    const std::lock_guard held(lock_);
    return std::ranges::any_of(empty_ones, [&](const ElementReference& page) {
        return now - first_asked_.try_emplace(page, now).first->second < time_to_come;
    });
}

std::vector<AccessibleNode> read_elements(BusConversation& bus, BusConversation& program,
                                          const ProgramWindow& window,
                                          const Accessibility::Question& question, PagesToCome& pages) {
    constexpr Milliseconds between_looks = 50ms;
    while (true) {
        WindowReader reader(bus, program, window, question);
        auto nodes = reader.read();
        if (!pages.may_come(reader.empty_pages()) || program.time_left() < question.limit / 2) return nodes;
        system_clock().sleep(between_looks);
    }
}

} // namespace zizo
