#pragma once

#include "agent/changed_path.h"
#include "agent/safety/call_subjects.h"
#include "agent/safety/commands/command_line.h"
#include "agent/tool.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

namespace zizo {

// What a call does, as far as that can be told before it. Whoever asks first has it worked out for all: the
// copies of a call share it.
struct CallReading {
    std::shared_ptr<const ReadLine> line;                    // line_of()
    std::optional<OtherNames> names{};                       // other_names()
    std::optional<std::vector<ChangedPath>> changed_paths{}; // paths_changed_by()
    bool deletes_only_its_own = false;                       // which the same task has made
};
CallReading& reading_of(const ToolCall& call);

// Its command line, or what a starter (a ".desktop" file) runs that it opens. For all others it is empty.
const ReadLine& line_of(const ToolCall& call);
// What is typed runs where its shell stands by then, together with what that has not run yet.
void is_typed(const ToolCall& call, std::string line, std::filesystem::path folder);

// Whether it may change something, as read-only mode and "Ask first" have it.
bool may_change_something(const ToolCall& call);
// Whether it does anything but look, by what is known of its programs.
bool does_more_than_look(const ToolCall& call);

} // namespace zizo
