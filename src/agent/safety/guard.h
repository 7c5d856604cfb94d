#pragma once

#include "agent/safety/call_subjects.h"
#include "agent/safety/confirmations.h"
#include "agent/safety/guard_settings.h"
#include "agent/tools/tool.h"
#include "platform/events.h"

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

// A refusal's sentence is what the model gets in place of the call's result.
using GuardVerdict = Result<>;

// Whoever executes tool calls for a model asks here before each one.
class Guard {
public:
    // Tells in which folder a background job was started.
    using JobFolder = std::function<std::optional<std::string>(std::string_view job_id)>;

    Guard(const GuardSettings& settings, Confirmations& confirmations, Events& events,
          JobFolder job_folder = {})
        : settings_(settings), confirmations_(confirmations), events_(events),
          job_folder_(std::move(job_folder)) {}

    // May wait for the user and for hooks.
    GuardVerdict guard_check_call(const ToolCallContext& context, const ToolCall& call, ToolOrigin origin);
    // The same for a text that `type_text` is about to type into a terminal, where it is a command.
    GuardVerdict check_typed_command(const ToolCallContext& context, const std::string& text);

private:
    // What a background job's shell remembers of what was typed into it.
    struct Typed {
        std::string unfinished_line, folder;
    };

    void tell_of_lost_settings(const ToolCallContext& context);
    ToolCall with_line_so_far(ToolCall call);
    void remember_typed(const ToolCall& call);
    GuardVerdict ask_the_user(const ToolCallContext& context, const ToolCall& call, std::string_view subject,
                              std::string_view risk);

    const GuardSettings& settings_;
    Confirmations& confirmations_;
    Events& events_;
    const JobFolder job_folder_;
    std::atomic<bool> told_of_lost_settings_ = false;
    std::mutex lock_;
    std::map<std::string, Typed, std::less<>> typed_; // by job
};

} // namespace zizo
