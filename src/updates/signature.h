#pragma once

#include "base/result.h"

#include <string_view>

namespace zizo {

// Whether the owner of the key has signed exactly these bytes. Key and signature are the files that minisign
// writes (.pub and .minisig), each in Base64 as a whole.
Result<> verify_signature(std::string_view bytes, std::string_view signature, std::string_view public_key);

} // namespace zizo
