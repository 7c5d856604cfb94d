#include "platform/accessibility.h"

#include "base/text.h"
#include "platform/linux/accessibility_bus.h"
#include "platform/linux/accessible_kind.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <list>
#include <map>

namespace zizo {

namespace {

constexpr const char* accessible = "org.a11y.atspi.Accessible";
constexpr const char* component = "org.a11y.atspi.Component";
constexpr const char* action = "org.a11y.atspi.Action";
constexpr const char* selection = "org.a11y.atspi.Selection";
constexpr const char* table = "org.a11y.atspi.Table";
constexpr const char* collection = "org.a11y.atspi.Collection";
constexpr const char* text_interface = "org.a11y.atspi.Text";
constexpr const char* editable_text = "org.a11y.atspi.EditableText";
constexpr const char* value_interface = "org.a11y.atspi.Value";

constexpr std::int32_t nowhere = std::numeric_limits<std::int32_t>::min();
constexpr std::uint32_t on_screen = 0;        // coordinates of the screen, not of the window
constexpr std::int32_t longest_value = 10000; // characters read of a text
constexpr int deepest_hit = 60;

const ElementReference all_programs{"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"};

std::string property_text(DBusMessage* answer) {
    return answer ? BusAnswer(answer).inside().text() : std::string();
}

// In place of what a text embeds, a picture or another element, stands a sign that nobody can read.
std::string readable(std::string text) { return replace_all(std::move(text), "\uFFFC", ""); }

Rect box_in(DBusMessage* answer) {
    if (!answer) return {};
    BusAnswer numbers = BusAnswer(answer).inside();
    Rect box;
    for (std::int32_t* edge : {&box.x, &box.y, &box.width, &box.height})
        *edge = std::int32_t(numbers.number());
    if (box.x == nowhere && box.y == nowhere) box.x = box.y = 0; // scrolled out of sight
    return box;
}

std::uint64_t states_in(DBusMessage* answer) {
    BusAnswer words = BusAnswer(answer).inside();
    const auto low = std::uint64_t(words.number()) & 0xffffffff;
    return low | std::uint64_t(words.number()) << 32;
}

std::string number_text(double number) {
    if (std::isfinite(number) && number == std::floor(number) && std::abs(number) < 1e15)
        return std::to_string(std::int64_t(number));
    return std::to_string(number);
}

// A top-level window as its program describes it.
struct ProgramWindow {
    ElementReference reference;
    std::string name;
    Rect box;
    Point shift;                    // from the places that the program tells to those on the screen
    bool tells_all_at_once = false; // others may crash when asked for all properties
};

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
        if (element.node.type == ControlType::edit && element.role != Role::password_text)
            way_to(reference).ask(
                reference, text_interface, "GetText",
                [this, &element](DBusMessage* answer) {
                    if (answer) element.node.value = readable(BusAnswer(answer).text());
                    ask_rest_if_wanted(element);
                },
                std::int32_t{0}, longest_value);
        else if (has_number(element.node.type))
            way_to(reference).ask_property(
                reference, value_interface, "CurrentValue", [this, &element](DBusMessage* answer) {
                    if (answer) element.node.value = number_text(BusAnswer(answer).inside().fraction());
                    ask_rest_if_wanted(element);
                });
        else
            ask_rest_if_wanted(element);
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

class DesktopAccessibility : public Accessibility {
public:
    explicit DesktopAccessibility(DesktopWindows& windows) : windows_(windows) {}

    std::vector<AccessibleElement> elements_at(std::span<const Point> points, Milliseconds limit,
                                               std::stop_token stop) override {
        std::vector<AccessibleElement> elements(points.size());
        const auto connection = bus_.connect();
        if (!connection) return elements;
        BusConversation bus(connection.get(), limit, stop);
        std::map<WindowId, std::optional<ProgramWindow>> windows;
        for (std::size_t i = 0; i < points.size(); ++i) {
            const WindowId id = windows_.at(points[i]);
            if (id == 0) continue;
            auto window = windows.find(id);
            if (window == windows.end())
                window = windows.emplace(id, find_window(bus, id).value_or(std::nullopt)).first;
            if (!window->second) continue;
            const Point shift = window->second->shift;
            descend(bus, window->second->reference, {points[i].x - shift.x, points[i].y - shift.y},
                    deepest_hit, elements[i]);
        }
        bus.finish();
        return elements;
    }

