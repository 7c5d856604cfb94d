/*
 * Opens a spreadsheet's zip file and finds its parts through the workbook's relationships, whose
 * targets are resolved against "xl".
 */
#include "workspace/documents/workbook_parts.h"

#include "base/files.h"

#include <fcntl.h>

namespace zizo {

Result<ZipArchive> open_archive(const std::string& path) {
    // Without O_NONBLOCK, opening a named pipe that nobody writes to would wait here.
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return fail(system_error_text(errno));
    return ZipArchive::open(std::move(file));
}

std::string WorkbookParts::by_id(const std::string& id) const {
    const auto found = relationships_.find(id);
    return found == relationships_.end() ? "" : package_resolve_target("xl", found->second.target);
}

std::string WorkbookParts::by_type(std::string_view type_ending) const {
    // Only the ending is compared, so the start of the type's URI does not matter.
    for (const auto& [id, relationship] : relationships_)
        if (relationship.type.ends_with(type_ending))
            return package_resolve_target("xl", relationship.target);
    return {};
}

} // namespace zizo
