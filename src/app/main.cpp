#include "app/commands.h"
#include "app/own_backend.h"
#include "app/pages.h"
#include "app/start_up.h"
#include "app/window_table.h"
#include "base/log.h"
#include "base/process.h"
#include "base/program_folder.h"
#include "platform/notifications.h"
#include "platform/single_instance.h"

#include <cstdio>

using namespace zizo;

namespace {

// Without a home that can be written to, the program works and forgets. A full disk may hold all but the
// session's folder, which lies in memory.
Result<fs::path> state_folder() {
    const auto folder = app_data_dir();
    if (folder && is_there(*folder)) return *folder;
    const auto session = session_folder();
    if (auto temporary = private_temporary_folder("vedid-av"); temporary || !session) return temporary;
    const fs::path in_memory = *session / "vedid-av";
    TRY(make_private_folder(in_memory));
    return in_memory;
}

bool keeps_what_is_new(const fs::path& folder) {
    constexpr std::uintmax_t least = 4 * 1024 * 1024;
    std::error_code unknown;
    return folder == app_data_dir() && fs::space(folder, unknown).available >= least;
}

// Who starts it from a menu doesn't see what it logs.
int refuse_to_start(const std::string& sentence) {
    log("start", sentence);
    (void)desktop_notifications()->show("Zuze Vuvurar can't start", sentence);
    return 1;
}

} // namespace

int main(int argument_count, char** arguments) {
    if (argument_count == 2 && std::string_view(arguments[1]) == "--version") {
        std::puts("Zuze Vuvurar " ZIZO_VERSION);
        return 0;
    }
    if (desktop_screen()->monitors().empty())
        return refuse_to_start("There is no desktop to show a window on. DISPLAY has to name an X server.");
    const auto folder = state_folder();
    if (!folder) return refuse_to_start(folder.error().sentence);
    auto instance = SingleInstance::claim(session_folder().value_or(*folder));
    if (!instance) return refuse_to_start(instance.error().sentence);
    if (!*instance) return 0; // it runs already, and shows its window now
    auto own_backend = start_own_backend(*folder);

    const auto shell = Shell::create(argument_count, arguments,
                                     {.version = ZIZO_VERSION,
                                      .windows = window_table(),
                                      .asset = asset_lookup,
                                      .data_folder = *folder / "pages",
                                      .icon_png = asset_lookup("/brand/zizo-app.png").value_or("")});
    Services services(*shell, own_backend ? own_backend->url : ZIZO_BACKEND_URL);
    CommandTable table(services.workers,
                       [&](std::function<void()> work) { shell->on_window_thread(std::move(work)); });
    add_commands(table, services);

    if (own_backend && !own_backend->remark.empty()) shell->emit_to("main", "notice", own_backend->remark);
    if (!keeps_what_is_new(*folder)) {
        const std::string sentence =
            "Nothing new can be kept: the disk is full, or your home folder can't be written to.";
        log("start", sentence);
        shell->emit_to("main", "notice", sentence);
    }

    ShellHooks hooks = program_hooks(services, table, **instance);
    // By its path: an update may have put another program there, and taken our working folder away.
    hooks.start_again = [&, program = (program_folder() / "zizo").string()] {
        own_backend.reset();
        instance->reset();
        if (const auto started = start_detached(
                {.arguments = {program}, .folder = user_folder(UserFolder::home).value_or("/")});
            !started)
            log("start", program + ": " + started.error().sentence);
    };
    return shell->run(std::move(hooks));
}
