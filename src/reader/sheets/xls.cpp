// BIFF workbooks (.xls); ICU converts their code pages.
#include "base/file_text.h"
#include "base/files.h"
#include "reader/sheets/byte_reader.h"
#include "reader/sheets/cell_text.h"
#include "reader/sheets/compound_file.h"
#include "reader/sheets/spreadsheet.h"

#include <fmt/format.h>

#include <map>
#include <utility>

namespace zizo {

namespace {

constexpr std::uint16_t excel_97 = 0x0600; // before it, texts are in the code page of their author

// The kinds of records that we read, by their published numbers.
enum Record : std::uint16_t {
    early_integer = 0x02, // these are of Excel 2 (BIFF2), and other programs still write them
    early_number = 0x03,
    early_text = 0x04,
    early_boolean_or_error = 0x05,
    early_formula_text = 0x07,
    formula = 0x06,
    end_of_part = 0x0A,
    begin_1904 = 0x22,
    password = 0x2F,
    continued = 0x3C,
    code_page = 0x42,
    sheet_reference = 0x85,
    short_numbers = 0xBD,
    formatted_text = 0xD6,
    cell_style = 0xE0,
    shared_texts = 0xFC,
    shared_text_cell = 0xFD,
    // read_cells() tests 0x203 to 0x205, like 0x02 to 0x05 above, as a range.
    number_cell = 0x203,
    text_cell = 0x204,
    boolean_or_error = 0x205,
    formula_of_excel_3 = 0x206,
    formula_text = 0x207,
    short_number_cell = 0x27E,
    formula_of_excel_4 = 0x406,
    number_format = 0x41E,
    begin_of_part = 0x809,
};

// The records of a part, one after the other.
class RecordReader {
public:
    explicit RecordReader(std::string_view bytes) : bytes_(bytes) {}
    // A record is its kind and its length, two bytes each, and then the content. Fewer than four
    // bytes left count as the end. The content is a view, so the bytes given to the constructor
    // must outlive it.
    bool next() {
        if (bytes_.left() < 4) return false;
        kind = bytes_.u16();
        content = bytes_.bytes(bytes_.u16());
        return true;
    }
    // Of a record that may be too long for one: its content and that of those that continue it.
    std::vector<std::string_view> pieces() const {
        std::vector<std::string_view> all = {content};
        // A copy runs ahead, so this reader stays where it is. Its next() will still deliver the
        // continuing records, which the callers pass over because they handle no such kind.
        for (RecordReader following = *this; following.next() && following.kind == continued;)
            all.push_back(following.content);
        return all;
    }

    std::uint16_t kind = 0;
    std::string_view content;

private:
    ByteReader bytes_;
};

// A long record goes on in others, and a text in it begins there anew with the width of its characters.
class ContinuedTexts {
public:
    explicit ContinuedTexts(std::vector<std::string_view> pieces, std::size_t bytes_before = 0)
        : pieces_(std::move(pieces)) {
        skip(bytes_before);
    }

    // Reads one text, or only moves past it when `text` is null. False means that no piece was
    // left to begin one. With 3 wide characters and 2 formats, the header takes 5 bytes, the
    // characters 6 and the formats 8, so the next text begins 19 bytes on.
    bool next(std::string* text) {
        if (!find_piece()) return false;
        const std::uint32_t length = u16();
        const std::uint8_t flags = bytes_.u8();
        const std::size_t formats = flags & 8 ? u16() : 0;
        const std::size_t phonetics = flags & 4 ? u32() : 0;
        read_characters(length, flags & 1, text);
        // The formats and phonetics stand behind the characters. They are of no use here, but the
        // next text begins only after them.
        skip(formats * 4 + phonetics);
        return true;
    }

private:
    // Makes sure that there is a byte to read, going on to the next piece and over empty ones.
    // False when all pieces are used up.
    bool find_piece() {
        while (bytes_.left() == 0) {
            if (next_ == pieces_.size()) return false;
            bytes_ = ByteReader(pieces_[next_++]);
        }
        return true;
    }
    std::uint16_t u16() { return find_piece() ? bytes_.u16() : 0; }
    std::uint32_t u32() { return find_piece() ? bytes_.u32() : 0; }
    void skip(std::size_t count) {
        while (count > 0 && find_piece()) {
            const std::size_t here = std::min(count, bytes_.left());
            bytes_.skip(here);
            count -= here;
        }
    }
    void read_characters(std::size_t length, bool wide, std::string* text) {
        std::u16string units;
        while (length > 0) {
            // The piece ended before the text did. The next one begins with a byte of flags that
            // says anew whether the characters take one byte or two, so `wide` may change in the
            // middle of a text.
            if (bytes_.left() == 0) {
                if (!find_piece()) break;
                wide = bytes_.u8() & 1;
            }
            // How many characters this piece still holds, rounded up for wide ones: 5 bytes left
            // give 3. Without the rounding, a single byte left over would give 0, and the loop
            // would never end.
            const std::size_t here = std::min(length, (bytes_.left() + wide) / (wide ? 2 : 1));
            for (std::size_t count = 0; count < here; ++count)
                units += wide ? bytes_.u16() : bytes_.u8();
            length -= here;
        }
        // The characters are read even when nobody wants them, since that is how the reader gets
        // past them.
        if (text) *text = from_utf16(units);
    }

