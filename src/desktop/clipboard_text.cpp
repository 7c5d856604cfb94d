/*
 * Turns what the clipboard holds into file paths or into sentences for the model. Reading and
 * copying text pass on the kind of a failure, so that the caller can tell an unreachable clipboard
 * from an empty one, while the list of files is simply empty when there is none to get.
 */
#include "desktop/clipboard_text.h"

#include "base/encoding.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

std::vector<std::string> copied_files(Clipboard& clipboard) {
    constexpr std::string_view file_address = "file://";
    std::vector<std::string> paths;
    const std::string listed = clipboard.form("text/uri-list").value_or("");
    for (std::string_view line : split_lines(listed)) {
        line = trim(line.substr(0, line.find('\0'))); // PCManFM hands on its own string whole
        if (!line.starts_with(file_address)) continue;
        line.remove_prefix(file_address.size());
        // "host/home/a" and "/home/a" both end up as "/home/a". Without a slash, find gives npos,
        // which min cuts to the length, as removing more than there is would be undefined.
        line.remove_prefix(std::min(line.find('/'), line.size())); // behind the name of this machine
        paths.push_back(percent_decode(line));
    }
    return paths;
}

Result<std::string> clipboard_text_for_model(Clipboard& clipboard) {
    const auto text = clipboard.text();
    // Only this failure is passed on. Any other means that there is no text to be had, and is told
    // like blank text.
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
