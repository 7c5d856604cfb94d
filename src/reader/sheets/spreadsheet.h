#pragma once

#include "base/result.h"
#include "reader/sheets/sheet_window.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

// The readers of the four formats are our own. Of the libraries in Debian none reads .xlsb, FreeXL keeps
// every cell of the used range in memory, and Orcus lacks .xls and inflates a sheet whole before it reads it.
namespace zizo {

// An open workbook. A sheet is read when it is asked for, in little memory however large it is.
class Workbook {
public:
    virtual ~Workbook() = default;
    virtual const std::vector<std::string>& sheets() const = 0; // hidden ones too
    virtual Result<> read_sheet(std::size_t sheet, SheetCells& cells) = 0;
};
using OpenWorkbook = Result<std::unique_ptr<Workbook>>;

// One for each format. A failure's sentence is the reason alone.
OpenWorkbook open_xls(const std::string& path);
OpenWorkbook open_xlsx(const std::string& path);
OpenWorkbook open_xlsb(const std::string& path);
OpenWorkbook open_ods(const std::string& path);
constexpr char protected_by_a_password[] = "It is protected by a password";

OpenWorkbook open_spreadsheet(const std::string& path); // in the format that the name says, else in any
// The first sheet when none is named or none has this name.
Result<SheetWindow> sheet_read_window(Workbook& workbook, const std::optional<std::string>& sheet);

Result<SheetWindow> doc_read_sheet_worker(const std::string& path, const std::optional<std::string>& sheet);

} // namespace zizo
