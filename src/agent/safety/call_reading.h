#pragma once

#include "agent/changed_path.h"
#include "agent/safety/commands/command_line.h"
#include "agent/tool.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

bool runs_commands(const ToolCall& call); // its subject is a command line

// The same thing under its other names, so that no spelling slips past a rule: links followed, "~" written
// out, quotes and escapes of a shell gone, every command and file of a command line by itself.
struct OtherNames {
    std::vector<std::string> names{};
    std::vector<std::filesystem::path> paths{}; // absolute
    std::vector<std::filesystem::path> trees{}; // folders of which a command takes all that lies in them
    bool are_of_a_command = false;
    bool are_too_many = false; // its wildcards were not followed to their end
};

// What reads a line that isn't run as a command: a job, or something else of which nobody knows where it
// stands. At home the most can be lost.
enum class TypedInto { nothing, a_job, elsewhere };

// What a call does, as far as that can be told before it. Whoever asks first has it worked out for all: the
// copies of a call share it.
struct CallReading {
    std::shared_ptr<const ReadLine> line; // line_of()
    TypedInto typed_into = TypedInto::nothing;
    std::optional<OtherNames> names{};                       // other_names()
    std::optional<std::vector<ChangedPath>> changed_paths{}; // paths_changed_by()
};
CallReading& reading_of(const ToolCall& call);

// Its command line, or what a starter (a ".desktop" file) runs that it opens. For all others it is empty.
const ReadLine& line_of(const ToolCall& call);
std::filesystem::path call_folder(const ToolCall& call); // where it runs
// What the arguments of somebody else's tool give to a shell, if it has one: all that is called a command.
std::vector<std::string> lines_for_a_shell(const Json& args);
const OtherNames& other_names(const ToolCall& call);
// What is typed runs where its shell stands by then, together with what that has not run yet.
void note_typed(const ToolCall& call, std::string line, std::filesystem::path folder,
                TypedInto into = TypedInto::a_job);
ToolCall typed_line(const std::string& line, TypedInto into, const std::filesystem::path& folder = "~");

// Whether it may change something, as read-only mode and "Ask first" have it.
bool may_change_something(const ToolCall& call);
// Whether it does anything but look, by what is known of its programs.
bool does_more_than_look(const ToolCall& call);
bool does_more_than_look(const PlainCommand& command);

} // namespace zizo
