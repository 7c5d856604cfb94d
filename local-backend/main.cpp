/*
 * Runs the local backend as a program of its own. main() first narrows the file rights and blocks
 * the end signals, then fills the options from the environment, starts the backend and sleeps
 * until SIGINT or SIGTERM. With --with-parent it also tells its port on standard output and ends
 * when standard input closes, by sending itself the same SIGTERM.
 */
#include "base/log.h"
#include "local-backend/local_backend.h"
#include "platform/folders.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <charconv>
#include <csignal>
#include <cstdio>
#include <thread>
#include <unistd.h>

namespace {

std::optional<std::filesystem::path> data_folder() {
    constexpr const char* name = "zuze-vuvurar-backend";
    const std::filesystem::path chosen =
        zizo::environment_variable("XDG_DATA_HOME"); // a relative one does not count
    if (chosen.is_absolute()) return chosen / name;
    const auto home = zizo::user_folder(zizo::UserFolder::home);
    return home ? std::optional(*home / ".local/share" / name) : std::nullopt;
}

// The installed program waits for this, and holds our input open as long as it lives.
void serve_the_parent(const zizo::LocalBackend& backend) {
    // The first line is the port, the rest the remark. Output to a pipe is buffered, so without
    // the flush the parent would keep waiting.
    std::printf("%u\n%s", unsigned{backend.port()}, backend.remark().c_str());
    std::fflush(stdout);
    std::thread([] {
        for (char byte; ::read(STDIN_FILENO, &byte, 1) > 0;)
            continue;
        ::kill(::getpid(), SIGTERM);
    }).detach();
}

} // namespace

// Runs until it is asked to end. docs/connect-a-model.md tells what the environment can name.
int main(int argument_count, char** arguments) {
    using namespace zizo;
    // Comes before any file is made: one asked for with 0644 gets 0600.
    umask(077);
    sigset_t end_signals;
    sigemptyset(&end_signals);
    sigaddset(&end_signals, SIGINT);
    sigaddset(&end_signals, SIGTERM);
    // Threads inherit the mask of the one that starts them, so this must come before
    // LocalBackend::start().
    pthread_sigmask(SIG_BLOCK, &end_signals, nullptr); // for all threads: only sigwait() takes them

    const auto folder = data_folder();
    if (!folder) {
        log("backend", "cannot start: there is no home folder");
        return 1;
    }
    LocalBackend::Options options;
    options.folder = *folder;
    options.version = ZIZO_VERSION;
    options.outside = OutsideServices::from_environment();
    if (const auto model = OutsideService::from_environment("MODEL"); !model.url.empty())
        options.model = Answers::Model{{model.url, model.key}, environment_variable("ZIZO_MODEL")};

    const std::string other_port = environment_variable("ZIZO_BACKEND_PORT");
    // For an empty text, no number or one above 65535, from_chars() leaves the port as it was:
    // "70000" keeps 47850.
    std::from_chars(other_port.data(), other_port.data() + other_port.size(), options.port);

    const auto port = options.port;
    const auto backend = LocalBackend::start(std::move(options));
    if (!backend) {
        log("backend",
            fmt::format("cannot answer at http://127.0.0.1:{}: {}", port, backend.error().sentence));
        return 1;
    }
    log("backend", fmt::format("answers at http://127.0.0.1:{}", backend->port()));
    if (argument_count > 1 && std::string_view(arguments[1]) == "--with-parent") serve_the_parent(*backend);
    int signal = 0;
    // A signal that came during the start is still pending and is taken at once. Returning then
    // destroys the backend, its server before its database.
    sigwait(&end_signals, &signal);
    return 0;
}
