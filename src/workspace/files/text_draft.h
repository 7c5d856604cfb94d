#pragma once

#include "base/json.h"

#include <cstdint>
#include <string>

namespace zizo {

// What was typed in the dock's editor and not saved.
struct TextDraft {
    std::string path, text, line_end;
    std::int64_t began = 0; // the checksum of the file's text that it began from

    FIELDS(TextDraft, path, text, line_end, began)
};

} // namespace zizo
