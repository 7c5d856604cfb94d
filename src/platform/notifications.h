#pragma once

#include "base/result.h"

#include <memory>
#include <stop_token>
#include <string>

namespace zizo {

// Short notes that the desktop shows in a corner. From any thread; a mute one costs two seconds.
class Notifications {
public:
    virtual ~Notifications() = default;
    virtual Result<> show(const std::string& title, const std::string& message,
                          std::stop_token stop = {}) = 0;
};

std::unique_ptr<Notifications> desktop_notifications();

} // namespace zizo
