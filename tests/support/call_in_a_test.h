/*
 * Stands in for time, sound devices and the speech service, so that a call can be tested quickly
 * and without hardware. A test says tones into a device, a recording takes them out, and
 * transcribe_tones turns the sound of a request back into words that name the tones. The expected
 * transcript thus follows from what was said.
 */
#pragma once

#include "base/encoding.h"
#include "meeting/meetings.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"
#include "support/sound_server.h"

#include <deque>
#include <thread>

namespace zizo {

// Goes so many times faster than the real one.
class FastClock final : public Clock {
public:
    // Has to be at least 1, since sleep divides by it.
    explicit FastClock(int times) : times_(times) {}

    std::chrono::system_clock::time_point now() const override { return start_ + passed(); }
    std::chrono::steady_clock::time_point steady_now() const override { return steady_start_ + passed(); }
    bool sleep(Milliseconds duration, std::stop_token stop = {}) override {
        std::mutex lock;
        std::unique_lock held(lock);
        // Nobody notifies the condition and the predicate is never true, so only the time or a
        // stop ends the wait. At 60 times the speed a sleep of 30 s takes 0.5 s. The result is
        // false if a stop was requested.
        std::condition_variable_any().wait_for(held, stop, std::chrono::nanoseconds(duration) / times_,
                                               [] { return false; });
        return !stop.stop_requested();
    }

private:
    std::chrono::nanoseconds passed() const {
        // Both clocks add this to their start: at 60 times the speed, one real second moves them
        // on by a minute.
        return (std::chrono::steady_clock::now() - steady_start_) * times_;
    }

    const int times_;
    const std::chrono::system_clock::time_point start_ = std::chrono::system_clock::now();
    const std::chrono::steady_clock::time_point steady_start_ = std::chrono::steady_clock::now();
};

// Devices that hear just what a test says, at once.
class PretendedAudio : public Audio {
public:
    struct Device {
        std::optional<std::string> name;
        std::vector<float> heard{};
        int open = 0;
    };

    std::function<void(std::stop_token)> while_opening = [](std::stop_token) {};

    // A tone and a pause.
    void say(SoundSource source, double hertz, double seconds = 0.5) {
        auto sound = tone(hertz, seconds);
        // The new samples are zeros, a silence that keeps this tone apart from the next. What is
        // said before a device is opened waits in `heard`.
        sound.resize(sound.size() + 8000);
        const std::lock_guard held(lock_);
        auto& heard = device(source).heard;
        heard.insert(heard.end(), sound.begin(), sound.end());
    }
    void plug(SoundSource source, std::optional<std::string> name) {
        const std::lock_guard held(lock_);
        device(source).name = std::move(name);
    }
    int open_devices() {
        const std::lock_guard held(lock_);
        return microphone_.open + speaker_.open;
    }

    Result<std::unique_ptr<Recording>> record(SoundSource source, std::uint32_t,
                                              std::stop_token stop) override {
        // Called without the lock, so that it can block until the stop or plug and unplug devices.
        // The name is looked at only afterwards.
        while_opening(stop);
        const std::lock_guard held(lock_);
        if (!device(source).name)
            return fail(source == SoundSource::microphone ? "No microphone" : "No speaker");
        return std::make_unique<Open>(lock_, device(source));
    }
    Result<std::unique_ptr<Playback>> play(std::uint32_t, std::stop_token) override {
        return fail("No speaker");
    }

private:
    struct Open : Recording {
        // Counts without locking, because record() already holds the lock when it makes one, and
        // std::mutex can't be locked twice by a thread.
        Open(std::mutex& lock, Device& device) : lock(lock), device(device) { ++device.open; }
        ~Open() override {
            const std::lock_guard held(lock);
            --device.open;
        }
        std::vector<float> take() override {
            const std::lock_guard held(lock);
            // Takes all there is and leaves the device empty, so each sample is handed out once,
            // even with two recordings of one device.
            return std::exchange(device.heard, {});
        }
        std::optional<std::string> device_name() override {
            const std::lock_guard held(lock);
            return device.name;
        }
        // Both refer into the PretendedAudio, which has to outlive its recordings.
        std::mutex& lock;
        Device& device;
    };
    Device& device(SoundSource source) { return source == SoundSource::microphone ? microphone_ : speaker_; }

    std::mutex lock_;
    // Both are plugged in at first; a plug() with nullopt takes one away.
    Device microphone_{"Headset"}, speaker_{"Speakers"};
};

// What a speech service makes of tones: "tone400 tone900".
inline std::string tones_in(std::span<const float> sound) {
    std::vector<std::string> words;
    // Goes by pitch and not by time: 900 Hz said before 400 Hz still gives "tone400 tone900".
    // Tones of 0.1 s or less are left out, and a test should use full hundreds from 300 to 1000.
    for (int hertz = 300; hertz <= 1000; hertz += 100)
        if (seconds_of_tone(sound, hertz) > 0.1) words.push_back("tone" + std::to_string(hertz));
    return join(words, " ");
}

inline std::string tones_sent_in(const ServedRequest& request) {
    const std::string wav = base64_decode(Json::parse(request.body)["audio"].get<std::string>()).value();
    // The header of a plain PCM WAV file has 44 bytes, and samples follow. A shorter text makes
    // substr throw.
    return tones_in(from_pcm16(std::string_view(wav).substr(44)));
}

inline ServedResponse transcribe_tones(const ServedRequest& request) {
    return ScriptedBackend::reply(write_json({{"text", tones_sent_in(request)}}));
}

} // namespace zizo
