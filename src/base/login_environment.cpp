/*
 * Asks the login shell for its environment on a thread of its own and hands out references to the
 * result. The first get() starts the reading and waits for it within the patience; as long as no
 * reading has succeeded, callers receive our own environment. Both environments live in the object
 * and do not change once set, so a reference holds as long as the object does.
 */
#include "base/login_environment.h"

#include "base/files.h"
#include "base/process_tree.h"

#include <array>
#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace zizo {

namespace {

LoginEnvironment& of_this_user() {
    static LoginEnvironment environment(login_shell());
    return environment;
}

} // namespace

fs::path login_shell() {
    const auto can_run = [](const char* program) { return program && ::access(program, X_OK) == 0; };
    if (const char* chosen = ::getenv("SHELL"); can_run(chosen)) return chosen;
    passwd entry, *user = nullptr;
    std::array<char, 4096> texts;
    ::getpwuid_r(::getuid(), &entry, texts.data(), texts.size(), &user);
    // The user stays null when there is no entry or its texts do not fit the buffer; then /bin/sh
    // serves.
    return user && can_run(user->pw_shell) ? user->pw_shell : "/bin/sh";
}

LoginEnvironment::LoginEnvironment(fs::path shell, Milliseconds patience)
    : shell_(std::move(shell)), patience_(patience), ours_(our_environment()) {}

const Environment& LoginEnvironment::get(std::stop_token stop) {
    constexpr auto between_attempts = 1min;
    std::unique_lock held(lock_);
    const auto now = std::chrono::steady_clock::now();
    // The first call starts a reading at once, a later one only if the last has failed and began
    // over a minute ago. Assigning to reader_ joins the old thread, which cannot block here: it
    // has finished with the lock once is_reading_ is false.
    if (!known_ && !is_reading_ && (!reader_.joinable() || now - began_ > between_attempts)) {
        is_reading_ = true;
        began_ = now;
        reader_ = std::jthread([this](std::stop_token end) { read(std::move(end)); });
    }
    // The patience counts from the start of the reading, not from this call: with 5 s, a caller
    // who comes after 4 s waits for 1 s at most, and one after 6 s not at all.
    changed_.wait_until(held, std::move(stop), began_ + patience_, [&] { return !is_reading_; });
    return known_ ? *known_ : ours_;
}

bool LoginEnvironment::is_known() const {
    const std::lock_guard held(lock_);
    return known_.has_value();
}

void LoginEnvironment::read(std::stop_token stop) {
    constexpr auto longest = 5min; // some start-up files wait for a network
    // The shell runs without the lock, so get() and is_known() can answer meanwhile.
    auto environment = read_shell_environment(shell_, ours_, longest, std::move(stop));
    {
        const std::lock_guard held(lock_);
        if (environment) known_ = std::move(*environment);
        is_reading_ = false;
    }
    changed_.notify_all();
}

const Environment& login_environment(std::stop_token stop) { return of_this_user().get(std::move(stop)); }

bool is_login_environment_known() { return of_this_user().is_known(); }

Result<Environment> read_shell_environment(const fs::path& shell, const Environment& given,
                                           Milliseconds limit, std::stop_token stop) {
    // Many people extend their PATH in the file for interactive shells. These files may print something of
    // their own.
    const std::string begin = "zizo-" + new_tree_mark();
    // The mark tells where the output of the start-up files ends. Entries end with a null
    // character because values may contain line breaks.
    const ProcessSpec spec{.arguments = {shell, "-i", "-l", "-c", "printf " + begin + "; exec env -0"},
                           .whole_environment = given};
    const auto finished = TRY(run_process(spec, {.limit = limit, .keep_head = 8 << 20}, stop));
    const std::string& said = finished.output.head;
    const auto at = said.find(begin);
    if (!finished.succeeded() || at == std::string::npos)
        return fail("The login shell did not tell its environment");

    Environment environment;
    for (std::string_view rest = std::string_view(said).substr(at + begin.size()); !rest.empty();) {
        const auto end = std::min(rest.find('\0'), rest.size());
        const std::string_view entry = rest.substr(0, end);
        const auto equals = entry.find('=');
        // Only the first sign splits: A=b=c gives A the value b=c.
        if (equals != std::string_view::npos)
            environment.emplace(entry.substr(0, equals), entry.substr(equals + 1));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    for (const char* of_that_shell : {"_", "SHLVL", "PWD", "OLDPWD", tree_variable})
        environment.erase(of_that_shell);
    return environment;
}

} // namespace zizo
