#pragma once

#include "platform/audio.h"

#include <mutex>

namespace zizo {

// What speech services take; the sound server delivers it so.
constexpr std::uint32_t speech_rate = 16000;

// One side of a call: what was heard and is not transcribed yet, the newest minute at most. From any thread.
class CaptureBuffer {
public:
    explicit CaptureBuffer(std::unique_ptr<Recording> recording) : recording_(std::move(recording)) {}

    void close(); // the device; what was heard stays
    std::optional<std::string> device_name();

    void update_noise_floor(); // once a tick; the following three go by what it has seen
    float level_meter();       // from 0 to 1
    bool ends_in_pause();
    bool was_always_silent();
    float voice_threshold();

    std::vector<float> take();
    // Up to the quietest moment of its last seconds, so that no word is cut in two.
    std::vector<float> take_whole_words();
    void put_back(std::span<const float> samples); // in front of what was heard since

private:
    void gather();

    std::mutex lock_;
    std::unique_ptr<Recording> recording_;
    std::vector<float> samples_;
    float noise_floor_ = 0, peak_ = 0, level_ = 0;
};

// The sides that are heard.
struct CallChannels {
    std::unique_ptr<CaptureBuffer> mic, system;
};

bool has_voice(std::span<const float> samples, float voice_threshold);
// As a WAV file, louder where it is faint. None: it has no voice.
std::optional<std::string> encode_voiced_wav(std::vector<float> samples, float voice_threshold);

} // namespace zizo
