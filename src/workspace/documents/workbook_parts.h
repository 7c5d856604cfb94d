#pragma once

#include "workspace/documents/office_package.h"

#include <string>
#include <string_view>

namespace zizo {

// A spreadsheet's file as a package. A failure's sentence is the reason alone.
Result<ZipArchive> open_archive(const std::string& path);

// Where the parts of an .xlsx or .xlsb workbook are.
class WorkbookParts {
public:
    WorkbookParts() = default;
    WorkbookParts(const ZipArchive& archive, std::string_view workbook)
        : relationships_(read_relationships(archive, workbook)) {}

    std::string by_id(const std::string& id) const; // empty when there is none
    std::string by_type(std::string_view type_ending) const;

private:
    Relationships relationships_;
};

} // namespace zizo
