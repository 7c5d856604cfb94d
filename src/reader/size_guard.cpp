#include "reader/size_guard.h"

#include "base/files.h"

#include <fmt/format.h>

namespace zizo {

Result<> preview_size_guard(const std::string& path) {
    constexpr std::uint64_t mebibyte = 1024 * 1024, largest_file = 60 * mebibyte;
    std::error_code error;
    const std::uint64_t size = fs::file_size(path, error); // a pipe has none, and would be waited for in vain
    if (error == std::errc::not_supported) return could_not_open(path, "Not a regular file");
    if (error) return could_not_open(path, system_error_text(error.value()));
    if (size > largest_file)
        return fail(fmt::format("Too large to preview here ({} MB) - open it with its usual app instead.",
                                size / mebibyte));
    return {};
}

std::unexpected<Failure> could_not_open(std::string_view path, std::string_view why) {
    return fail(fmt::format("Could not open {}: {}", path, why));
}

} // namespace zizo
