// BIFF12 workbooks (.xlsb).
#include "reader/sheets/byte_reader.h"
#include "reader/sheets/cell_text.h"
#include "reader/sheets/spreadsheet.h"
#include "reader/sheets/workbook_parts.h"

namespace zizo {

namespace {

// The kinds of records that we read, by their published numbers.
enum Record : std::uint32_t {
    row_header = 0,
    cell_without_value = 1,
    cell_short_number = 2,
    cell_error = 3,
    cell_boolean = 4,
    cell_number = 5,
    cell_text = 6,
    cell_shared_text = 7,
    formula_text = 8,
    formula_number = 9,
    formula_boolean = 10,
    formula_error = 11,
    next_cell_without_value = 12, // from here to 18 as 1 to 7, each in the column after the last cell
    next_cell_shared_text = 18,
    shared_text = 19,
    number_format = 44,
    cell_style = 47,
    cell_formatted_text = 62,
    workbook_properties = 153,
    sheet_reference = 156,
    begin_cell_styles = 617,
    end_cell_styles = 618,
};

// The records of a part, one after the other.
class RecordReader {
public:
    explicit RecordReader(PartStream& part) : part_(part) {}

    // False at the end.
    bool next() {
        // The kind takes one byte, or two if the first has its top bit set, with seven bits from
        // each: 0xE9 0x04 is 105 + 4 * 128 = 617.
        const int first = byte();
        if (first < 0) return false;
        // From here until take() has the whole content, an end of the part means that the record
        // was cut off. An end before the first byte is a proper one.
        is_inside_a_record_ = true;
        kind = first;
        if (first & 0x80) kind = (first & 0x7F) | (byte() & 0x7F) << 7;
        std::uint32_t length = 0;
        // The length has one to four bytes, the lowest seven bits first, and a top bit that is set
        // says that another follows: 0xAC 0x02 is 44 + 2 * 128 = 300.
        for (int shift = 0; shift < 28; shift += 7) {
            const int part = byte();
            if (part < 0) return false;
            length |= std::uint32_t(part & 0x7F) << shift;
            if (!(part & 0x80)) break;
        }
        return take(length);
    }
    // To be asked after the last next(). It also holds when the caller stopped early, as long as
    // the last record was read completely.
    Result<> ended_whole() const {
        if (is_inside_a_record_) return fail("It ends too early");
        return {};
    }

    std::uint32_t kind = 0;
    std::string_view content;

private:
    int byte() {
        if (rest_.empty() && !load(1)) return -1;
        const unsigned char value = rest_.front();
        rest_.remove_prefix(1);
        return value;
    }
    // The content is a view into loaded_ and lasts only until the next call of next(), which may
    // load more and replace it.
    bool take(std::size_t length) {
        if (rest_.size() < length && !load(length)) return false;
        content = rest_.substr(0, length);
        rest_.remove_prefix(length);
        is_inside_a_record_ = false;
        return true;
    }
    // Until so much waits. A piece at a time, so that a false length costs nothing.
    bool load(std::size_t wanted) {
        constexpr std::size_t piece = 64 * 1024;
        // rest_ points into loaded_, so the bytes that still wait are copied before loaded_ is
        // replaced, and the view is set anew after that.
        std::string loaded(rest_);
        while (loaded.size() < wanted) {
            const std::size_t before = loaded.size();
            loaded.resize(before + piece);
            const std::size_t added = part_.read(loaded.data() + before, piece);
            loaded.resize(before + added);
            // The part has ended. What was read stays, and the caller learns from the size that it
            // is too little.
            if (added == 0) break;
        }
        loaded_ = std::move(loaded);
        rest_ = loaded_;
        return rest_.size() >= wanted;
    }

