#pragma once

#include "agent/tool.h"

#include <optional>
#include <string>

namespace zizo {

// What a document holds on the disk may be older than what the user sees of it. LibreOffice marks those that
// are open; this is for the model, if the call names one.
std::optional<std::string> note_of_unsaved_changes(const ToolCall& call);

} // namespace zizo
