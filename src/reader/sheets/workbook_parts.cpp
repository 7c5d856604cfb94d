#include "reader/sheets/workbook_parts.h"

#include "base/files.h"
#include "reader/sheets/compound_file.h"
#include "reader/sheets/spreadsheet.h"

#include <fmt/format.h>

#include <fcntl.h>

namespace zizo {

Result<ZipArchive> open_archive(const std::string& path) {
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return fail(system_error_text(errno));
    return ZipArchive::open(std::move(file));
}

Result<WorkbookParts> WorkbookParts::open(const std::string& path, std::string_view extension) {
    auto archive = open_archive(path);
    if (archive) return WorkbookParts(std::move(*archive), extension);
    if (read_compound_stream(read_file(path).value_or(""), "EncryptionInfo"))
        return fail(protected_by_a_password);
    return std::unexpected(archive.error());
}

WorkbookParts::WorkbookParts(ZipArchive archive, std::string_view extension)
    : archive_(std::move(archive)), extension_(extension),
      workbook_(main_part(archive_, "xl/workbook" + extension_)),
      relationships_(read_relationships(archive_, workbook_)) {}

Result<> WorkbookParts::read_workbook(const Reading& reading) const { return read(workbook_, reading); }

Result<> WorkbookParts::read_styles(const Reading& reading) const {
    const std::string part = part_of_type("styles");
    if (!archive_.has(part)) return {};
    return read(part, reading);
}

Result<> WorkbookParts::read_sheet(const std::string& id, const Reading& reading) const {
    if (id.empty()) return {}; // macros of an old workbook are listed as a sheet without a part
    const auto found = relationships_.find(id);
    if (found == relationships_.end()) return fail("The workbook does not say where it is");
    return read(package_resolve_target(folder_of_part(workbook_), found->second.target), reading);
}

// Every sheet needs them anew, but once is enough to read on to their checksum.
Result<> WorkbookParts::read_shared_texts(const Reading& reading) {
    if (!shared_texts_are_sound_) {
        TRY(read(part_of_type("sharedStrings"), reading));
        shared_texts_are_sound_ = true;
        return {};
    }
    PartStream stream = TRY(PartStream::open(archive_, part_of_type("sharedStrings")));
    return reading(stream);
}

// Where the workbook does not refer to it, it has its usual name.
std::string WorkbookParts::part_of_type(std::string_view type) const {
    std::string target = fmt::format("{}{}", type, extension_);
    for (const auto& [id, relationship] : relationships_)
        if (relationship.type.ends_with(fmt::format("/{}", type))) target = relationship.target;
    return package_resolve_target(folder_of_part(workbook_), target);
}

// Damage of the file comes first: it is the cause of whatever the reading found.
Result<> WorkbookParts::read(const std::string& part, const Reading& reading) const {
    PartStream stream = TRY(PartStream::open(archive_, part));
    const Result<> done = reading(stream);
    TRY(stream.finish());
    return done;
}

} // namespace zizo
