#pragma once

#include "backend/agent_model.h"
#include "base/json.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The JSON messages that we exchange with the realtime model over its WebSocket. Sound is 16-bit mono PCM.
namespace zizo {

inline constexpr std::uint32_t live_microphone_rate = 16'000, live_speech_rate = 24'000;

std::string live_address(const LiveToken& token); // holds the token: for nobody's eyes

// `handle` takes up the conversation of an earlier connection.
Json live_setup_message(const LiveToken& token, const Json& tools, bool voice,
                        const std::optional<std::string>& handle);
Json live_audio_message(std::string_view pcm);
Json live_video_frame_message(std::string_view jpeg);
Json live_text_turn_message(std::string_view text);

struct LiveCall {
    std::string id, name;
    Json args;
};
Json live_tool_response(const LiveCall& call, Json result); // a long one is clipped
Json live_tool_response_message(Json responses);

// All that one message of the server says, in the order in which it is to be followed.
struct LiveServerMessage {
    bool setup_complete = false;
    std::vector<std::string> audio{};
    std::string model_text{};               // written, or the transcript of its speech
    std::optional<std::string> user_text{}; // the transcript of the user's
    bool interrupted = false, turn_complete = false;
    std::vector<LiveCall> calls{};
    bool go_away = false;
    std::optional<std::string> new_handle{};
};
LiveServerMessage live_parse_server_message(std::string_view text); // passes over what it does not understand

} // namespace zizo
