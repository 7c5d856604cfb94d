/*
 * Builds the command lines and hints, as plain text for the model, by which documents that aren't
 * text are read or made; nothing is run here. how_to_read goes by the first bytes and by names
 * inside the content, the others by the ending of the path. LibreOffice commands go through
 * conversion, which sets formats and quotes paths, and drafts and copies lie in the agent's
 * scratch folder under the stem of the document they belong to.
 */
#include "agent/tools/files/how_to_make.h"

#include "agent/state/paths.h"
#include "base/text.h"
#include "workspace/documents/plain_text.h"

#include <fmt/format.h>

namespace zizo {

namespace fs = std::filesystem;
using namespace std::string_view_literals;

namespace {

std::string ending_of(const fs::path& path) { return lower_case_ascii(path.extension().string()); }

// A single quote ends the quoted word, stands escaped by itself and opens the next: it's becomes
// 'it'\''s'.
std::string as_shell_word(const fs::path& path) {
    return "'" + replace_all(path.string(), "'", R"('\'')") + "'";
}

// With settings of its own: beside a LibreOffice that is open it would do nothing, and say that it succeeded.
constexpr std::string_view office = "soffice -env:UserInstallation=file:///tmp/zizo-soffice-$$ --headless";

} // namespace

std::string how_to_read(const fs::path& document, std::string_view bytes) {
    // An OpenDocument file is a zip whose first entry, "mimetype", is stored uncompressed, so its
    // name and content stand side by side near the start.
    const std::string_view begin = bytes.substr(0, 100);
    const bool is_open = begin.contains("mimetypeapplication/vnd.oasis.opendocument");
    // The names hold zero bytes, so they need the sv suffix: a plain literal would end at the
    // first zero.
    const auto has = [&](std::string_view part) { // as Office named them before 2007, in UTF-16
        return bytes.starts_with("\xD0\xCF\x11\xE0") && bytes.contains(part);
    };
    if (bytes.starts_with("{\\rtf") || has("W\0o\0r\0d\0D\0o\0c"sv) ||
        (is_open && begin.contains("opendocument.text")))
        return fmt::format("run_command {} --cat {}", office, as_shell_word(document));
    const bool is_sheet =
        has("W\0o\0r\0k\0b\0o\0o\0k"sv) || (is_open && begin.contains("opendocument.spreadsheet"));
    if (!is_open && !is_sheet && !has("P\0o\0w\0e\0r\0P\0o\0i\0n\0t"sv)) return "";
    // A sheet becomes .xlsx and a presentation .pdf: old.xls is read as old.xlsx in the scratch
    // folder.
    const fs::path copy = agent_scratch_dir() / (document.stem().string() + (is_sheet ? ".xlsx" : ".pdf"));
    return fmt::format("run_command {}, then read_file {}", conversion(document, copy), copy.string());
}

std::string conversion(const fs::path& from, const fs::path& to, std::string_view options) {
    static constexpr std::string_view formats[] = {".xls", ".ods", ".odp", ".odt"};
    std::string format = ending_of(to);
    // An ending outside the list is replaced by one that fits its preview kind, and by .pdf where
    // it is neither sheet nor pptx.
    if (!is_one_of(format, formats))
        format = preview_kind(to) == "sheet" ? ".xlsx" : preview_kind(to) == "pptx" ? ".pptx" : ".pdf";
    // soffice names its result after the source and is told just the folder, so both paths need
    // the same stem.
    return fmt::format("{} {}--convert-to {} --outdir {} {}", office, options, format.substr(1),
                       as_shell_word(to.parent_path()), as_shell_word(from));
}

// An .svg counts as text whatever its preview kind, and .odt and .odp don't, even without one.
bool is_made_of_text(const fs::path& path) {
    static constexpr std::string_view others[] = {".odt", ".odp"};
    return ending_of(path) == ".svg" || (preview_kind(path).empty() && !is_one_of(ending_of(path), others));
}

std::string how_to_make(const fs::path& path) {
    const auto draft = [&](std::string_view ending) {
        return agent_scratch_dir() / (path.stem().string() + std::string(ending));
    };
    const std::string_view kind = preview_kind(path);
    if (kind == "docx") return "create_document makes a Word document.";
    // 44 is the comma, 34 the quotation mark, 76 UTF-8, 1033 American; quoted cells are text.
    if (kind == "sheet")
        return fmt::format(
            "Write the table to {}, with commas, numbers as 1234.50, dates as 2026-12-31, and in quotation "
            "marks what has to stay as it is written, like a postcode: \"01067\". Then run: {}",
            draft(".csv").string(), conversion(draft(".csv"), path, "--infilter=CSV:44,34,76,1,,1033,true "));
    if (kind == "pptx" || ending_of(path) == ".odp")
        return fmt::format(
            "Write the slides to {}, an OpenDocument presentation in one XML file, and run: {}",
            draft(".fodp").string(), conversion(draft(".fodp"), path));
    if (kind == "pdf" || ending_of(path) == ".odt")
        return fmt::format("Make {} with create_document, and run: {}", draft(".docx").string(),
                           conversion(draft(".docx"), path));
    return "A command can make one.";
}

} // namespace zizo
