// OpenDocument spreadsheets (ODF, .ods).
#include "base/text.h"
#include "reader/office/numbers.h"
#include "reader/sheets/cell_text.h"
#include "reader/sheets/spreadsheet.h"
#include "reader/sheets/workbook_parts.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>

namespace zizo {

namespace {

constexpr std::string_view cell_name = "table:table-cell", covered_cell_name = "table:covered-table-cell";

std::uint32_t repeated(const XmlEvent& event, std::string_view attribute) {
    return std::max(attr_u32(xml_raw_attribute(event, attribute)).value_or(1), 1u);
}

struct CellStart {
    std::uint32_t columns = 1; // that are all like this one
    std::optional<std::string_view> value{};
    bool is_number = false, is_time = false;
};

// What a cell says as an attribute. Its paragraphs show the same in the writer's language.
CellStart read_cell_start(const XmlEvent& event) {
    static constexpr std::string_view values[] = {"office:string-value", "office:date-value",
                                                  "office:time-value"};
    CellStart start;
    bool is_error = false; // which is told in a paragraph alone
    for (XmlAttributes attributes(event); attributes.next();) {
        if (attributes.name == "table:number-columns-repeated") {
            start.columns = std::max(attr_u32(attributes.value).value_or(1), 1u);
        } else if (attributes.name == "calcext:value-type") {
            is_error = attributes.value == "error";
        } else if (attributes.name == "office:value") {
            start.value = attributes.value;
            start.is_number = true;
        } else if (attributes.name == "office:boolean-value") { // some programs write "1"
            start.value = attributes.value == "1" || attributes.value == "true" ? "true" : "false";
            start.is_number = false;
        } else if (std::ranges::find(values, attributes.name) != std::end(values)) {
            start.value = attributes.value;
            start.is_number = false;
            start.is_time = attributes.name != "office:string-value";
        }
    }
    if (is_error) start.value.reset();
    return start;
}

std::string text_of_number(std::string_view text) {
    if (is_shown_as_written(text)) return std::string(text);
    double number = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
    return read.ec == std::errc() ? number_text(number) : std::string(text);
}

// "PT07H30M00S", or "1899-12-30T07:30:00" where the cell shows a day, too: a time alone has the day from
// which the workbook counts. A cell that shows only the time of a full date has all hours since then.
std::string time_text(const std::string& written, std::string_view first_day) {
    constexpr double longest_duration = 36'500; // days
    const bool is_negative = written.starts_with('-');
    const char* const time =
        written.c_str() + (written.starts_with(first_day) ? first_day.size() : is_negative);
    double hours = 0, minutes = 0, seconds = 0;
    if (std::sscanf(time, "%*[PT]%lf%*c%lf%*c%lf", &hours, &minutes, &seconds) != 3) return written;
    const double days = (hours + minutes / 60 + seconds / 3600) / 24;
    return date_text({.days = is_negative ? -days : days,
                      .is_duration = days < longest_duration,
                      .since_1904 = first_day.starts_with("1904")});
}

// "#DIV/0!" in any language, but not the "###" of a narrow column or the "#0" of a format.
bool is_error_text(std::string_view text) {
    return text.size() > 2 && text[0] == '#' && !std::string_view("# .,0").contains(text[1]);
}

// Rows or columns that are all alike.
struct Stretch {
    std::uint32_t first, count;
    std::uint32_t end(std::uint32_t most) const {
        return std::min<std::uint64_t>(std::uint64_t(first) + count, most);
    }
};

// A cell may stand for a million of its like: all count, and those that are shown get the text.
void add(SheetCells& cells, const std::string& text, Stretch rows, Stretch columns) {
    const std::uint32_t end_row = rows.end(largest_sheet.rows),
                        end_column = columns.end(largest_sheet.columns);
    if (rows.first >= end_row || columns.first >= end_column) return;
    if (rows.count > 1 || columns.count > 1) cells.extend(end_row - 1, end_column - 1);
    for (std::uint32_t row = rows.first; row < end_row; ++row)
        for (std::uint32_t column = columns.first; column < end_column; ++column) {
            SheetCell* cell = cells.add(row, column);
            if (!cell && column == columns.first) return;
            if (!cell) break;
            cell->text = text;
        }
}

bool is_encrypted(const ZipArchive& archive) {
    return zip_read_text_entry(archive, "META-INF/manifest.xml")
        .value_or("")
        .contains("<manifest:encryption-data");
}

// All sheets of an .ods file stand in one part, one after the other.
class ContentReader {
public:
    static Result<std::unique_ptr<ContentReader>> open(const ZipArchive& archive) {
        return std::make_unique<ContentReader>(TRY(PartStream::open(archive, "content.xml")));
    }
    explicit ContentReader(PartStream part) : part_(std::move(part)), reader_(part_.xml()) {}

    // Reads on to the next sheet; false when there is none.
    Result<bool> next_sheet(std::string& name) {
        while (true) {
            const XmlEvent event = reader_.next();
            if (event.is_last()) {
                TRY(part_.finish());
                TRY(xml_is_sound(reader_));
                return false;
            }
            if (event.kind == XmlEvent::Kind::start && event.name == "table:tracked-changes")
                reader_.skip_element();
            if (event.opens("table:null-date"))
                first_day_ = xml_attr_value(event, "table:date-value").value_or(first_day_);
            if (!event.opens("table:table")) continue;
            name = to_valid_utf8(xml_attr_value(event, "table:name").value_or(""));
            is_empty_ = event.kind == XmlEvent::Kind::empty;
            return true;
        }
    }

