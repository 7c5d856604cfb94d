#pragma once

#include "app/services.h"
#include "shell/command_table.h"

namespace zizo {

// Everything that a page can ask of the program, feature by feature: each has a file of its own.
void add_commands(CommandTable& table, Services& services);

// Some functions take the user's id alone.
template<class Wanted>
decltype(auto) user_as(const UserSession& user) {
    if constexpr (std::same_as<Wanted, UserSession>)
        return user;
    else
        return user.user_id();
}
// What a page gives comes with its call, and the stop token only when that is carried out.
template<class T>
const T& when_it_runs(const T& given, const std::stop_token&) {
    return given;
}
inline const std::stop_token& when_it_runs(const std::stop_token&, const std::stop_token& stop) {
    return stop;
}

// For rows whose function takes a user first: whoever is at the program as the page calls.
template<class Function, class... Object>
auto in_the_users_name(BackendClient& backend, Function function, Object&... object) {
    const auto taking = [&]<class User, class... Given>(std::tuple<User, Given...>*) {
        return [&, function](Given... given) {
            return [&, function, user = backend.present_user(),
                    ... given = std::move(given)](const std::stop_token& stop) {
                return std::invoke(function, object..., user_as<User>(user), when_it_runs(given, stop)...);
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
