/*
 * Tracing is on for any non-empty ZIZO_TRACE, even 0, and each line gets the UTC time.
 */
#include "base/trace.h"

#include "base/clock.h"
#include "base/log.h"

#include <cstdlib>

namespace zizo {

bool is_traced() {
    const char* wanted = std::getenv("ZIZO_TRACE");
    return wanted && *wanted;
}

void write_trace(std::string_view line) {
    log("trace", fmt::format("{} {}", utc_time_text(system_clock().now()), line));
}

} // namespace zizo
