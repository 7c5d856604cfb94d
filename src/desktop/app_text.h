#pragma once

#include "desktop/text_keys.h"

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

bool looks_like_code(std::string_view text); // which is never reformatted

// Models write Markdown, and most programs would show its signs as they are. The text as it reads well there;
// none when it goes in unchanged.
std::optional<std::string> format_text_for_app(std::string_view text, AppKind kind,
                                               std::string_view window_title);

} // namespace zizo
