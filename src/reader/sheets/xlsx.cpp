// SpreadsheetML (.xlsx) of Office Open XML.
#include "base/text.h"
#include "reader/office/numbers.h"
#include "reader/sheets/cell_text.h"
#include "reader/sheets/spreadsheet.h"
#include "reader/sheets/workbook_parts.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace zizo {

namespace {

// "B3" is row 2, column 1, both from 0. False for anything else.
bool read_position(std::string_view text, std::uint32_t& row, std::uint32_t& column) {
    std::uint32_t letters = 0, digits = 0;
    std::size_t at = 0;
    for (; at < text.size() && text[at] >= 'A' && text[at] <= 'Z' && letters <= largest_sheet.columns; ++at)
        letters = letters * 26 + (text[at] - 'A' + 1);
    for (; at < text.size() && text[at] >= '0' && text[at] <= '9' && digits <= largest_sheet.rows; ++at)
        digits = digits * 10 + (text[at] - '0');
    if (at != text.size() || letters == 0 || letters > largest_sheet.columns || digits == 0 ||
        digits > largest_sheet.rows)
        return false;
    row = digits - 1;
    column = letters - 1;
    return true;
}

// Every program writes it first, and of most cells nothing else is needed.
std::optional<std::string_view> position_of(const XmlEvent& cell) {
    constexpr std::string_view usual = " r=\"";
    if (!cell.content.starts_with(usual)) return xml_raw_attribute(cell, "r");
    const std::string_view rest = cell.content.substr(usual.size());
    return std::string_view(rest.begin(), std::ranges::find(rest, '"'));
}

// "_x000D_" stands for a UTF-16 unit that XML cannot hold.
std::optional<char16_t> escaped_unit(std::u16string_view text) {
    if (text.size() < 7 || !text.starts_with(u"_x") || text[6] != '_') return std::nullopt;
    const std::string digits = from_utf16(text.substr(2, 4));
    std::uint16_t unit = 0;
    if (std::from_chars(digits.data(), digits.data() + 4, unit, 16).ptr != digits.data() + 4)
        return std::nullopt;
    return unit;
}

std::string without_escapes(std::string text) {
    if (!text.contains("_x")) return text;
    const std::u16string units = to_utf16(text);
    std::u16string plain;
    for (std::u16string_view rest = units; !rest.empty();) {
        const auto unit = escaped_unit(rest);
        if (unit != 0) plain += unit.value_or(rest.front());
        rest.remove_prefix(unit ? 7 : 1);
    }
    return from_utf16(plain);
}

std::string with_line_feeds(std::string text) {
    return text.contains('\r') ? replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n") : text;
}

// A line may end in CR LF in the XML, behind an escaped CR, or both.
std::string cell_text_from(std::string written) {
    return with_line_feeds(without_escapes(with_line_feeds(std::move(written))));
}

// A text may be in pieces, each with a format of its own; what stands in <rPh> tells how to pronounce it.
class TextCollector {
public:
    explicit TextCollector(std::string_view wanted) : wanted_(wanted) {}
    void take(const XmlEvent& event, std::string& text) {
        const bool is_text =
            event.kind == XmlEvent::Kind::text || event.kind == XmlEvent::Kind::character_data;
        if (is_text && in_text_) {
            text += event.content;
        } else if (event.kind == XmlEvent::Kind::reference && in_text_) {
            text += xml_event_text(event).value_or("");
        } else if (event.kind == XmlEvent::Kind::start || event.kind == XmlEvent::Kind::end) {
            const bool starts = event.kind == XmlEvent::Kind::start;
            const std::string_view name = xml_local_name(event.name);
            if (name == "rPh") in_pronunciation_ = starts;
            if (name == wanted_ || name == "t") in_text_ = starts && !in_pronunciation_;
        }
    }

private:
    std::string_view wanted_;
    bool in_text_ = false, in_pronunciation_ = false;
};

enum class CellType { number, shared, text, boolean, error };

CellType cell_type(std::string_view name) {
    if (name == "n") return CellType::number;
    if (name == "s") return CellType::shared;
    if (name == "b") return CellType::boolean;
    if (name == "e") return CellType::error;
    return CellType::text; // "str", "inlineStr", and "d" for a date as text
}

struct CellStart {
    CellType type = CellType::number;
    std::uint32_t style = 0;
};

CellStart read_cell_start(const XmlEvent& event) {
    CellStart start;
    for (XmlAttributes attributes(event); attributes.next();) {
        if (attributes.name == "t") start.type = cell_type(attributes.value);
        if (attributes.name == "s") start.style = attr_u32(attributes.value).value_or(0);
    }
    return start;
}

std::string number_from(const std::string& text, std::uint32_t style, const CellStyles& styles) {
    const char* const end = text.data() + text.size();
    std::int64_t integer = 0;
    if (styles.is_plain(style)) {
        const auto read = std::from_chars(text.data(), end, integer);
        if (read.ec == std::errc() && read.ptr == end) return std::to_string(integer);
    }
    double number = 0;
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end) return text;
    return styles.text_of(number, style);
}

