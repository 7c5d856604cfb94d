#include "link/auth_sync.h"

#include "base/files.h"
#include "base/log.h"

namespace zizo {

namespace {

std::filesystem::path note_of_sign_out(const LinkServices& services) {
    return services.folder ? *services.folder / "signed_out" : std::filesystem::path();
}

} // namespace

void AuthSync::auth_sync_spawn_offer(ConnectionId browser) {
    services_.workers.run(
        [this, browser](std::stop_token stop) { auth_sync_offer(browser, std::move(stop)); });
}

void AuthSync::auth_sync_offer(ConnectionId browser, std::stop_token stop) {
    if (!connections_.bridge_conn_linked(browser) || !services_.backend.has_account()) return;
    const auto code = backend_create_handoff(services_.backend.present_user(), std::move(stop));
    if (!code) return log("auth-sync", "couldn't create handoff: " + code.error().sentence);
    const std::string email = services_.backend.current_user().value_or(AuthUser()).email.value_or("");
    connections_.bridge_send(browser, "auth_offer", {{"code", *code}, {"email", email}});
}

void AuthSync::auth_sync_request_signin(ConnectionId browser) {
    if (!services_.backend.has_account() && !is_there(note_of_sign_out(services_)))
        connections_.bridge_send(browser, "auth_request");
}

// Whoever has signed out isn't signed in again by his browser, also after a restart.
void AuthSync::user_changes(const AuthChange& change) {
    const std::filesystem::path note = note_of_sign_out(services_);
    std::error_code is_not_there;
    if (change.signed_in)
        std::filesystem::remove(note, is_not_there);
    else if (change.has_left && !note.empty())
        (void)replace_file(note, "");
}

void AuthSync::auth_sync_redeem(std::string code) {
    if (services_.backend.has_account() || redeem_in_progress_.exchange(true)) return;
    const bool started = services_.workers.run([this, code = std::move(code)](std::stop_token stop) {
        const auto state = services_.session.sign_in_with_handoff(code, std::move(stop));
        redeem_in_progress_ = false;
        if (!state) log("auth-sync", "redeem failed: " + state.error().sentence);
    });
    if (!started) redeem_in_progress_ = false;
}

} // namespace zizo
