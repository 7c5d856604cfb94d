#pragma once

#include <optional>
#include <string_view>

namespace zizo {

// A file of the pages, as the build of frontend/ made it: "/index.html". The program carries them all.
std::optional<std::string_view> asset_lookup(std::string_view path);

} // namespace zizo
