#include "agent/run/calls/lasting_watch.h"

#include "agent/run/calls/perform_call.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/lasting_places.h"
#include "base/text.h"
#include "platform/desktop_files.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

namespace {

// "~/.gitconfig" is made by the first `git config`.
bool is_made_by_its_program(const fs::path& file, const CommandLine& line) {
    return std::ranges::any_of(line.commands, [&](const PlainCommand& command) {
        return !command.program.empty() && file.filename().native().starts_with("." + command.program);
    });
}

} // namespace

LastingWatch::LastingWatch(const RunServices& services, const ToolCallContext& context, const ToolCall& call)
    : services_(services), context_(context), call_(call),
      is_wanted_((runs_commands(call) || call.tool->effect == Effect::unknown) && does_more_than_look(call)),
      was_asked_(is_wanted_ && !reason_to_ask_about_places(call, paths_changed_by(call)).empty()),
      before_(is_wanted_ ? files_that_act_by_themselves() : std::set<fs::path>()),
      settings_before_(is_wanted_ ? services.guard_settings.text_of_file() : std::nullopt) {}

void LastingWatch::call_ended(ToolOutcome& outcome) const {
    if (!is_wanted_) return;
    if (services_.guard_settings.put_back(settings_before_))
        outcome.data["put_back"] =
            services_.guard_settings.may_be_written(services_.guard_settings.path()).error().sentence;
    if (was_asked_) return;
    std::vector<std::string> added;
    for (const fs::path& file : files_that_act_by_themselves())
        if (!before_.contains(file)) added.push_back(file);
    std::erase_if(
        added, [&](const std::string& file) { return is_made_by_its_program(file, line_of(call_).runs()); });
    if (added.empty() || services_.guard.ask_whether_to_keep(context_, added)) return;
    for (const std::string& file : added)
        if (const auto moved = move_to_trash(file); !moved)
            outcome.data["undo_warning"] = fmt::format("{} is still there: {}", file, moved.error().sentence);
    outcome.data["taken_away"] = fmt::format(notes::taken_away, join(added, ", "));
}

} // namespace zizo
