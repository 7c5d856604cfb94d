#pragma once

#include "base/files.h"
#include "models/own/config.h"
#include "platform/secrets.h"

#include <functional>
#include <mutex>
#include <optional>

namespace zizo {

// kaggle_model.json, with its secrets protected. From any thread but the window's: the first use may have to
// wait for the key ring.
class ResearchSettings {
public:
    ResearchSettings(Secrets& secrets, const std::optional<fs::path>& folder);

    ResearchConfig kaggle_config_load() const;
    // Changes the settings as they are now, so that nobody saves a copy that has grown old. Nothing changes
    // when `edit` fails. What could not be saved holds as long as the program runs.
    Result<ResearchConfig> change(const std::function<Result<>(ResearchConfig&)>& edit);

private:
    const ResearchConfig& loaded() const; // with the lock held, as the next one
    Result<> save(ResearchConfig config);

    Secrets& secrets_;
    StateFile<ResearchConfig> file_;
    mutable std::mutex lock_;
    mutable std::optional<ResearchConfig> config_;
    // Secrets that the key ring would not reveal count as absent, and stay in the file until others are set.
    mutable ResearchConfig unrevealed_;
};

} // namespace zizo