    Result<std::vector<AccessibleNode>> descendants(WindowId window, const Question& question,
                                                    std::stop_token stop) override {
        const auto connection = bus_.connect();
        if (!connection) return {};
        BusConversation bus(connection.get(), question.limit, stop);
        const auto found = TRY(find_window(bus, window));
        if (!found) return {};
        const auto direct = bus_.connect_to(bus, found->reference.program);
        BusConversation program(direct ? direct.get() : connection.get(), question.limit, stop);
        auto nodes = WindowReader(bus, program, *found, question).read();
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        return nodes;
    }

    Result<> act(const ElementReference& element, ElementAction wanted, Milliseconds limit) override {
        const auto connection = bus_.connect();
        if (!connection) return no_service();
        BusConversation bus(connection.get(), limit);
        if (wanted == ElementAction::focus) return accepted(bus, element, component, "GrabFocus");
        if (wanted == ElementAction::select && select_in_parent(bus, element)) return {};
        return press(bus, element, wanted);
    }

    Result<std::string> set_value(const ElementReference& element, std::string_view text,
                                  Milliseconds limit) override {
        const auto connection = bus_.connect();
        if (!connection) return no_service();
        BusConversation bus(connection.get(), limit);
        const auto interfaces = interfaces_of(bus, element);
        const auto offers = [&](std::string_view name) {
            return std::ranges::find(interfaces, name) != interfaces.end();
        };
        if (offers(editable_text)) {
            TRY(accepted(bus, element, editable_text, "SetTextContents", text));
            return text_of(bus, element);
        }
        if (offers(value_interface)) return set_number(bus, element, text);
        return fail("the program takes no text there");
    }

private:
    static std::unexpected<Failure> no_service() {
        return fail("this desktop has no accessibility service", FailureKind::unreachable);
    }

