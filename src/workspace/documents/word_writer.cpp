// Writes WordprocessingML (Office Open XML, ECMA-376): the smallest package that Word and LibreOffice open.
#include "workspace/documents/word_writer.h"

#include "base/regular_expression.h"
#include "base/text.h"
#include "base/zip_archive.h"
#include "workspace/documents/inline_markdown.h"
#include "workspace/documents/writing_direction.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>

namespace zizo {

namespace {

// ---- The parts that are always the same

constexpr std::string_view xml_declaration = R"(<?xml version="1.0" encoding="UTF-8" standalone="yes"?>)";
constexpr std::string_view word_namespace =
    R"(xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main")";

constexpr std::string_view content_types =
    R"(<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">)"
    R"(<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>)"
    R"(<Default Extension="xml" ContentType="application/xml"/>)"
    R"(<Override PartName="/word/document.xml" )"
    R"(ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/>)"
    R"(<Override PartName="/word/styles.xml" )"
    R"(ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.styles+xml"/></Types>)";

constexpr std::string_view a4_page =
    R"(<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1134" w:right="1134" w:bottom="1134" )"
    R"(w:left="1134" w:header="708" w:footer="708" w:gutter="0"/></w:sectPr>)";

// The width of the page less both margins; the numbers must match a4_page.
constexpr std::size_t text_width = 11906 - 2 * 1134; // in twentieths of a point

// The target is relative to the folder of its owner: "word/document.xml" for the package, but
// "styles.xml" for the document, which lies in "word" itself.
std::string relationship_part(std::string_view type, std::string_view target) {
    return fmt::format(
        R"({}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">)"
        R"(<Relationship Id="rId1" )"
        R"(Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/{}" )"
        R"(Target="{}"/></Relationships>)",
        xml_declaration, type, target);
}

struct Style {
    std::string_view id, name, paragraph, run;
};
// Sizes are in half points, so 48 is 24 pt. looks_of_complex_letters searches the last column as
// text: bold and italic must be spelled exactly as here, and the w:sz element must stay the last
// of its row.
constexpr Style styles[] = {
    {"Title", "Title", R"(<w:spacing w:after="240"/>)",
     R"(<w:b/><w:color w:val="1F2A44"/><w:sz w:val="48"/>)"},
    {"Heading1", "heading 1",
     R"(<w:keepNext/><w:spacing w:before="280" w:after="100"/><w:outlineLvl w:val="0"/>)",
     R"(<w:b/><w:color w:val="2F4A8A"/><w:sz w:val="32"/>)"},
    {"Heading2", "heading 2",
     R"(<w:keepNext/><w:spacing w:before="200" w:after="80"/><w:outlineLvl w:val="1"/>)",
     R"(<w:b/><w:color w:val="2F4A8A"/><w:sz w:val="26"/>)"},
    {"Heading3", "heading 3", R"(<w:keepNext/><w:outlineLvl w:val="2"/>)", R"(<w:b/><w:sz w:val="23"/>)"},
    {"Quote", "Quote", R"(<w:ind w:left="567"/>)", R"(<w:i/><w:color w:val="555555"/>)"},
    {"Code", "Code", R"(<w:spacing w:after="0"/>)",
     R"(<w:rFonts w:ascii="Consolas" w:hAnsi="Consolas"/><w:sz w:val="19"/>)"},
};

std::string styles_part() {
    std::string part = fmt::format("{}\n<w:styles {}>\n", xml_declaration, word_namespace);
    part +=
        R"(<w:docDefaults><w:rPrDefault><w:rPr>)"
        R"(<w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:eastAsia="Calibri" w:cs="Calibri"/>)"
        R"(<w:sz w:val="22"/><w:szCs w:val="22"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr>)"
        R"(<w:spacing w:after="120" w:line="276" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>)"
        "\n"
        R"(<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style>)"
        "\n";
    for (const auto& [id, name, paragraph, run] : styles)
        part += fmt::format(R"(<w:style w:type="paragraph" w:styleId="{}"><w:name w:val="{}"/>)"
                            R"(<w:basedOn w:val="Normal"/><w:pPr>{}</w:pPr><w:rPr>{}</w:rPr></w:style>)"
                            "\n",
                            id, name, paragraph, run);
    return part + "</w:styles>";
}

// ---- Within a line

// What XML 1.0 forbids is left out: one such character, and no program opens the file.
std::string xml_escape(std::u32string_view text) {
    std::string escaped;
    for (const char32_t letter : text) {
        if (letter == '&')
            escaped += "&amp;";
        else if (letter == '<')
            escaped += "&lt;";
        else if (letter == '>')
            escaped += "&gt;";
        else if (letter == '"')
            escaped += "&quot;";
        else if ((letter >= ' ' || letter == '\t' || letter == '\r') && letter != 0xFFFE && letter != 0xFFFF)
            append_character(escaped, letter);
    }
    return escaped;
}

