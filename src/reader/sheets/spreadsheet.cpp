/*
 * Picks the reader for a spreadsheet by its extension, opens the file and reads one sheet into a
 * window of text. The reader feeds the cells to a SheetCells, whose window then gets the sheet
 * names from the workbook. Each step hands a failure up as a sentence for the user.
 */
#include "reader/sheets/spreadsheet.h"

#include "base/text.h"
#include "reader/size_guard.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

namespace zizo {

namespace {

using Opener = OpenWorkbook (*)(const std::string&);

Opener opener_for(std::string_view extension) {
    if (extension == ".xls" || extension == ".xla") return open_xls;
    if (extension == ".xlsx" || extension == ".xlsm" || extension == ".xlam") return open_xlsx;
    if (extension == ".xlsb") return open_xlsb;
    if (extension == ".ods") return open_ods;
    return nullptr;
}

OpenWorkbook open_in_any_format(const std::string& path) {
    // The first reader that accepts the file wins, and the reasons of those that refused it are
    // dropped.
    for (const Opener open : {open_xls, open_xlsx, open_xlsb, open_ods})
        if (auto workbook = open(path)) return workbook;
    return fail("Cannot detect file format");
}

} // namespace

OpenWorkbook open_spreadsheet(const std::string& path) {
    const Opener open = opener_for(lower_case(std::filesystem::path(path).extension().string()));
    // A known extension is binding: if its reader fails, the others are not tried.
    auto workbook = open ? open(path) : open_in_any_format(path);
    if (!workbook) return fail(fmt::format("Could not open this spreadsheet: {}", workbook.error().sentence));
    return workbook;
}

Result<SheetWindow> sheet_read_window(Workbook& workbook, const std::optional<std::string>& sheet) {
    const std::vector<std::string>& sheets = workbook.sheets();
    // Index 0 is the fallback below, so an empty list has to stop here.
    if (sheets.empty()) return fail("This workbook has no sheets.");
    const auto named = sheet ? std::ranges::find(sheets, *sheet) : sheets.end();
    const std::size_t shown = named == sheets.end() ? 0 : named - sheets.begin();

    SheetCells cells;
    if (const auto read = workbook.read_sheet(shown, cells); !read)
        return fail(fmt::format("Could not read sheet \"{}\": {}", sheets[shown], read.error().sentence));
    SheetWindow window = cells.window();
    window.sheets = sheets;
    window.sheet = sheets[shown];
    return window;
}

Result<SheetWindow> doc_read_sheet_worker(const std::string& path, const std::optional<std::string>& sheet) {
    // The guard runs first, so a file that it refuses is never opened by a reader.
    TRY(preview_size_guard(path));
    const std::unique_ptr<Workbook> workbook = TRY(open_spreadsheet(path));
    return sheet_read_window(*workbook, sheet);
}

} // namespace zizo
