/*
 * Turns float samples into 16-bit bytes and back; 1.0 is written as 32767 but read as 32767/32768,
 * slightly quieter.
 */
#include "platform/audio.h"

#include <algorithm>
#include <cmath>

namespace zizo {

void push_pcm16_sample(std::string& bytes, float sample) {
    // NaN would pass through the clamp, and its conversion to an integer is undefined.
    const auto value = std::int16_t(std::isnan(sample) ? 0 : std::clamp(sample, -1.0f, 1.0f) * 32767);
    bytes += char(value & 0xff);
    bytes += char(value >> 8);
}

std::string to_pcm16(std::span<const float> samples) {
    std::string bytes;
    bytes.reserve(2 * samples.size());
    for (const float sample : samples)
        push_pcm16_sample(bytes, sample);
    return bytes;
}

std::vector<float> from_pcm16(std::string_view bytes) {
    // Half a sample at the end, an odd last byte, is dropped.
    std::vector<float> samples(bytes.size() / 2);
    for (std::size_t at = 0; at < samples.size(); ++at)
        samples[at] =
            std::int16_t(std::uint8_t(bytes[2 * at]) | std::uint8_t(bytes[2 * at + 1]) << 8) / 32768.0f;
    return samples;
}

} // namespace zizo
