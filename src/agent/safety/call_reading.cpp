#include "agent/safety/call_reading.h"

#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/read_only_command.h"
#include "agent/state/paths.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

std::filesystem::path folder_of(const ToolCall& call) {
    const std::string written = text_member(call.args, "cwd").value_or("");
    return is_blank(written) ? agent_scratch_dir() : resolve_agent_path(written);
}

} // namespace

CallReading& reading_of(const ToolCall& call) {
    if (!call.reading) {
        std::string line = runs_commands(call) ? call.subject() : command_of_starter(call);
        call.reading = std::make_shared<CallReading>(
            std::make_shared<ReadLine>(std::move(line), folder_of(call), shell_asked_for(call.args)));
    }
    return *call.reading;
}

const ReadLine& line_of(const ToolCall& call) { return *reading_of(call).line; }

void is_typed(const ToolCall& call, std::string line, std::filesystem::path folder) {
    call.reading =
        std::make_shared<CallReading>(std::make_shared<ReadLine>(std::move(line), std::move(folder)));
}

bool may_change_something(const ToolCall& call) {
    return call.tool->effect == Effect::command ? !line_of(call).only_looks()
                                                : call.tool->effect > Effect::own;
}

bool does_more_than_look(const ToolCall& call) {
    if (call.tool->effect != Effect::command) return call.tool->effect != Effect::none;
    const auto only_tells = [](const PlainCommand& command) {
        const auto is_kept = [](const std::string& file) { return file != "/dev/null"; };
        return std::ranges::none_of(command.writes, is_kept) && (only_prints(command) || only_looks(command));
    };
    const ReadLine& line = line_of(call);
    return !line.only_looks() &&
           (line.runs().runs_unseen_code || line.runs().commands.empty() ||
            !std::ranges::all_of(line.runs().commands, only_tells) || !line.runs().in_scripts.empty());
}

} // namespace zizo