struct Line {
    std::string_view style{};
    bool from_the_right = false;
};

bool has_complex_letters(std::u32string_view text) {
    return std::ranges::any_of(text, [](char32_t letter) { // from Hebrew to Tibetan, and Khmer
        return (letter >= 0x590 && letter < 0x10A0) || (letter >= 0x1780 && letter < 0x1800);
    });
}

// They have a size and a weight of their own. What a style says of them stands here since the part with the
// styles is always the same.
std::string looks_of_complex_letters(Emphasis emphasis, std::string_view style_id) {
    const auto style = std::ranges::find(styles, style_id, &Style::id);
    const std::string_view looks = style == std::end(styles) ? "" : style->run;
    std::string complex;
    if (emphasis.bold || looks.contains("<w:b/>")) complex += "<w:bCs/>";
    if (emphasis.italic || looks.contains("<w:i/>")) complex += "<w:iCs/>";
    // For Heading1, six characters past the find stands w:val="32" with the closing of its
    // element, which now closes w:szCs. Everything to the end of the string is taken, so an
    // element behind the size would come along.
    if (const std::size_t size = looks.find("<w:sz "); size != looks.npos)
        complex += "<w:szCs " + std::string(looks.substr(size + 6));
    return complex;
}

std::string docx_run_xml(std::u32string_view text, Emphasis emphasis = {}, Line line = {}) {
    std::string runs;
    for (const auto& [piece, from_the_right] : part_by_direction(text, line.from_the_right)) {
        std::string looks;
        if (emphasis.bold) looks += "<w:b/>";
        if (emphasis.italic) looks += "<w:i/>";
        // Hindi or Thai goes from the left and still takes its size and weight from the complex
        // properties, so the direction alone does not decide.
        if (from_the_right || has_complex_letters(piece))
            looks += looks_of_complex_letters(emphasis, line.style);
        if (emphasis.code)
            looks += R"(<w:rFonts w:ascii="Consolas" w:hAnsi="Consolas"/>)"
                     R"(<w:shd w:val="clear" w:color="auto" w:fill="F2F2F2"/>)";
        if (from_the_right) looks += "<w:rtl/>";
        if (!looks.empty()) looks = "<w:rPr>" + looks + "</w:rPr>";
        // Without xml:space a program may drop blanks at the ends of a run, and "a **b** c" would
        // lose those around the bold word.
        runs += fmt::format(R"(<w:r>{}<w:t xml:space="preserve">{}</w:t></w:r>)", looks, xml_escape(piece));
    }
    return runs;
}

// Splits at the Markdown marks first and then, in docx_run_xml, by direction, so a bold phrase in
// two scripts becomes several bold runs.
std::string markdown_inline_runs(std::string_view markdown, Line line, Emphasis around = {}) {
    std::string runs;
    for (const auto& [text, emphasis] : read_inline_markdown(to_characters(markdown), around))
        runs += docx_run_xml(text, emphasis, line);
    return runs;
}

// ---- Lines

std::string docx_paragraph_xml(Line line, std::string_view runs, std::optional<std::size_t> indent = {}) {
    std::string looks;
    if (!line.style.empty()) looks += fmt::format(R"(<w:pStyle w:val="{}"/>)", line.style);
    if (line.from_the_right) looks += "<w:bidi/>";
    // The first line hangs 300 before the others, which is room for a list's mark: at the
    // outermost level the mark stands at 120 and the text, behind the tab, at 420.
    if (indent) looks += fmt::format(R"(<w:ind w:left="{}" w:hanging="300"/>)", *indent);
    if (!looks.empty()) looks = "<w:pPr>" + looks + "</w:pPr>";
    return fmt::format("<w:p>{}{}</w:p>", looks, runs);
}

// "5. Mai 2027" begins a letter, and "1. Budget 2027" stands beside "2. Staff".
bool is_date(std::span<const std::string_view> lines, std::size_t place) {
    // Both patterns want a dot behind the number, and number_at relies on it: atoi gets a pointer
    // without a length and must meet something that is no digit before the view ends.
    static const RegularExpression date(R"(^\s*\d{1,2}\. \p{L}+\.? \d{4}\s*$)"), item(R"(^\s*\d+\. )");
    const auto number_at = [&](std::size_t line) { return std::atoi(lines[line].data()); }; // up to its dot
    if (!date.found_in(lines[place])) return false;
    for (const int step : {-1, 1}) {
        // For -1 at the first line this wraps to the largest size, so the comparison with
        // lines.size() ends the search at that end too.
        std::size_t beside = place + step;
        while (beside < lines.size() && is_blank(lines[beside]))
            beside += step;
        // The neighbour's number must be the same or the next: "2. Staff" beside "1. Budget 2027"
        // differs by 1 and makes a list, while "1. Staff" beside "5. Mai 2027" differs by 4 and
        // leaves a date.
        if (beside < lines.size() && item.found_in(lines[beside]) &&
            std::abs(number_at(beside) - number_at(place)) <= 1)
            return false;
    }
    return true;
}

