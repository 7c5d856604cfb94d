#include "app/commands.h"
#include "app/pages.h"
#include "app/start_up.h"
#include "app/window_table.h"
#include "base/log.h"
#include "platform/single_instance.h"

using namespace zizo;

int main(int argument_count, char** arguments) {
    const fs::path state_folder = app_data_dir().value_or(temporary_folder());
    const auto instance = SingleInstance::claim(session_folder().value_or(state_folder));
    if (!instance) {
        log("start", instance.error().sentence);
        return 1;
    }
    if (!*instance) return 0;

    const auto shell = Shell::create(argument_count, arguments,
                                     {.version = ZIZO_VERSION,
                                      .windows = window_table(),
                                      .asset = asset_lookup,
                                      .data_folder = state_folder / "pages"});
    Services services(*shell);
    CommandTable table(services.workers,
                       [&](std::function<void()> work) { shell->on_window_thread(std::move(work)); });
    add_commands(table, services);
    return shell->run(program_hooks(services, table, **instance));
}
