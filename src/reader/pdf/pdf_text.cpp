// The text of a PDF, by Poppler's core library. Its C++ and GLib interfaces hand a page on as a C string,
// which ends at the first glyph that is mapped to NUL.
#include "reader/pdf/pdf_text.h"

#include "base/text.h"
#include "reader/pdf/page_tables.h"
#include "reader/size_guard.h"
#include "workspace/documents/plain_text.h"

#include <ErrorCodes.h>
#include <GlobalParams.h>
#include <PDFDoc.h>
#include <TextOutputDev.h>
#include <memory>
#include <set>
#include <unordered_map>

namespace zizo {

namespace {

// What the library says first; what follows is mostly a consequence. It takes no pointer to keep that in.
thread_local std::string first_message;

// Runs for each message of the library; the later ones fall away until pdf_text clears the string
// for its next document.
void keep_first_message(ErrorCategory, Goffset, const char* message) {
    if (first_message.empty()) first_message = to_valid_utf8(message);
}

std::unexpected<Failure> could_not_read(const std::string& why) {
    return fail("Could not read this PDF: " + (why.empty() ? "it is damaged" : why));
}

// A few bytes behind eight of them unfold to more than anybody can read; real files have two.
bool has_absurd_filters(const Object& content) {
    // Four filters still pass, five do not, and a filter given as a single name is no array and
    // passes too. Only the dictionary is read, so nothing is unfolded to judge it.
    constexpr int most_filters = 4;
    if (!content.isStream()) return false;
    const Object filters = content.streamGetDict()->lookup("Filter");
    return filters.isArray() && filters.arrayGetLength() > most_filters;
}

bool can_be_unfolded(Page& page) {
    const Object contents = page.getContents();
    // The contents are one stream or an array of them; one bad part is enough to give up the page,
    // as drawing it would unfold them all.
    if (!contents.isArray()) return !has_absurd_filters(contents);
    for (int part = 0; part < contents.arrayGetLength(); ++part)
        if (has_absurd_filters(contents.arrayGet(part))) return false;
    return true;
}

// ---- The lines of a page

// The library tells where each of its words is drawn among all that the page draws, but not of the blanks
// between them.
class PageOutput : public TextOutputDev {
public:
    // Without a file name the library only collects the words, for takeText. It builds flows,
    // blocks and lines only if the order of drawing is not asked for, and lines_of and text_around
    // walk through these.
    PageOutput() : TextOutputDev(nullptr, keeps_layout, 0, in_order_of_drawing, false) {}

    int blanks_before(const TextWord& word) const {
        const auto found = blanks_before_.find(word.getCharPos());
        return found == blanks_before_.end() ? 0 : found->second;
    }

private:
    static constexpr bool keeps_layout = false, in_order_of_drawing = false;

    void drawChar(GfxState* state, double x, double y, double dx, double dy, double origin_x, double origin_y,
                  CharCode code, int bytes, const Unicode* letters, int count) override {
        const bool is_blank = std::all_of(
            letters, letters + count, [](Unicode letter) { return letter == 0 || is_white_space(letter); });
        // Stored before drawn_ moves on, so the key is the position of the letter's first byte,
        // which getCharPos gives for a word that begins there. After five bytes of letters and two
        // blanks of one byte, drawn_ is 7 and blanks_ is 2: the next letter stores 2 at 7. A glyph
        // without letters counts as blank as well.
        if (!is_blank && blanks_ > 0) blanks_before_[drawn_] = blanks_;
        blanks_ = is_blank ? blanks_ + bytes : 0;
        drawn_ += bytes;
        TextOutputDev::drawChar(state, x, y, dx, dy, origin_x, origin_y, code, bytes, letters, count);
    }
    // Characters that are passed over undrawn move the library's position too. Without this, the
    // keys behind them would be too low for blanks_before to find.
    void incCharCount(int bytes) override {
        drawn_ += bytes;
        TextOutputDev::incCharCount(bytes);
    }

