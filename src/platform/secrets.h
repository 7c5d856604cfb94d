#pragma once

#include "base/result.h"

#include <memory>
#include <string>
#include <string_view>

namespace zizo {

// Protects what the user or a server entrusted to us before it is written to a file. The protected text begins with a
// marker, so a plain value from an older file is told apart: reveal() returns it as it stands, and the next save
// protects it. What fails to be protected must not be saved.
class Secrets {
public:
    virtual ~Secrets() = default;
    virtual Result<std::string> protect(std::string_view plain) = 0;
    virtual Result<std::string> reveal(std::string_view stored) = 0;
};

std::unique_ptr<Secrets> user_secrets(); // for the user of this desktop, also without a session

} // namespace zizo
