#pragma once

#include "platform/clipboard.h"

namespace zizo {

// What a program's copy of a text tells of it besides the letters.
struct CopiedText {
    bool has_things = false;   // that a plain text in its place would remove: a picture, a link, a mention
    bool is_formatted = false; // or has things
    bool has_lost_paragraphs = false; // some pages copy several as one line of text
    bool is_plain_letter = false;     // of a document: nothing but paragraphs that all look the same
};

CopiedText described(const ClipboardContent& copy);

} // namespace zizo