void set_value(SheetCell& cell, const CellStart& start, std::string& value, const CellStyles& styles) {
    switch (start.type) {
    case CellType::number:
        cell.text = styles.is_plain(start.style) && is_shown_as_written(value)
                        ? value
                        : number_from(value, start.style, styles);
        break;
    case CellType::shared:
        cell.shared = attr_u32(value).value_or(SheetCell::not_shared);
        break;
    case CellType::boolean:
        cell.text = value == "0" || value == "false" ? "false" : "true";
        break;
    case CellType::error:
        cell.text = value == "#GETTING_DATA" ? "#DATA!" : value;
        break;
    case CellType::text:
        cell.text = cell_text_from(value);
        break;
    }
}

// Empty when the end is not in the text. It is sought by its "w", which cells hardly ever hold.
std::string_view up_to_end_of_row(std::string_view text) {
    constexpr std::string_view before = "</ro", rare = "w>";
    for (std::size_t at = text.find(rare); at != text.npos; at = text.find(rare, at + 1))
        if (text.substr(0, at).ends_with(before)) return text.substr(0, at - before.size());
    return {};
}

class SheetReader {
public:
    SheetReader(XmlReader reader, SheetCells& cells, const CellStyles& styles)
        : reader_(std::move(reader)), cells_(cells), styles_(styles) {}

    Result<> read() {
        while (true) {
            const XmlEvent event = reader_.next();
            if (event.is_last()) break;
            if (!event.opens()) continue;
            const std::string_view name = xml_local_name(event.name);
            if (name == "row") begin_row(event);
            if (name == "c") read_cell(event);
        }
        return xml_is_sound(reader_);
    }

private:
    void begin_row(const XmlEvent& event) {
        row_ = attr_u32(xml_raw_attribute(event, "r")).value_or(row_ + 2) - 1; // else the one after the last
        column_ = 0;
        tried_to_pass_ = false;
    }

    // Behind a cell that cannot matter. A row's cells stand in the order of their columns: when its last
    // cannot matter either, none between them can.
    void pass_rest_of_row() {
        constexpr std::string_view cell_start = "<c r=\"";
        const std::string_view rest = up_to_end_of_row(reader_.ahead());
        const std::size_t last = rest.rfind("<c ");
        const bool may_quote_tags = rest.contains('!') && rest.contains("<!");
        if (last == std::string_view::npos || may_quote_tags || !rest.substr(last).starts_with(cell_start))
            return;
        const std::string_view position = rest.substr(last + cell_start.size());
        std::uint32_t row = 0, column = 0;
        const bool is_surely_last = !position.contains("<c>");
        if (is_surely_last && read_position(position.substr(0, position.find('"')), row, column) &&
            row == row_ && column >= column_ && !cells_.wants(row, column))
            reader_.pass(rest.size());
    }

    void read_cell(const XmlEvent& event) {
        const auto position = position_of(event); // without it, behind the last cell
        const bool has_place = position ? read_position(*position, row_, column_)
                                        : row_ < largest_sheet.rows && column_ < largest_sheet.columns;
        const std::uint32_t column = column_++;
        if (event.kind == XmlEvent::Kind::empty) return;
        if (!has_place || !cells_.wants(row_, column)) {
            const bool may_pass = has_place && event.name == "c" && !std::exchange(tried_to_pass_, true);
            reader_.skip_element_unchecked();
            if (may_pass) pass_rest_of_row();
            return;
        }

        const CellStart start = read_cell_start(event);
        value_ = reader_.take_plain_element("<v>", "</v>").value_or("");
        TextCollector collector("v");
        while (true) {
            const XmlEvent inner = reader_.next();
            if (inner.is_last() || (inner.kind == XmlEvent::Kind::end && xml_local_name(inner.name) == "c"))
                break;
            if (inner.kind == XmlEvent::Kind::start && xml_local_name(inner.name) == "is") {
                // Some programs write the text a second time, as the value.
                value_.clear();
                collector = TextCollector("t");
            }
            collector.take(inner, value_);
        }
        if (value_.empty() && start.type != CellType::text) return;
        if (SheetCell* cell = cells_.add(row_, column)) set_value(*cell, start, value_, styles_);
    }

