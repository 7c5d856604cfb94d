#pragma once

#include "agent/state/keeper.h"
#include "base/files.h"

#include <functional>
#include <string>
#include <vector>

namespace zizo {

// What lies where nobody keeps anything, such as "/tmp". What tasks have moved there from elsewhere is none
// of that: it is the user's as before.
class ThrowAway {
public:
    explicit ThrowAway(fs::path list) : moved_there_(std::move(list), SafeFrom::crashes) {}

    // Whether a path is such, for as many of them as one call has: each folder is followed once.
    std::function<bool(const fs::path&)> test() const;
    void call_ended(const FileChanges& changes);

private:
    StateFile<std::vector<std::string>> moved_there_; // percent-encoded
};

} // namespace zizo
