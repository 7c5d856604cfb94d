#include "agent/run/phase_summary.h"

#include "base/text.h"

#include <fmt/format.h>

#include <utility>

namespace zizo {

namespace {

constexpr std::string_view exploring_tools[] = {"read_file",      "web_fetch",    "list_directory",
                                                "capture_screen", "find_files",   "read_app_content",
                                                "list_windows",   "focus_window", "get_screen_context"};
constexpr std::string_view searching_tools[] = {"web_search", "search_in_files"};
constexpr std::string_view editing_tools[] = {"edit_file", "write_file", "delete_file", "download_file"};

} // namespace

void PhaseCounters::count(std::string_view tool) {
    std::uint64_t& counter = is_one_of(tool, editing_tools)     ? edited_
                             : is_one_of(tool, exploring_tools) ? explored_
                             : is_one_of(tool, searching_tools) ? searches_
                             : tool == "run_command"            ? commands_
                                                                : other_;
    ++counter;
}

void PhaseCounters::add(const ToolOutcome::ChangedLines& lines) {
    if (!lines_) lines_.emplace();
    lines_->added += lines.added;
    lines_->removed += lines.removed;
}

std::optional<std::string> PhaseCounters::take_summary() {
    const PhaseCounters phase = std::exchange(*this, {});
    std::string summary;
    const auto tell = [&](std::string_view text, std::uint64_t count, std::string_view plural = "s") {
        if (count == 0) return;
        if (!summary.empty()) summary += ", ";
        summary += fmt::format(fmt::runtime(text), count, count == 1 ? "" : plural);
    };
    tell("edited {} file{}", phase.edited_);
    tell("explored {} file{}", phase.explored_);
    tell("{} search{}", phase.searches_, "es");
    tell("ran {} command{}", phase.commands_);
    tell("{} other action{}", phase.other_);
    if (summary.empty()) return std::nullopt;

    summary.replace(0, 1, upper_case(summary.substr(0, 1)));
    if (phase.lines_) summary += fmt::format(" +{} -{}", phase.lines_->added, phase.lines_->removed);
    return summary;
}

} // namespace zizo
