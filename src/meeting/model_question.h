#pragma once

#include "backend/user_session.h"

namespace zizo {

// One turn of the user, without tools.
struct ModelQuestion {
    std::string system;
    Json parts = Json::array();
    std::optional<std::uint32_t> thinking_budget{};

    void add_text(std::string_view text) { parts.push_back({{"text", text}}); }
    Json contents() const { return Json::array({{{"role", "user"}, {"parts", parts}}}); }
};

// The answer without the model's thoughts, trimmed.
Result<std::string> ask_in_one_step(const UserSession& user, const ModelQuestion& question,
                                    std::stop_token stop);

} // namespace zizo
