#pragma once

#include "platform/accessibility.h"

#include <functional>
#include <span>
#include <vector>

namespace zizo {

using AskWindow = std::function<Result<std::vector<AccessibleNode>>(const Accessibility::Question&)>;

// Many forms only put a text, or a check box that switches the field on, beside a field or a switch. It gets
// its name from there.
void name_by_labels(std::span<AccessibleNode> nodes, const AskWindow& ask);

} // namespace zizo
