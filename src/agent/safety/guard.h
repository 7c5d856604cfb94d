#pragma once

#include "agent/safety/call_reading.h"
#include "agent/safety/commands/command_safety.h"
#include "agent/safety/commands/typed_lines.h"
#include "agent/safety/confirmations.h"
#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "platform/clipboard.h"
#include "platform/events.h"

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

// A refusal's sentence is what the model gets in place of the call's result. Its kind tells whether the user
// or a rule of his has said no, or the call can only not be made like this.
using GuardVerdict = Result<>;

// What others know of the files that a call changes.
struct AboutFiles {
    // Speaks against a call that no rule forbids: a reason to ask the user, or a refusal.
    std::function<Result<std::string>()> objection{};
    UndoesOwnWork undoes_own_work{};
};

// What keys write into a terminal: they may spell a command, or paste it.
std::string text_of_keys(const std::vector<std::string>& combos, Clipboard& clipboard);

// Whoever executes tool calls for a model asks here before each one.
class Guard {
public:
    // Tells in which folder a background job reads its input.
    using JobFolder = std::function<std::optional<std::string>(std::string_view job_id)>;

    Guard(const GuardSettings& settings, Confirmations& confirmations, Events& events,
          JobFolder job_folder = {})
        : settings_(settings), confirmations_(confirmations), events_(events),
          job_folder_(std::move(job_folder)) {}

    // Has to be known before anybody asks what the call does, if it types into a job.
    void find_place_of(const ToolCall& call) const;
    // May wait for the user and for hooks.
    GuardVerdict guard_check_call(const ToolCallContext& context, const ToolCall& call,
                                  const AboutFiles& files = {});
    // The same for a text that `type_text` is about to type into a terminal, where it is a command.
    GuardVerdict check_typed_command(const ToolCallContext& context, const std::string& text);
    // Of files that have come to lie where they act by themselves.
    Result<> ask_whether_to_keep(const ToolCallContext& context, const std::vector<std::string>& files);

private:
    // A call as it is judged. What is typed is judged together with what was typed before, and by itself.
    struct Judged {
        std::string tool; // as rules and questions name it
        ToolCall call;
    };
    static std::vector<Judged> all_in(const ToolCall& call);
    static std::vector<Judged> all_typed(const std::string& tool, const ToolCall& call,
                                         const std::string& text);

    TypedLines::State state_of_job(const std::string& job) const;
    void note_input(const ToolCall& call);
    GuardVerdict check(const GuardConfig& config, const ToolCallContext& context,
                       const std::vector<Judged>& all, const AboutFiles& files);
    void tell_of_lost_settings(const ToolCallContext& context);
    GuardVerdict ask_the_user(const ToolCallContext& context, const Judged& judged, std::string_view risk);

    const GuardSettings& settings_;
    Confirmations& confirmations_;
    Events& events_;
    const JobFolder job_folder_;
    std::atomic<bool> told_of_lost_settings_ = false;
    TypedLines jobs_, terminals_; // by job, and by run
};

} // namespace zizo
