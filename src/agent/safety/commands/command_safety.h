#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// What a command line would do to the machine, judged before it runs. `folder` is where it would run.
namespace zizo {

// "disk format" and the like: what no tool does by itself. None for all else.
std::optional<std::string> destructive_command_kind(std::string_view command,
                                                    const std::filesystem::path& folder);

struct CommandVerdict {
    enum class Decision { allow, ask, refuse };
    Decision decision = Decision::allow;
    std::string text{}; // ask: the reason, for the user; refuse: the whole answer, for the model
};

CommandVerdict risky_command_reason(bool unrestricted, std::string_view command,
                                    const std::filesystem::path& folder);

} // namespace zizo
