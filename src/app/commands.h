#pragma once

#include "app/services.h"
#include "shell/command_table.h"

namespace zizo {

// Everything that a page can ask of the program, feature by feature: each has a file of its own.
void add_commands(CommandTable& table, Services& services);

// For rows whose function asks the backend: in the name of whoever is at the program as the page calls.
template<class T, class... Parameters>
auto in_the_users_name(BackendClient& backend, Result<T> (*function)(const UserSession&, Parameters...)) {
    return [&backend, function](std::decay_t<Parameters>... given) -> Later<T> {
        return [function, user = backend.present_user(), ... given = std::move(given)](std::stop_token) {
            return function(user, given...);
        };
    };
}

template<class T, class Owner, class... Parameters>
auto in_the_users_name(BackendClient& backend, Owner& owner,
                       Result<T> (Owner::*function)(const UserSession&, Parameters...)) {
    return [&, function](std::decay_t<Parameters>... given) -> Later<T> {
        return [&owner, function, user = backend.present_user(),
                ... given = std::move(given)](std::stop_token) { return (owner.*function)(user, given...); };
    };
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
