// Server-sent events (SSE, text/event-stream).
#include "net/event_stream.h"

#include "base/text.h"

namespace zizo {

bool EventStream::take(std::string_view bytes, const OnData& on_data) {
    constexpr std::string_view mark = "data:";
    unread_ += bytes;
    std::size_t begin = 0;
    for (std::size_t end; !finished_ && (end = unread_.find('\n', begin)) != std::string::npos;
         begin = end + 1) {
        const std::string_view line = trim(std::string_view(unread_).substr(begin, end - begin));
        if (line.starts_with(mark)) finished_ = !on_data(to_valid_utf8(trim(line.substr(mark.size()))));
    }
    unread_.erase(0, begin);
    return !finished_;
}

} // namespace zizo
