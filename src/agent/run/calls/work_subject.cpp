#include "agent/run/calls/work_subject.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/state/paths.h"
#include "base/file_names.h"

#include <algorithm>
#include <cctype>

namespace zizo {

namespace {

// One that isn't there may have been meant, or was never made.
bool is_file(const fs::path& path) {
    if (is_there(path)) return leads_to_file(path);
    const std::string name = path.filename(), ending = path.extension();
    return ending.size() > 1 && std::isalpha(static_cast<unsigned char>(ending[1])) && !name.contains(' ');
}

} // namespace

WorkSubject::WorkSubject(const ToolCall& call) {
    std::ranges::copy_if(other_names(call).paths, std::inserter(files_, files_.end()), is_file);
    if (!runs_commands(call)) {
        programs_.insert(call.name);
    } else {
        const CommandLine& line = line_of(call).runs();
        for (const PlainCommand& command : line.commands)
            programs_.insert(command.program);
        for (const fs::path& script : line.scripts)
            std::erase_if(files_, [&](const fs::path& file) { return real_path(file) == real_path(script); });
    }
    const auto would_be_made = [&](const fs::path& file) {
        return std::ranges::count(paths_changed_by(call), ChangedPath{file, ChangedPath::How::created}) > 0;
    };
    std::ranges::copy_if(files_, std::inserter(pieces_, pieces_.end()), is_there);
    makes_pieces_ = pieces_.empty() && std::ranges::all_of(files_, would_be_made);
    if (makes_pieces_) pieces_ = files_;
}

// Another try may correct the folder of what wasn't there.
bool WorkSubject::has_as(const fs::path& file) const {
    return files_.contains(file) || (!is_there(file) && std::ranges::any_of(files_, [&](const fs::path& own) {
               return own.filename() == file.filename();
           }));
}

bool WorkSubject::shares_a_file_with(const WorkSubject& later) const {
    return std::ranges::any_of(files_, [&](const fs::path& file) { return later.has_as(file); });
}

bool WorkSubject::is_left_out_by(const WorkSubject& later) const {
    const auto is_common = [&](const std::string& program) { return later.programs_.contains(program); };
    const auto is_new = [&](const fs::path& file) { return is_there(file) && !has_as(file); };
    const auto is_left_out = [&](const fs::path& file) { return !later.has_as(file); };
    return std::ranges::any_of(programs_, is_common) && std::ranges::any_of(later.files_, is_new) &&
           std::ranges::any_of(pieces_, is_left_out);
}

bool WorkSubject::is_there_by_now() const {
    return makes_pieces_ && !pieces_.empty() && std::ranges::all_of(pieces_, is_there);
}

bool WorkSubject::is_another_than(const WorkSubject& later) const {
    return !pieces_.empty() && !later.pieces_.empty() && !shares_a_file_with(later);
}

} // namespace zizo
