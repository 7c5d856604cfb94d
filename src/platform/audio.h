#pragma once

#include "base/result.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// Sound is mono, from -1 to 1, at the rate that its user asks for: the sound server converts, with a filter,
// from and to whatever the device has.
namespace zizo {

enum class SoundSource {
    microphone,
    system_audio, // what the loudspeaker plays
};

// An open source. It follows the device that the user makes the default, and takes up its work again when a
// device or the sound server comes back. Closed when this is gone. From any thread.
class Recording {
public:
    virtual ~Recording() = default;

    virtual std::vector<float> take() = 0; // what was heard since the last time, the newest minute at most
    virtual std::optional<std::string> device_name() = 0; // as the user knows it; none: there is none now
};

// The open loudspeaker, silent while nothing is queued. What is still queued when this goes is not played.
// From any thread.
class Playback {
public:
    virtual ~Playback() = default;

    virtual void queue(std::span<const float> samples) = 0; // of more than ten seconds the oldest are dropped
    virtual void clear() = 0;
    virtual std::size_t queued() = 0;
    virtual std::optional<std::chrono::steady_clock::time_point> last_output() = 0; // of a queued sample
};

// A failure is a sentence that names the device: "No microphone found", "No speaker found".
class Audio {
public:
    virtual ~Audio() = default;

    // Waits ten seconds at most.
    virtual Result<std::unique_ptr<Recording>> record(SoundSource source, std::uint32_t sample_rate,
                                                      std::stop_token stop) = 0;
    // Waits four seconds at most.
    virtual Result<std::unique_ptr<Playback>> play(std::uint32_t sample_rate, std::stop_token stop) = 0;
};

std::unique_ptr<Audio> desktop_audio();

// PCM as speech services take and give it: 16 bits with a sign, the low byte first.
void push_pcm16_sample(std::string& bytes, float sample);
std::string to_pcm16(std::span<const float> samples);
std::vector<float> from_pcm16(std::string_view bytes);

} // namespace zizo
