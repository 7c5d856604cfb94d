#pragma once

#include "base/cancellable_calls.h"
#include "models/own/own_model.h"

namespace zizo {

// The event "research-delta".
struct ResearchDelta {
    std::string id, kind, text; // kind: "status" of the wake-up, "reasoning" or "content"

    FIELDS(ResearchDelta, id, kind, text)
};

struct ResearchSummary {
    double seconds = 0;
    std::optional<std::int64_t> tokens{};
    std::uint64_t reasoning_chars = 0;
    bool thinking = false, cut_off = false;

    FIELDS(ResearchSummary, seconds, tokens, reasoning_chars, thinking, cut_off)
};

// A page's chats with the own model itself: the page keeps what was said, and gets the answer as it comes.
class DirectChats {
public:
    DirectChats(OwnModel& model, Events& events) : model_(model), events_(events) {}

    // Returns at once with what carries the chat out. From now on it can be cancelled.
    std::move_only_function<Result<ResearchSummary>(std::stop_token)>
    research_chat(const std::string& id, const std::vector<ChatMsg>& messages,
                  const std::optional<std::string>& system, std::optional<bool> thinking);
    void research_cancel(const std::string& id);

private:
    Result<ResearchSummary> answer(const std::string& id, std::span<const ChatMsg> messages,
                                   std::string_view system, std::optional<bool> thinking,
                                   std::stop_token stop);

    OwnModel& model_;
    Events& events_;
    CancellableCalls under_way_;
};

} // namespace zizo
