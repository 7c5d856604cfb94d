#pragma once

#include "platform/accessibility.h"

#include <functional>
#include <vector>

namespace zizo {

using AskWindow = std::function<Result<std::vector<AccessibleNode>>(const Accessibility::Question&)>;

// Many forms only put a text, or a check box that switches the field on, beside a field or a switch. It gets
// its name from there.
void name_by_labels(std::vector<AccessibleNode>& nodes, const AskWindow& ask);
// Those that have their names from the texts that were found for this question.
void add_labelled_fields(std::vector<AccessibleNode>& nodes, Accessibility::Question question,
                         const AskWindow& ask);

} // namespace zizo
