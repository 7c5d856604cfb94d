/*
 * Sends a recorded clip to be transcribed, or fetches a token for live transcription. Both calls
 * sort the status first: 404 and 503 become an empty result rather than a failure, 501 a refusal
 * with its own text, and the rest goes through check_success. These tests must stay ahead of it.
 */
#include "backend/speech.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"
#include "base/text.h"

namespace zizo {

Result<std::optional<std::string>> backend_transcribe(const UserSession& user, std::string_view wav,
                                                      const std::string& prompt, std::stop_token stop) {
    // JSON cannot carry raw bytes, hence base64, which makes 4 characters of every 3 bytes.
    const Json body = {{"audio", base64_encode(wav)}, {"mimeType", "audio/wav"}, {"prompt", prompt}};
    const HttpResponse response = TRY(user.send({.path = "/api/meeting/transcribe", .body = body}, stop));
    if (response.status == 404 || response.status == 503) return std::nullopt;
    if (response.status == 501) return refusal(response, backend_error_text(response.status, response.body));
    TRY(check_success(response, "Transcription failed", Reason::told));
    const Json reply = TRY(read_reply(response, "Failed to parse transcription: "));
    // A reply without text gives an empty string, which differs from none: the service is there
    // but heard nothing.
    return std::string(trim(text_member(reply, "text").value_or("")));
}

Result<std::optional<SttToken>> backend_stt_token(const UserSession& user, std::stop_token stop) {
    const HttpResponse response =
        TRY(user.send({.path = "/api/meeting/stt-token", .body = Json::object()}, stop));
    if (response.status == 404 || response.status == 503) return std::nullopt;
    if (response.status == 501) return refusal(response, backend_error_text(response.status, response.body));
    TRY(check_success(response, "Live transcription token failed", Reason::told));
    const Json reply = TRY(read_reply(response, "Failed to parse token: "));
    SttToken token;
    token.token = text_member(reply, "token").value_or("");
    // A missing provider or model keeps the default from SttToken.
    token.provider = text_member(reply, "provider").value_or(token.provider);
    token.model = text_member(reply, "model").value_or(token.model);
    if (token.token.empty()) return std::nullopt;
    return token;
}

} // namespace zizo
