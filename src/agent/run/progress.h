#pragma once

#include "base/record.h"
#include "platform/events.h"

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// One line of the live feed of a run: the event "agent-progress".
struct AgentProgress {
    std::string source, kind, message;     // source: the run's id
    std::optional<std::string> request_id; // of a question that waits for agent_confirm

    static constexpr auto fields() {
        return record(field("source", &AgentProgress::source), field("kind", &AgentProgress::kind),
                      field("message", &AgentProgress::message),
                      field("request_id", &AgentProgress::request_id).left_out());
    }
};

void emit_progress_event(Events& events, const AgentProgress& progress);
// Masks what looks like a credential first.
void emit_agent_progress(Events& events, std::string_view source, std::string_view kind,
                         std::string_view message);
std::string redact_secrets(std::string_view text);

} // namespace zizo
