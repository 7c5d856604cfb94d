#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

std::optional<std::string> video_url_in_text(std::string_view text); // the first link to a YouTube video

// What to do about a video: it is watched in one call, and models like to go other ways.
std::string video_hint(std::string_view task, std::string_view context);

} // namespace zizo
