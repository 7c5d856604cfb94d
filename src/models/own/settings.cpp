#include "models/own/settings.h"

namespace zizo {

ResearchSettings::ResearchSettings(Secrets& secrets, const std::optional<fs::path>& folder)
    : secrets_(secrets), file_(folder, "kaggle_model.json") {}

ResearchConfig ResearchSettings::kaggle_config_load() const {
    const std::lock_guard held(lock_);
    return loaded();
}

Result<ResearchConfig> ResearchSettings::change(const std::function<Result<>(ResearchConfig&)>& edit) {
    const std::lock_guard held(lock_);
    ResearchConfig changed = loaded();
    TRY(edit(changed));
    config_ = changed;
    const auto saved = save(changed);
    if (saved) return changed;
    return fail(file_.path().empty() ? saved.error().sentence
                                     : "Could not save the settings: " + saved.error().sentence);
}

const ResearchConfig& ResearchSettings::loaded() const {
    if (config_) return *config_;
    ResearchConfig& config = config_.emplace(file_.get());
    for (const auto secret : research_secrets) {
        if ((config.*secret).empty()) continue;
        const auto plain = secrets_.reveal(config.*secret);
        if (!plain) unrevealed_.*secret = config.*secret;
        config.*secret = plain.value_or("");
    }
    return config;
}

Result<> ResearchSettings::save(ResearchConfig config) {
    for (const auto secret : research_secrets) {
        if ((config.*secret).empty()) {
            config.*secret = unrevealed_.*secret;
        } else {
            config.*secret = TRY(secrets_.protect(config.*secret));
            (unrevealed_.*secret).clear();
        }
    }
    TRY(file_.change([&](ResearchConfig& stored) { stored = std::move(config); }));
    return {};
}

} // namespace zizo
