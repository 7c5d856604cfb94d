#include "app/commands.h"
#include "backend/account_data.h"
#include "backend/mcp_servers.h"
#include "backend/update_feed.h"

namespace zizo {

namespace {

Result<AuthState> sign_in_and_share(Services& services, std::stop_token stop) {
    const AuthState state = TRY(services.google_sign_in.start_google_signin(std::move(stop)));
    services.bridge.auth_sync.auth_sync_spawn_offer(services.bridge.connections.current());
    return state;
}

} // namespace

void add_account_commands(CommandTable& table, Services& services) {
    auto& backend = services.backend;
    auto& session = services.session;
    table.add("account",
              {
                  command("ensure_session", Runs::on_workers, {}, session, &Session::ensure_session),
                  command("get_auth_state", Runs::on_workers, {}, session, &Session::get_auth_state),
                  command("sign_in_with_token", Runs::on_workers, {"accessToken"}, session,
                          &Session::sign_in_with_token),
                  command("sign_out", Runs::on_workers, {}, session, &Session::sign_out),
                  command("start_google_signin", Runs::on_workers, {}, services, &sign_in_and_share),
                  command("cancel_google_signin", Runs::at_once, {}, services.google_sign_in,
                          &GoogleSignIn::cancel_google_signin),
                  command("verify_session", Runs::on_workers, {}, session, &Session::verify_session),
                  command("account_picture", Runs::on_workers, {},
                          [&](std::stop_token stop) {
                              return account_picture(backend, services.http, std::move(stop));
                          }),
                  command("memory_api", Runs::on_workers, {"method", "path", "body"},
                          in_the_users_name(backend, &memory_api)),
                  command("writing_api", Runs::on_workers, {"method", "path", "body"},
                          in_the_users_name(backend, &writing_api)),
              });
    table.add("backend",
              {
                  command("get_backend_url", Runs::at_once, {}, backend, &BackendClient::base_url),
                  command("set_backend_url", Runs::at_once, {"url"},
                          [](const std::string&) -> Result<> {
                              return fail("The Rudi Ruru server can't be changed in this version.");
                          }),
                  command("test_backend", Runs::on_workers, {}, backend, &backend_health),
                  command("get_mcp_servers", Runs::on_workers, {}, backend, &get_mcp_servers),
                  command("set_mcp_servers", Runs::in_order, {"json"}, backend, &set_mcp_servers),
                  command("update_feed_version", Runs::on_workers, {},
                          [&](std::stop_token stop) {
                              return update_feed_version(
                                  services.http, services.at_backend(ZIZO_UPDATE_MANIFEST), std::move(stop));
                          }),
                  command("analytics_track", Runs::at_once, {"name", "params"}, services.usage_events,
                          &UsageEvents::analytics_track),
              });
}

} // namespace zizo
