/*
 * Reads .xlsx workbooks. Opening one takes in the sheets' names and relationship ids, the date
 * system and the cell styles; read_sheet then streams one sheet's XML into a SheetCells.
 * SheetReader keeps the current row and column, asks the cells whether they want a place, and
 * turns the value into text by its type and style. A cell with a shared text first gets only an
 * index, and the texts follow from their own part once the sheet has been read.
 */
#include "base/text.h"
#include "workspace/documents/cell_text.h"
#include "workspace/documents/numbers.h"
#include "workspace/documents/office_package.h"
#include "workspace/documents/part_stream.h"
#include "workspace/documents/spreadsheet.h"
#include "workspace/documents/workbook_parts.h"

#include <algorithm>
#include <charconv>

namespace zizo {

namespace {

// "B3" is row 2, column 1, both from 0. False for anything else.
bool read_position(std::string_view text, std::uint32_t& row, std::uint32_t& column) {
    std::uint32_t letters = 0, digits = 0;
    std::size_t at = 0;
    // The limits in both loops stop the numbers before they can overflow, and the check behind
    // refuses them. "AA1" gives 1 * 26 + 1 = 27, thus column 26. On false, row and column keep
    // their values.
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

// "_x000D_" stands for a character that XML cannot hold.
std::string without_escapes(std::string text) {
    constexpr std::size_t length = 7;
    for (std::size_t at = 0; (at = text.find("_x", at)) != std::string::npos; ++at) {
        std::uint32_t character = 0;
        const char* const digits = text.data() + at + 2;
        if (text.size() < at + length || text[at + length - 1] != '_' ||
            std::from_chars(digits, digits + 4, character, 16).ptr != digits + 4)
            continue;
        std::string plain;
        // Zero and halves of surrogate pairs are dropped together with their escape. A character
        // put in is not read again: "_x005F_x000D_" becomes "_x000D_" and stays so.
        if (character != 0 && (character < 0xD800 || character > 0xDFFF)) append_character(plain, character);
        text.replace(at, length, plain);
    }
    return text;
}

// A text may be in pieces, each with a format of its own; what stands in <rPh> tells how to pronounce it.
class TextCollector {
public:
    explicit TextCollector(std::string_view wanted) : wanted_(wanted) {}
    // Adds the event's text when it lies within the wanted element or a "t", so a formula in a
    // cell's "f" is passed over. A reference comes as an event of its own, between two pieces of
    // text.
    void take(const XmlEvent& event, std::string& text) {
        if (event.kind == XmlEvent::Kind::text && in_text_) {
            text += event.content;
        } else if (event.kind == XmlEvent::Kind::reference && in_text_) {
            text += xml_event_text(event).value_or("");
        } else if (event.kind == XmlEvent::Kind::start || event.kind == XmlEvent::Kind::end) {
            const bool starts = event.kind == XmlEvent::Kind::start;
            const std::string_view name = xml_local_name(event.name);
            // This has to be noted first, so that a "t" within rPh does not switch the text on.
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

// The defaults are those of a cell without attributes: a number in style 0.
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

CellValue number_from(const std::string& text, std::uint32_t style, const CellStyles& styles) {
    const char* const end = text.data() + text.size();
    std::int64_t integer = 0;
    // Whole numbers in a plain style avoid the double, which cannot hold each one above 2^53:
    // 9007199254740993 would end in 2. "1.5" and "1E3" leave characters unread and go on below.
    if (styles.is_plain(style)) {
        const auto read = std::from_chars(text.data(), end, integer);
        if (read.ec == std::errc() && read.ptr == end) return integer;
    }
    double number = 0;
    const auto read = std::from_chars(text.data(), end, number);
    // What is no number from end to end is kept as the text it is.
    if (read.ec != std::errc() || read.ptr != end) return text;
    return styles.number(number, style);
}

void set_value(SheetCell& cell, const CellStart& start, std::string& value, const CellStyles& styles) {
    switch (start.type) {
    case CellType::number:
        cell.text = sheet_cell_to_text(number_from(value, start.style, styles));
        break;
    case CellType::shared:
        // Only the index for now; read_shared_texts has the text filled in later.
        cell.shared = attr_u32(value).value_or(SheetCell::not_shared);
        break;
    case CellType::boolean:
        cell.text = value == "0" || value == "false" ? "false" : "true";
        break;
    case CellType::error:
        cell.text = value == "#GETTING_DATA" ? "#DATA!" : value;
        break;
    case CellType::text:
        cell.text = without_escapes(value);
        break;
    }
}

// Reads <c> elements with the reader behind the start of one.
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
        // The loop ends in the same way at damage and at the proper end, so the difference has to
        // be asked for.
        if (reader_.found_damage()) return fail("Its XML is damaged");
        return {};
    }

private:
    void begin_row(const XmlEvent& event) {
        // Row "5" gives 4. Without a number, row_ + 2 - 1 is the next row; for the first one
        // UINT32_MAX + 2 wraps to 1, which gives 0.
        row_ = attr_u32(xml_raw_attribute(event, "r")).value_or(row_ + 2) - 1; // else the one after the last
        column_ = 0;
    }

    void read_cell(const XmlEvent& event) {
        const auto position = position_of(event); // without it, behind the last cell
        // A position in the cell overrides both counters, even the row's own number; they decide
        // only for a cell without one.
        const bool has_place = position ? read_position(*position, row_, column_)
                                        : row_ < largest_sheet.rows && column_ < largest_sheet.columns;
        // Counted before the returns below, so that a following cell without a position lands
        // behind this one even when this one is skipped.
        const std::uint32_t column = column_++;
        // An empty element has neither a value nor an end tag, and the steps below look for one.
        if (event.kind == XmlEvent::Kind::empty) return;
        if (!has_place || !cells_.wants(row_, column)) return reader_.skip_element_unchecked();

        const CellStart start = read_cell_start(event);
        value_.clear();
        TextCollector collector("v");
        while (true) {
            const XmlEvent inner = reader_.next();
            if (inner.is_last() || (inner.kind == XmlEvent::Kind::end && xml_local_name(inner.name) == "c"))
                break;
            collector.take(inner, value_);
        }
        // An empty text is a value and gets its cell; an empty number, index, boolean or error
        // gets none.
        if (value_.empty() && start.type != CellType::text) return;
        // add may return null, and the value is then dropped.
        if (SheetCell* cell = cells_.add(row_, column)) set_value(*cell, start, value_, styles_);
    }

    XmlReader reader_;
    SheetCells& cells_;
    const CellStyles& styles_;
    std::uint32_t row_ = UINT32_MAX, column_ = 0;
    std::string value_;
};

class XlsxWorkbook : public Workbook {
public:
    static OpenWorkbook open(const std::string& path) {
        auto workbook = std::make_unique<XlsxWorkbook>(TRY(open_archive(path)));
        const auto xml = zip_read_text_entry(workbook->archive_, "xl/workbook.xml");
        if (!xml) return fail("xl/workbook.xml is missing or unreadable");
        // read_styles finds its part through these, so they must be there first.
        workbook->parts_ = WorkbookParts(workbook->archive_, "xl/workbook.xml");
        workbook->read_sheets(*xml);
        workbook->read_styles();
        return workbook;
    }

    explicit XlsxWorkbook(ZipArchive archive) : archive_(std::move(archive)) {}

    const std::vector<std::string>& sheets() const override { return names_; }

    Result<> read_sheet(std::size_t sheet, SheetCells& cells) override {
        PartStream part = TRY(PartStream::open(archive_, parts_.by_id(ids_[sheet])));
        // A stream that breaks off looks like XML that is cut short. The XML's result therefore
        // waits until the part has been asked, and the part's failure is the one reported.
        const auto read = SheetReader(part.xml(), cells, styles_).read();
        TRY(part.ended());
        TRY(read);
        return read_shared_texts(cells);
    }

private:
    void read_sheets(std::string_view xml) {
        XmlReader reader(xml);
        while (true) {
            const XmlEvent event = reader.next();
            if (event.is_last()) return;
            if (!event.opens()) continue;
            const std::string_view name = xml_local_name(event.name);
            if (name == "sheet") {
                // Both lists grow together, by an empty text if need be, since read_sheet uses a
                // sheet's place among the names to find its id.
                names_.push_back(xml_attr_value(event, "name").value_or(""));
                ids_.push_back(xml_attr_value(event, "r:id").value_or(""));
            } else if (name == "workbookPr") {
                const auto since_1904 = xml_raw_attribute(event, "date1904");
                styles_.set_since_1904(since_1904 == "1" || since_1904 == "true");
            }
        }
    }

    void read_styles() {
        const auto xml = zip_read_text_entry(archive_, parts_.by_type("/styles"));
        // Without a styles part the reader gets nothing to read, and the workbook opens all the
        // same.
        XmlReader reader(xml ? *xml : std::string_view());
        bool in_cell_styles = false;
        while (true) {
            const XmlEvent event = reader.next();
            if (event.is_last()) return;
            const std::string_view name = xml_local_name(event.name);
            // Other lists hold xf elements too, such as cellStyleXfs, but a cell's style number
            // counts those in cellXfs. Only these are added, in the order they stand in.
            if (name == "cellXfs")
                in_cell_styles = event.kind == XmlEvent::Kind::start;
            else if (event.opens() && name == "xf" && in_cell_styles)
                styles_.add_style(attr_u32(xml_raw_attribute(event, "numFmtId")).value_or(0));
            else if (event.opens() && name == "numFmt")
                styles_.add_format(attr_u32(xml_raw_attribute(event, "numFmtId")).value_or(0),
                                   xml_attr_value(event, "formatCode").value_or(""));
        }
    }

    Result<> read_shared_texts(SheetCells& cells) {
        std::optional<PartStream> part;
        std::optional<XmlReader> reader;
        cells.take_shared_texts([&](std::string* text) {
            // The part is opened when the first text is asked for, so a sheet without shared texts
            // does not need it.
            if (!part) {
                auto opened = PartStream::open(archive_, parts_.by_type("/sharedStrings"));
                if (!opened) return false;
                part = std::move(*opened);
                // The reader holds the address of the stream, so it can be made only once the
                // stream has moved to its final place.
                reader.emplace(part->xml());
            }
            return read_shared_text(*reader, text);
        });
        if (part) return part->ended();
        return {};
    }

    static bool read_shared_text(XmlReader& reader, std::string* text) {
        TextCollector collector("t");
        while (true) {
            const XmlEvent event = reader.next();
            if (event.is_last()) return false;
            // An empty "si" ends an entry as well; otherwise the indexes of later texts would be
            // off by one.
            if (event.kind != XmlEvent::Kind::start && xml_local_name(event.name) == "si") break;
            // A null text means that the entry is only passed over.
            if (text) collector.take(event, *text);
        }
        if (text) *text = without_escapes(std::move(*text));
        return true;
    }

    ZipArchive archive_;
    WorkbookParts parts_;
    std::vector<std::string> names_, ids_;
    CellStyles styles_;
};

} // namespace

OpenWorkbook open_xlsx(const std::string& path) { return XlsxWorkbook::open(path); }

} // namespace zizo
