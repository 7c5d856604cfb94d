// The client of Groq's Whisper endpoint, and the roads beside it.

#include "meeting/speech/speech_to_text.h"

#include "backend/speech.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "meeting/model_question.h"
#include "meeting/prompts.h"

#include <fmt/format.h>

#include <cstdlib>
#include <future>

namespace zizo {

namespace {

// The first variable that is set decides, also when it is blank.
std::string groq_key() {
    // Read afresh at each call. A value that is not valid UTF-8 counts as unset, and the next name
    // is tried. A blank one gives an empty key, which leads to the backend.
    for (const char* name : {"PELKO_AI_GROQ_API_KEY", "GROQ_API_KEY"})
        if (const char* key = std::getenv(name); key && is_valid_utf8(key)) return std::string(trim(key));
    return "";
}

// Here a blank value counts as unset, unlike with the key.
std::string whisper_model() {
    const char* wanted = std::getenv("PELKO_AI_WHISPER_MODEL");
    return wanted && !is_blank(wanted) ? wanted : "whisper-large-v3";
}

// The backend hands on the words of the service behind it, not its status.
bool tells_of_rate_limit(const Failure& failure) {
    return failure.sentence.contains("429") || lower_case(failure.sentence).contains("rate limit");
}

} // namespace

bool lacks_service(const Failure& failure) { return failure.status == 501; }

// 429, 500 and 503 may pass. 401 and 413 would come again with the same request, and so would 501,
// although it is above 500.
bool may_pass(const Failure& failure) {
    return failure.kind == FailureKind::timed_out || failure.kind == FailureKind::unreachable ||
           failure.status == 429 || (failure.status >= 500 && !lacks_service(failure));
}

// Asks Whisper for both sides, and the model with both clips as soon as one side has no answer.
// The text of a side that did succeed is then dropped, so that all lines of a pair come from the
// same source.
Result<std::vector<SpokenLine>> SpeechToText::transcribe(const UserSession& user, const ClipPair& clips,
                                                         const std::vector<std::string>& glossary,
                                                         const std::stop_token& stop) {
    const std::string prompt =
        glossary.empty() ? "" : truncate_ellipsis_n("Glossary: " + join(glossary, ", ") + ".", 600);
    // A thread is started only for two clips. With one, the deferred call runs inside get() on
    // this thread. The lambda refers to the arguments and to prompt, which is declared before the
    // future and so outlives it.
    auto mine = std::async(clips.me && clips.them ? std::launch::async : std::launch::deferred,
                           [&] { return whisper_transcribe(user, clips.me, prompt, stop); });
    const auto them = whisper_transcribe(user, clips.them, prompt, stop), me = mine.get();
    // A missing clip answers with an empty text and so does not stand in the way. None, from a
    // backend without the service, does.
    if (them && *them && me && *me) return believable_lines(**them, **me);

    for (const auto* side : {&them, &me})
        if (!*side) log("meeting", "whisper failed, falling back to Gemini: " + side->error().sentence);
    auto lines = ask_model(user, clips, stop);
    if (!lines) backend_stt_unavailable_ = false; // it may have been away, like the model
    // None means a reply without labels, an empty list one whose labels had nothing behind them.
    // The empty list is believed only if the model has heard something earlier in this call;
    // otherwise it may just as well be a model that cannot hear.
    const bool has_heard = lines && *lines && (!(*lines)->empty() || model_has_heard_);
    if (has_heard) model_has_heard_ = true;
    // Few models hear, and the others say so, or that nobody spoke. Then it is the service's failure that
    // tells what can be done.
    if (!has_heard && (!them || !me)) {
        // The failure of the model is returned only if it may pass and Whisper's does not say that
        // there is no service. Whisper refused with 401 and the model timed out: the timeout is
        // returned, so a caller that asks may_pass can try again. Whisper at 429 and a reply
        // without labels: the 429 is returned.
        const Failure& first = them ? me.error() : them.error();
        if (lines || lacks_service(first) || !may_pass(lines.error())) return std::unexpected(first);
    }
    // Here the model was believed, or Whisper has no failure to show. A reply without labels then
    // counts as nothing said.
    return TRY(std::move(lines)).value_or(std::vector<SpokenLine>());
}

Result<std::optional<std::string>> SpeechToText::whisper_transcribe(const UserSession& user,
                                                                    const std::optional<std::string>& clip,
                                                                    const std::string& prompt,
                                                                    const std::stop_token& stop) {
    // Empty and not None, which would send the other side's clip to the model too.
    if (!clip) return "";
    // With a key the backend is not asked, not even when Groq fails.
    if (const std::string key = groq_key(); !key.empty()) return TRY(ask_groq(key, *clip, prompt, stop));
    if (backend_stt_unavailable_) return std::nullopt;
    auto text = backend_transcribe(user, *clip, prompt, stop);
    if (!text && tells_of_rate_limit(text.error())) back_off();
    // Later clips skip the request and go to the model at once, until a new call begins or the
    // model fails too.
    if (text && !*text) backend_stt_unavailable_ = true;
    return text;
}

Result<std::string> SpeechToText::ask_groq(const std::string& key, const std::string& clip,
                                           const std::string& prompt, const std::stop_token& stop) {
    HttpRequest request{.method = "POST",
                        .url = groq_url_,
                        .headers = {{"Authorization", "Bearer " + key}},
                        .form = {{"file", clip, "chunk.wav", "audio/wav"},
                                 {"model", whisper_model()},
                                 {"response_format", "json"},
                                 {"temperature", "0"}},
                        .connect_limit = 6s,
                        .total_limit = 20s};
    if (!prompt.empty()) request.form.push_back({"prompt", prompt});
    const auto response = http_.send(request, stop);
    // The kind is passed on because may_pass judges by it: there is no status when no response
    // came.
    if (!response) return fail("Whisper request failed: " + response.error().sentence, response.error().kind);
    if (!response->succeeded()) {
        if (response->status == 429) back_off();
        // The body can be any bytes, so it is made valid UTF-8 before it is cut to length and put
        // into a sentence.
        const std::string body = truncate_ellipsis_n(to_valid_utf8(response->body), 200);
        return std::unexpected(Failure{fmt::format("Whisper failed ({}): {}", response->status, body),
                                       FailureKind::http_status, response->status});
    }
    const auto reply = parse_json(response->body);
    if (!reply) return fail("Bad Whisper response: " + reply.error().sentence);
    // A reply without a text field counts as silence, not as a failure.
    return std::string(trim(text_member(*reply, "text").value_or("")));
}

Result<std::optional<std::vector<SpokenLine>>>
SpeechToText::ask_model(const UserSession& user, const ClipPair& clips, const std::stop_token& stop) {
    // The reply is read by labelled_lines, which knows only THEM: and ME: at the start of a line,
    // so the instructions and that function must agree on these labels. A clip that is missing is
    // not mentioned in the question.
    ModelQuestion question{std::string(meeting_prompts::transcriber)};
    question.add_text("Transcribe these clips.");
    const auto add = [&](const std::optional<std::string>& clip, std::string_view label) {
        if (!clip) return;
        question.add_text(label);
        question.parts.push_back(
            {{"inlineData", {{"mimeType", "audio/wav"}, {"data", base64_encode(*clip)}}}});
    };
    add(clips.them, "THEM clip (the other participants, captured from the computer's speakers):");
    add(clips.me, "ME clip (the user's own microphone):");
    return labelled_lines(TRY(ask_in_one_step(user, question, stop)));
}

bool SpeechToText::needs_backend() const { return groq_key().empty(); }

std::optional<std::string> SpeechToText::what_is_missing(const UserSession& user,
                                                         const std::stop_token& stop) {
    // From the cheapest check to the dearest: with a key of its own the sign-in does not matter,
    // and without a sign-in the backend is not asked. Of the backend's failures only 501 is
    // reported. A timeout says nothing certain about the call, so it gives none.
    if (!needs_backend()) return std::nullopt;
    if (!user.is_signed_in()) return std::string(needs_sign_in);
    const auto live = backend_stt_token(user, stop); // a backend without any service refuses this as well
    return live || !lacks_service(live.error()) ? std::nullopt : std::optional(live.error().sentence);
}

bool SpeechToText::answers(const UserSession& user, const std::stop_token& stop) {
    if (!needs_backend()) return true;
    const auto live = backend_stt_token(user, stop);
    // A refusal is an answer too: 401 or 501 shows that the backend is there. 429, 503, a timeout
    // or no connection count as no answer.
    return live || (live.error().kind == FailureKind::http_status && !may_pass(live.error()));
}

bool SpeechToText::is_backing_off() const { return clock_.unix_milliseconds() < backoff_until_ms_; }

// Counted from the latest refusal, so a second one after 40 seconds makes it 100 seconds in all.
void SpeechToText::back_off() { backoff_until_ms_ = clock_.unix_milliseconds() + 60'000; }

} // namespace zizo
