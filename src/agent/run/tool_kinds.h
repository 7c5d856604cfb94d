#pragma once

#include "base/json.h"

#include <string>
#include <string_view>

// What the loop knows about tools by their names.
namespace zizo {

bool is_gui_tool(std::string_view tool);            // it acts on the desktop
bool is_state_changing_tool(std::string_view tool); // it changes something, somewhere
bool is_observing_tool(std::string_view tool);      // it brings new data

std::string step_label(std::string_view tool, const Json& args); // "Reading /home/ann/a.txt"

} // namespace zizo
