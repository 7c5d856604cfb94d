#include "platform/linux/program_window.h"

#include "platform/linux/accessible_answers.h"
#include "platform/linux/accessible_kind.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <list>

namespace zizo {

using namespace bus_interface;

namespace {

const ElementReference all_programs{"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"};

// The bus itself knows which process is behind a name, so a program that hangs is not asked.
void for_programs_of(BusConversation& bus, std::uint32_t process,
                     std::function<void(const ElementReference&)> found) {
    bus.ask(all_programs, accessible, "GetChildren", [&bus, process, found](DBusMessage* answer) {
        if (!answer) return;
        for (const ElementReference& program : references_in(BusAnswer(answer))) {
            bus.ask(
                {DBUS_SERVICE_DBUS, DBUS_PATH_DBUS}, DBUS_INTERFACE_DBUS, "GetConnectionUnixProcessID",
                [process, found, program](DBusMessage* answer) {
                    if (answer && BusAnswer(answer).number() == process) found(program);
                },
                program.program);
        }
    });
}

// Finds the elements of one window that a question is after. They are read in the order of the tree, some
// hundreds at once, so that the answer is known without the rest of a large window.
class WindowReader {
public:
    WindowReader(BusConversation& bus, BusConversation& program, const ProgramWindow& window,
                 const Accessibility::Question& question)
        : bus_(bus), program_(program), window_(window), question_(question) {}

    std::vector<AccessibleNode> read() {
        elements_.emplace_back().node.reference = window_.reference;
        ask_children(elements_.front(), 1);
        elements_.front().asked = true;
        while (finish()) {
            put_children_in_place();
            if (knows_enough() || !ask_next()) break;
        }
        std::vector<AccessibleNode> found;
        for (Element& element : elements_) {
            if (element.complete && found.size() < question_.enough) found.push_back(finished(element));
        }
        return found;
    }

private:
    static constexpr int in_one_go = 150;
    // A spreadsheet has a thousand million cells.
    static constexpr std::int64_t largest_family = 5000, members_of_larger_ones = 1000;

    struct Element {
        AccessibleNode node;
        Role role{};
        std::uint64_t states = 0;
        std::vector<ElementReference> children;
        bool asked = false, of_wanted_type = false, complete = false;
    };

    // Part of a window may belong to another program.
    BusConversation& way_to(const ElementReference& element) {
        return element.program == window_.reference.program ? program_ : bus_;
    }
    bool finish() { return program_.finish() && bus_.finish(); }

