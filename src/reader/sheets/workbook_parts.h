#pragma once

#include "reader/office/office_package.h"
#include "reader/office/part_stream.h"

#include <functional>
#include <string>
#include <string_view>

// A failure's sentence here is the reason alone.
namespace zizo {

Result<ZipArchive> open_archive(const std::string& path); // a spreadsheet's file as a package

// The parts of an .xlsx or .xlsb workbook. The two differ in the extension of their parts, ".xml" or ".bin".
class WorkbookParts {
public:
    static Result<WorkbookParts> open(const std::string& path, std::string_view extension);
    WorkbookParts(ZipArchive archive, std::string_view extension);

    using Reading = std::function<Result<>(PartStream&)>;
    Result<> read_workbook(const Reading& reading) const;
    Result<> read_styles(const Reading& reading) const; // a workbook need not have any
    Result<> read_sheet(const std::string& id, const Reading& reading) const;
    Result<> read_shared_texts(const Reading& reading); // which may stop when it has what it needs

private:
    std::string part_of_type(std::string_view type) const;
    Result<> read(const std::string& part, const Reading& reading) const;

    ZipArchive archive_;
    std::string extension_, workbook_; // the name of its part
    Relationships relationships_;
    bool shared_texts_are_sound_ = false;
};

} // namespace zizo
