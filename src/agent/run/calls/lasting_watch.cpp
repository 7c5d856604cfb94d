/*
 * Compares what lies in self-acting places before and after a call, and undoes what the user
 * doesn't want there. The state before is captured when the watch is made, so that has to happen
 * right before the call, and the returned function has to run after it. That function keeps
 * references to the services, the context and the call, which must outlive it.
 */
#include "agent/run/calls/watches.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/lasting_places.h"
#include "base/text.h"
#include "platform/desktop_files.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// "~/.gitconfig" is made by the first `git config`, and the link to a service by `systemctl enable`, about
// which the user has been asked.
bool is_made_by_its_program(const fs::path& file, const CommandLine& line) {
    std::error_code unknown;
    // With an error code, a file that can't be looked at counts as no link instead of throwing.
    const bool is_link = fs::is_symlink(file, unknown);
    return std::ranges::any_of(line.commands, [&](const PlainCommand& command) {
        if (command.program == "systemctl")
            return is_link && command.has_argument("enable") &&
                   (command.has_argument(file.filename().native()) ||
                    command.has_argument(file.stem().native()));
        // Without the test for empty, the prefix would be just "." and excuse every dotfile. "git"
        // excuses ".gitconfig".
        return !command.program.empty() && file.filename().native().starts_with("." + command.program);
    });
}

} // namespace

LookAgain watch_lasting_places(const RunServices& services, const ToolCallContext& context,
                               const ToolCall& call) {
    const bool may_add =
        (runs_commands(call) || call.tool->effect == Effect::unknown) && does_more_than_look(call);
    if (!may_add) return [](ToolOutcome&) {};
    return [&, was_asked = !reason_to_ask_about_places(call, paths_changed_by(call)).empty(),
            before = files_that_act_by_themselves(),
            settings = services.guard_settings.text_of_file()](ToolOutcome& outcome) {
        // Stands before the return below: a yes to the places doesn't cover the guard's own
        // settings.
        if (services.guard_settings.put_back(settings))
            outcome.data["put_back"] =
                services.guard_settings.may_be_written(services.guard_settings.path()).error().sentence;
        if (was_asked) return;
        std::vector<std::string> added;
        for (const fs::path& file : files_that_act_by_themselves())
            if (!before.contains(file) && !is_made_by_its_program(file, line_of(call).runs()))
                added.push_back(file);
        if (added.empty()) return;
        const auto kept = services.guard.ask_whether_to_keep(context, added);
        if (kept) return;
        // An answer other than yes or no leaves the files where they are and is passed on to the
        // model. Any other failure takes them away.
        if (kept.error().kind == FailureKind::answered) {
            outcome.data["asked_about"] = fmt::format(notes::asked_about_lasting, join(added, ", "));
            return;
        }
        for (const std::string& file : added)
            if (const auto moved = move_to_trash(file); !moved)
                outcome.data["undo_warning"] =
                    fmt::format("{} is still there: {}", file, moved.error().sentence);
        outcome.data["taken_away"] = fmt::format(notes::taken_away, join(added, ", "));
    };
}

} // namespace zizo
