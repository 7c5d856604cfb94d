#pragma once

#include "base/result.h"

#include <filesystem>
#include <functional>
#include <memory>

namespace zizo {

// The program runs once for each user. The first start holds this until its end; how it ended does not matter
// to the next start.
class SingleInstance {
public:
    // Null: the program runs already. It was told of this start and does what is to be done. Fails when it
    // does not answer.
    static Result<std::unique_ptr<SingleInstance>> claim(const std::filesystem::path& folder);

    ~SingleInstance();
    // On a thread of its own, once for each later start. Starts that came before are told now.
    void on_second_start(std::function<void()> started);
    // This program is about to end: a later start waits for that and then takes its place.
    void step_down();

private:
    SingleInstance();
    struct Claim;
    std::unique_ptr<Claim> claim_;
};

// Where the programs of a user's session find each other: $XDG_RUNTIME_DIR, if it is the user's alone.
std::optional<std::filesystem::path> session_folder();

} // namespace zizo
