#pragma once

#include "app/services.h"
#include "shell/command_table.h"

namespace zizo {

// Everything that a page can ask of the program, feature by feature: each has a file of its own.
void add_commands(CommandTable& table, Services& services);

// For rows that work for a user, whom their function takes first, or his id: for whoever is at the program as
// the page calls.
template<class Function, class... Object>
auto in_the_users_name(BackendClient& backend, Function function, Object&... object) {
    const auto taking = [&]<class User, class... Given>(std::tuple<User, Given...>*) {
        return [&, function](Given... given) {
            return [&, function, user = backend.present_user(),
                    ... given = std::move(given)](const std::stop_token& stop) {
                const auto now = [&](const auto& value) -> const auto& { // the end of the program comes later
                    if constexpr (std::same_as<decltype(value), decltype(stop)>)
                        return stop;
                    else
                        return value;
                };
                if constexpr (std::same_as<User, UserSession>)
                    return std::invoke(function, object..., user, now(given)...);
                else
                    return std::invoke(function, object..., user.user_id(), now(given)...);
            };
        };
    };
    return taking(static_cast<typename command_row::Signature<Function>::Values*>(nullptr));
}

void add_window_commands(CommandTable& table, Services& services);
void add_screen_commands(CommandTable& table, Services& services);
void add_agent_commands(CommandTable& table, Services& services);
void add_account_commands(CommandTable& table, Services& services);
void add_update_commands(CommandTable& table, Services& services);
void add_link_commands(CommandTable& table, Services& services);
void add_chat_commands(CommandTable& table, Services& services);
void add_lens_commands(CommandTable& table, Services& services);
void add_own_model_commands(CommandTable& table, Services& services);
void add_meeting_commands(CommandTable& table, Services& services);
void add_quill_commands(CommandTable& table, Services& services);
void add_file_commands(CommandTable& table, Services& services);
void add_workspace_commands(CommandTable& table, Services& services);

} // namespace zizo
