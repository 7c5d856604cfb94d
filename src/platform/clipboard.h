#pragma once

#include "base/result.h"
#include "platform/desktop_windows.h"

#include <cstdint>
#include <memory>
#include <string>

namespace zizo {

// The text on the user's clipboard. From any thread; a program that does not answer costs a second at most.
class Clipboard {
public:
    // Tells one copying from every other, also from one of the same text.
    using Copy = std::uint64_t;

    virtual ~Clipboard() = default;

    virtual Result<std::string> text() = 0; // fails when there is none: nothing, or a picture or files
    virtual Result<Copy> set_text(std::string text) = 0;
    virtual bool still_holds(Copy copy) = 0; // nobody, here or elsewhere, has copied anything since
    virtual std::uint64_t times_read() = 0;  // how often other programs have asked for a text of ours
    // What is selected in this window's program, without a key being pressed there. Empty: nothing.
    virtual std::string selected_in(WindowId window) = 0;
};

std::unique_ptr<Clipboard> desktop_clipboard();

} // namespace zizo