    // The window among those that its program describes: by its title, else by its place. None: the program
    // says nothing about itself.
    Result<std::optional<ProgramWindow>> find_window(BusConversation& bus, WindowId id) {
        const DesktopWindow window = windows_.describe(id);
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

        const Rect place = windows_.rect(id).value_or(Rect{});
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

    // The bus itself knows which process is behind a name, so a program that hangs is not asked.
    static void for_programs_of(BusConversation& bus, std::uint32_t process,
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

    // Programs name the child under the point, some the innermost one at once.
    static void descend(BusConversation& bus, const ElementReference& outer, Point point, int levels,
                        AccessibleElement& element) {
        bus.ask(
            outer, component, "GetAccessibleAtPoint",
            [&bus, outer, point, levels, &element](DBusMessage* answer) {
                std::vector<ElementReference> inner;
                if (answer) inner.push_back(BusAnswer(answer).reference());
                const bool deeper = !inner.empty() && !inner[0].program.empty() &&
                                    !inner[0].path.ends_with("/null") && inner[0] != outer && levels > 0;
                if (deeper)
                    descend(bus, inner[0], point, levels - 1, element);
                else
                    describe(bus, outer, element);
            },
            point.x, point.y, on_screen);
    }

    static void describe(BusConversation& bus, const ElementReference& reference,
                         AccessibleElement& element) {
        bus.ask_property(reference, accessible, "Name",
                         [&element](DBusMessage* answer) { element.name = property_text(answer); });
        bus.ask(reference, accessible, "GetLocalizedRoleName", [&element](DBusMessage* answer) {
            if (answer) element.role = BusAnswer(answer).text();
        });
        bus.ask(reference, accessible, "GetRole", [&bus, reference, &element](DBusMessage* answer) {
            if (!answer || Role(BusAnswer(answer).number()) == Role::password_text) return;
            bus.ask(
                reference, text_interface, "GetText",
                [&element](DBusMessage* answer) {
                    if (answer) element.value = readable(BusAnswer(answer).text());
                },
                std::int32_t{0}, longest_value);
        });
        bus.ask_property(reference, accessible, "Parent", [&bus, &element](DBusMessage* answer) {
            if (!answer) return;
            const ElementReference parent = BusAnswer(answer).inside().reference();
            if (parent.program.empty()) return;
            bus.ask_property(parent, accessible, "Name",
                             [&element](DBusMessage* answer) { element.container = property_text(answer); });
        });
    }

    // Asks for something that is answered with yes or no.
    template<class... Arguments>
    static Result<> accepted(BusConversation& bus, const ElementReference& element, const char* interface,
                             const char* method, const Arguments&... arguments) {
        bool yes = false;
        bus.ask(
            element, interface, method,
            [&yes](DBusMessage* answer) { yes = answer && BusAnswer(answer).flag(); }, arguments...);
        if (!bus.finish()) return fail("the program does not answer", FailureKind::timed_out);
        if (!yes) return fail("the program refused");
        return {};
    }

    static std::vector<std::string> interfaces_of(BusConversation& bus, const ElementReference& element) {
        std::vector<std::string> names;
        bus.ask(element, accessible, "GetInterfaces", [&names](DBusMessage* answer) {
            if (!answer) return;
            for (BusAnswer each = BusAnswer(answer).inside(); !each.at_end();)
                names.push_back(each.text());
        });
        bus.finish();
        return names;
    }

    // What holds the element selects it, as one of its children or as one of its rows.
    static bool select_in_parent(BusConversation& bus, const ElementReference& element) {
        ElementReference parent;
        std::int64_t place = -1;
        bus.ask_property(element, accessible, "Parent", [&](DBusMessage* answer) {
            if (answer) parent = BusAnswer(answer).inside().reference();
        });
        bus.ask(element, accessible, "GetIndexInParent", [&](DBusMessage* answer) {
            if (answer) place = BusAnswer(answer).number();
        });
        if (!bus.finish() || parent.program.empty() || place < 0) return false;
        if (accepted(bus, parent, selection, "SelectChild", std::int32_t(place))) return true;
        std::int64_t row = -1;
        bus.ask(
            parent, table, "GetRowAtIndex",
            [&row](DBusMessage* answer) {
                if (answer) row = BusAnswer(answer).number();
            },
            std::int32_t(place));
        return bus.finish() && row >= 0 &&
               accepted(bus, parent, table, "AddRowSelection", std::int32_t(row)).has_value();
    }

    // Programs give their actions names of their own. What none of the words fits is the element's first
    // action.
    static Result<> press(BusConversation& bus, const ElementReference& element, ElementAction wanted) {
        std::vector<std::string> names;
        bus.ask(element, action, "GetActions", [&names](DBusMessage* answer) {
            if (!answer) return;
            for (BusAnswer actions = BusAnswer(answer).inside(); !actions.at_end();)
                names.push_back(lower_case(actions.inside().text()));
        });
        if (!bus.finish()) return fail("the program does not answer", FailureKind::timed_out);
        if (names.empty()) return fail("the element has no action");
        for (std::string_view word : words_for(wanted)) {
            const auto named = std::ranges::find(names, word);
            if (named != names.end())
                return accepted(bus, element, action, "DoAction", std::int32_t(named - names.begin()));
        }
        if (wanted != ElementAction::invoke) return fail("the element has no such action");
        return accepted(bus, element, action, "DoAction", std::int32_t{0});
    }

    static std::span<const std::string_view> words_for(ElementAction wanted) {
        static constexpr std::string_view invoke[] = {"click", "press", "activate", "jump", "open"};
        static constexpr std::string_view toggle[] = {"toggle", "check", "uncheck", "click", "press"};
        static constexpr std::string_view select[] = {"select", "click", "press", "activate"};
        static constexpr std::string_view expand[] = {
            "expand or contract", "expand", "showmenu", "open", "press", "click"};
        switch (wanted) {
        case ElementAction::toggle:
            return toggle;
        case ElementAction::select:
            return select;
        case ElementAction::expand:
            return expand;
        default:
            return invoke;
        }
    }

    static Result<std::string> set_number(BusConversation& bus, const ElementReference& element,
                                          std::string_view text) {
        double number = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        if (error != std::errc() || end != text.data() + text.size())
            return fail("the program takes only a number there");
        const auto as_variant = [number](DBusMessageIter& place) {
            DBusMessageIter value;
            dbus_message_iter_open_container(&place, DBUS_TYPE_VARIANT, "d", &value);
            dbus_message_iter_append_basic(&value, DBUS_TYPE_DOUBLE, &number);
            dbus_message_iter_close_container(&place, &value);
        };
        bool done = false;
        std::string now;
        bus.ask(
            element, "org.freedesktop.DBus.Properties", "Set",
            [&done](DBusMessage* answer) { done = answer; }, value_interface, "CurrentValue", as_variant);
        bus.ask_property(element, value_interface, "CurrentValue", [&now](DBusMessage* answer) {
            if (answer) now = number_text(BusAnswer(answer).inside().fraction());
        });
        if (!bus.finish()) return fail("the program does not answer", FailureKind::timed_out);
        if (!done) return fail("the program refused");
        return now;
    }

    static std::string text_of(BusConversation& bus, const ElementReference& element) {
        AccessibleElement now;
        describe(bus, element, now);
        bus.finish();
        return now.value;
    }

    DesktopWindows& windows_;
    AccessibilityBus bus_;
};

} // namespace

std::unique_ptr<Accessibility> desktop_accessibility(DesktopWindows& windows) {
    return std::make_unique<DesktopAccessibility>(windows);
}

} // namespace zizo