// Turns a line that is neither blank, code nor part of a table into one paragraph. It gets all the
// lines because is_date looks at the neighbours.
std::string paragraph_of(std::span<const std::string_view> lines, std::size_t place, bool from_the_right) {
    const std::string_view line = lines[place];
    static constexpr std::string_view headings[] = {"Title", "Heading1", "Heading2", "Heading3"};
    const std::string_view text = trim(line);
    const auto paragraph = [&](std::string_view style, std::string_view markdown) {
        const Line looks{style, from_the_right};
        return docx_paragraph_xml(looks, markdown_inline_runs(markdown, looks));
    };
    const auto list_item = [&](std::string_view mark, std::size_t begin) {
        // Two leading blanks make a level: four before the mark give depth 2 and an indent of 420
        // + 720 = 1140.
        const std::size_t depth = (line.size() - trim_start(line).size()) / 2;
        const Line looks{.from_the_right = from_the_right};
        // The mark is written as text and not as Word's numbering, so a number stays as it was
        // typed and the package needs no numbering part.
        return docx_paragraph_xml(looks,
                                  docx_run_xml(to_characters(mark) + U"\t", {}, looks) +
                                      markdown_inline_runs(text.substr(begin), looks),
                                  420 + 360 * depth);
    };
    // Either is npos when the text has nothing else: "###" then fails hashes < text.size(), and
    // "2027" fails digits <= 3 before substr could throw.
    const std::size_t hashes = text.find_first_not_of('#'), digits = text.find_first_not_of("0123456789");
    // One hash is the title, so "## Costs" takes headings[1], which is Heading1. Four or more
    // share Heading3.
    if (hashes > 0 && hashes < text.size() && text[hashes] == ' ')
        return paragraph(headings[std::min(hashes, std::size(headings)) - 1], trim(text.substr(hashes)));
    if (text == "---" || text == "***")
        return R"(<w:p><w:pPr><w:pBdr><w:bottom w:val="single" w:sz="6" w:color="BFBFBF"/>)"
               "</w:pBdr></w:pPr></w:p>";
    for (const std::string_view bullet : {"- ", "* ", "• "})
        if (text.starts_with(bullet)) return list_item("•", bullet.size());
    // For "12. Staff" digits is 2: the mark is "12." and the text begins at 4, behind the blank.
    if (digits <= 3 && text.substr(digits).starts_with(". ") && !is_date(lines, place))
        return list_item(text.substr(0, digits + 1), digits + 2);
    if (text.starts_with("> ")) return paragraph("Quote", text.substr(2));
    return paragraph("", text);
}

bool is_table_row(std::string_view line) { return trim_start(line).starts_with('|'); }

// Only for lines that is_table_row accepts, since the first character is removed unchecked.
std::vector<std::string_view> cells_of(std::string_view line) {
    line = trim(line);
    line.remove_prefix(1); // one alone: "||2025|2026|" begins with an empty cell
    if (line.ends_with('|')) line.remove_suffix(1);
    return split(line, "|");
}

// "|---|:-:|" below the headings. Further down a dash says that there is nothing, and blanks alone are an
// empty row, which the reader is meant to fill in.
bool is_separator(std::string_view cell) {
    return !is_blank(cell) && cell.find_first_not_of(" -:") == cell.npos;
}

