#pragma once

#include "platform/linux/atspi/accessibility_bus.h"
#include "platform/linux/atspi/accessible_kind.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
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

constexpr std::uint32_t on_screen = 0; // coordinates of the screen, not of the window
constexpr std::uint32_t in_window = 1;

std::string property_text(DBusMessage* answer);
std::vector<std::string> texts_in(DBusMessage* answer);
std::string readable(std::string text);
Rect box_in(DBusMessage* answer);
Role role_in(DBusMessage* answer);
std::uint64_t states_in(BusAnswer answer); // a bit for each ElementState
std::uint64_t states_in(DBusMessage* answer);

// Questions that are asked in more than one place. `told` is called when the conversation has come so far.
template<class T>
using Told = std::function<void(T)>;
void ask_text(BusConversation& bus, const ElementReference& element, Told<std::string> told); // its beginning
// GTK 4 calls a field that shows only dots an ordinary one, and tells the password in it.
void ask_text_unless_masked(BusConversation& bus, const ElementReference& element, Told<std::string> told);
void ask_number(BusConversation& bus, const ElementReference& element, Told<std::string> told); // of a slider
void ask_children_of(BusConversation& bus, const ElementReference& element,
                     Told<std::vector<ElementReference>> told);
void ask_child_at(BusConversation& bus, const ElementReference& element, Point point,
                  Told<std::optional<ElementReference>> told);

} // namespace zizo
