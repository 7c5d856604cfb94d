// The replies of AT-SPI's interfaces.
#include "platform/linux/atspi/accessible_answers.h"

#include "base/text.h"

#include <fmt/format.h>

#include <limits>

namespace zizo {

std::string property_text(DBusMessage* answer) { return readable(BusAnswer(answer).inside().text()); }

// GTK 4 tells a button's label as it was written, with the mark of its shortcut, and once more as it shows:
// "_Save Save".
std::string name_in(DBusMessage* answer) {
    std::string name = property_text(answer);
    const std::size_t mark = name.find('_'), half = name.size() / 2;
    if (mark >= half || name[half] != ' ') return name;
    const std::string shown = name.substr(half + 1);
    return name.substr(0, mark) + name.substr(mark + 1, half - mark - 1) == shown ? shown : name;
}

std::vector<std::string> texts_in(DBusMessage* answer) {
    std::vector<std::string> texts;
    for (BusAnswer each = BusAnswer(answer).inside(); !each.at_end();)
        texts.push_back(each.text());
    return texts;
}

// In place of what a text embeds, a picture or another element, stands a sign that nobody can read.
std::string readable(std::string text) { return replace_all(std::move(text), "\uFFFC", ""); }

Rect box_in(DBusMessage* answer) {
    BusAnswer numbers = BusAnswer(answer).inside();
    Rect box;
    for (std::int32_t* edge : {&box.x, &box.y, &box.width, &box.height})
        *edge = std::int32_t(numbers.number());
    constexpr std::int32_t nowhere = std::numeric_limits<std::int32_t>::min();
    if (box.x == nowhere && box.y == nowhere) box.x = box.y = 0; // scrolled out of sight
    return box;
}

Role role_in(DBusMessage* answer) { return Role(BusAnswer(answer).number()); }

std::uint64_t states_in(DBusMessage* answer) { return states_in(BusAnswer(answer)); }

std::uint64_t states_in(BusAnswer answer) {
    BusAnswer words = answer.inside();
    const auto low = std::uint64_t(words.number()) & 0xffffffff;
    return low | std::uint64_t(words.number()) << 32;
}

std::int64_t property_number(DBusMessage* answer) {
    return answer ? BusAnswer(answer).inside().number() : -1;
}

std::optional<ElementReference> property_reference(DBusMessage* answer) {
    return BusAnswer(answer).inside().reference();
}

std::optional<ElementReference> related_in(DBusMessage* answer, Relation how) {
    for (BusAnswer relations = BusAnswer(answer).inside(); !relations.at_end();) {
        BusAnswer relation = relations.inside();
        if (relation.number() != std::int64_t(how)) continue;
        if (const auto related = references_in(relation); !related.empty()) return related.front();
    }
    return std::nullopt;
}

void ask_place(BusConversation& bus, const ElementReference& element, std::string_view toolkit,
               Told<Rect> told) {
    const auto tell = [told](DBusMessage* answer) { told(box_in(answer)); };
    bus.ask(element, bus_interface::component, "GetExtents", tell,
            toolkit == toolkits::gtk_4 ? in_window : on_screen);
}

void ask_whether_at(BusConversation& bus, const ElementReference& element, std::string_view toolkit,
                    Point point, Told<bool> told) {
    bus.ask(element, bus_interface::accessible, "GetState", [=, &bus](DBusMessage* answer) {
        if (has(states_in(answer), ElementState::showing))
            return ask_place(bus, element, toolkit, [=](Rect place) { told(place.contains(point)); });
        if (toolkit != toolkits::gtk_4) return told(false);
        // GTK 4.8 calls nothing showing, and leaves a page its old places that is behind another one. But
        // only what is drawn contains a point.
        const auto tell = [told](DBusMessage* answer) { told(BusAnswer(answer).flag()); };
        bus.ask(element, bus_interface::component, "Contains", tell, point.x, point.y, in_window);
    });
}

void ask_process(BusConversation& bus, const std::string& program, Told<std::uint32_t> told) {
    bus.ask(
        {DBUS_SERVICE_DBUS, DBUS_PATH_DBUS}, DBUS_INTERFACE_DBUS, "GetConnectionUnixProcessID",
        [told](DBusMessage* answer) { told(std::uint32_t(BusAnswer(answer).number())); }, program);
}

void ask_text(BusConversation& bus, const ElementReference& element, Told<std::string> told) {
    static constexpr std::int32_t first = 0, to_its_end = -1;
    const auto tell = [told](DBusMessage* answer) { told(readable(BusAnswer(answer).text())); };
    bus.ask(
        element, bus_interface::text, "GetText",
        [&bus, element, tell](DBusMessage* answer) {
            if (!answer || !BusAnswer(answer).text().empty()) return tell(answer);
            // Some programs tell nothing when they are asked for more than there is.
            bus.ask(element, bus_interface::text, "GetText", tell, first, to_its_end);
        },
        first, longest_value);
}

void ask_text_unless_masked(BusConversation& bus, const ElementReference& element, Told<std::string> told) {
    static constexpr std::int32_t first = 0;
    static constexpr std::uint32_t one_character = 0;
    const auto compare = [&bus, element, told](DBusMessage* answer) {
        if (!answer) return told("");
        ask_text(bus, element, [told, drawn = readable(BusAnswer(answer).text())](std::string text) {
            told(text.starts_with(drawn) ? std::move(text) : "");
        });
    };
    bus.ask(element, bus_interface::text, "GetStringAtOffset", compare, first, one_character);
}

void ask_number(BusConversation& bus, const ElementReference& element, Told<std::string> told) {
    bus.ask_property(element, bus_interface::value, "CurrentValue", [told](DBusMessage* answer) {
        told(answer ? fmt::format("{:.15g}", BusAnswer(answer).inside().fraction()) : "");
    });
}

// WebKitGTK hangs a page on an element that doesn't list it, but names it when asked for its first child.
void ask_children_of(BusConversation& bus, const ElementReference& element,
                     Told<std::vector<ElementReference>> told) {
    bus.ask(element, bus_interface::accessible, "GetChildren", [&bus, element, told](DBusMessage* answer) {
        std::vector<ElementReference> children = references_in(BusAnswer(answer));
        if (!answer || !children.empty()) return told(std::move(children));
        const auto tell_first = [told](DBusMessage* answer) {
            const auto child = BusAnswer(answer).reference();
            told(child ? std::vector{*child} : std::vector<ElementReference>());
        };
        bus.ask(element, bus_interface::accessible, "GetChildAtIndex", tell_first, std::int32_t{0});
    });
}

void ask_children_of(BusConversation& bus, const ElementReference& element, std::int64_t most,
                     Told<std::vector<ElementReference>> told) {
    bus.ask_property(element, bus_interface::accessible, "ChildCount", [=, &bus](DBusMessage* answer) {
        const std::int64_t count = property_number(answer);
        if (count > 0 && count <= most) ask_children_of(bus, element, told);
    });
}

void ask_child_at(BusConversation& bus, const ElementReference& element, Point point,
                  Told<std::optional<ElementReference>> told) {
    bus.ask(
        element, bus_interface::component, "GetAccessibleAtPoint",
        [element, told](DBusMessage* answer) {
            const auto child = BusAnswer(answer).reference();
            told(child == element ? std::nullopt : child);
        },
        point.x, point.y, on_screen);
}

} // namespace zizo
