#pragma once

#include "agent/origins.h"
#include "agent/tool.h"

#include <optional>
#include <string>
#include <vector>

namespace zizo {

// Stands around each call and notes for the task what strangers have sent with it: files, and words.
class ArrivalWatch {
public:
    ArrivalWatch(const ToolCallContext& context, const ToolCall& call); // right before it
    void call_ended() const;

private:
    std::optional<Arrival> arrival() const;
    void know_by_number() const;
    void note_secrets() const;
    void note_files(const std::vector<std::string>& written) const;

    const ToolCallContext& context_;
    const ToolCall& call_;
    const std::int64_t begin_ = begin_of_arrivals();
    const bool goes_on_; // behind the end of the call
    const std::vector<std::string> names_;
    const std::optional<Arrival> arrival_; // what it is from may be gone when it has ended
};

} // namespace zizo
