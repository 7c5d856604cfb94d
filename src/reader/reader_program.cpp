#include "reader/reader_program.h"

#include "reader/confinement.h"
#include "workspace/documents/documents.h"

#include <cstdio>
#include <malloc.h>

namespace zizo {

namespace {

// Asking the system for fresh memory is a third of the time that a large sheet takes. Huge pages are no
// remedy: on a virtual machine that was idle they double it.
void keep_freed_memory() {
    constexpr int large = 32 * 1024 * 1024;
    ::mallopt(M_MMAP_THRESHOLD, large);
    ::mallopt(M_TRIM_THRESHOLD, 4 * large);
}

} // namespace

int run_reader(int count, char** arguments, ReadDocument read) {
    if (count < 3) return 2;
    std::set_terminate([] { std::_Exit(2); }); // a lack of memory is no crash to tell the desktop of
    if (const auto confined = confine_this_process(); !confined)
        std::fprintf(stderr, "%s%s\n", not_confined, confined.error().sentence.c_str());
    keep_freed_memory();
    const std::optional<std::string> sheet =
        count > 3 ? std::optional<std::string>(arguments[3]) : std::nullopt;
    const auto found = read(arguments[1], arguments[2], sheet);
    const std::string& said = found ? *found : found.error().sentence;
    const bool written =
        std::fwrite(said.data(), 1, said.size(), stdout) == said.size() && std::fflush(stdout) == 0;
    std::_Exit(!written ? 2 : found ? 0 : 1); // the memory goes faster without being given back
}

} // namespace zizo
