/*
 * Loads, cleans and saves the user's guard settings, and keeps others from changing them. A caller
 * takes text_of_file before a command and hands it to put_back afterwards, which undoes a change
 * unless the file holds what guard_set last left there. The lock and saved_last_ tie those two
 * together.
 */
#include "agent/safety/guard_settings.h"

#include "agent/state/paths.h"
#include "base/text.h"

namespace zizo {

GuardConfig GuardSettings::load_guard_config() const { return file_.get(); }

ShownGuardConfig GuardSettings::guard_get() const {
    ShownGuardConfig shown{file_.get()};
    if (file_.was_unreadable()) shown.unreadable_file = file_.path().string();
    return shown;
}

Result<GuardConfig> GuardSettings::guard_set(GuardConfig config) {
    // An unknown mode falls back to "standard" before saving, so the file never gets it from here.
    if (config.mode != "read_only" && config.mode != "approve") config.mode = "standard";
    for (auto* rules : {&config.deny, &config.allow})
        std::erase_if(*rules, is_blank);
    for (auto* hooks : {&config.pre_tool, &config.post_tool})
        std::erase_if(*hooks, [](const HookCfg& hook) { return is_blank(hook.command); });

    if (file_.path().empty()) return fail("No config directory available");
    const fs::path folder = file_.path().parent_path();
    if (!is_there(folder)) TRY(make_private_folder(folder));
    const std::lock_guard held(lock_);
    auto saved = file_.change([&](GuardConfig& current) { current = config; });
    // Read back from the file under the same lock, even after a failed save, so put_back compares
    // with what really lies there.
    saved_last_ = text_of_file();
    if (!saved) saved.error().sentence.insert(0, "Failed to save the guard settings: ");
    return saved;
}

std::optional<std::string> GuardSettings::text_of_file() const {
    const auto text = file_.path().empty() ? fail("") : read_file(file_.path());
    return text ? std::optional(*text) : std::nullopt;
}

bool GuardSettings::put_back(const std::optional<std::string>& before) const {
    const std::lock_guard held(lock_);
    const auto now = text_of_file();
    // Without the test of now, a deleted file would equal a saved_last_ that was never set, and
    // would not be restored.
    if (now == before || (now && now == saved_last_)) return false;
    std::error_code stays;
    // There was no file before, so undoing means removing the new one.
    if (!before) return fs::remove(file_.path(), stays);
    return replace_file(file_.path(), *before, Access::only_the_owner).has_value();
}

Result<> GuardSettings::may_be_written(const fs::path& file) const {
    static constexpr std::pair<const char*, const char*> never_written[] = {
        {"guard.json",
         "These are the user's safety settings: only they change them, in Settings -> Agent safety."},
        {"config.json", "These are the user's settings: only they change them, in Settings."}};
    std::error_code unknown;
    for (const auto& [name, refusal] : never_written) {
        const fs::path own = path().parent_path() / name;
        // Each path of a call is asked about, and few are called so.
        const bool may_be_it = !path().empty() && (file.filename() == name || fs::is_symlink(own, unknown));
        if (may_be_it && (file == own || file == real_path(own))) return fail(refusal, FailureKind::refused);
    }
    return {};
}

} // namespace zizo
