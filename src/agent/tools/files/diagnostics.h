#pragma once

#include "agent/tool.h"

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace zizo {

struct DiagnosticsReport {
    std::string checker;
    std::vector<std::string> problems; // at most 10 lines
    std::optional<std::string> note;
    std::string_view where = "this file";
};

// The syntax of a source file, by the checker for its kind that the user has installed. Nothing when there is
// none, or when it says nothing useful in time. What checks a whole project waits for the last edit there,
// and tells of all those files.
std::optional<DiagnosticsReport> check_file_syntax(const std::filesystem::path& path, std::stop_token stop,
                                                   const Edits& others = {});

// The files that the calls write, and that are checked then.
std::vector<std::filesystem::path> edited_by(std::span<const ToolCall> calls);
// What the model's edit of a file broke is added to what it is told. Scratch files are not checked.
void tell_what_broke(const ToolCallContext& context, const std::filesystem::path& edited,
                     ToolOutcome& outcome);

} // namespace zizo
