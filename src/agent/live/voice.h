#pragma once

#include "platform/audio.h"

#include <functional>

namespace zizo {

// The loudspeaker and the microphone of a live session. Either may be missing; then nothing is played or
// heard.
class LiveVoice {
public:
    // Tells what cannot be had.
    void open(Audio& audio, const std::function<void(std::string)>& tell, std::stop_token stop);
    bool is_listening() const { return microphone_ != nullptr; }

    void speak(std::string_view pcm);
    void fall_silent();
    // As PCM, since the last time. Without what the microphone took while the model spoke, which would hear
    // itself and stop for that.
    std::string take_heard();

private:
    std::unique_ptr<Playback> speaker_;
    std::unique_ptr<Recording> microphone_;
};

} // namespace zizo
