#pragma once

#include "base/json.h"

#include <string_view>

namespace zizo {

// Of no use without a linked browser.
constexpr std::string_view browser_tools[] = {"delegate_to_browser", "check_browser_task"};

// The tools that a task probably needs, out of all declarations: a model chooses better among fewer.
Json focused_tools(std::string_view task, const Json& declarations, bool browser_is_linked = false);

} // namespace zizo
