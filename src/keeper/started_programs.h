// What a watched program starts is to be watched too, whatever environment it gets. Nothing here allocates or
// locks: it may run in a child that shares its parent's memory.
#pragma once

#pragma GCC visibility push(hidden)

namespace keeper {

// Some programs call the system by themselves, past any library: before one of those starts, what it may
// change is kept on suspicion.
void before_start(const char* program, char* const* words);
void before_start_by_name(const char* program, char* const* words); // which is looked for on the PATH

// The environment with what the library lives on, where that is missing.
class WatchedEnvironment {
public:
    explicit WatchedEnvironment(char* const* given);
    char* const* get() const { return all_; }

private:
    static constexpr int most = 500;
    char* const* all_;
    char* variables_[most + 8];
    char preloaded_[2048];
};

} // namespace keeper

#pragma GCC visibility pop
