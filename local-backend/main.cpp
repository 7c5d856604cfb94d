#include "base/log.h"
#include "local-backend/local_backend.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdlib>

namespace {

std::string variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

std::filesystem::path data_folder() {
    const std::filesystem::path chosen = variable("XDG_DATA_HOME"); // a relative one does not count
    return (chosen.is_absolute() ? chosen : std::filesystem::path(variable("HOME")) / ".local/share") /
           "zuze-vuvurar-backend";
}

} // namespace

// Runs until it is asked to end. docs/connect-a-model.md tells what the environment can name.
int main() {
    using namespace zizo;
    umask(077);
    sigset_t end_signals;
    sigemptyset(&end_signals);
    sigaddset(&end_signals, SIGINT);
    sigaddset(&end_signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &end_signals, nullptr); // for all threads: only sigwait() takes them

    LocalBackend::Options options;
    options.folder = data_folder();
    options.version = ZIZO_VERSION;
    options.outside = OutsideServices::from_environment();
    if (const std::string url = variable("ZIZO_MODEL_URL"); !url.empty())
        options.model = Answers::Model{{url, variable("ZIZO_MODEL_KEY")}, variable("ZIZO_MODEL")};

    const auto backend = LocalBackend::start(std::move(options));
    if (!backend) {
        log("backend", "cannot start: " + backend.error().sentence);
        return 1;
    }
    log("backend", fmt::format("answers at http://127.0.0.1:{}", backend->port()));
    int signal = 0;
    sigwait(&end_signals, &signal);
    return 0;
}
