#include "platform/external_programs.h"

#include "base/process.h"

namespace zizo {

Result<> open_externally(const std::string& address_or_path) {
    const auto nothing = ChildProcess::Stream::nothing;
    auto opener =
        ChildProcess::start({.arguments = {"xdg-open", address_or_path}}, {nothing, nothing, nothing});
    if (!opener) return fail("No program can be opened here: xdg-open is not installed.");
    // Where there is no desktop to hand it to, the opener stays as long as the program that it found.
    const auto exit_code = opener->wait(3s);
    if (exit_code.value_or(0) != 0) return fail("There is no program here that opens " + address_or_path);
    opener->let_go();
    return {};
}

} // namespace zizo
