#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace zizo {

// The reader's side of a body of lines "data: …", which comes in pieces of any size.
class EventStream {
public:
    // Hands on the text of each line as valid UTF-8 without surrounding white space. It returns false when it
    // wants no more, and so does take(), then and later.
    using OnData = std::function<bool(std::string_view)>;
    bool take(std::string_view bytes, const OnData& on_data);

private:
    std::string unread_;
    bool finished_ = false;
};

} // namespace zizo
