#pragma once

#include "meeting/meeting_record.h"
#include "meeting/speech/capture_buffer.h"

// Transcription while the words are spoken.
namespace zizo {

struct LiveTranscription {
    const std::string& url;
    const CallChannels& channels;
    MeetingRecord& record;
    std::function<std::vector<std::string>()> glossary;
    std::function<void(bool)> set_streaming; // meanwhile nobody else takes sound from the channels
    std::function<void(const Failure&)> warn;
};

// Until the call ends, and a few seconds more for its last words unless they are given up. Returns early
// where there is no such service or it keeps dropping; the sound that it has not transcribed is then in the
// channels.
void live_stream_task(const LiveTranscription& live, std::stop_token call_ends, std::stop_token given_up);

} // namespace zizo
