// The Open Packaging Conventions (OPC) of Office Open XML.
#include "reader/office/office_package.h"

#include "base/file_text.h"
#include "base/files.h"
#include "base/text.h"
#include "reader/office/xml_reader.h"
#include "reader/size_guard.h"

#include <fmt/format.h>

#include <fcntl.h>
#include <vector>

namespace zizo {

namespace {

// Limit for the text of one part, 41,943,040 bytes; a longer part counts as missing.
constexpr std::uint64_t largest_text_part = 40 * 1024 * 1024;

} // namespace

Result<OfficePackage> open_office_zip(const std::string& path) {
    TRY(preview_size_guard(path));
    // O_NONBLOCK keeps the open from waiting for a writer when the path is a named pipe, and
    // O_CLOEXEC keeps the descriptor out of programs started later.
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return could_not_open(path, system_error_text(errno));
    auto package = ZipArchive::open(std::move(file));
    if (!package)
        return fail("This isn't a readable Office document - it may be damaged, password-protected or in the "
                    "older binary format.");
    return package;
}

std::optional<std::string> zip_read_entry_capped(const OfficePackage& package, const std::string& name,
                                                 std::uint64_t most_bytes) {
    return package.read(name, most_bytes);
}

std::optional<std::string> zip_read_text_entry(const OfficePackage& package, const std::string& name) {
    std::optional<std::string> text = zip_read_entry_capped(package, name, largest_text_part);
    // Callers get UTF-8 in each case: another encoding is converted, bad bytes in UTF-8 are
    // repaired, and a valid part passes unchanged.
    if (text && encoding_of(*text).kind != FileEncoding::Kind::utf8) return decode_file_text(*text);
    if (text && !is_valid_utf8(*text)) text = to_valid_utf8(*text);
    return text;
}

Relationships docx_read_rels(std::string_view xml) {
    Relationships relationships;
    XmlReader reader(xml);
    while (true) {
        const XmlEvent event = reader.next();
        if (event.is_last()) return relationships;
        if (!event.opens() || xml_local_name(event.name) != "Relationship") continue;
        const auto id = xml_attr_value(event, "Id");
        const auto target = xml_attr_value(event, "Target");
        // Without an id nothing can refer to it, and without a target it leads nowhere.
        if (!id || !target) continue;
        const std::string mode = xml_attr_value(event, "TargetMode").value_or("");
        // A second entry with the same id replaces the first. A missing TargetMode counts as
        // internal.
        relationships[*id] = {*target, xml_attr_value(event, "Type").value_or(""),
                              equal_ignoring_ascii_case(mode, "external")};
    }
}

Relationships read_relationships(const OfficePackage& package, std::string_view part) {
    // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole name is kept.
    // "word/document.xml" leads to "word/_rels/document.xml.rels", and the empty part to
    // "_rels/.rels", the relationships of the package itself.
    const std::string_view name = part.substr(part.rfind('/') + 1);
    const auto xml = zip_read_text_entry(
        package, package_resolve_target(folder_of_part(part), fmt::format("_rels/{}.rels", name)));
    return xml ? docx_read_rels(*xml) : Relationships();
}

std::string main_part(const OfficePackage& package, std::string_view usual) {
    if (package.has(std::string(usual))) return std::string(usual);
    // That of another kind of document has another folder and name: "word/document2.xml" is no workbook.
    const fs::path usual_name = fs::path(usual).filename();
    for (const auto& [id, relationship] : read_relationships(package, "")) {
        const fs::path part = package_resolve_target("", relationship.target);
        // Either the folder or the start of the name has to fit: for "word/document.xml" both
        // "word/main.xml" and "other/Document2.xml" pass, but "xl/workbook.xml" doesn't.
        const bool is_of_this_kind =
            equal_ignoring_ascii_case(folder_of_part(part.native()), folder_of_part(usual)) ||
            lower_case_ascii(part.stem().native()).starts_with(usual_name.stem().native());
        if (relationship.type.ends_with("/officeDocument") && part.extension() == usual_name.extension() &&
            is_of_this_kind)
            return part;
    }
    // Returned even though the package lacks this name, so a caller must still expect to read
    // nothing.
    return std::string(usual);
}

std::string_view folder_of_part(std::string_view part) {
    return part.contains('/') ? part.substr(0, part.rfind('/')) : "";
}

std::string package_resolve_target(std::string_view folder, std::string_view target) {
    const std::string path =
        target.starts_with('/') ? std::string(target.substr(1)) : fmt::format("{}/{}", folder, target);
    std::vector<std::string> kept;
    // From "ppt/slides", "../media/image1.png" becomes "ppt/media/image1.png". Empty segments are
    // dropped, so an empty folder leaves no leading slash, and ".." at the root has no effect.
    for (const std::string_view segment : split(path, "/")) {
        if (segment.empty() || segment == ".") continue;
        if (segment != "..")
            kept.emplace_back(segment);
        else if (!kept.empty())
            kept.pop_back();
    }
    return join(kept, "/");
}

} // namespace zizo
