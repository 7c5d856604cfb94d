#pragma once

#include "backend/user_session.h"
#include "meeting/speech/words.h"

#include <atomic>

namespace zizo {

// What both sides said between two cuts, as WAV files.
struct ClipPair {
    std::optional<std::string> them, me;
};

// Clips to lines: by Groq's Whisper endpoint where the environment has a key for it, else by the backend, and
// when that fails by the model. From any thread.
class SpeechToText {
public:
    SpeechToText(HttpClient& http, std::string groq_url, Clock& clock)
        : http_(http), groq_url_(std::move(groq_url)), clock_(clock) {}

    Result<std::vector<SpokenLine>> transcribe(const UserSession& user, const ClipPair& clips,
                                               const std::vector<std::string>& glossary,
                                               const std::stop_token& stop);

    bool is_backing_off() const; // the service has asked for fewer requests in the last minute
    bool needs_backend() const;
    // Whether the service is there for anything at all.
    bool answers(const UserSession& user, const std::stop_token& stop);
    // Why no word of a call would be transcribed, as far as that is known beforehand.
    std::optional<std::string> what_is_missing(const UserSession& user, const std::stop_token& stop);
    void call_begins() { backend_stt_unavailable_ = model_has_heard_ = false; }

private:
    // Empty without a clip. None: the backend has no such service.
    Result<std::optional<std::string>> whisper_transcribe(const UserSession& user,
                                                          const std::optional<std::string>& clip,
                                                          const std::string& prompt,
                                                          const std::stop_token& stop);
    Result<std::string> ask_groq(const std::string& key, const std::string& clip, const std::string& prompt,
                                 const std::stop_token& stop);
    Result<std::optional<std::vector<SpokenLine>>> ask_model(const UserSession& user, const ClipPair& clips,
                                                             const std::stop_token& stop);
    void back_off();

    HttpClient& http_;
    const std::string groq_url_;
    Clock& clock_;
    std::atomic<std::int64_t> backoff_until_ms_ = 0;
    std::atomic<bool> backend_stt_unavailable_ = false, model_has_heard_ = false;
};

inline constexpr std::string_view needs_sign_in = "Nothing is transcribed until you sign in.";

bool may_pass(const Failure& failure); // the same request could succeed a little later
// The backend has the endpoint, but nobody has connected a service to it. The sentence says how.
bool lacks_service(const Failure& failure);

} // namespace zizo
