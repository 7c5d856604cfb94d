#pragma once

#include "platform/linux/atspi/accessibility_bus.h"
#include "platform/linux/atspi/accessible_kind.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// What programs tell about their elements, in our terms. An answer may be missing.
namespace zizo {

namespace bus_interface {
constexpr const char* accessible = "org.a11y.atspi.Accessible";
constexpr const char* application = "org.a11y.atspi.Application";
constexpr const char* component = "org.a11y.atspi.Component";
constexpr const char* action = "org.a11y.atspi.Action";
constexpr const char* selection = "org.a11y.atspi.Selection";
constexpr const char* table = "org.a11y.atspi.Table";
constexpr const char* collection = "org.a11y.atspi.Collection";
constexpr const char* text = "org.a11y.atspi.Text";
constexpr const char* editable_text = "org.a11y.atspi.EditableText";
constexpr const char* value = "org.a11y.atspi.Value";

} // namespace bus_interface

// What a program is built on, as it calls that itself. Each tells its controls in its own way.
namespace toolkits {
constexpr std::string_view gtk_2 = "GAIL";        // calls nothing in an open menu showing
constexpr std::string_view gtk_3 = "gtk";         // calls a switch a button
constexpr std::string_view gtk_4 = "GTK";         // calls nothing showing or all, and misplaces its popovers
constexpr std::string_view qt = "Qt";             // calls what is in closed lists showing
constexpr std::string_view chromium = "Chromium"; // is asked about a point in pixels, however it counts
constexpr std::string_view firefox = "Gecko";
} // namespace toolkits

constexpr std::uint32_t on_screen = 0; // coordinates of the screen, not of the window
constexpr std::uint32_t in_window = 1;

std::string property_text(DBusMessage* answer);
std::string name_in(DBusMessage* answer);
std::vector<std::string> texts_in(DBusMessage* answer);
std::string readable(std::string text);
Rect box_in(DBusMessage* answer);
Role role_in(DBusMessage* answer);
std::uint64_t states_in(BusAnswer answer); // a bit for each ElementState
std::uint64_t states_in(DBusMessage* answer);
std::int64_t property_number(DBusMessage* answer); // -1: there was none
inline void ignored(DBusMessage* /*answer*/) {}
std::optional<ElementReference> property_reference(DBusMessage* answer);
enum class Relation { labelled_by = 2, popup_for = 15 };
std::optional<ElementReference> related_in(DBusMessage* answer, Relation how); // the first one

// What an answer tells comes to stand there: `bus.ask(element, accessible, "GetRole", into(role, role_in))`.
template<class T>
auto into(T& place, std::type_identity_t<T> (*read)(DBusMessage*)) {
    return [&place, read](DBusMessage* answer) { place = read(answer); };
}

// Questions that are asked in more than one place. `told` is called when the conversation has come so far.
template<class T>
using Told = std::function<void(T)>;
// Where an element is, as its toolkit counts: on the screen, or in its window with GTK 4, which knows no
// more.
void ask_place(BusConversation& bus, const ElementReference& element, std::string_view toolkit,
               Told<Rect> told);
// Whether it is shown there, counted likewise.
void ask_whether_at(BusConversation& bus, const ElementReference& element, std::string_view toolkit,
                    Point point, Told<bool> told);
void ask_process(BusConversation& bus, const std::string& program,
                 Told<std::uint32_t> told); // 0: it has left
void ask_text(BusConversation& bus, const ElementReference& element, Told<std::string> told); // its beginning
// GTK 4 calls a field that shows only dots an ordinary one, and tells the password in it.
void ask_text_unless_masked(BusConversation& bus, const ElementReference& element, Told<std::string> told);
void ask_number(BusConversation& bus, const ElementReference& element, Told<std::string> told); // of a slider
void ask_children_of(BusConversation& bus, const ElementReference& element,
                     Told<std::vector<ElementReference>> told);
// None where there are more: a spreadsheet would list a billion cells.
void ask_children_of(BusConversation& bus, const ElementReference& element, std::int64_t most,
                     Told<std::vector<ElementReference>> told);
void ask_child_at(BusConversation& bus, const ElementReference& element, Point point,
                  Told<std::optional<ElementReference>> told);

} // namespace zizo
