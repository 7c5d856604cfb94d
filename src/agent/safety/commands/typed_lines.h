#pragma once

#include "agent/safety/commands/command_line.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

// What a shell remembers of what was typed into it: half a command may come now and the other half later, and
// a `cd` holds for what comes after it. From any thread.
class TypedLines {
public:
    struct State {
        std::string unfinished; // what it has not run yet
        std::filesystem::path folder;
    };

    std::optional<State> state_of(const std::string& shell) const; // none: nothing was typed
    // Read where the shell stood, and with what it had not run yet.
    void add(const std::string& shell, const ReadLine& typed, bool ends_the_line);

private:
    mutable std::mutex lock_;
    std::map<std::string, State> shells_;
};

} // namespace zizo
