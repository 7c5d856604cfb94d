#pragma once

#include "desktop/screen_capture.h"
#include "meeting/meetings.h"

namespace zizo {

struct AssistRequest {
    std::string action;
    std::string question{};
    bool include_screen = false;
    std::optional<std::string> request_id{}; // with one the answer is streamed as "meeting-answer-delta"
    std::string asked_in{};                  // the label of a window
};

struct AssistAnswer {
    std::string text;
    std::optional<std::string> screen; // what the model was shown, small, as a data URL

    FIELDS(AssistAnswer, text, screen)
};

struct AssistServices {
    Meetings& meetings;
    MeetingProfileFile& profile;
    ScreenCapture& capture;
    Events& events;
    Clock& clock = system_clock();
};

// One answer from the transcript, the profile, memory, the web and the screen. It is kept with the call.
Result<AssistAnswer> meeting_assist_run(const AssistServices& services, const AssistRequest& request,
                                        std::stop_token stop);

// Into the user's history; the id of the conversation there.
Result<std::string> meeting_save_notes(const AssistServices& services, const std::string& notes,
                                       bool include_transcript, std::stop_token stop);

} // namespace zizo
