#include "app/commands.h"
#include "base/program_folder.h"
#include "updates/updater.h"

namespace zizo {

void add_update_commands(CommandTable& table, Services& services) {
    const auto updater = std::make_shared<Updater>(
        services.http, Updater::Options{.identifier = ZIZO_IDENTIFIER,
                                        .version = ZIZO_VERSION,
                                        .manifest = services.at_backend(ZIZO_UPDATE_MANIFEST),
                                        .public_key = ZIZO_UPDATE_KEY,
                                        .folder = program_folder()});
    const auto install = [updater, &services](CallingWindow window, std::stop_token stop) {
        const auto tell = [&](const UpdateProgress& progress) {
            services.shell.emit_to(window.label, "update-progress", progress);
        };
        return updater->download_and_install(tell, std::move(stop));
    };
    table.add(
        "updates",
        {
            command("install_kind", Runs::on_workers, {}, [updater] { return updater->install_kind(); }),
            command("update_download_page", Runs::at_once, {},
                    [updater] { return updater->download_page(); }),
            command("plugin:updater|check", Runs::in_order, {},
                    [updater](std::stop_token stop) { return updater->check(std::move(stop)); }),
            command("plugin:updater|download_and_install", Runs::in_order, {}, install),
        });
}

} // namespace zizo
