#pragma once

#include "platform/linux/atspi/program_window.h"

#include <chrono>
#include <map>
#include <mutex>
#include <vector>

namespace zizo {

// A browser begins to describe its page when it is first asked. Where a program only has room for one, it may
// stay empty for good. From any thread.
class PagesToCome {
public:
    bool may_come(const std::vector<ElementReference>& empty_ones);

private:
    std::mutex lock_;
    std::map<ElementReference, std::chrono::steady_clock::time_point> first_asked_;
};

// The elements of a window that a question is after. `program` is the way to the window's program, `bus` that
// to all others: the same, or a longer one.
std::vector<AccessibleNode> read_elements(BusConversation& bus, BusConversation& program,
                                          const ProgramWindow& window,
                                          const Accessibility::Question& question, PagesToCome& pages);

} // namespace zizo
