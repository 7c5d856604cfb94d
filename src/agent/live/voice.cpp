/*
 * Plays the model's speech and hands on what the microphone heard, less the stretch in which the
 * speaker could be heard in it. open() fills the two devices independently, and the other methods
 * do nothing for one that is missing.
 */
#include "agent/live/voice.h"

#include "agent/live/protocol.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

void LiveVoice::open(Audio& audio, const std::function<void(std::string)>& tell, std::stop_token stop) {
    if (auto speaker = audio.play(live_speech_rate, stop))
        speaker_ = std::move(*speaker);
    else if (!stop.stop_requested())
        tell(fmt::format("No voice output ({}) - answers appear as text.", speaker.error().sentence));

    if (auto microphone = audio.record(SoundSource::microphone, live_microphone_rate, stop))
        microphone_ = std::move(*microphone);
    else if (!stop.stop_requested())
        tell(fmt::format("Microphone unavailable ({}) - type to talk to Zizo.", microphone.error().sentence));
}

void LiveVoice::speak(std::string_view pcm) {
    if (speaker_) speaker_->queue(from_pcm16(pcm));
}

void LiveVoice::fall_silent() {
    if (speaker_) speaker_->clear();
}

std::string LiveVoice::take_heard() {
    constexpr Milliseconds echo = 450ms;
    if (!microphone_) return {};
    // Taken before the checks, so that what was recorded during playback is dropped here and does
    // not turn up in the next call.
    const std::vector<float> heard = microphone_->take();
    if (speaker_ && speaker_->queued() > 0) return {};
    const auto spoke = speaker_ ? speaker_->last_output() : std::nullopt;
    if (!spoke) return to_pcm16(heard);
    // After a slow tool there are many seconds of it, and the model may have spoken in the first of them.
    const std::int64_t since_echo =
        (std::chrono::steady_clock::now() - *spoke - echo) * live_microphone_rate / 1s;
    return to_pcm16(std::span(heard).last(std::clamp<std::int64_t>(since_echo, 0, std::ssize(heard))));
}

} // namespace zizo
