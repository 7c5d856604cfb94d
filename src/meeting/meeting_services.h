#pragma once

#include "backend/backend_client.h"
#include "base/workers.h"
#include "meeting/profile.h"
#include "platform/audio.h"

namespace zizo {

// What calls need of the rest of the program.
struct MeetingServices {
    Events& events;
    Workers& workers;
    Audio& audio;
    HttpClient& http;
    BackendClient& backend;
    MeetingProfileFile& profile;
    std::optional<std::filesystem::path> data_folder;
    std::string groq_url, live_transcription_url;
    std::function<void()> show_bar = [] {};
    std::function<void()> while_microphone_is_open = [] {}; // several times a second
    Clock& clock = system_clock();
};

} // namespace zizo