    PartStream& part_;
    std::string loaded_;
    std::string_view rest_;
    bool is_inside_a_record_ = false;
};

// A length of four bytes, then that many UTF-16 units. The highest length stands for no text at
// all and must not be taken for a size.
std::string wide_text(ByteReader& bytes) {
    constexpr std::uint32_t none = UINT32_MAX;
    const std::uint32_t length = bytes.u32();
    return length == none ? "" : bytes.utf16(length);
}

// `bytes` must stand behind the column and the style, and `kind` must already be one of the plain
// kinds, not one of 12 to 18. Only the value is read; anything behind it in the record is ignored.
void set_value(SheetCell& cell, std::uint32_t kind, std::uint32_t style, ByteReader& bytes,
               const CellStyles& styles) {
    switch (kind) {
    case cell_short_number:
        cell.text = styles.text_of(short_number(bytes.u32()), style);
        break;
    case cell_number:
    case formula_number:
        cell.text = styles.text_of(bytes.f64(), style);
        break;
    case cell_error:
    case formula_error:
        cell.text = error_text(bytes.u8());
        break;
    case cell_boolean:
    case formula_boolean:
        cell.text = boolean_text(bytes.u8() != 0);
        break;
    case cell_shared_text:
        cell.shared = bytes.u32();
        break;
    case cell_formatted_text:
        // A byte of flags comes before the text; after it, this kind reads like the others.
        bytes.skip(1);
        [[fallthrough]];
    default:
        cell.text = wide_text(bytes);
    }
}

// The reader is taken by value and must be a fresh one: in a copy of one that has loaded
// something, rest_ would still point into the other's bytes.
Result<> read_cells(RecordReader record, SheetCells& cells, const CellStyles& styles) {
    std::uint32_t row = 0, column = 0;
    while (record.next()) {
        ByteReader bytes(record.content);
        const bool is_next = record.kind >= next_cell_without_value && record.kind <= next_cell_shared_text;
        // Brings 12 to 18 down to 1 to 7, so that 18 becomes 7, a cell with a shared text.
        const std::uint32_t kind =
            is_next ? record.kind - next_cell_without_value + cell_without_value : record.kind;
        // The cells do not name their row; they belong to the last header before them.
        if (kind == row_header) row = bytes.u32();
        const bool is_cell =
            (kind >= cell_without_value && kind <= formula_error) || kind == cell_formatted_text;
        if (!is_cell) continue;
        // Cells of the short kinds leave out their column, and the style comes first in them.
        column = is_next ? column + 1 : bytes.u32();
        // The style has only the lower 24 bits; the highest byte holds something else.
        const std::uint32_t style = bytes.u32() & 0xFFFFFF;
        // Tested only after the column is set, because a cell without a value still counts for the
        // short kinds that follow it. Not being added, it does not widen the used range.
        if (kind == cell_without_value || row >= largest_sheet.rows || column >= largest_sheet.columns)
            continue;
        if (SheetCell* cell = cells.add(row, column)) set_value(*cell, kind, style, bytes, styles);
    }
    return record.ended_whole();
}

bool read_shared_text(RecordReader& record, std::string* text) {
    // Other records may stand between the texts, and they must not count, or the numbers in the
    // cells would point to the wrong text.
    do {
        if (!record.next()) return false;
    } while (record.kind != shared_text);
    ByteReader bytes(record.content);
    bytes.skip(1); // whether it has formats
    if (text) *text = wide_text(bytes);
    return true;
}

// open() reads the sheets' names and the styles; read_sheet() then reads one sheet's part and, if
// need be, the shared texts. The object is made before the reading starts, because the readings
// fill its members.
class XlsbWorkbook : public Workbook {
public:
    static OpenWorkbook open(const std::string& path) {
        auto workbook = std::make_unique<XlsbWorkbook>(TRY(WorkbookParts::open(path, ".bin")));
        TRY(workbook->parts_.read_workbook([&](PartStream& part) { return workbook->read_sheets(part); }));
        TRY(workbook->parts_.read_styles([&](PartStream& part) { return workbook->read_styles(part); }));
        return workbook;
    }

    explicit XlsbWorkbook(WorkbookParts parts) : parts_(std::move(parts)) {}

    const std::vector<std::string>& sheets() const override { return names_; }

    Result<> read_sheet(std::size_t sheet, SheetCells& cells) override {
        TRY(parts_.read_sheet(
            ids_[sheet], [&](PartStream& part) { return read_cells(RecordReader(part), cells, styles_); }));
        // Without such a cell the table need not be opened, however large it is.
        if (!cells.lacks_shared_texts()) return {};
        return parts_.read_shared_texts([&](PartStream& part) {
            RecordReader record(part);
            // Stops after the highest number that a shown cell needs, so the rest of the table is
            // not decoded.
            cells.take_shared_texts([&](std::string* text) { return read_shared_text(record, text); });
            return record.ended_whole();
        });
    }

private:
    Result<> read_sheets(PartStream& part) {
        RecordReader record(part);
        while (record.next()) {
            ByteReader bytes(record.content);
            if (record.kind == workbook_properties) {
                styles_.set_since_1904(bytes.u32() & 1);
            } else if (record.kind == sheet_reference) {
                bytes.skip(8); // whether it is hidden, and a number
                // The id leads to the sheet's part and comes before the name. Both are added
                // together, so one index serves ids_ and names_.
                ids_.push_back(wide_text(bytes));
                names_.push_back(wide_text(bytes));
            }
        }
        return record.ended_whole();
    }

    Result<> read_styles(PartStream& part) {
        RecordReader record(part);
        bool in_cell_styles = false;
        while (record.next()) {
            ByteReader bytes(record.content);
            // Records of the same kind also occur outside this section. Counting those would shift
            // the numbers by which the cells name their styles.
            if (record.kind == begin_cell_styles || record.kind == end_cell_styles)
                in_cell_styles = record.kind == begin_cell_styles;
            if (record.kind == cell_style && in_cell_styles) {
                bytes.skip(2); // the style that it comes from
                styles_.add_style(bytes.u16());
            } else if (record.kind == number_format) {
                const std::uint32_t id = bytes.u16();
                styles_.add_format(id, wide_text(bytes));
            }
        }
        return {};
    }

    WorkbookParts parts_;
    std::vector<std::string> names_, ids_;
    CellStyles styles_;
};

} // namespace

OpenWorkbook open_xlsb(const std::string& path) { return XlsbWorkbook::open(path); }

} // namespace zizo
