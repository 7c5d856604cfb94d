#include "base/log.h"

#include <fmt/format.h>

#include <unistd.h>

namespace zizo {

void log(std::string_view area, std::string_view line) {
    // One write, so that lines of several threads never mix.
    const std::string text = fmt::format("[{}] {}\n", area, line);
    [[maybe_unused]] const auto written = write(STDERR_FILENO, text.data(), text.size());
}

} // namespace zizo
