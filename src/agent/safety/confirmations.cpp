#include "agent/safety/confirmations.h"

#include "agent/progress.h"
#include "base/encoding.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

bool Confirmations::request_user_confirmation(std::string_view run_id, const Question& question,
                                              std::stop_token stop) {
    const std::string request_id = random_uuid();
    OneAnswer<bool> answer;
    {
        const std::lock_guard held(lock_);
        waiting_.emplace(request_id, answer.sender());
    }
    emit_progress_event(
        events_,
        {.source = std::string(run_id),
         .kind = "confirm",
         .message = hidden_characters_shown(question.message),
         .request_id = request_id,
         .tool = question.tool,
         .subject = hidden_characters_shown(question.subject),
         .folder = question.folder ? std::optional(hidden_characters_shown(*question.folder)) : std::nullopt,
         .risk = question.risk});
    const auto approved = answer.wait(patience_, std::move(stop));
    const std::lock_guard held(lock_);
    waiting_.erase(request_id);
    return approved.value_or(false);
}

bool Confirmations::agent_confirm(const std::string& request_id, bool approved) {
    const std::lock_guard held(lock_);
    const auto question = waiting_.find(request_id);
    return question != waiting_.end() && question->second.send(approved);
}

Result<> Confirmations::ensure_app_control_consent(const ToolCallContext& context,
                                                   std::string_view process_name, std::string_view label) {
    // A yes to one program without a name is none to the next: all that tells them apart is the title.
    const bool is_unknown = is_blank(process_name);
    const std::string program = is_unknown ? fmt::format("/{}", label) : lower_case(trim(process_name));
    if (context.consent.contains(program)) return {};
    if (is_unknown) process_name = "an unknown program";
    const std::string shown =
        is_blank(label) ? std::string(process_name) : fmt::format("{} ({})", label, process_name);
    const Question question{fmt::format("First action on \"{}\" this task - let Zizo control it?", shown),
                            "control_program", shown};
    if (!request_user_confirmation(context.run_id, question, context.stop))
        return fail(fmt::format("Denied: the user has not approved Zizo controlling \"{}\" for this task.",
                                process_name),
                    FailureKind::declined);
    context.consent.insert(program);
    return {};
}

} // namespace zizo
