#include "app/own_backend.h"

#include "base/json.h"
#include "base/log.h"
#include "base/program_folder.h"
#include "updates/installation.h"

#include <fmt/format.h>

namespace zizo {

std::optional<OwnBackend> start_own_backend(const fs::path& state_folder) {
    const fs::path program = program_folder() / "zizo-backend";
    if (!installation_in(program_folder()) || !is_there(program)) return std::nullopt;

    const fs::path its_log = state_folder / "backend.log";
    (void)replace_file(its_log, "", Access::only_the_owner, SafeFrom::crashes);
    auto backend = ChildProcess::start({.arguments = {program, "--with-parent"}},
                                       {.error = ChildProcess::Stream::file, .path = its_log});
    if (!backend) {
        log("start", program.string() + ": " + backend.error().sentence);
        return std::nullopt;
    }
    const auto said = backend->read(5s);
    if (!said) log("start", "the backend doesn't answer yet");
    const auto port = read_json<std::uint16_t>(said.value_or(""));
    return OwnBackend{std::move(*backend),
                      port ? fmt::format("http://127.0.0.1:{}", *port) : ZIZO_BACKEND_URL};
}

} // namespace zizo
