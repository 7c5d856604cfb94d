/*
 * Keeps the bridge's settings in memory from their first use on, with the pair code readable there
 * and protected in the file. Public calls take the lock and then go through loaded(), so an edit
 * given to change() must not call back into the settings: the mutex is not recursive.
 */
#include "link/link_config.h"

#include "base/encoding.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

std::string new_pair_code() {
    // Two random bytes give four hex digits. Upper case, since is_pair_code() raises what was
    // typed before it compares.
    const auto group = [] { return upper_case(hex_encode(random_bytes(2))); };
    return fmt::format("{}-{}-{}", group(), group(), group());
}

LinkSettings::LinkSettings(const std::optional<fs::path>& folder, Secrets& secrets)
    : file_(folder, "bridge.json"), secrets_(secrets) {}

LinkConfig LinkSettings::link_config_load() {
    const std::lock_guard held(lock_);
    return loaded();
}

void LinkSettings::change(const std::function<void(LinkConfig&)>& edit) {
    const std::lock_guard held(lock_);
    edit(loaded());
    link_config_save();
}

bool LinkSettings::is_pair_code(std::string_view typed) {
    return !is_blank(typed) && equal_in_constant_time(upper_case(trim(typed)), link_config_load().pair_code);
}

LinkConfig& LinkSettings::loaded() {
    if (config_) return *config_;
    config_ = file_.get();
    const auto code = secrets_.reveal(config_->pair_code);
    if (!code) {
        config_->pair_code = new_pair_code(); // the file stays: the key ring may be open at the next start
    } else if (is_blank(*code)) {
        config_ = {.pair_code = new_pair_code()};
        link_config_save();
    } else {
        config_->pair_code = *code;
    }
    return *config_;
}

void LinkSettings::link_config_save() {
    const auto code = secrets_.protect(config_->pair_code);
    // Without a protected code nothing is written, accept_tasks included, and the change lives in
    // memory alone.
    if (code) (void)file_.change([&](LinkConfig& stored) { stored = {*code, config_->accept_tasks}; });
}

} // namespace zizo