std::string table_of(std::span<const std::string_view> lines, bool from_the_right) {
    constexpr std::string_view shaded =
        R"(<w:tcPr><w:shd w:val="clear" w:color="auto" w:fill="EAF0FB"/></w:tcPr>)";
    const Line looks{.from_the_right = from_the_right};
    std::string rows;
    std::size_t columns = 0;
    bool has_separator = false;
    for (const std::string_view line : lines) {
        const auto cells = cells_of(line);
        // Only the first such row is dropped; a later one, like "| - | - |", is data.
        if (!has_separator && std::ranges::all_of(cells, is_separator)) {
            has_separator = true;
            continue;
        }
        // The first row that is kept becomes the heading, whether or not a separator follows it.
        const bool is_header = rows.empty();
        columns = std::max(columns, cells.size());
        rows += "<w:tr>";
        for (const std::string_view cell : cells)
            rows += fmt::format(
                "<w:tc>{}{}</w:tc>", is_header ? shaded : "",
                docx_paragraph_xml(looks, markdown_inline_runs(trim(cell), looks, {.bold = is_header})));
        rows += "</w:tr>";
    }
    if (rows.empty()) return {};
    std::string borders;
    for (const char* side : {"top", "left", "bottom", "right", "insideH", "insideV"})
        borders += fmt::format(R"(<w:{} w:val="single" w:sz="4" w:color="BFBFBF"/>)", side);
    std::string grid;
    for (std::size_t column = 0; column < columns; ++column)
        grid += fmt::format(R"(<w:gridCol w:w="{}"/>)", text_width / columns);
    // 5000 fiftieths of a percent are the full width, and w:bidiVisual puts the first column at
    // the right. The empty paragraph keeps this table apart from the next, as Word joins tables
    // that touch.
    return fmt::format(R"(<w:tbl><w:tblPr>{}<w:tblW w:w="5000" w:type="pct"/><w:tblBorders>{}</w:tblBorders>)"
                       "</w:tblPr><w:tblGrid>{}</w:tblGrid>{}</w:tbl><w:p/>",
                       from_the_right ? "<w:bidiVisual/>" : "", borders, grid, rows);
}

// "```text```" is code within a line.
bool is_fence(std::string_view line) {
    line = trim_start(line);
    // No backtick may follow behind the first ones, so "```cpp" is a fence. For bare backticks
    // both searches give npos, and the line counts.
    return line.starts_with("```") && line.find('`', line.find_first_not_of('`')) == line.npos;
}

std::string body_of(std::string_view markdown) {
    const auto lines = split_lines(markdown);
    const auto from_the_right = lines_from_the_right(lines);
    std::string body;
    bool in_code = false;
    for (auto line = lines.begin(); line != lines.end(); ++line) {
        const bool direction = from_the_right[line - lines.begin()];
        // A fence itself writes nothing, so the language named behind it is lost. One that is
        // never closed turns the rest of the text into code.
        if (is_fence(*line)) {
            in_code = !in_code;
        } else if (in_code) {
            // Code is tested before tables and blank lines, so both stay as they are within it.
            // The line goes straight to docx_run_xml, since Markdown's marks are plain text here.
            body += docx_paragraph_xml({"Code"}, docx_run_xml(to_characters(trim_end(*line))));
        } else if (is_table_row(*line)) {
            // The line itself is a row, so the table has at least one. No blank line lies within,
            // so the first line's direction holds for all. The loop's own step then goes on from
            // end - 1.
            const auto end = std::find_if_not(line, lines.end(), is_table_row);
            body += table_of({line, end}, direction);
            line = end - 1;
        } else if (!is_blank(*line)) {
            body += paragraph_of(lines, line - lines.begin(), direction);
        }
    }
    return body;
}

} // namespace

Result<std::string> markdown_to_docx(std::string_view markdown) {
    // The document must stay last: it alone depends on the text, and is_made_of_markdown compares
    // the bytes before it.
    const ZipContent parts[] = {
        {"[Content_Types].xml", fmt::format("{}{}", xml_declaration, content_types)},
        {"_rels/.rels", relationship_part("officeDocument", "word/document.xml")},
        {"word/_rels/document.xml.rels", relationship_part("styles", "styles.xml")},
        {"word/styles.xml", styles_part()},
        {"word/document.xml", fmt::format("{}<w:document {}><w:body>{}{}</w:body></w:document>",
                                          xml_declaration, word_namespace, body_of(markdown), a4_page)},
    };
    return write_zip(parts);
}

// All that comes before the text is always the same, to the byte, and so is the number of parts.
bool is_made_of_markdown(std::string_view docx) {
    // A document without text serves as the pattern, so once the styles change, files written
    // before that are no longer recognised.
    const auto empty = markdown_to_docx("");
    if (!empty) return false;
    const std::size_t text = empty->find("word/document.xml");
    // A zip file's local header has 30 bytes before the name. Its checksum and sizes change with
    // the text, so the comparison has to end before it.
    constexpr std::size_t sizes_and_checksum = 30; // of that part, right before its name
    const auto parts = [](std::string_view zip) {
        // A zip file's end record without a comment has 22 bytes, and its last 14 begin with the
        // two counts of entries, two bytes each. Shorter input gives what there is and does not
        // throw.
        return zip.substr(zip.size() - std::min<std::size_t>(zip.size(), 14), 4);
    };
    // A part added behind the document leaves the start as it was, and only the count gives it
    // away. The text itself may differ.
    return text != std::string::npos && parts(docx) == parts(*empty) &&
           docx.starts_with(std::string_view(*empty).substr(0, text - sizes_and_checksum));
}

} // namespace zizo
