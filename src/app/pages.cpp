#include "app/pages.h"

#include <algorithm>
#include <cstddef>
#include <span>

namespace zizo {

namespace {

struct Asset {
    const char* path;
    const char* data;
    std::size_t size;
};

} // namespace

// From the assembler file that embed_pages.cmake writes, in the byte order of their paths.
extern "C" const Asset zizo_pages[];
extern "C" const std::size_t zizo_page_count;

std::optional<std::string_view> asset_lookup(std::string_view path) {
    const std::span assets(zizo_pages, zizo_page_count);
    const auto found = std::ranges::lower_bound(
        assets, path, {}, [](const Asset& asset) { return std::string_view(asset.path); });
    if (found == assets.end() || found->path != path) return std::nullopt;
    return std::string_view(found->data, found->size);
}

} // namespace zizo
