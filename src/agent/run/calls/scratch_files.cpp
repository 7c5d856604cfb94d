/*
 * Follows which files a run leaves in its scratch folder. call_begins takes a picture of the
 * folder before a command that runs there, and call_succeeded compares it with the state
 * afterwards; files written by a tool are noted directly. A command that names a noted file takes
 * it off the list again, and left tells what remains on the disk.
 */
#include "agent/run/calls/scratch_files.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/commands/programs.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/files.h"
#include "base/folder_entries.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

// Without a folder of its own a command runs in ours, and leaves there what it makes.
bool runs_in_scratch(const ToolCall& call) {
    if (call.tool->effect != Effect::command) return false;
    const auto folder = ToolArguments(call.args).trimmed("cwd");
    return !folder || path_within_dir(resolve_agent_path(*folder), agent_scratch_dir());
}

// `printf … > trip.csv && soffice --convert-to xlsx trip.csv`: the table was only made for the workbook.
bool is_used_by(const ReadLine& line, const fs::path& file) {
    const std::string name = file.filename();
    bool is_made = false;
    for (const PlainCommand& command : line.runs().commands) {
        const bool takes_it =
            (command.text() + " " + join(command.reads, " ") + " " + command.input).contains(name);
        // Stands before is_made is set, so the command that first mentions the file doesn't count
        // as its user. One that merely looks at it, or edits it in place, doesn't use it up
        // either.
        if (is_made && takes_it && does_more_than_look(command) && !edits_its_files(command)) return true;
        is_made |= takes_it || join(command.writes, " ").contains(name);
    }
    return false;
}

} // namespace

bool writes_into_scratch(const ToolCall& call) {
    const auto paths = call.paths();
    // Judged by the first path that the call names. The check for empty lets call_succeeded take
    // front() afterwards.
    return call.tool->effect == Effect::files && !paths.empty() &&
           path_within_dir(resolve_agent_path(paths.front()), agent_scratch_dir());
}

ScratchFiles::Times ScratchFiles::times_there() {
    Times times;
    // A file may go between the listing and the question for its time. With the error code that
    // doesn't throw.
    std::error_code vanished;
    for (const fs::directory_entry& entry : entries_in(agent_scratch_dir()))
        times.emplace(entry, entry.last_write_time(vanished));
    return times;
}

void ScratchFiles::call_begins(const ToolCall& call) {
    // Must come before the command starts, or its files would be in the picture already and not
    // look new.
    if (runs_in_scratch(call)) before_ = times_there();
}

void ScratchFiles::call_succeeded(const ToolCall& call) {
    if (writes_into_scratch(call)) written_.insert(resolve_agent_path(call.paths().front()));
    if (call.tool->effect != Effect::command || !does_more_than_look(call)) return;
    const std::string command = ToolArguments(call.args).text("command");
    // Comes before the comparison below, also for commands in other folders. After `python
    // plot.py`, plot.py is off the list and the new chart.png is on it; a file that the command
    // names and changes can come back.
    std::erase_if(written_, [&](const fs::path& file) { return command.contains(file.filename().string()); });
    if (!runs_in_scratch(call)) return;
    for (const auto& [file, time] : times_there())
        if (const auto known = before_.find(file); known == before_.end() || known->second != time)
            if (is_folder(file) || !is_used_by(line_of(call), file)) written_.insert(file);
}

std::vector<std::string> ScratchFiles::left() const {
    std::vector<std::string> files;
    for (const fs::path& file : written_)
        if (is_there(file)) files.push_back(file.string());
    return files;
}

} // namespace zizo
