/*
 * Collects the sound of one channel, judges it against a noise floor that follows the
 * surroundings, and packs voiced sound as a WAV file. gather() moves new samples from the device
 * into samples_ and notes level and peak; update_noise_floor, take and close call it, while the
 * questions about pause, silence and level go by what is already gathered. Public methods take
 * lock_ themselves, so code that holds it mustn't call them.
 */
#include "meeting/speech/capture_buffer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zizo {

namespace {

constexpr std::size_t samples_in(std::size_t milliseconds) { return speech_rate / 1000 * milliseconds; }
constexpr std::size_t frame = samples_in(30), most_samples = samples_in(60'000);
constexpr float faintest_voice = 0.0025f, surely_voice = 0.012f;

float root_mean_square(std::span<const float> samples) {
    float sum = 0;
    for (const float sample : samples)
        sum += sample * sample;
    return samples.empty() ? 0 : std::sqrt(sum / float(samples.size()));
}

float loudness_of_last(std::span<const float> samples, std::size_t count) {
    return root_mean_square(samples.last(std::min(count, samples.size())));
}

// A floor of 0.002 gives 0.007. One of 0.0001 is held up at 0.0025 and one of 0.01 down at 0.012,
// which also applies while no floor is known.
float threshold_over(float noise_floor) {
    return noise_floor > 0 ? std::clamp(3.5f * noise_floor, faintest_voice, surely_voice) : surely_voice;
}

std::size_t voiced_frames(std::span<const float> samples, float threshold) {
    std::size_t voiced = 0;
    for (std::size_t at = 0; at < samples.size(); at += frame)
        voiced += root_mean_square(samples.subspan(at, std::min(frame, samples.size() - at))) > threshold;
    return voiced;
}

// A peak of 0.3 is raised to 0.9, and one of 0.05, by the limit of 12, to 0.6. From about 0.86 on
// nothing changes, so loud sound isn't turned down.
void raise_level(std::vector<float>& samples) {
    float peak = 0;
    for (const float sample : samples)
        peak = std::fmax(peak, std::abs(sample));
    const float gain = std::min(12.0f, 0.9f / peak);
    if (gain <= 1.05f) return;
    for (float& sample : samples)
        sample *= gain;
}

std::string wav_file(std::span<const float> samples) {
    const auto number = [](std::uint32_t value, int bytes) {
        std::string little_endian;
        for (; bytes > 0; --bytes, value >>= 8)
            little_endian += char(value & 0xff);
        return little_endian;
    };
    const auto size = std::uint32_t(2 * samples.size());
    constexpr std::uint32_t pcm = 1, channels = 1, bytes_per_sample = 2;
    // The first size counts what follows its own field: 36 bytes of header and the data, so 32036
    // for one second.
    return "RIFF" + number(36 + size, 4) + "WAVEfmt " + number(16, 4) + number(pcm, 2) + number(channels, 2) +
           number(speech_rate, 4) + number(speech_rate * bytes_per_sample, 4) + number(bytes_per_sample, 2) +
           number(8 * bytes_per_sample, 2) + "data" + number(size, 4) + to_pcm16(samples);
}

} // namespace

void CaptureBuffer::close() {
    std::unique_ptr<Recording> closing; // goes after the lock
    const std::lock_guard held(lock_);
    // While the device is still there; afterwards gather() has nothing to take from.
    gather();
    closing = std::move(recording_);
}

std::optional<std::string> CaptureBuffer::device_name() {
    const std::lock_guard held(lock_);
    return recording_ ? recording_->device_name() : std::nullopt;
}

void CaptureBuffer::gather() {
    if (!recording_) return;
    const std::vector<float> heard = recording_->take();
    samples_.insert(samples_.end(), heard.begin(), heard.end());
    if (samples_.size() > most_samples) samples_.erase(samples_.begin(), samples_.end() - most_samples);
    // Here, and not when it is asked for: a live stream leaves the buffer empty most of the time.
    if (!heard.empty()) level_ = loudness_of_last(samples_, samples_in(200));
    if (samples_.size() >= frame) peak_ = std::fmax(peak_, loudness_of_last(samples_, frame));
}

// The floor drops at once and rises slowly, so speech doesn't lift it.
void CaptureBuffer::update_noise_floor() {
    const std::lock_guard held(lock_);
    gather();
    // No sound comes from a device that is gone, so the meter would stay at its last level.
    if (recording_ && !recording_->device_name()) level_ = 0;
    if (samples_.size() < frame) return;
    const float now = loudness_of_last(samples_, frame);
    // A call raises the floor by 1.5 percent at most: with a tick of 120 ms it takes about 47
    // ticks, or 5.6 seconds, to double. It stays above zero, because zero means not known yet.
    noise_floor_ = noise_floor_ <= 0 || noise_floor_ > now ? std::fmax(now, 0.00001f)
                                                           : std::fmin(noise_floor_ * 1.015f, now);
}

float CaptureBuffer::level_meter() {
    const std::lock_guard held(lock_);
    // A level of 0.01 is -40 dB and shows as 20 / 48, about 0.42; from -12 dB on the meter is
    // full. The lower bound keeps zero out of the logarithm.
    const float decibels = 20 * std::log10(std::fmax(level_, 0.000001f));
    return std::clamp((decibels + 60) / 48, 0.0f, 1.0f);
}

bool CaptureBuffer::ends_in_pause() {
    constexpr std::size_t pause = samples_in(260);
    const std::lock_guard held(lock_);
    // Too little sound counts as a pause, so a channel without new samples doesn't hold up the
    // cut.
    return samples_.size() < pause || loudness_of_last(samples_, pause) < threshold_over(noise_floor_);
}

bool CaptureBuffer::was_always_silent() {
    const std::lock_guard held(lock_);
    return peak_ < faintest_voice;
}

float CaptureBuffer::voice_threshold() {
    const std::lock_guard held(lock_);
    return threshold_over(noise_floor_);
}

std::vector<float> CaptureBuffer::take() {
    const std::lock_guard held(lock_);
    gather();
    return std::exchange(samples_, {});
}

std::vector<float> CaptureBuffer::take_whole_words() {
    // What stays has to be long enough to count as voice, even if nothing follows it.
    constexpr std::size_t gap = samples_in(100), least_left = samples_in(600), most_left = samples_in(2500);
    const bool is_pausing = ends_in_pause();
    std::vector<float> samples = take();
    if (is_pausing || samples.size() < most_left + gap) return samples;

    const auto loudness_around = [&](std::size_t at) {
        return root_mean_square(std::span(samples).subspan(at - gap / 2, gap));
    };
    std::size_t cut = samples.size() - least_left;
    // Looks for the quietest 100 ms between 0.6 and 2.5 seconds before the end. Of 5 seconds, the
    // cut falls between 2.5 and 4.4; of equally quiet places the latest wins.
    for (std::size_t at = cut; at > samples.size() - most_left; at -= samples_in(10))
        if (loudness_around(at) < loudness_around(cut)) cut = at;
    // Before the resize, because the end is still read from samples.
    put_back(std::span(samples).subspan(cut));
    samples.resize(cut);
    return samples;
}

void CaptureBuffer::put_back(std::span<const float> samples) {
    const std::lock_guard held(lock_);
    samples_.insert(samples_.begin(), samples.begin(), samples.end());
}

bool has_voice(std::span<const float> samples, float voice_threshold) {
    // 12 frames are 360 ms, not necessarily in one piece.
    return voiced_frames(samples, voice_threshold) >= 12;
}

std::optional<std::string> encode_voiced_wav(std::vector<float> samples, float voice_threshold) {
    if (!has_voice(samples, voice_threshold)) return std::nullopt;
    // After the check, as the threshold was measured on the sound as it came.
    raise_level(samples);
    return wav_file(samples);
}

} // namespace zizo
