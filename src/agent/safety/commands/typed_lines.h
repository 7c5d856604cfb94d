#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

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
    void add(const std::string& shell, State before, std::string_view typed);

private:
    mutable std::mutex lock_;
    std::map<std::string, State> shells_;
};

} // namespace zizo