    // The cells of the sheet whose name was read last; null: only to its end.
    Result<> read_cells(SheetCells* cells) {
        if (is_empty_) return {};
        if (!cells) {
            reader_.skip_element();
            return {};
        }
        std::uint32_t row = 0;
        while (true) {
            const XmlEvent event = reader_.next();
            if (event.is_last()) TRY(part_.finish());
            if (event.is_last() || event.ends("table:table")) return xml_is_sound(reader_);
            if (event.kind == XmlEvent::Kind::start && event.name == "table:shapes") reader_.skip_element();
            if (!event.opens("table:table-row")) continue;
            const std::uint32_t rows = repeated(event, "table:number-rows-repeated");
            if (event.kind == XmlEvent::Kind::start) read_row(*cells, row, rows);
            row = Stretch{row, rows}.end(largest_sheet.rows);
        }
    }

private:
    void read_row(SheetCells& cells, std::uint32_t row, std::uint32_t rows) {
        std::uint32_t column = 0;
        while (true) {
            const XmlEvent event = reader_.next();
            if (event.is_last() || event.ends("table:table-row")) return;
            if (!event.opens(cell_name) && !event.opens(covered_cell_name)) continue;
            if (rows == 1 && !cells.wants(row, column) && !event.content.contains("repeated")) {
                if (event.kind == XmlEvent::Kind::start) reader_.skip_element_unchecked();
                ++column;
                continue;
            }
            const CellStart start = read_cell_start(event);
            if (const auto text = read_value(event, start))
                add(cells, *text, {row, rows}, {column, start.columns});
            column = Stretch{column, start.columns}.end(largest_sheet.columns);
        }
    }

    // Reads to the end of the cell. None for an empty one.
    std::optional<std::string> read_value(const XmlEvent& cell, const CellStart& start) {
        std::optional<std::string> text;
        if (start.value) text = start.is_number ? text_of_number(*start.value) : xml_resolved(*start.value);
        if (start.is_time && text) text = time_text(*text, first_day_);
        if (cell.kind == XmlEvent::Kind::empty) return text;
        if (start.is_number && text == "0") { // which Excel also says of an error
            const std::string shown = read_paragraphs();
            return is_error_text(shown) ? shown : text;
        }
        if (text) {
            reader_.skip_element_unchecked();
            return text;
        }
        text = read_paragraphs();
        return text->empty() ? std::nullopt : text;
    }

    std::string read_paragraphs() {
        const auto plain = reader_.take_plain_element("<text:p>", "</text:p>");
        std::string text(plain.value_or(""));
        std::size_t depth = 0; // of paragraphs: they hold spans and links
        bool is_first = !plain;
        while (true) {
            const XmlEvent event = reader_.next();
            if (event.is_last() || event.ends(cell_name) || event.ends(covered_cell_name)) return text;
            const bool starts = event.kind == XmlEvent::Kind::start;
            if (starts && (event.name == "office:annotation" || event.name == "table:table" ||
                           event.name.starts_with("draw:"))) {
                reader_.skip_element();
            } else if (event.opens("text:p")) {
                if (!is_first) text += '\n';
                is_first = false;
                depth += starts;
            } else if (event.ends("text:p")) {
                --depth;
            } else if (event.opens("text:s")) {
                text.append(std::min(repeated(event, "text:c"), 1000u), ' ');
            } else if (event.opens("text:tab") || event.opens("text:line-break")) {
                text += event.name == "text:tab" ? '\t' : '\n';
            } else if (depth > 0) {
                text += event.kind == XmlEvent::Kind::character_data ? std::string(event.content)
                                                                     : xml_event_text(event).value_or("");
            }
        }
    }

    PartStream part_;
    XmlReader reader_;
    bool is_empty_ = false;
    std::string first_day_ = "1899-12-30";
};

class OdsWorkbook : public Workbook {
public:
    // The names stand between the cells. So that a usual workbook is read once, the first sheet is kept.
    static OpenWorkbook open(const std::string& path) {
        auto workbook = std::make_unique<OdsWorkbook>(TRY(open_archive(path)));
        if (is_encrypted(workbook->archive_)) return fail(protected_by_a_password);
        const auto content = TRY(ContentReader::open(workbook->archive_));
        for (std::string name; TRY(content->next_sheet(name));) {
            workbook->names_.push_back(name);
            const bool is_first = workbook->names_.size() == 1;
            TRY(content->read_cells(is_first ? &workbook->first_.emplace() : nullptr));
        }
        return workbook;
    }

    explicit OdsWorkbook(ZipArchive archive) : archive_(std::move(archive)) {}

    const std::vector<std::string>& sheets() const override { return names_; }

    Result<> read_sheet(std::size_t sheet, SheetCells& cells) override {
        if (sheet == 0 && first_) {
            cells = std::move(*first_);
            first_.reset();
            return {};
        }
        if (!content_ || next_ > sheet) {
            content_ = TRY(ContentReader::open(archive_));
            next_ = 0;
        }
        std::string name;
        for (; next_ <= sheet; ++next_) {
            TRY(content_->next_sheet(name));
            TRY(content_->read_cells(next_ == sheet ? &cells : nullptr));
        }
        return {};
    }

private:
    ZipArchive archive_;
    std::vector<std::string> names_;
    std::optional<SheetCells> first_;        // until it is asked for
    std::unique_ptr<ContentReader> content_; // for those who read sheet after sheet
    std::size_t next_ = 0;
};

} // namespace

OpenWorkbook open_ods(const std::string& path) { return OdsWorkbook::open(path); }

} // namespace zizo
