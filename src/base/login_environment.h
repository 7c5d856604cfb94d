#pragma once

#include "base/process.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

namespace zizo {

// What the user's programs see in a terminal, as the login shell tells it. A slow shell keeps nobody waiting
// for long: until it has answered, what we were started with serves.
class LoginEnvironment {
public:
    explicit LoginEnvironment(std::filesystem::path shell, Milliseconds patience = 5s);

    const Environment& get(std::stop_token stop = {}); // either stays as it is
    bool is_known() const;

private:
    void read(std::stop_token stop);

    const std::filesystem::path shell_;
    const Milliseconds patience_;
    const Environment ours_;
    mutable std::mutex lock_;
    std::condition_variable_any changed_;
    std::optional<Environment> known_; // set once
    bool is_reading_ = false;
    std::chrono::steady_clock::time_point began_{};
    std::jthread reader_;
};

std::filesystem::path login_shell();

// That of this user, read once for the whole program.
const Environment& login_environment(std::stop_token stop = {});
bool is_login_environment_known();

// What `shell` makes of `given`.
Result<Environment> read_shell_environment(const std::filesystem::path& shell, const Environment& given,
                                           Milliseconds limit, std::stop_token stop = {});

} // namespace zizo
