/*
 * Keeps for each shell the text that it has not run yet and the folder it stands in, so that a
 * command typed in pieces is read as a whole.
 */
#include "agent/safety/commands/typed_lines.h"

namespace zizo {

namespace {

// A quote that stays open for so long was typed into something else than a shell.
constexpr std::size_t longest_quote = 64 * 1024;

bool runs_now(const ReadLine& lines) {
    return lines.text().size() > longest_quote || !lines.written().is_unfinished;
}

} // namespace

std::optional<TypedLines::State> TypedLines::state_of(const std::string& shell) const {
    const std::lock_guard held(lock_);
    const auto found = shells_.find(shell);
    return found == shells_.end() ? std::nullopt : std::optional(found->second);
}

void TypedLines::add(const std::string& shell, const ReadLine& typed, bool ends_the_line) {
    State state{typed.text(), typed.folder()};
    if (ends_the_line) {
        state = runs_now(typed) ? State{"", typed.runs().folder} : State{typed.text() + "\n", typed.folder()};
    } else if (const std::size_t end = typed.text().rfind('\n'); end != std::string::npos) {
        // Of "cd a\nls" without Enter, "cd a" has run and "ls" still waits, now in folder a. If
        // the earlier lines are unfinished, all of it stays.
        const ReadLine lines(typed.text().substr(0, end), typed.folder());
        if (runs_now(lines)) state = {typed.text().substr(end + 1), lines.runs().folder};
    }
    const std::lock_guard held(lock_);
    shells_[shell] = std::move(state);
}

} // namespace zizo
