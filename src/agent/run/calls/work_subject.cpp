/*
 * Boils a call down to the set of files that it works on, and compares two such sets. The set is
 * fixed on construction, but the comparisons look at the disk again, so their answer can change
 * while a run goes on.
 */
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
    // Guessed from the name: `notes.txt` passes, `v1.2` doesn't, as its ending starts with a
    // digit.
    const std::string name = path.filename(), ending = path.extension();
    return ending.size() > 1 && std::isalpha(static_cast<unsigned char>(ending[1])) && !name.contains(' ');
}

} // namespace

WorkSubject::WorkSubject(const ToolCall& call) {
    std::set<fs::path> named;
    std::ranges::copy_if(other_names(call).paths, std::inserter(named, named.end()), is_file);
    if (runs_commands(call))
        for (const fs::path& script : line_of(call).runs().scripts)
            std::erase_if(named, [&](const fs::path& file) { return real_path(file) == real_path(script); });
    const auto would_be_made = [&](const fs::path& file) {
        return std::ranges::count(paths_changed_by(call), ChangedPath{file, ChangedPath::How::created}) > 0;
    };
    // Files that exist win, and missing names beside them are dropped. With none there, the names
    // are kept only if the call would create all of them; otherwise the set stays empty.
    std::ranges::copy_if(named, std::inserter(files_, files_.end()), is_there);
    makes_them_ = files_.empty() && !named.empty() && std::ranges::all_of(named, would_be_made);
    has_only_guessed_ = files_.empty() && !named.empty() && !makes_them_;
    if (makes_them_) files_ = std::move(named);
}

bool WorkSubject::is_there_by_now() const { return makes_them_ && std::ranges::all_of(files_, is_there); }

bool WorkSubject::shares_a_file_with(const WorkSubject& later) const {
    return std::ranges::any_of(files_, [&](const fs::path& file) {
        // Another try may correct the folder of what wasn't there.
        const auto is_it = [&](const fs::path& other) {
            // After a failure with a missing `a/scan.png`, a call with `b/scan.png` is about the
            // same file.
            return other == file || (!is_there(file) && other.filename() == file.filename());
        };
        return std::ranges::any_of(later.files_, is_it);
    });
}

// Not just the opposite of sharing: an empty set on either side tells nothing, so the answer is
// no.
bool WorkSubject::is_another_than(const WorkSubject& later) const {
    return !files_.empty() && !later.files_.empty() && !shares_a_file_with(later);
}

} // namespace zizo
