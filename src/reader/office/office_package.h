#pragma once

#include "base/zip_archive.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

// Office documents are zip files of XML parts that refer to each other.
namespace zizo {

using OfficePackage = ZipArchive;

Result<OfficePackage> open_office_zip(const std::string& path);

// A part by its exact name; none when it is missing, unreadable or too long.
std::optional<std::string> zip_read_entry_capped(const OfficePackage& package, const std::string& name,
                                                 std::uint64_t most_bytes);
// As UTF-8, also when it is written in UTF-16.
std::optional<std::string> zip_read_text_entry(const OfficePackage& package, const std::string& name);

struct Relationship {
    std::string target; // as written: relative to the part's folder, or from the root with "/"
    std::string type;
    bool external = false;
};
using Relationships = std::unordered_map<std::string, Relationship>; // by id

Relationships docx_read_rels(std::string_view xml);
// The relationships of a part, from the part that belongs to it.
Relationships read_relationships(const OfficePackage& package, std::string_view part);
// The part that the package calls its document, or else the one of the usual name.
std::string main_part(const OfficePackage& package, std::string_view usual);
std::string_view folder_of_part(std::string_view part); // empty at the root
// The name of the part that a relationship of a part in this folder means.
std::string package_resolve_target(std::string_view folder, std::string_view target);

} // namespace zizo
