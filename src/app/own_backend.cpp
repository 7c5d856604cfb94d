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
    const auto read = backend->read(5s);
    if (!read) log("start", "the backend doesn't answer yet");
    const std::string said = read.value_or("");
    const std::size_t end = std::min(said.find('\n'), said.size());
    const auto port = read_json<std::uint16_t>(said.substr(0, end));
    return OwnBackend{std::move(*backend),
                      port ? fmt::format("http://127.0.0.1:{}", *port) : ZIZO_BACKEND_URL,
                      end < said.size() ? said.substr(end + 1) : ""};
}

} // namespace zizo
