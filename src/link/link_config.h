#pragma once

#include "base/files.h"
#include "base/record.h"
#include "platform/secrets.h"

#include <functional>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

struct LinkConfig {
    std::string pair_code; // "1A2B-3C4D-5E6F"
    bool accept_tasks = true;

    FIELDS(LinkConfig, pair_code, accept_tasks)
};

std::string new_pair_code();

// Kept in bridge.json. A change holds from now on, whether or not it can be saved. The first use may wait for
// the desktop's key ring: never from the window thread.
class LinkSettings {
public:
    LinkSettings(const std::optional<fs::path>& folder, Secrets& secrets);

    LinkConfig link_config_load();
    void change(const std::function<void(LinkConfig&)>& edit);
    bool link_accepts_tasks() { return link_config_load().accept_tasks; }
    bool is_pair_code(std::string_view typed); // in any letter case

private:
    LinkConfig& loaded();
    void link_config_save();

    StateFile<LinkConfig> file_;
    Secrets& secrets_;
    std::mutex lock_;
    std::optional<LinkConfig> config_; // with the code revealed
};

} // namespace zizo
