/*
 * Answers one request for help during a meeting, or saves its notes. meeting_assist_run() finds
 * the action in a table, builds a question from the transcript, the user's profile and, where
 * asked for, the screen, and adds what memory and the web give. The model's answer goes back to
 * the caller, often in pieces by events first, and most actions also leave a card in the meeting's
 * record. The same record serves from start to end, so an answer lands in the meeting whose words
 * it was given.
 */
#include "meeting/assist/assist.h"

#include "backend/agent_model.h"
#include "backend/history.h"
#include "base/log.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/screenshots.h"
#include "meeting/assist/web_lookup.h"
#include "meeting/model_question.h"
#include "meeting/prompts.h"

#include <fmt/format.h>

#include <algorithm>
#include <future>

namespace zizo {

namespace {

namespace prompts = meeting_prompts;

// needs_last_words has the meeting flushed before the transcript is read, is_kept puts the answer
// among the record's cards, and transcript_bytes limits how much of the transcript's end is sent.
struct AssistAction {
    std::string_view name, request;
    std::optional<std::uint32_t> thinking_budget{};
    bool checks_web = false, needs_last_words = true, is_kept = true;
    std::size_t transcript_bytes = 12'000;
};

// The code below compares some of these names: "ask", "suggest", "screen" and "practice_question".
// Renaming one here alone would silently turn off its special treatment.
constexpr AssistAction actions[] = {
    {.name = "ask", .request = prompts::ask, .thinking_budget = 384, .checks_web = true},
    {.name = "suggest", .request = prompts::suggest, .thinking_budget = 384, .checks_web = true},
    {.name = "assist", .request = prompts::assist, .thinking_budget = 384, .checks_web = true},
    {.name = "screen", .request = prompts::screen, .thinking_budget = 1024},
    {.name = "followups", .request = prompts::followups},
    {.name = "notes", .request = prompts::notes, .transcript_bytes = 60'000},
    {.name = "summary", .request = prompts::summary},
    {.name = "insights", .request = prompts::insights, .needs_last_words = false, .is_kept = false},
    {.name = "explain", .request = prompts::explain},
    {.name = "practice_question", .request = prompts::practice_question, .needs_last_words = false},
    {.name = "practice_feedback", .request = prompts::practice_feedback},
};

// The question has to come trimmed, since only an empty one counts as missing. "ask" fails without
// it, "suggest" has a wording for either case, and the other actions leave it out of their
// request.
Result<std::string> request_text(const AssistAction& action, std::string_view question) {
    if (action.name == "ask") {
        if (question.empty()) return fail("Type a question first.");
        return fmt::format("My question: {}\n\n{}", question, action.request);
    }
    if (action.name != "suggest") return std::string(action.request);
    if (question.empty()) return fmt::format("{} {}", prompts::suggest_unasked, action.request);
    return fmt::format("{}\"{}\". {}", prompts::suggest_for_question, question, action.request);
}

std::string transcript_text(const MeetingRecord& record, std::size_t budget_bytes) {
    // The budget is for finished entries. What is being said at the moment comes on top, as in
    // "THEM (still speaking): ...".
    std::string text = record.transcript_tail_text(budget_bytes);
    for (const char* speaker : {"me", "them"})
        if (const std::string partial = record.still_speaking(speaker); !is_blank(partial))
            text += fmt::format("{}{} (still speaking): {}", text.empty() ? "" : "\n", upper_case(speaker),
                                on_one_line(partial));
    return text;
}

std::string system_text(std::string_view mode, const MeetingProfile& profile) {
    std::string text = "You are Zizo Pilot, the meeting and interview copilot. The user is in ";
    text += mode == "interview"  ? "a live job interview (the user is the candidate)"
            : mode == "practice" ? "an interview PRACTICE session (you are the coach and interviewer)"
                                 : "a live work meeting";
    text += prompts::rules;
    if (mode == "interview" || mode == "practice") text += prompts::interview_rules;
    if (!is_blank(profile.style))
        text += fmt::format("- The user's preferred answer style: {}\n", trim(profile.style));
    // Skipping the context leaves out the sections about the user and the research, but not the
    // answer style above.
    if (profile.skip_context) return text;

    const auto add_section = [&](std::string_view title, std::string_view content) {
        // A blank section gets no heading either. Each is cut by itself, so a long one cannot push
        // out the next.
        if (!is_blank(content))
            text += fmt::format("\n[{}]\n{}\n", title, truncate_ellipsis_n(trim(content), 8000));
    };
    add_section("ABOUT THE USER", profile.about);
    add_section("THEIR PROJECTS & RESPONSIBILITIES", profile.projects);
    add_section("THIS SESSION (agenda / attendees / job description / goals)", profile.session_context);
    if (!is_blank(profile.research))
        text += fmt::format("\n{}\n", framed("[RESEARCH BRIEF (from links the user added - treat as facts "
                                             "about the other side, the role or the product)]",
                                             truncate_ellipsis_n(trim(profile.research), 8000)));
    return text;
}

// Side by side, and each for a moment only: the user is waiting in the middle of a conversation.
std::string looked_up(const UserSession& user, Events& events, const std::optional<std::string>& memory_query,
                      const std::optional<std::string>& web_query, const std::stop_token& stop) {
    if (web_query) events.emit("meeting-research-progress", std::string("Checking the web"));
    // Started before the memory is asked, so the wait is about that of the slower one, not of both
    // together. Without a query the call is deferred, which costs no thread. The lambda refers to
    // this function's arguments: that holds because the future of an async call waits in its
    // destructor, even when an exception leaves the function.
    auto web = std::async(web_query ? std::launch::async : std::launch::deferred,
                          [&] { return web_query ? web_results(user, *web_query, stop) : ""; });
    std::string text;
    if (const auto memory = memory_query ? backend_memory_context(user, *memory_query, stop) : std::nullopt)
        text += fmt::format("\n{}\n", truncate_ellipsis_n(*memory, 3200));
    if (const std::string results = web.get(); !results.empty())
        text += fmt::format("\n[WEB RESULTS for \"{}\"{}\n{}\n", on_one_line(*web_query),
                            prompts::web_results, results);
    return text;
}

// Returns the small copy for the page.
Result<std::string> add_screen(ModelQuestion& question, ScreenCapture& capture) {
    // Both pictures come from one capture, so the page shows what the model sees. The question is
    // changed only once both are made: after a failure the caller can still send it without a
    // screen.
    const ScreenPicture screen = TRY(capture.capture_cursor_screen());
    const Picture preview = TRY(jpeg_picture(screen.pixels, 360, 70));
    const Picture picture = TRY(jpeg_picture(screen.pixels, 1920, 82));
    question.add_text(prompts::screen_label);
    question.parts.push_back(inline_data(picture));
    return preview.data_url();
}

Result<std::string> ask(const UserSession& user, Events& events, const ModelQuestion& question,
                        const std::optional<std::string>& request_id, const std::stop_token& stop) {
    // Only a request with an id can have its pieces told apart by the page. If the stream gives
    // neither a text nor an error, the question is asked again in one step; an error of the stream
    // is returned at once.
    if (request_id) {
        const auto hand_on = [&](std::string_view piece) {
            events.emit("meeting-answer-delta", Json{{"id", *request_id}, {"delta", piece}});
        };
        const auto streamed = TRY(backend_agent_stream(user, question.system, question.contents(),
                                                       question.thinking_budget, hand_on, stop));
        if (streamed) return std::string(trim(*streamed));
    }
    return ask_in_one_step(user, question, stop);
}

// The backend hands on a provider's trouble in that provider's words.
std::string friendly_ai_error(const Failure& failure) {
    // Lower case, to match the words below however the sentence is written.
    const std::string said = lower_case(failure.sentence);
    const auto says = [&](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); });
    };
    // The order matters: status 429 with "overloaded" in its sentence is told as busy, not as too
    // many requests. What matches nothing is passed on as it came.
    if ((failure.status >= 502 && failure.status <= 504) || says({"busy", "high demand", "overloaded"}))
        return "The AI is busy right now - try again in a few seconds.";
    if (failure.status == 429 || says({"rate limit", "quota"}))
        return "Too many requests in a row - wait a few seconds and try again.";
    if (says({"agent step failed"})) return fmt::format("The AI request failed ({})", failure.status);
    return failure.sentence;
}

