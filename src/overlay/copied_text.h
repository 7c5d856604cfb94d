#pragma once

#include "platform/clipboard.h"

namespace zizo {

// What a program's copy of a text tells of it besides the letters.
struct CopiedText {
    bool has_html = false;
    bool has_things = false;   // that a plain text in its place would remove: a picture, a link, a comment
    bool is_formatted = false; // or has things
    bool has_lost_paragraphs = false; // some pages copy several as one line of text
};

CopiedText described(const ClipboardContent& copy);

} // namespace zizo
