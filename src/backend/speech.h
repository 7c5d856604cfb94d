#pragma once

#include "backend/user_session.h"

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

// Speech to text. None: this backend has no such service. Status 501: it could have one, and the
// failure says how.
namespace zizo {

// A WAV clip; `prompt` names words to expect.
Result<std::optional<std::string>> backend_transcribe(const UserSession& user, std::string_view wav,
                                                      const std::string& prompt, std::stop_token stop);

struct SttToken {
    std::string token;
    std::string provider = "deepgram", model = "nova-3";
};
Result<std::optional<SttToken>> backend_stt_token(const UserSession& user, std::stop_token stop);

} // namespace zizo
