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
    if (config.mode != "read_only" && config.mode != "approve") config.mode = "standard";
    for (auto* rules : {&config.deny, &config.allow})
        std::erase_if(*rules, is_blank);
    for (auto* hooks : {&config.pre_tool, &config.post_tool})
        std::erase_if(*hooks, [](const HookCfg& hook) { return is_blank(hook.command); });

    if (file_.path().empty()) return fail("No config directory available");
    const fs::path folder = file_.path().parent_path();
    if (!is_there(folder)) TRY(make_private_folder(folder));
    auto saved = file_.change([&](GuardConfig& current) { current = config; });
    if (!saved) saved.error().sentence.insert(0, "Failed to save the guard settings: ");
    return saved;
}

Result<> GuardSettings::may_be_written(const fs::path& file) const {
    const fs::path own = path(), others = own.parent_path() / "config.json";
    const auto is = [&](const fs::path& settings) { return file == settings || file == real_path(settings); };
    if (own.empty() || (!is(own) && !is(others))) return {};
    return fail(
        is(own) ? "These are the user's safety settings: only they change them, in Settings -> Agent safety."
                : "These are the user's settings: only they change them, in Settings.",
        FailureKind::refused);
}

} // namespace zizo