    std::vector<std::string_view> pieces_;
    // The piece after the one that bytes_ reads.
    std::size_t next_ = 0;
    ByteReader bytes_{{}};
};

std::string from_code_page(std::string_view text, std::uint16_t page) {
    // Those of the Macintosh, or what has the same letters at the same places.
    static const std::map<std::uint16_t, std::string> named = {
        {0, "windows-1252"},
        {10000, "macintosh"},
        {10001, "Shift_JIS"},
        {10002, "Big5"},
        {10003, "EUC-KR"},
        {10004, "ISO-8859-6"},
        {10005, "ISO-8859-8"},
        {10006, "x-mac-greek"},
        {10007, "x-mac-cyrillic"},
        {10008, "GB2312"},
        {10010, "macintosh"},
        {10017, "x-mac-cyrillic"},
        {10029, "x-mac-centraleurroman"},
        {10079, "macintosh"},
        {10081, "x-mac-turkish"},
        {10082, "macintosh"},
        {32769, "windows-1252"}, // of Excel 5
    };
    const auto found = named.find(page);
    // A page that is not in the table is asked for by its number, 1251 as "cp1251". Page 0, which
    // stands until a record names another, gives windows-1252.
    return decode_character_set(text, found == named.end() ? fmt::format("cp{}", page) : found->second);
}

// A file may hold the same workbook for Excel 97 and, with less in it, for Excel 5.
Result<std::string> workbook_stream(std::string_view file) {
    if (!is_compound_file(file)) return fail("It is no Excel 97-2003 workbook");
    // The order decides: "Book" is tried only when there is no "Workbook" to be read.
    for (const std::string_view name : {"Workbook", "Book"})
        if (auto stream = read_compound_stream(file, name)) return std::move(*stream);
    return fail("It holds no workbook");
}

// Holds the whole workbook stream in memory. read_globals() runs once and collects the sheets'
// names and places, the styles and the shared texts; read_sheet() then starts at a sheet's place
// and can be called for any of them in any order. The records of a sheet go through read_cells()
// one at a time, and what one leaves for a later one is kept in row_, column_ and text_follows_.
class XlsWorkbook : public Workbook {
public:
    static OpenWorkbook open(const std::string& path) {
        // The object gets its final place before the globals are read, because shared_texts_ will
        // hold views into its bytes_. A copy made afterwards would still point into the original.
        auto workbook = std::make_unique<XlsWorkbook>(TRY(workbook_stream(TRY(read_file(path)))));
        TRY(workbook->read_globals());
        return workbook;
    }

    explicit XlsWorkbook(std::string bytes) : bytes_(std::move(bytes)) {}

    const std::vector<std::string>& sheets() const override { return names_; }

