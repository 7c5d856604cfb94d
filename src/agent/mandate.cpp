/*
 * Keeps the user's answers in the order he gave them and decides from them whether a planned
 * change goes against his word. was_answered(), was_answered_in_words() and begins() append
 * through add(), and refuses() reads the list from its newest end. One lock guards the answers,
 * the programs and the pending yes, as several threads share the object.
 */
#include "agent/mandate.h"

#include "base/encoding.h"
#include "base/file_names.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>

namespace zizo {

namespace {

using How = ChangedPath::How;

const std::vector<std::string> anywhere = {"/"};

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

void Mandate::was_answered(const std::string& what, bool allowed, const std::vector<ChangedPath>& at_stake) {
    const std::lock_guard held(lock_);
    if (allowed && std::ranges::all_of(answers_, &UserAnswer::allowed)) return; // nothing stands against it
    // One answer is stored for each kind of change: a yes that changes /a and deletes /b becomes
    // two, so that the deletion does not count for /a.
    std::map<How, std::vector<std::string>> paths;
    if (!allowed) paths[How::may_change] = {}; // also a no that names none is told
    for (const ChangedPath& changed : at_stake)
        paths[allowed ? changed.how : How::may_change].push_back(changed.path.string());
    for (auto& [how, those] : paths)
        add({what, allowed, std::move(those), how});
}

// His last word on each path counts. Where nobody can tell which he meant, it is any that would be replaced,
// moved or deleted, until he lets that happen to one.
bool Mandate::refuses(std::string_view what, const std::vector<ChangedPath>& at_stake) const {
    const std::lock_guard held(lock_);
    return std::ranges::any_of(at_stake, [&](const ChangedPath& changed) {
        const std::string path = changed.path.string();
        bool was_allowed_elsewhere = false;
        // The newest answer that applies decides. After a no to /d/ and a later yes to deleting
        // /d/a, /d/a passes, while /d/b still meets the no.
        for (const UserAnswer& answer : answers_ | std::views::reverse) {
            // A no to /d/a also refuses /d/ as a whole, since that would take the file along. A
            // yes to /d/a does not reach up to the folder in this way.
            const bool is_about_it = std::ranges::any_of(answer.paths, [&](const std::string& said) {
                return named_within_dir(path, said) ||
                       (!answer.allowed && path.ends_with('/') && named_within_dir(said, path));
            });
            if (answer.allowed) {
                // A yes of kind may_change is too vague to cover other actions; it counts just for
                // the same `what`.
                const bool goes_as_far = answer.how > How::may_change && answer.how >= changed.how;
                if (is_about_it && (goes_as_far || answer.what == what)) return false;
                // Going backwards, this has seen the yeses that came after a refusal of "/", and
                // those alone can lift it.
                was_allowed_elsewhere |= goes_as_far;
            } else if (answer.paths == anywhere ? changed.how > How::changed && !was_allowed_elsewhere
                                                : is_about_it) {
                return true;
            }
        }
        return false;
    });
}

bool Mandate::has_refusals() const {
    const std::lock_guard held(lock_);
    return !std::ranges::all_of(answers_, &UserAnswer::allowed);
}

void Mandate::was_answered_in_words(const std::string& question, std::optional<bool> allowed) {
    const std::lock_guard held(lock_);
    // Anything but a yes also withdraws an earlier yes that has not been used yet.
    has_yes_in_words_ = allowed == true;
    if (allowed == false) add({question, false, anywhere});
}

void Mandate::begins(const std::string& what, const std::vector<ChangedPath>& at_stake) {
    const std::lock_guard held(lock_);
    // The first action uses up the yes, even if it has nothing at stake.
    if (!std::exchange(has_yes_in_words_, false)) return;
    for (const ChangedPath& changed : at_stake)
        add({what, true, {}, changed.how});
}

void Mandate::go_on_from(std::vector<UserAnswer> earlier) {
    const std::lock_guard held(lock_);
    answers_ = std::move(earlier);
}

void Mandate::add(UserAnswer answer) {
    // An equal answer moves to the end, because refuses() goes by position. The caller holds
    // lock_, which cannot be taken twice.
    std::erase(answers_, answer);
    answers_.push_back(std::move(answer));
}

std::vector<UserAnswer> Mandate::answers() const {
    const std::lock_guard held(lock_);
    return answers_;
}

} // namespace zizo
