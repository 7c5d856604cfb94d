/*
 * Turns the parsed blocks of a Word document into an HTML fragment or plain text, and builds the
 * preview from both. HtmlWriter appends to a string it does not own and carries the stack of open
 * lists from block to block, so that consecutive items share a list. Table cells hold blocks
 * themselves, so both outputs recurse: a cell gets a writer of its own, and a row of text calls
 * the text function again. The preview counts the words of all blocks, while its HTML may stop
 * early.
 */
#include "reader/office/word_output.h"

#include "base/text.h"

#include <fmt/format.h>

#include <limits>

namespace zizo {

namespace {

// In bytes, and checked between top-level blocks only, so the result can exceed it by the last
// block and the closing tags.
constexpr std::size_t longest_html = 4 * 1024 * 1024;

// ---- HTML

class HtmlWriter {
public:
    HtmlWriter(std::string& html, std::size_t longest) : html_(html), longest_(longest) {}

    // Whether everything was written.
    bool write(std::span<const DocxBlock> blocks) {
        bool is_whole = true;
        for (const DocxBlock& block : blocks) {
            const auto* paragraph = std::get_if<DocxParagraph>(&block.content);
            const bool written = !paragraph        ? write_table(std::get<DocxTable>(block.content))
                                 : paragraph->list ? write_item(*paragraph)
                                                   : write_paragraph(*paragraph);
            // A blank paragraph adds no markup of its own and never counts as the cut. After other
            // blocks the size decides.
            is_whole = !written || html_.size() <= longest_;
            if (!is_whole) break;
        }
        // Needed after a cut too, or a fragment that stops inside a list would lack its closing
        // tags.
        close_lists(0);
        return is_whole;
    }

private:
    bool write_table(const DocxTable& table) {
        close_lists(0);
        html_ += "<div class=\"docx-table\"><table><tbody>";
        for (const DocxRow& row : table.rows) {
            html_ += "<tr>";
            for (const DocxCell& cell : row) {
                html_ += cell.colspan == 1 ? "<td>" : fmt::format("<td colspan=\"{}\">", cell.colspan);
                // The inner writer starts without open lists and closes its own before the cell
                // ends. It has no limit, so a table is written whole and measured afterwards by
                // the outer writer.
                HtmlWriter(html_, std::numeric_limits<std::size_t>::max()).write(cell.blocks);
                html_ += "</td>";
            }
            html_ += "</tr>";
        }
        html_ += "</tbody></table></div>";
        return true;
    }

    bool write_paragraph(const DocxParagraph& paragraph) {
        // Stands before the blank check, so an empty paragraph between two items also splits their
        // list.
        close_lists(0);
        if (is_blank(paragraph.html)) return false;
        const auto style =
            paragraph.align.empty() ? "" : fmt::format(" style=\"text-align:{}\"", paragraph.align);
        html_ += fmt::format("<{}{}>{}</{}>", paragraph.tag, style, paragraph.html, paragraph.tag);
        return true;
    }

    // Brings the stack to the depth of the item, then writes it. After a bullet at level 0, a
    // numbered item at level 2 opens two "<ol>"; a bullet at level 1 then closes both and opens
    // one "<ul>".
    bool write_item(const DocxParagraph& paragraph) {
        const bool ordered = paragraph.list->ordered;
        const std::size_t depth = paragraph.list->level + 1;
        close_lists(depth);
        if (open_lists_.size() == depth && open_lists_.back() != ordered) close_lists(depth - 1);
        while (open_lists_.size() < depth) {
            html_ += ordered ? "<ol>" : "<ul>";
            open_lists_.push_back(ordered);
        }
        html_ += fmt::format("<li>{}</li>", paragraph.html);
        return true;
    }

    void close_lists(std::size_t depth) {
        while (open_lists_.size() > depth) {
            html_ += open_lists_.back() ? "</ol>" : "</ul>";
            open_lists_.pop_back();
        }
    }

    std::string& html_;
    std::size_t longest_;
    std::vector<bool> open_lists_; // whether each is ordered
};

// ---- Plain text

std::string line_start(const DocxParagraph& paragraph) {
    // An item at level 2 gets four spaces, and "h3" gives "### ". Numbered items all start with
    // "1. ", whatever their position.
    if (paragraph.list)
        return std::string(2 * paragraph.list->level, ' ') + (paragraph.list->ordered ? "1. " : "- ");
    if (paragraph.tag.starts_with('h')) return std::string(paragraph.tag[1] - '0', '#') + " ";
    return {};
}

void write_row(std::string& text, const DocxRow& row) {
    std::vector<std::string> cells;
    // Trimming comes first, so the last line break does not turn into a space: "a\nb\n" becomes "a
    // b", and the row stays on one line.
    for (const DocxCell& cell : row)
        cells.push_back(replace_all(std::string(trim(docx_blocks_to_text(cell.blocks))), "\n", " "));
    text += fmt::format("| {} |\n", fmt::join(cells, " | "));
}

} // namespace

std::string docx_blocks_to_html(std::span<const DocxBlock> blocks, bool& truncated) {
    std::string html;
    truncated = !HtmlWriter(html, longest_html).write(blocks);
    return html;
}

// A paragraph with nothing but a picture has no text, so it leaves no line here although the HTML
// shows it.
std::string docx_blocks_to_text(std::span<const DocxBlock> blocks) {
    std::string text;
    for (const DocxBlock& block : blocks) {
        if (const auto* table = std::get_if<DocxTable>(&block.content)) {
            for (const DocxRow& row : table->rows)
                write_row(text, row);
        } else if (const auto& paragraph = std::get<DocxParagraph>(block.content);
                   !is_blank(paragraph.text)) {
            text += line_start(paragraph);
            text += trim_end(paragraph.text);
            text += '\n';
        }
    }
    return text;
}

Result<DocxPreview> doc_read_docx_worker(const std::string& path) {
    const OfficePackage package = TRY(open_office_zip(path));
    const std::vector<DocxBlock> blocks = TRY(docx_parse(package, Pictures::embedded));
    DocxPreview preview;
    preview.words = split_words(docx_blocks_to_text(blocks)).size();
    preview.html = docx_blocks_to_html(blocks, preview.truncated);
    return preview;
}

} // namespace zizo