    // `sheet` must be an index into sheets(); it is not checked here.
    Result<> read_sheet(std::size_t sheet, SheetCells& cells) override {
        if (places_[sheet] >= bytes_.size()) return fail("It lies beyond the end of the file");
        RecordReader record(std::string_view(bytes_).substr(places_[sheet]));
        std::size_t depth = 0; // a sheet may have charts inside
        while (true) {
            if (!record.next()) return fail("It ends too early");
            // Counted before the test below, so that the first record has to be the beginning of a
            // part. A chart raises the depth to 2 and its end lowers it to 1 again, so its records
            // are not taken for cells of the sheet. Only the end that brings it to 0 ends the
            // sheet.
            if (record.kind == begin_of_part) ++depth;
            if (depth == 0) return fail("It does not begin as a sheet");
            if (record.kind == end_of_part && --depth == 0) break;
            if (depth == 1) read_cells(record, cells);
        }
        // The table is gone through from its start for each sheet, because the numbers in the
        // cells count from there.
        ContinuedTexts texts(shared_texts_, 8); // behind how many there are
        cells.take_shared_texts([&](std::string* text) { return texts.next(text); });
        return {};
    }

private:
    // Succeeds only at the end of the first part, which holds what all sheets share. The version
    // and the code page take effect from their records on, since text() decodes names and formats
    // with what is known by then.
    Result<> read_globals() {
        RecordReader record(bytes_);
        while (record.next()) {
            ByteReader bytes(record.content);
            switch (record.kind) {
            case begin_of_part:
                version_ = bytes.u16();
                break;
            case end_of_part:
                return {};
            case password:
                return fail(protected_by_a_password);
            case code_page:
                code_page_ = bytes.u16();
                break;
            case begin_1904:
                styles_.set_since_1904(bytes.u16() == 1);
                break;
            case sheet_reference:
                places_.push_back(bytes.u32());
                bytes.skip(2); // whether it is hidden, and its kind
                // The length is read as an argument, and so before text() reads the flags that
                // follow it.
                names_.push_back(text(bytes, bytes.u8()));
                break;
            case number_format: {
                const std::uint16_t id = bytes.u16();
                // The length takes two bytes in Excel 97 and one before it.
                styles_.add_format(id, text(bytes, version_ == excel_97 ? bytes.u16() : bytes.u8()));
                break;
            }
            case cell_style:
                bytes.skip(2); // the font
                styles_.add_style(bytes.u16());
                break;
            case shared_texts:
                // The pieces are only noted here. They are decoded when a sheet is read, and then
                // no further than its cells need.
                shared_texts_ = record.pieces();
                break;
            }
        }
        return fail("It ends too early");
    }

    void read_cells(const RecordReader& record, SheetCells& cells) {
        ByteReader bytes(record.content);
        // The text of a formula comes in a record of its own, without a place. It belongs to the
        // cell that read_formula() left in row_ and column_.
        if (record.kind == formula_text && text_follows_) {
            SheetCell* cell = cells.add(row_, column_);
            // Such a text may go on in further records, which text() could not follow.
            if (cell && version_ == excel_97) ContinuedTexts(record.pieces()).next(&cell->text);
            if (cell && version_ != excel_97) cell->text = text(bytes, bytes.u16());
            text_follows_ = false;
        }
        // The mark is cleared even when the window does not show the cell; otherwise a later text
        // record could be put there.
        if (record.kind == early_formula_text && std::exchange(text_follows_, false))
            if (SheetCell* cell = cells.add(row_, column_)) cell->text = text(bytes, bytes.u8());
        if (record.kind >= early_integer && record.kind <= early_boolean_or_error)
            return read_early_cell(record.kind, bytes, cells);
        const bool is_formula =
            record.kind == formula || record.kind == formula_of_excel_3 || record.kind == formula_of_excel_4;
        const bool is_cell = is_formula || record.kind == short_numbers || record.kind == formatted_text ||
                             record.kind == shared_text_cell ||
                             (record.kind >= number_cell && record.kind <= boolean_or_error) ||
                             record.kind == short_number_cell;
        if (!is_cell) return;

        row_ = bytes.u16();
        column_ = bytes.u16();
        // This kind has no style for the whole record but one before each number, so it must
        // branch off before the style is read.
        if (record.kind == short_numbers) return read_short_numbers(bytes, cells);
        const std::uint16_t style = bytes.u16();
        // A formula adds its cell itself, because its result may be a text that is yet to come.
        if (is_formula) return read_formula(bytes, style, cells);
        SheetCell* cell = cells.add(row_, column_);
        if (!cell) return;
        switch (record.kind) {
        case shared_text_cell:
            // Only the number is known here; read_sheet() has the text filled in after the last
            // cell.
            cell->shared = bytes.u32();
            break;
        case number_cell:
            cell->text = styles_.text_of(bytes.f64(), style);
            break;
        case short_number_cell:
            cell->text = styles_.text_of(short_number(bytes.u32()), style);
            break;
        case boolean_or_error:
            cell->text = boolean_or_error_text(bytes);
            break;
        default:
            // Plain and formatted texts begin alike. Whatever follows the characters of a
            // formatted one is left unread.
            cell->text = text(bytes, bytes.u16());
        }
    }