    std::unordered_map<int, int> blanks_before_; // by where the word is drawn
    int drawn_ = 0, blanks_ = 0;                 // bytes
};

std::string letters_of(const TextWord& word) {
    std::string text;
    for (int at = 0; at < word.getLength(); ++at)
        if (const Unicode letter = *word.getChar(at); letter != 0) append_character(text, letter);
    return text;
}

// Where the letters run from left to right and down, however the page is turned.
struct Upright {
    Span across;
    double baseline;
};

// Swaps the axes or their signs so that both values grow in the direction of reading. Negating
// turns a span round, so its ends change places: an upside-down word from 100 to 150 becomes -150
// to -100, and left stays the smaller one.
Upright upright(const TextWord& word) {
    double left = 0, top = 0, right = 0, bottom = 0;
    word.getBBox(&left, &top, &right, &bottom);
    switch (word.getRotation()) {
    case 1:
        return {{top, bottom}, -word.getBaseline()};
    case 2:
        return {{-right, -left}, -word.getBaseline()};
    case 3:
        return {{-bottom, -top}, word.getBaseline()};
    default:
        return {{left, right}, word.getBaseline()};
    }
}

PageLine page_line(const TextLine& line, int block, const PageOutput& output) {
    PageLine found{.turned = line.getWords()->getRotation(), .block = block};
    // The narrowest gap between neighbouring words, given to each word of the line: gaps of 3, 10
    // and 2 make it 2. Lines of fewer than four words get 0 instead, so this start value, which a
    // single word leaves untouched, does not get out.
    double blank = std::numeric_limits<double>::max();
    for (const TextWord* word = line.getWords(); word; word = word->getNext()) {
        const auto [across, baseline] = upright(*word);
        if (found.words.empty())
            found.baseline = baseline;
        else
            blank = std::min(blank, across.left - found.words.back().across.right);
        found.size = std::max(found.size, word->getFontSize());
        found.words.push_back({.across = across,
                               .text = letters_of(*word),
                               .is_joined = word->getNext() && !word->hasSpaceAfter(),
                               .drawn = word->getCharPos(),
                               .blanks_before = output.blanks_before(*word)});
    }
    constexpr std::size_t fewest_words = 4;
    for (PageWord& word : found.words)
        word.blank = found.words.size() < fewest_words ? 0 : blank;
    return found;
}

// Turns positions in bytes into ranks over the whole page: 0, 12 and 40 become 0, 1 and 2. It
// needs all lines at once, and they must not move meanwhile, as the sorted pointers lead into
// them.
void count_as_drawn(std::vector<PageLine>& lines) {
    std::vector<PageWord*> words;
    for (PageLine& line : lines)
        for (PageWord& word : line.words)
            words.push_back(&word);
    std::ranges::sort(words, {}, &PageWord::drawn);
    for (std::size_t at = 0; at < words.size(); ++at)
        words[at]->drawn = int(at);
}

// In the order in which the library would write them.
std::vector<PageLine> lines_of(const TextPage& page, const PageOutput& output) {
    std::vector<PageLine> lines;
    int number = 0;
    for (const TextFlow* flow = page.getFlows(); flow; flow = flow->getNext())
        for (const TextBlock* block = flow->getBlocks(); block; block = block->getNext(), ++number)
            for (const TextLine* line = block->getLines(); line; line = line->getNext())
                lines.push_back(page_line(*line, number, output));
    count_as_drawn(lines);
    return lines;
}

// ---- Its text

void append_line(std::string& text, const TextLine& line, bool goes_on) {
    for (const TextWord* word = line.getWords(); word; word = word->getNext())
        text.append(letters_of(*word)).append(word->hasSpaceAfter() ? " " : "");
    // Puts a broken word together again: the hyphen goes, as a whole character that may have
    // several bytes, and without a line break the next line follows directly. At the end of a flow
    // nothing follows, so the hyphen stays.
    if (line.isHyphenated() && goes_on)
        text.resize(text.size() - last_characters(text, 1).size());
    else
        text += '\n';
}

// What is no table stands there as the library would write it.
std::string text_around(const TextPage& page, std::size_t count, const std::vector<PageTable>& tables) {
    std::vector<const PageTable*> table_of(count);
    for (const PageTable& table : tables)
        for (const std::size_t line : table.lines)
            table_of[line] = &table;

    std::string text;
    // A table is written once, where its first line turns up; its other lines add nothing.
    std::set<const PageTable*> written;
    // Counts lines in the same order as lines_of, whose indices the tables hold. It moves on for
    // the lines of tables too, or all later ones would be looked up in the wrong place.
    std::size_t at = 0;
    for (const TextFlow* flow = page.getFlows(); flow; flow = flow->getNext()) {
        const std::size_t begin = text.size();
        for (const TextBlock* block = flow->getBlocks(); block; block = block->getNext())
            for (const TextLine* line = block->getLines(); line; line = line->getNext())
                if (const PageTable* table = table_of[at++]; !table)
                    append_line(text, *line, line->getNext() || block->getNext());
                else if (written.insert(table).second)
                    text += table->text;
        if (text.size() > begin) text += '\n';
    }
    return text + '\f';
}

void append(void* text, const char* piece, int size) { static_cast<std::string*>(text)->append(piece, size); }

std::string text_of(PageOutput& output, std::vector<Span>& columns) {
    // The page counts its references, so it is let go by decRefCnt and not deleted.
    const std::unique_ptr<TextPage, void (*)(TextPage*)> page(output.takeText(),
                                                              [](TextPage* text) { text->decRefCnt(); });
    const std::vector<PageLine> lines = lines_of(*page, output);
    const std::vector<PageTable> tables = find_tables(lines, columns);
    // Replaced only after find_tables has read those of the page before. A page that is read and
    // has no table leaves none for the next.
    columns = tables.empty() ? std::vector<Span>() : tables.back().columns;
    if (!tables.empty()) return text_around(*page, lines.size(), tables);
    std::string text;
    page->dump(&text, append, false, eolUnix, true);
    // The library's own writing does not pass through letters_of, which leaves NUL out.
    std::erase(text, '\0');
    return text;
}

std::optional<std::string> page_text(PDFDoc& document, int number, std::vector<Span>& columns) {
    Page* const page = document.getPage(number);
    if (!page || !can_be_unfolded(*page)) return std::nullopt;
    constexpr bool by_media_box = false, crops = true, prints = false;
    constexpr double points_an_inch = 72;
    PageOutput output;
    document.displayPage(&output, number, points_an_inch, points_an_inch, 0, by_media_box, crops, prints);
    return to_valid_utf8(text_of(output, columns));
}

} // namespace

Result<std::string> pdf_text(const std::string& path) {
    TRY(preview_size_guard(path));
    // Declared before the document and so destroyed after it, as the library's global settings
    // must outlive its use.
    const GlobalParamsIniter library(keep_first_message);
    first_message.clear();
    PDFDoc document(std::make_unique<GooString>(path));
    // Asked first, because such a document is not ok either and would get a vaguer message.
    if (document.getErrorCode() == errEncrypted) return could_not_read("it is protected by a password");
    if (!document.isOk()) return could_not_read(first_message);

    std::vector<Span> columns; // of the last table
    std::string text;
    bool has_a_page = false, says_something = false;
    for (int number = 1; number <= document.getNumPages(); ++number) {
        const auto page = page_text(document, number, columns);
        if (!page) continue;
        has_a_page = true;
        says_something = says_something || !is_blank(*page);
        // Past the limit nothing more is added, but as long as no page said anything the loop
        // reads on, since a later page may still show that there is a text layer. The last page
        // added may overshoot, which the cut at the end puts right.
        if (text.size() <= longest_document_text) text += *page;
        if (says_something && text.size() > longest_document_text) break;
    }
    if (!has_a_page) return could_not_read(first_message);
    if (!says_something)
        return fail("This PDF has no text layer (it is probably scanned images). Open it and use "
                    "capture_screen, or ask Zizo to look at it on screen.");
    return truncate_text_200k(std::move(text));
}

} // namespace zizo
