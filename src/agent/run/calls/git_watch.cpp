#include "agent/run/calls/git_watch.h"

#include "agent/run/calls/perform_call.h"
#include "agent/safety/call_subjects.h"
#include "agent/safety/commands/command_line.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <set>

namespace zizo {

namespace fs = std::filesystem;

namespace {

// In whose repositories a call may do something.
std::set<fs::path> folders_of(const ToolCall& call, const fs::path& folder, bool call_goes_on) {
    std::set<fs::path> folders;
    if (!runs_commands(call)) {
        if (call.tool->effect == Effect::unknown)
            std::ranges::copy(other_names(call).paths, std::inserter(folders, folders.end()));
        return folders;
    }
    // A server runs for hours beside the user, who uses git there himself.
    if (!call_goes_on) folders.insert(folder);
    const CommandLine line = read_command_line(call.subject(), folder);
    for (const auto* commands : {&line.commands, &line.in_scripts})
        for (const PlainCommand& command : *commands)
            if (!call_goes_on || command.program == "git") folders.insert(command.folder);
    return folders;
}

} // namespace

GitWatch::GitWatch(const ToolCallContext& context, const ToolCall& call, const fs::path& folder)
    : context_(context), goes_on_(goes_on(call)) {
    if (!changes_anything(call)) return;
    for (const fs::path& place : folders_of(call, folder, goes_on_)) {
        const fs::path repository = repository_around(place / "");
        auto state = repository.empty() ? std::nullopt : state_of_repository(repository);
        if (!state) continue;
        // What was cloned to build a release of it has no branch that anybody wants back.
        if (context.mandate->origins.of(repository)) state->branch.clear();
        before_.emplace(repository, std::move(*state));
    }
}

void GitWatch::call_ended(ToolOutcome& outcome) const {
    std::vector<std::string> left;
    for (const auto& [repository, before] : before_)
        for (LeftInGit& one : context_.mandate->begun_in_git.call_ended(repository, before, goes_on_))
            left.push_back(std::move(one.sentence));
    if (!left.empty()) outcome.data["left_in_git"] = join(left, " ");
}

} // namespace zizo