    static std::string_view boolean_or_error_text(ByteReader& bytes) {
        const std::uint8_t value = bytes.u8();
        const bool is_error = bytes.u8() != 0;
        return is_error ? error_text(value) : boolean_text(value != 0);
    }

    void read_early_cell(std::uint16_t kind, ByteReader& bytes, SheetCells& cells) {
        row_ = bytes.u16();
        column_ = bytes.u16();
        // The style is in the lower six bits, so 0xC5 means style 5.
        const std::uint16_t style = bytes.u8() & 0x3F;
        bytes.skip(2); // the font and the borders
        SheetCell* cell = cells.add(row_, column_);
        if (!cell) return;
        if (kind == early_text)
            cell->text = text(bytes, bytes.u8());
        else if (kind == early_boolean_or_error)
            cell->text = boolean_or_error_text(bytes);
        else
            cell->text = styles_.text_of(kind == early_integer ? bytes.u16() : bytes.f64(), style);
    }

    void read_short_numbers(ByteReader& bytes, SheetCells& cells) {
        constexpr std::size_t last_column = 2, number = 6;
        // The row's numbers stand side by side, 6 bytes each, with the last column in 2 bytes
        // behind them. For three numbers 20 bytes are left at first, then 14, 8 and 2, where the
        // loop stops. The column moves on even when a cell is not shown.
        for (; bytes.left() >= number + last_column; ++column_) {
            const std::uint16_t style = bytes.u16();
            const double value = short_number(bytes.u32());
            if (SheetCell* cell = cells.add(row_, column_)) cell->text = styles_.text_of(value, style);
        }
    }

    // Eight bytes for its result: a number, or a mark and what there is in its place.
    void read_formula(ByteReader& bytes, std::uint16_t style, SheetCells& cells) {
        enum Kind : std::uint8_t { text_in_the_next_record, boolean, error, empty_text };
        const std::string_view result = bytes.bytes(8);
        // A floating-point number that ends in these two bytes would be no number (NaN), so the
        // mark cannot be mistaken for an ordinary result.
        const bool is_number = !result.ends_with("\xFF\xFF");
        const std::uint8_t kind = is_number ? 0 : result[0];
        // Set anew by every formula, so a text that never came is not expected any longer.
        text_follows_ = !is_number && kind == text_in_the_next_record;
        if (text_follows_ || result.size() < 8) return;
        SheetCell* cell = cells.add(row_, column_);
        if (!cell) return;
        // Byte 0 holds the kind and byte 2 the value. For an empty text nothing is set, but the
        // cell has been added and counts towards the used range.
        if (is_number)
            cell->text = styles_.text_of(ByteReader(result).f64(), style);
        else if (kind == boolean)
            cell->text = boolean_text(result[2] != 0);
        else if (kind == error)
            cell->text = error_text(result[2]);
    }

    // Before Excel 97 the length counts bytes in the code page. From then on it counts characters,
    // and a byte of flags comes first.
    std::string text(ByteReader& bytes, std::size_t length) const {
        if (version_ != excel_97) return from_code_page(bytes.bytes(length), code_page_);
        const bool wide = bytes.u8() & 1;
        if (wide) return bytes.utf16(length);
        std::string text;
        // A narrow character is a byte that holds its Unicode number, 0xE9 for é. It has to be
        // unsigned, or values from 0x80 up could turn negative.
        for (const unsigned char character : bytes.bytes(length))
            append_character(text, character);
        return text;
    }

    std::string bytes_;
    std::uint16_t version_ = excel_97, code_page_ = 0;
    std::vector<std::string> names_;
    std::vector<std::size_t> places_; // of the sheets
    // Views into bytes_, one for each record that the table is spread over.
    std::vector<std::string_view> shared_texts_;
    CellStyles styles_;

    std::uint16_t row_ = 0, column_ = 0; // of the last cell
    bool text_follows_ = false;          // the result of its formula
};

} // namespace

OpenWorkbook open_xls(const std::string& path) { return XlsWorkbook::open(path); }

} // namespace zizo