    void put_children_in_place() {
        for (auto element = elements_.begin(); element != elements_.end(); ++element) {
            const auto after = std::next(element);
            for (ElementReference& child : element->children)
                elements_.emplace(after)->node.reference = std::move(child);
            element->children.clear();
        }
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

    bool knows_enough() const {
        std::size_t found = 0, looked_at = 0;
        for (const Element& element : elements_) {
            if (found >= question_.enough || looked_at >= question_.most_looked_at) return true;
            if (!element.asked) return false;
            found += element.complete;
            looked_at += element.of_wanted_type;
        }
        return false;
    }

    void ask_role(Element& element) {
        const ElementReference& reference = element.node.reference;
        way_to(reference).ask(reference, accessible, "GetRole", [this, &element](DBusMessage* answer) {
            if (!answer) return;
            element.role = Role(BusAnswer(answer).number());
            element.node.type = control_type_of(element.role);
            const auto& types = question_.types;
            element.of_wanted_type =
                types.empty() || std::ranges::find(types, element.node.type) != types.end();
        });
    }

    // A program answers in the order of the questions, so the role is known when the texts come.
    void ask_texts(Element& element) {
        const ElementReference& reference = element.node.reference;
        if (window_.tells_all_at_once) {
            way_to(reference).ask(
                reference, "org.freedesktop.DBus.Properties", "GetAll",
                [this, &element](DBusMessage* answer) {
                    if (answer) take_texts(BusAnswer(answer).inside(), element);
                    if (element.of_wanted_type) ask_label(element);
                },
                accessible);
            return;
        }
        way_to(reference).ask_property(reference, accessible, "ChildCount",
                                       [this, &element](DBusMessage* answer) {
                                           if (answer)
                                               ask_children(element, BusAnswer(answer).inside().number());
                                       });
        way_to(reference).ask_property(reference, accessible, "Name", [this, &element](DBusMessage* answer) {
            element.node.name = property_text(answer);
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
            if (attribute.text() == "id") return attribute.text();
        }
        return {};
    }

    void ask_children(Element& element, std::int64_t count) {
        const ElementReference& reference = element.node.reference;
        if (count > largest_family) {
            for (std::int32_t place = 0; place < members_of_larger_ones; ++place)
                way_to(reference).ask(
                    reference, accessible, "GetChildAtIndex",
                    [&element](DBusMessage* answer) {
                        if (answer) element.children.push_back(BusAnswer(answer).reference());
                    },
                    place);
        } else if (count > 0) {
            way_to(reference).ask(reference, accessible, "GetChildren", [&element](DBusMessage* answer) {
                if (answer) element.children = references_in(BusAnswer(answer));
            });
        }
    }

    // A field without a name is called by the label that stands next to it.
    void ask_label(Element& element) {
        const ControlType type = element.node.type;
        const bool may_have_label =
            type == ControlType::edit || type == ControlType::combo_box || has_number(type);
        if (!element.node.name.empty() || !may_have_label) return ask_value(element);
        const ElementReference& reference = element.node.reference;
        way_to(reference).ask(reference, accessible, "GetRelationSet", [this, &element](DBusMessage* answer) {
            const auto label = answer ? label_among(BusAnswer(answer).inside()) : std::nullopt;
            if (!label) return ask_value(element);
            way_to(*label).ask_property(*label, accessible, "Name", [this, &element](DBusMessage* answer) {
                element.node.name = property_text(answer);
                ask_value(element);
            });
        });
    }

    static std::optional<ElementReference> label_among(BusAnswer relations) {
        constexpr std::int64_t labelled_by = 2;
        while (!relations.at_end()) {
            BusAnswer relation = relations.inside();
            if (relation.number() != labelled_by) continue;
            const auto labels = references_in(relation);
            if (!labels.empty()) return labels.front();
        }
        return std::nullopt;
    }

    void ask_value(Element& element) {
        const ElementReference& reference = element.node.reference;
        if (holds_text(element))
            way_to(reference).ask(
                reference, bus_interface::text, "GetText",
                [this, &element](DBusMessage* answer) {
                    if (answer) element.node.value = readable(BusAnswer(answer).text());
                    ask_rest_if_wanted(element);
                },
                std::int32_t{0}, longest_value);
        else if (has_number(element.node.type))
            way_to(reference).ask_property(
                reference, bus_interface::value, "CurrentValue", [this, &element](DBusMessage* answer) {
                    if (answer) element.node.value = number_text(BusAnswer(answer).inside().fraction());
                    ask_rest_if_wanted(element);
                });
        else
            ask_rest_if_wanted(element);
    }

    // Labels are called what they say; paragraphs, documents and terminals only hold it.
    static bool holds_text(const Element& element) {
        const ControlType type = element.node.type;
        if (type == ControlType::edit) return element.role != Role::password_text;
        return type == ControlType::document || (type == ControlType::text && element.node.name.empty());
    }

    void ask_rest_if_wanted(Element& element) {
        if (question_.wanted && !question_.wanted(element.node)) return;
        const ElementReference& reference = element.node.reference;
        way_to(reference).ask(reference, accessible, "GetState", [&element](DBusMessage* answer) {
            if (answer) element.states = states_in(answer);
        });
        way_to(reference).ask(
            reference, component, "GetExtents",
            [this, &element](DBusMessage* answer) {
                element.node.box = box_in(answer);
                element.complete = question_.hidden_too || !is_hidden(element);
            },
            on_screen);
    }

    static bool is_hidden(const Element& element) {
        const bool in_closed_menu =
            element.node.type == ControlType::menu_item && !has(element.states, ElementState::showing);
        return in_closed_menu || (element.node.box.width == 0 && element.node.box.height == 0);
    }

    AccessibleNode finished(Element& element) const {
        AccessibleNode node = std::move(element.node);
        const auto is = [&](ElementState state) { return has(element.states, state); };
        node.box.x += window_.shift.x;
        node.box.y += window_.shift.y;
        node.enabled = is(ElementState::sensitive);
        node.offscreen = !is(ElementState::showing);
        node.has_value =
            is(ElementState::editable) || node.type == ControlType::edit || has_number(node.type);
        node.read_only =
            is(ElementState::read_only) || (node.type == ControlType::edit && !is(ElementState::editable));
        node.can_toggle = is(ElementState::checkable) || element.role == Role::check_box ||
                          element.role == Role::toggle_button || element.role == Role::check_menu_item;
        node.can_select = is(ElementState::selectable);
        node.can_expand = is(ElementState::expandable) || node.type == ControlType::combo_box;
        node.can_invoke = !node.can_toggle && is_pressed_to_act(node.type);
        return node;
    }

    static bool has_number(ControlType type) {
        return type == ControlType::slider || type == ControlType::spinner ||
               type == ControlType::scroll_bar || type == ControlType::progress_bar;
    }

    // Some programs offer a click on every line of text, so their word alone does not count.
    static bool is_pressed_to_act(ControlType type) {
        switch (type) {
        case ControlType::button:
        case ControlType::split_button:
        case ControlType::hyperlink:
        case ControlType::menu:
        case ControlType::menu_item:
        case ControlType::list_item:
        case ControlType::tree_item:
        case ControlType::data_item:
        case ControlType::header_item:
            return true;
        default:
            return false;
        }
    }

    BusConversation& bus_;
    BusConversation& program_; // the same, or a shorter way
    const ProgramWindow& window_;
    const Accessibility::Question& question_;
    std::list<Element> elements_; // in the order of the tree; the first one is the window
};

} // namespace

// The window among those that its program describes: by its title, else by its place.
Result<std::optional<ProgramWindow>> find_program_window(BusConversation& bus, DesktopWindows& windows,
                                                         WindowId id) {
    const DesktopWindow window = windows.describe(id);
    std::vector<ProgramWindow> candidates;
    const auto look_at = [&](const ElementReference& reference) {
        const std::size_t number = candidates.size();
        candidates.push_back({reference, {}, {}, {}, false});
        bus.ask_property(reference, accessible, "Name", [&candidates, number](DBusMessage* answer) {
            candidates[number].name = property_text(answer);
        });
        bus.ask(
            reference, component, "GetExtents",
            [&candidates, number](DBusMessage* answer) { candidates[number].box = box_in(answer); },
            on_screen);
        bus.ask(reference, accessible, "GetInterfaces", [&candidates, number](DBusMessage* answer) {
            if (!answer) return;
            for (BusAnswer names = BusAnswer(answer).inside(); !names.at_end();)
                candidates[number].tells_all_at_once |= names.text() == collection;
        });
        // Some browsers begin to describe their pages only when somebody asks for this.
        bus.ask(reference, accessible, "GetAttributes", [](DBusMessage*) {});
    };
    bool silent = false;
    for_programs_of(bus, window.process, [&](const ElementReference& program) {
        bus.ask(program, accessible, "GetChildren", [&](DBusMessage* answer) {
            silent = !answer;
            if (!answer) return;
            for (const ElementReference& top : references_in(BusAnswer(answer)))
                look_at(top);
        });
    });
    const bool finished = bus.finish();
    if (candidates.empty() && (silent || !finished))
        return fail("the program does not answer", FailureKind::timed_out);
    if (candidates.empty()) return std::nullopt;

    const Rect place = windows.rect(id).value_or(Rect{});
    const auto difference = [&](const ProgramWindow& candidate) {
        const auto distance = std::abs(std::int64_t{candidate.box.x} - place.x) +
                              std::abs(std::int64_t{candidate.box.y} - place.y) +
                              std::abs(std::int64_t{candidate.box.width} - place.width) +
                              std::abs(std::int64_t{candidate.box.height} - place.height);
        return std::pair(candidate.name != window.title, distance);
    };
    ProgramWindow best = *std::ranges::min_element(candidates, {}, difference);
    // A program that does not know where its window stands counts from the window's corner.
    if (best.box.x == 0 && best.box.y == 0) best.shift = {place.x, place.y};
    return best;
}

std::vector<AccessibleNode> read_elements(BusConversation& bus, BusConversation& program,
                                          const ProgramWindow& window,
                                          const Accessibility::Question& question) {
    return WindowReader(bus, program, window, question).read();
}

} // namespace zizo
