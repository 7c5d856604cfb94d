#include "app/commands.h"
#include "app/pages.h"
#include "app/start_up.h"
#include "app/window_table.h"
#include "base/log.h"
#include "base/process.h"
#include "platform/single_instance.h"

using namespace zizo;

namespace {

// Without a home that can be written to, the program works and forgets.
Result<fs::path> state_folder() {
    const auto folder = app_data_dir();
    if (folder && is_there(*folder)) return *folder;
    return private_temporary_folder("vedid-av");
}

int refuse_to_start(std::string_view sentence) {
    log("start", sentence);
    return 1;
}

} // namespace

int main(int argument_count, char** arguments) {
    if (desktop_screen()->monitors().empty())
        return refuse_to_start("There is no desktop to show a window on. DISPLAY has to name an X server.");
    const auto folder = state_folder();
    if (!folder) return refuse_to_start(folder.error().sentence);
    auto instance = SingleInstance::claim(session_folder().value_or(*folder));
    if (!instance) return refuse_to_start(instance.error().sentence);
    if (!*instance) return 0; // it runs already, and shows its window now

    const auto shell = Shell::create(argument_count, arguments,
                                     {.version = ZIZO_VERSION,
                                      .windows = window_table(),
                                      .asset = asset_lookup,
                                      .data_folder = *folder / "pages",
                                      .icon_png = asset_lookup("/brand/zizo-app.png").value_or("")});
    Services services(*shell);
    CommandTable table(services.workers,
                       [&](std::function<void()> work) { shell->on_window_thread(std::move(work)); });
    add_commands(table, services);

    ShellHooks hooks = program_hooks(services, table, **instance);
    // By its path: an update may have put another program there.
    hooks.start_again = [&instance, program = fs::read_symlink("/proc/self/exe").string()] {
        instance->reset();
        if (const auto started = start_detached({.arguments = {program}}); !started)
            log("start", program + ": " + started.error().sentence);
    };
    return shell->run(std::move(hooks));
}
