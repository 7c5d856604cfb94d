/*
 * Translates between the session's types and the JSON of the realtime server. Each outgoing
 * message is an object with one key that names its kind, such as "setup" or "toolResponse"; the
 * tool results are built one by one and wrapped together at the end. Reading is lenient: whatever
 * is absent leaves its field empty, and text that is no JSON gives a message in which nothing is
 * set. No state is kept between calls, so the order of messages is up to the caller.
 */
#include "agent/live/protocol.h"

#include "base/encoding.h"
#include "base/text.h"

namespace zizo {

namespace {

// JSON cannot hold raw bytes, so sound and pictures travel as base64 with their type beside them.
Json realtime_input(const char* kind, std::string_view type, std::string_view bytes) {
    return {{"realtimeInput", {{kind, {{"data", base64_encode(bytes)}, {"mimeType", type}}}}}};
}

Json text_parts(std::string_view text) { return Json::array({{{"text", text}}}); }

// The limit is measured on the written JSON, the cut is made in the text: a result of 20000
// characters keeps its first 7800 and a note. Without a text in "result", the start of the JSON
// itself is kept. An error is carried over whole, other members are dropped.
Json clipped(Json response) {
    const std::string whole = write_json(response);
    if (count_characters(whole) <= 8000) return response;
    Json kept = {
        {"result", std::string(first_characters(text_member(response, "result").value_or(whole), 7800)) +
                       "\n[... clipped for the live session]"}};
    if (const Json* error = member(response, "error")) kept["error"] = *error;
    return kept;
}

// Null when it is absent, so that one can go on asking.
const Json& inside(const Json& object, std::string_view key) {
    // Static because a reference to it is returned and has to stay valid after the call.
    static const Json nothing;
    const Json* found = member(object, key);
    return found ? *found : nothing;
}

std::optional<std::string> audio_in(const Json& part) {
    const Json& inline_data = inside(part, "inlineData");
    const std::string type = text_member(inline_data, "mimeType").value_or("");
    const auto data = text_member(inline_data, "data");
    // Data without a type is taken as sound, data of another type is passed over.
    return data && (type.empty() || type.starts_with("audio/")) ? base64_decode(*data) : std::nullopt;
}

void read_content(const Json& content, LiveServerMessage& message) {
    for (const Json& part : list_member(inside(content, "modelTurn"), "parts")) {
        if (auto audio = audio_in(part)) message.audio.push_back(std::move(*audio));
        // The model's thoughts are kept out of the text, which is shown to the user and may become
        // the answer.
        if (bool_member(part, "thought") != true)
            message.model_text += text_member(part, "text").value_or("");
    }
    message.model_text += text_member(inside(content, "outputTranscription"), "text").value_or("");
    // Stays empty when there is no transcription, because follow() drops the handle as soon as
    // this is set.
    message.user_text = text_member(inside(content, "inputTranscription"), "text");
    message.interrupted = bool_member(content, "interrupted") == true;
    message.turn_complete = bool_member(content, "turnComplete") == true;
}

std::optional<LiveCall> live_parse_function_call(const Json& call) {
    const std::string name = text_member(call, "name").value_or("");
    // A call without a name cannot be matched to a tool, so it is skipped and gets no response.
    if (name.empty()) return std::nullopt;
    const Json* args = member(call, "args");
    return LiveCall{text_member(call, "id").value_or(""), name, args ? *args : Json::object()};
}

} // namespace

std::string live_address(const LiveToken& token) {
    return token.ws_url + "?access_token=" + percent_encode(token.token);
}

Json live_setup_message(const LiveToken& token, const Json& tools, bool voice,
                        const std::optional<std::string>& handle) {
    const std::string model = token.model.value_or("");
    // The prefix is added only where it is missing: "abc" becomes "models/abc", and "models/abc"
    // stays as it is.
    Json setup = {{"model", model.starts_with("models/") ? model : "models/" + model},
                  {"generationConfig", {{"responseModalities", Json::array({"AUDIO"})}}},
                  {"systemInstruction", {{"parts", text_parts(token.system.value_or(""))}}},
                  {"tools", Json::array({{{"functionDeclarations", tools}}})},
                  {"outputAudioTranscription", Json::object()},
                  {"contextWindowCompression", {{"slidingWindow", Json::object()}}},
                  {"sessionResumption", Json::object()}};
    if (voice) setup["inputAudioTranscription"] = Json::object();
    // The empty sessionResumption above already asks the server for handles; with a handle in it,
    // the earlier conversation is continued.
    if (handle) setup["sessionResumption"]["handle"] = *handle;
    return {{"setup", std::move(setup)}};
}

Json live_audio_message(std::string_view pcm) {
    return realtime_input("audio", "audio/pcm;rate=" + std::to_string(live_microphone_rate), pcm);
}

Json live_video_frame_message(std::string_view jpeg) { return realtime_input("video", "image/jpeg", jpeg); }

Json live_text_turn_message(std::string_view text) {
    const Json turn = {{"role", "user"}, {"parts", text_parts(text)}};
    // turnComplete tells the server that nothing more follows, so the model answers right away.
    return {{"clientContent", {{"turns", Json::array({turn})}, {"turnComplete", true}}}};
}

Json live_tool_response(const LiveCall& call, Json result) {
    // The response has to be an object, so a bare "ok" becomes {"result": "ok"}.
    if (!result.is_object()) result = {{"result", std::move(result)}};
    return {{"id", call.id}, {"name", call.name}, {"response", clipped(std::move(result))}};
}

Json live_tool_response_message(Json responses) {
    return {{"toolResponse", {{"functionResponses", std::move(responses)}}}};
}

LiveServerMessage live_parse_server_message(std::string_view text) {
    const Json said = parse_json(text).value_or(Json());
    LiveServerMessage message{.setup_complete = member(said, "setupComplete") != nullptr,
                              .go_away = member(said, "goAway") != nullptr};
    read_content(inside(said, "serverContent"), message);
    for (const Json& each : list_member(inside(said, "toolCall"), "functionCalls"))
        if (auto call = live_parse_function_call(each)) message.calls.push_back(std::move(*call));
    const Json& resumption = inside(said, "sessionResumptionUpdate");
    // An empty handle, or one marked as not resumable, is ignored. A missing one passes the test
    // but leaves new_handle empty, and follow() then keeps what it has.
    if (const auto handle = text_member(resumption, "newHandle");
        handle != "" && bool_member(resumption, "resumable") != false)
        message.new_handle = handle;
    return message;
}

} // namespace zizo
