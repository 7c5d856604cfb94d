#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <cstdint>
#include <mutex>
#include <vector>

namespace zizo {

// What programs were asked to do, and have not answered yet. From any thread.
class OpenActions {
public:
    explicit OpenActions(AccessibilityBus& bus) : bus_(bus) {}

    // The answers will come on that connection.
    void add(AccessibilityBus::Connection connection, std::vector<std::uint32_t> questions,
             const ElementReference& element);
    bool has_any_of(std::uint32_t process);

private:
    struct Action {
        AccessibilityBus::Connection connection;
        std::vector<std::uint32_t> questions;
        std::uint32_t process = 0;
    };
    static void take_answers(Action& action);

    AccessibilityBus& bus_;
    std::mutex lock_;
    std::vector<Action> actions_;
};

} // namespace zizo
