#pragma once

#include "platform/linux/accessibility_bus.h"

#include <cstdint>
#include <string>

// What programs tell about their elements, in our terms. An answer may be missing.
namespace zizo {

namespace bus_interface {
constexpr const char* accessible = "org.a11y.atspi.Accessible";
constexpr const char* component = "org.a11y.atspi.Component";
constexpr const char* action = "org.a11y.atspi.Action";
constexpr const char* selection = "org.a11y.atspi.Selection";
constexpr const char* table = "org.a11y.atspi.Table";
constexpr const char* collection = "org.a11y.atspi.Collection";
constexpr const char* text = "org.a11y.atspi.Text";
constexpr const char* editable_text = "org.a11y.atspi.EditableText";
constexpr const char* value = "org.a11y.atspi.Value";

} // namespace bus_interface

constexpr std::uint32_t on_screen = 0;        // coordinates of the screen, not of the window
constexpr std::int32_t longest_value = 10000; // characters read of a text

std::string property_text(DBusMessage* answer);
std::string readable(std::string text);
Rect box_in(DBusMessage* answer);
std::uint64_t states_in(DBusMessage* answer); // a bit for each ElementState
std::string number_text(double number);

} // namespace zizo
