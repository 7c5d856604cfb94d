#include "agent/safety/commands/typed_lines.h"

#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/shell_line.h"

namespace zizo {

std::optional<TypedLines::State> TypedLines::state_of(const std::string& shell) const {
    const std::lock_guard held(lock_);
    const auto found = shells_.find(shell);
    return found == shells_.end() ? std::nullopt : std::optional(found->second);
}

void TypedLines::add(const std::string& shell, State state, std::string_view typed) {
    // A quote that stays open for so long was typed into something else than a shell.
    constexpr std::size_t longest_quote = 64 * 1024;
    state.unfinished += typed;
    if (const std::size_t end = state.unfinished.rfind('\n'); end != std::string::npos) {
        const std::string_view lines = std::string_view(state.unfinished).substr(0, end);
        if (lines.size() > longest_quote || !is_unfinished(lines)) {
            state.folder = read_command_line(lines, state.folder).folder;
            state.unfinished.erase(0, end + 1);
        }
    }
    const std::lock_guard held(lock_);
    shells_[shell] = std::move(state);
}

} // namespace zizo
