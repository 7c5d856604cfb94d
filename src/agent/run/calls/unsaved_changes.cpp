/*
 * Finds out which files named by a call are open in LibreOffice, by the lock file beside them: for
 * `report.odt` that is `.~lock.report.odt#`. The set names each path once, and without a lock
 * there is no note.
 */
#include "agent/run/calls/unsaved_changes.h"

#include "agent/safety/call_subjects.h"
#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

#include <set>

namespace zizo {

std::optional<std::string> note_of_unsaved_changes(const ToolCall& call) {
    std::set<std::string> open;
    for (const fs::path& path : other_names(call).paths)
        if (path.has_filename() &&
            is_there(path.parent_path() / (".~lock." + path.filename().string() + "#")))
            open.insert(to_valid_utf8(path.string()));
    if (open.empty()) return std::nullopt;
    return fmt::format(
        "Open in LibreOffice: {}. Changes that are not saved there may be missing - save them first "
        "if they matter.",
        fmt::join(open, ", "));
}

} // namespace zizo
