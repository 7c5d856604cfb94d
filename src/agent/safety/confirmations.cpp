/*
 * Puts questions to the user and blocks the asking thread until an answer, a stop or the end of
 * its patience. Each question waits in a shared map under a random id, where agent_confirm finds
 * it by that id and answer_in_words by its run, so both must come from other threads. What the run
 * has to remember of an answer is added by ask, and the consent for programs is built on top of
 * that.
 */
#include "agent/safety/confirmations.h"

#include "agent/progress.h"
#include "agent/state/registries.h"
#include "base/encoding.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/desktop_state.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr const char *answered_in_words =
                         "Not performed: the user answered in words, which come with your next step.",
                     *do_what_they_say = "Do what they say.";

} // namespace

Result<> Confirmations::request_user_confirmation(std::string_view run_id, const Question& question,
                                                  Failure if_no, std::stop_token stop) {
    const std::string request_id = random_uuid();
    const auto shown = [](const std::optional<std::string>& text) {
        return text.transform(hidden_characters_shown);
    };
    OneAnswer<Answer> answer;
    {
        const std::lock_guard held(lock_);
        // Stands in the map before the event goes out, so that even an instant answer finds it.
        // The lock is let go before the wait, or no answer could get in.
        waiting_.emplace(request_id, Waiting{std::string(run_id), answer.sender()});
    }
    emit_progress_event(events_, {.source = std::string(run_id),
                                  .kind = "confirm",
                                  .message = hidden_characters_shown(question.message),
                                  .request_id = request_id,
                                  .tool = question.tool,
                                  .subject = hidden_characters_shown(question.subject),
                                  .folder = shown(question.folder),
                                  .risk = question.risk,
                                  .risky_part = shown(question.risky_part),
                                  .change = shown(question.change)});
    const Answer given = answer.wait(patience_, std::move(stop)).value_or(Answer::no);
    {
        const std::lock_guard held(lock_);
        waiting_.erase(request_id);
    }
    if (given == Answer::yes) return {};
    if (given == Answer::in_words) return fail(answered_in_words, do_what_they_say, FailureKind::answered);
    // A no is marked as declined whatever kind if_no came with, so that callers can tell it from
    // an answer in words.
    if_no.kind = FailureKind::declined;
    return std::unexpected(std::move(if_no));
}

Result<> Confirmations::ask(const ToolCallContext& context, const Question& question, Failure if_no) {
    Result<> answer;
    const auto done = context.turn->without_input([&] {
        return answer = request_user_confirmation(context.run_id, question, std::move(if_no), context.stop);
    });
    if (context.stop.stop_requested()) return answer; // it has ended with the run
    // His words are no no, but no yes either: what was shown as a call stays asked about.
    const bool is_in_words = !answer && answer.error().kind == FailureKind::answered;
    // A yes clears the flag, a no sets it, and an answer in words leaves it as it was.
    if (context.needs_a_yes && !is_in_words) *context.needs_a_yes = !answer;
    const std::string what = fmt::format("{}: {}", question.tool, question.subject);
    // For a call, an answer in words is recorded as not allowed. For the model's own question it
    // is recorded as neither yes nor no, by an empty optional.
    if (question.tool != "request_confirmation")
        context.mandate->was_answered(what, answer.has_value(), question.at_stake);
    else
        context.mandate->was_answered_in_words(what, is_in_words ? std::nullopt
                                                                 : std::optional(answer.has_value()));
    return done;
}

// The id is gone from the map once the wait has ended; an answer that comes later is dropped and
// gives false.
bool Confirmations::agent_confirm(const std::string& request_id, bool approved) {
    const std::lock_guard held(lock_);
    const auto question = waiting_.find(request_id);
    return question != waiting_.end() && question->second.answer.send(approved ? Answer::yes : Answer::no);
}

// Reaches the questions of the run's helpers too, whose ids begin with the prefix from helpers_of.
void Confirmations::answer_in_words(std::string_view run_id) {
    const std::string helpers = helpers_of(run_id);
    const std::lock_guard held(lock_);
    for (auto& [id, question] : waiting_)
        if (question.run_id == run_id || question.run_id.starts_with(helpers))
            question.answer.send(Answer::in_words);
}

Result<> Confirmations::ensure_app_control_consent(const ToolCallContext& context,
                                                   std::string_view process_name, std::string_view label) {
    // A yes to one program without a name is none to the next: all that tells them apart is the title.
    const bool is_unknown = is_blank(process_name);
    // The slash marks a title: a nameless window "Editor" gets the key "/Editor", a process "
    // Editor " the key "editor", so a yes to one does not hold for the other.
    const std::string program = is_unknown ? fmt::format("/{}", label) : lower_case(trim(process_name));
    if (context.mandate->may_control(program)) return {};
    if (is_unknown) process_name = "an unknown program";
    const std::string shown =
        is_blank(label) ? std::string(process_name) : fmt::format("{} ({})", label, process_name);
    const Question question{fmt::format("First action on \"{}\" this task - let Zizo control it?", shown),
                            "control_program", shown};
    // TRY returns here on anything but a yes, so control is only granted after one.
    TRY(ask(context, question,
            {fmt::format("Denied: the user has not approved Zizo controlling \"{}\" for this task.",
                         process_name)}));
    context.mandate->let_control(program);
    return {};
}

} // namespace zizo
