#include "agent/mandate.h"

#include "base/encoding.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace zizo {

namespace {

// Both may end in "/".
bool lies_in(std::string_view path, std::string_view folder) {
    if (folder.ends_with('/')) folder.remove_suffix(1);
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

} // namespace

Mandate::Mandate() : Mandate(random_uuid()) {}
Mandate::Mandate(std::string id, std::vector<UserAnswer> answers, KnownOrigins known)
    : id(std::move(id)), origins(std::move(known)), answers_(std::move(answers)) {}

bool Mandate::may_control(std::string_view program) const {
    const std::lock_guard held(lock_);
    return programs_.contains(program);
}

void Mandate::let_control(std::string program) {
    const std::lock_guard held(lock_);
    programs_.insert(std::move(program));
}

void Mandate::was_answered(UserAnswer answer) {
    if (answer.allowed && !refuses(answer.paths)) return; // nothing stands against it
    const std::lock_guard held(lock_);
    if (std::ranges::find(answers_, answer) == answers_.end()) answers_.push_back(std::move(answer));
}

// His last word on each path counts.
bool Mandate::refuses(const std::vector<std::string>& paths) const {
    const std::lock_guard held(lock_);
    return std::ranges::any_of(paths, [&](const std::string& path) {
        const auto is_about_it = [&](const UserAnswer& answer) {
            return std::ranges::any_of(answer.paths, [&](const std::string& said) {
                return lies_in(path, said) || (!answer.allowed && path.ends_with('/') && lies_in(said, path));
            });
        };
        const auto newest_first = answers_ | std::views::reverse;
        const auto last_word = std::ranges::find_if(newest_first, is_about_it);
        return last_word != newest_first.end() && !last_word->allowed;
    });
}

bool Mandate::has_refusals() const {
    const std::lock_guard held(lock_);
    return !std::ranges::all_of(answers_, &UserAnswer::allowed);
}

void Mandate::take_refusals_of(const std::vector<UserAnswer>& earlier) {
    const Mandate before("", earlier);
    for (const UserAnswer& answer : earlier)
        if (!answer.allowed && before.refuses(answer.paths)) was_answered(answer);
}

std::vector<UserAnswer> Mandate::answers() const {
    const std::lock_guard held(lock_);
    return answers_;
}

} // namespace zizo
