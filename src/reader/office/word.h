#pragma once

#include "base/result.h"
#include "reader/office/office_package.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// What a Word document says, as far as it matters for reading: headings, paragraphs, lists, tables, pictures.
namespace zizo {

struct ListMark {
    bool ordered = false;
    std::uint32_t level = 0; // 0 to 8
};

struct DocxParagraph {
    std::string html; // what stands in the paragraph, without its own tag; pictures are in it
    std::string text; // the same as plain text; pictures add nothing
    std::optional<ListMark> list;
    std::string_view tag = "p"; // or "h1" to "h6", "blockquote"
    std::string_view align;     // empty, "center", "right" or "justify"
};

struct DocxBlock;

struct DocxCell {
    std::vector<DocxBlock> blocks;
    std::uint32_t colspan = 1; // 1 to 64
};
using DocxRow = std::vector<DocxCell>;

struct DocxTable {
    std::vector<DocxRow> rows;
};

struct DocxBlock {
    std::variant<DocxParagraph, DocxTable> content;
};

enum class Pictures { embedded, left_out };

// Damage in the document ends the reading: what stands before it is the result.
Result<std::vector<DocxBlock>> docx_parse(const OfficePackage& package, Pictures pictures);

struct DocxPart {
    std::string_view name; // "Header", "Footer", "Footnotes", "Endnotes" or "Comments"
    std::vector<DocxBlock> blocks;
};
// What the document says beside its body, without pictures.
std::vector<DocxPart> docx_parse_other_parts(const OfficePackage& package);

std::string_view docx_paragraph_tag(std::string_view style); // what a paragraph style is shown as

std::string html_escape(std::string_view text);

} // namespace zizo
