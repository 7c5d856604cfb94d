#pragma once

#include "base/files.h"
#include "base/record.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A command of the user's that runs before or after calls of a tool (agent/safety/hooks.h).
struct HookCfg {
    std::string tool = "*"; // names joined by "|", or "*"
    std::string command;
    std::uint64_t timeout_seconds = 0; // 0: the usual limit

    static constexpr auto fields() {
        return record(field("tool", &HookCfg::tool).or_default(), field("command", &HookCfg::command),
                      field("timeout_seconds", &HookCfg::timeout_seconds).or_default());
    }
};

// What the agent may do on this machine, as the user has set it.
struct GuardConfig {
    std::string mode = "standard"; // "read_only", "approve"; whatever else there is means "standard"
    std::vector<std::string> deny{}, allow{}; // rules (guard_rules.h)
    std::vector<HookCfg> pre_tool{}, post_tool{};
    bool unrestricted = false; // commands run without the rules of command_safety.h

    FIELDS_OR_DEFAULTS(GuardConfig, mode, deny, allow, pre_tool, post_tool, unrestricted)
};

// What the settings page is told.
struct ShownGuardConfig : GuardConfig {
    // The user's rules were there and could not be read, so the defaults hold in their place. Where they lie,
    // until others have been saved.
    std::optional<std::string> unreadable_file{};

    static constexpr auto fields() {
        return std::tuple_cat(
            GuardConfig::fields(),
            record(field("unreadable_file", &ShownGuardConfig::unreadable_file).left_out()));
    }
};

// Kept in guard.json, which is read once. From any thread.
class GuardSettings {
public:
    // No folder: the defaults hold, and nothing can be saved.
    explicit GuardSettings(const std::optional<fs::path>& folder) : file_(folder, "guard.json") {}

    GuardConfig load_guard_config() const;
    ShownGuardConfig guard_get() const;
    // Saved without what is blank or unknown in it; the next call of a tool goes by it.
    Result<GuardConfig> guard_set(GuardConfig config);

    const fs::path& path() const { return file_.path(); }
    // Fails with what the model is told when it wants to change these, or another file of our own: what they
    // say we go by, and start by it.
    Result<> may_be_written(const fs::path& file) const;
    // Around a command, which may come to write there unseen, and the next start would go by that. What the
    // user saves meanwhile, or has written there himself, stays. Gives whether something was put back.
    std::optional<std::string> text_of_file() const; // none: there is no file
    bool put_back(const std::optional<std::string>& before) const;

private:
    StateFile<GuardConfig> file_;
    mutable std::mutex lock_;
    std::optional<std::string> saved_last_; // by the user, since the start
};

} // namespace zizo
