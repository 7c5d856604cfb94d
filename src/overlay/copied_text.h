#pragma once

#include "platform/clipboard.h"

namespace zizo {

// What a program's copy of a text tells of it besides the letters.
struct CopiedText {
    bool has_html = false;
    bool has_things = false;   // that a plain text in its place would remove: a picture, a link, a comment
    bool is_formatted = false; // or has things
    bool has_lost_paragraphs = false; // some pages copy several as one line of text
    bool is_plain_letter = false;     // of a document: nothing but paragraphs that all look the same
    std::size_t line_breaks = 0;      // of a document: within its paragraphs
    bool ends_with_line_end = false;  // of a document, whose text may have the next item's sign behind it
};

CopiedText described(const ClipboardContent& copy);

} // namespace zizo