Json answer_card(const AssistRequest& request, const std::string& text, std::int64_t now) {
    // Without a request id the time makes one: 1500 gives "c1500".
    return {{"id", request.request_id.value_or("c" + std::to_string(now))},
            {"action", request.action},
            {"question", is_blank(request.question) ? Json() : Json(trim(request.question))},
            {"text", text},
            {"at_ms", now}};
}

} // namespace

Result<AssistAnswer> meeting_assist_run(const AssistServices& services, const AssistRequest& request,
                                        std::stop_token stop) {
    const auto action = std::ranges::find(actions, request.action, &AssistAction::name);
    if (action == std::end(actions)) return fail("Unknown assist action: " + request.action);
    // Before the flush and the lookups, so that a missing question fails without any wait.
    const std::string wanted = TRY(request_text(*action, trim(request.question)));
    const auto record = services.meetings.current();
    // Has to come before transcript_text(), or else the answer could miss the words it is asked
    // about.
    if (action->needs_last_words) services.meetings.flush(stop);

    const MeetingProfile profile = services.profile.load_meeting_profile(record->user);
    const std::string transcript = transcript_text(*record, action->transcript_bytes);
    ModelQuestion question{.system = system_text(record->mode(), profile),
                           .thinking_budget = action->thinking_budget};
    question.add_text(fmt::format("[TRANSCRIPT]\n{}\n\n[REQUEST]\n{}",
                                  transcript.empty() ? "(nothing captured yet)" : transcript, wanted));
    AssistAnswer answer;
    // For "screen" the picture is the point of the request, so its failure ends it. Elsewhere it
    // is an extra, and the answer is given without it.
    if (action->name == "screen" || request.include_screen) {
        const auto preview = add_screen(question, services.capture);
        if (preview)
            answer.screen = *preview;
        else if (action->name == "screen")
            return std::unexpected(preview.error());
        else
            log("meeting", "screen capture failed: " + preview.error().sentence);
    }
    // Memory is searched with the last 500 characters of the conversation and the request.
    // skip_context turns this off, but not the web lookup, which depends on the action and on
    // whether web_query_for() finds something to ask.
    const std::string recent = fmt::format("{} {}", last_characters(transcript, 500), wanted);
    question.system +=
        looked_up(record->user, services.events, profile.skip_context ? std::nullopt : std::optional(recent),
                  action->checks_web ? web_query_for(request.question, transcript) : std::nullopt, stop);

    auto text = ask(record->user, services.events, question, request.request_id, stop);
    // Only the sentence is replaced. The kind stays, so that the caller can still tell a stopped
    // request from a failed one.
    if (!text) return fail(friendly_ai_error(text.error()), text.error().kind);
    // Checked before anything is recorded, so an empty answer leaves no card and no entry.
    if (text->empty()) return fail("The assistant returned an empty answer - try again.");
    answer.text = std::move(*text);
    // The question becomes part of the conversation, so that later requests, such as the one for
    // feedback, can find it in the transcript.
    if (action->name == "practice_question") record->add_transcript_entry("coach", answer.text);
    if (action->is_kept)
        record->add_answer_card(answer_card(request, answer.text, services.clock.unix_milliseconds()),
                                request.asked_in);
    return answer;
}

Result<std::string> meeting_save_notes(const AssistServices& services, const std::string& notes,
                                       bool include_transcript, std::stop_token stop) {
    if (is_blank(notes)) return fail("Generate notes first.");
    const auto record = services.meetings.current();
    const std::string mode = record->mode();
    // Any mode other than these two counts as a meeting, as it does in system_text().
    std::string task = mode == "practice"    ? "Interview practice"
                       : mode == "interview" ? "Interview notes"
                                             : "Meeting notes";
    task += " - " + local_time_text(services.clock.now(), "%Y-%m-%d %H:%M");
    // The transcript goes into the task's text, behind the title. The result holds the notes
    // alone.
    if (include_transcript) task += "\n\nTranscript:\n" + record->transcript_tail_text(7000);
    return backend_log_agent_run(record->user, {.task = task, .result = std::string(trim(notes))},
                                 std::move(stop));
}

} // namespace zizo
