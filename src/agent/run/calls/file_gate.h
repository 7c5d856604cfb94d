#pragma once

#include "agent/changed_path.h"
#include "agent/run/run_services.h"
#include "agent/safety/commands/command_line.h"
#include "agent/state/known_files.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

// Stands before and behind each call, whatever its tool is called. What the user has is written anew only by
// who has seen all of it as it is now, and there is a copy to go back to.
class FileGate {
public:
    FileGate(const RunServices& services, const ToolCallContext& context, const ToolCall& call);

    // What speaks against the call: a reason to ask the user, or a failure when it must not be carried out.
    // Where that is `told_apart`, it is for refuse() to say why.
    Result<std::string> objection() const;
    // Whether one of the line's commands deletes only what the task has made, or turns on a service that it
    // was let write.
    bool undoes_own_work(const PlainCommand& command) const;
    // No user's or rule's no: the model gets what it needs for its next step.
    std::optional<ToolOutcome> refuse() const;

    Result<> keep_copies(); // right before the call; fails when it must not delete what can't be kept
    Environment environment() const; // for the programs that it starts
    void call_ended(ToolOutcome& outcome);

private:
    std::optional<fs::path> unseen_file() const;
    bool came_along(const fs::path& file) const; // all of it as it is now, with the task
    std::optional<fs::path> richer_document() const;
    std::optional<std::pair<fs::path, std::string>> file_open_elsewhere() const; // and what shows it
    ToolOutcome show_unseen(const fs::path& file) const;
    std::string what_much_is_deleted() const;
    // This task has made it, or each file in it, and nobody has written there since.
    bool is_own(const fs::path& path) const;
    bool deletes_only_its_own(const PlainCommand& removal) const;
    bool is_about_own_services(const PlainCommand& command) const;
    bool copies_have_room() const;
    void note_open_ends();
    void tell_joined_lines(Json& result) const;
    void learn_from(const FileChanges& changes) const;
    void learn_from_output(const ToolOutcome& outcome) const;

    const RunServices& services_;
    const ToolCallContext& context_;
    const ToolCall& call_;
    const std::string& task_;
    const KnownFiles::Reader reader_;
    const bool is_command_;
    std::vector<ChangedPath> paths_;
    std::vector<fs::path> known_before_;        // to the run, all of them as they were
    std::vector<fs::path> made_before_;         // by the task, as it had left them
    std::map<fs::path, std::string> open_ends_; // texts that end without a line break
    FileHistory::Kept kept_;
};

} // namespace zizo