    XmlReader reader_;
    SheetCells& cells_;
    const CellStyles& styles_;
    std::uint32_t row_ = UINT32_MAX, column_ = 0;
    bool tried_to_pass_ = false; // in this row
    std::string value_;
};

// The prefix of the attribute is "r" by custom only.
std::string relationship_id(const XmlEvent& sheet) {
    for (XmlAttributes attributes(sheet); attributes.next();)
        if (attributes.name.ends_with(":id")) return xml_resolved(attributes.value);
    return {};
}

bool read_shared_text(XmlReader& reader, std::string* text) {
    TextCollector collector("t");
    while (true) {
        const XmlEvent event = reader.next();
        if (event.is_last()) return false;
        if (event.kind != XmlEvent::Kind::start && xml_local_name(event.name) == "si") break;
        if (text) collector.take(event, *text);
    }
    if (text) *text = cell_text_from(std::move(*text));
    return true;
}

class XlsxWorkbook : public Workbook {
public:
    static OpenWorkbook open(const std::string& path) {
        auto workbook = std::make_unique<XlsxWorkbook>(TRY(WorkbookParts::open(path, ".xml")));
        TRY(workbook->parts_.read_workbook(
            [&](PartStream& part) { return workbook->read_sheets(part.xml()); }));
        TRY(workbook->parts_.read_styles(
            [&](PartStream& part) { return workbook->read_styles(part.xml()); }));
        return workbook;
    }

    explicit XlsxWorkbook(WorkbookParts parts) : parts_(std::move(parts)) {}

    const std::vector<std::string>& sheets() const override { return names_; }

    Result<> read_sheet(std::size_t sheet, SheetCells& cells) override {
        TRY(parts_.read_sheet(
            ids_[sheet], [&](PartStream& part) { return SheetReader(part.xml(), cells, styles_).read(); }));
        if (!cells.lacks_shared_texts()) return {};
        return parts_.read_shared_texts([&](PartStream& part) {
            XmlReader reader = part.xml();
            cells.take_shared_texts([&](std::string* text) { return read_shared_text(reader, text); });
            return xml_is_sound(reader);
        });
    }

private:
    Result<> read_sheets(XmlReader reader) {
        while (true) {
            const XmlEvent event = reader.next();
            if (event.is_last()) return xml_is_sound(reader);
            if (!event.opens()) continue;
            const std::string_view name = xml_local_name(event.name);
            if (name == "sheet") {
                names_.push_back(to_valid_utf8(xml_attr_value(event, "name").value_or("")));
                ids_.push_back(relationship_id(event));
            } else if (name == "workbookPr") { // an extension has a second one, which says nothing of dates
                const auto since_1904 = xml_raw_attribute(event, "date1904");
                if (since_1904) styles_.set_since_1904(since_1904 == "1" || since_1904 == "true");
            }
        }
    }

    // Named styles and conditional formats have elements of the same names, in lists of their own. Damage
    // here costs no value, so what came before it is used.
    Result<> read_styles(XmlReader reader) {
        bool in_formats = false, in_cell_styles = false;
        while (true) {
            const XmlEvent event = reader.next();
            if (event.is_last()) return {};
            const std::string_view name = xml_local_name(event.name);
            const auto format_id = [&] { return attr_u32(xml_raw_attribute(event, "numFmtId")).value_or(0); };
            if (name == "numFmts")
                in_formats = event.kind == XmlEvent::Kind::start;
            else if (name == "cellXfs")
                in_cell_styles = event.kind == XmlEvent::Kind::start;
            else if (event.opens() && name == "xf" && in_cell_styles)
                styles_.add_style(format_id());
            else if (event.opens() && name == "numFmt" && in_formats)
                styles_.add_format(format_id(), xml_attr_value(event, "formatCode").value_or(""));
        }
    }

    WorkbookParts parts_;
    std::vector<std::string> names_, ids_;
    CellStyles styles_;
};

} // namespace

OpenWorkbook open_xlsx(const std::string& path) { return XlsxWorkbook::open(path); }

} // namespace zizo
