#pragma once

#include <string>

namespace zizo {

// A value that is JSON text already, and is passed on as it is.
struct JsonText {
    std::string text;
};

} // namespace zizo
