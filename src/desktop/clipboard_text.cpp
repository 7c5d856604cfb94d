#include "desktop/clipboard_text.h"

#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

Result<std::string> clipboard_text_for_model(Clipboard& clipboard) {
    const auto text = clipboard.text();
    if (!text && text.error().kind == FailureKind::unreachable) return std::unexpected(text.error());
    if (!text || is_blank(*text)) return "The clipboard is empty (or holds an image/files, not text).";
    return truncate_chars_note(*text, 20000);
}

Result<std::string> copy_for_model(Clipboard& clipboard, std::string_view text) {
    const auto copy = clipboard.set_text(std::string(text));
    if (!copy) return fail("clipboard error: " + copy.error().sentence, copy.error().kind);
    return fmt::format("Copied {} characters to the clipboard.", count_characters(text));
}

} // namespace zizo
