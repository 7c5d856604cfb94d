#pragma once

#include "base/result.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// Protects what the user or a server entrusted to us before it is written to a file. The protected text
// begins with a marker, so a plain value from an older file is told apart: reveal() returns it as it stands,
// and the next save protects it. What fails to be protected must not be saved. Safe from several threads; the
// first call may take some seconds when the desktop's key ring is slow.
class Secrets {
public:
    virtual ~Secrets() = default;
    virtual Result<std::string> protect(std::string_view plain) = 0;
    virtual Result<std::string> reveal(std::string_view stored) = 0;
};

std::unique_ptr<Secrets> user_secrets(); // for the user of this desktop, also without a session

// Where a desktop keeps one key for us: returns it, or keeps `new_key` (unless empty) when there is none yet.
// Nothing when it does not answer soon or would have to ask the user.
using KeyRing = std::function<std::optional<std::string>(std::string_view new_key)>;
KeyRing desktop_key_ring();

// As user_secrets(), with the key in that key ring or else in a file of this folder (empty: no folder can be
// had).
std::unique_ptr<Secrets> make_secrets(const std::filesystem::path& folder, KeyRing key_ring);

} // namespace zizo
