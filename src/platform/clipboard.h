#pragma once

#include "base/result.h"
#include "platform/desktop_windows.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// What somebody has copied, in the forms in which it can be pasted. Neither: nothing.
struct ClipboardContent {
    std::optional<std::string> text;
    std::map<std::string, std::string> other_forms; // by their names: "image/png", "text/uri-list"

    bool operator==(const ClipboardContent&) const = default;
};

// What the user has copied last. From any thread; a program that does not answer costs a second at most.
class Clipboard {
public:
    // Tells one copying from every other, also from one of the same text.
    using Copy = std::uint64_t;

    virtual ~Clipboard() = default;

    virtual Result<std::string> text() = 0; // fails when there is none: nothing, or a picture or files
    virtual std::optional<std::string> form(std::string_view name) = 0; // "text/html"
    Result<Copy> set_text(std::string text) { return set_content({std::move(text), {}}); }

    // All of it, to be given back by `set_content` when the clipboard was needed for something else. Fails
    // when its owner doesn't hand it over: it would be lost.
    virtual Result<ClipboardContent> content() = 0;
    virtual Result<Copy> set_content(ClipboardContent content) = 0;
    // A text that only passes through: clipboard managers are told not to keep it.
    Result<Copy> set_passing_text(std::string text) {
        return set_content({std::move(text), {{"x-kde-passwordManagerHint", "secret"}}});
    }
    // Until the next content this one is also what is marked somewhere, which old terminals paste.
    virtual void offer_as_marked() = 0;

    virtual bool still_holds(Copy copy) = 0; // nobody, here or elsewhere, has copied anything since
    // How often this window's program has fetched a content of ours. Clipboard managers fetch each.
    virtual std::uint64_t times_read_by(WindowId window) = 0;
    // What is selected in this window's program, without a key being pressed there. Empty: nothing.
    virtual std::string selected_in(WindowId window) = 0;
};

std::unique_ptr<Clipboard> desktop_clipboard();

} // namespace zizo
