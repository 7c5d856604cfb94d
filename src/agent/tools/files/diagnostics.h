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
};

// The syntax of a source file, by the checker for its kind that the user has installed. Nothing when there is
// none, or when it says nothing useful in time.
std::optional<DiagnosticsReport> check_file_syntax(const std::filesystem::path& path, std::stop_token stop);

// A tool that changes the file `path`, and then tells the model what it broke. Scratch files are not checked.
ToolExecutor checked_after(ToolExecutor edit);

} // namespace zizo
