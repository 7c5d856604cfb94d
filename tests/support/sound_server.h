#pragma once

#include "base/process.h"
#include "base/text.h"
#include "platform/audio.h"
#include "support/eventually.h"
#include "support/test_folder.h"
#include "support/virtual_desktop.h"

#include <cmath>
#include <numbers>
#include <span>

namespace zizo {

// A PulseAudio server of the test's own, with a loudspeaker and a microphone. As long as it is there
// PULSE_SERVER names it, for us and for the programs that the test starts. Sound takes its real time.
class SoundServer {
public:
    SoundServer() {
        setenv("PULSE_SERVER", ("unix:" + (folder_ / "socket").string()).c_str(), 1);
        start();
    }
    ~SoundServer() { unsetenv("PULSE_SERVER"); }

    void start() {
        ProcessSpec spec = VirtualDesktop::dies_with_us(
            {"pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1",
             "--realtime=no", "--disable-shm=yes", "-L",
             "module-native-protocol-unix auth-anonymous=1 auth-cookie-enabled=0 socket=" +
                 (folder_ / "socket").string()});
        for (const char* name : {"HOME", "XDG_CONFIG_HOME", "XDG_RUNTIME_DIR"})
            spec.environment[name] = folder_.path();
        spec.environment["DBUS_SESSION_BUS_ADDRESS"] = "disabled:";
        using enum ChildProcess::Stream;
        server_.emplace(ChildProcess::start(spec, {nothing, nothing, nothing}).value());
        ASSERT_TRUE(eventually([] { return run_process({{"pactl", "info"}}).value().succeeded(); }));
        plug_in_speaker("speaker");
        add_sink("room");
        plug_in_microphone("Headset");
    }
    void end() { server_.reset(); }

    // They become the default. Every microphone hears the same room.
    void plug_in_speaker(const std::string& name) {
        add_sink(name);
        control({"set-default-sink", name});
    }
    void plug_in_microphone(const std::string& name) {
        control({"load-module", "module-remap-source", "master=room.monitor", "source_name=" + name,
                 "source_properties=device.description=" + name});
        control({"set-default-source", name});
    }
    void unplug_microphones() { control({"unload-module", "module-remap-source"}); }

    // Both return when it is over.
    void play_on_speaker(std::span<const float> sound, int rate = 16000) {
        play("@DEFAULT_SINK@", sound, rate);
    }
    void say_into_microphone(std::span<const float> sound, int rate = 16000) { play("room", sound, rate); }

    std::size_t recordings() { // of programs; a microphone here is one too, of the room
        const std::string streams = control({"list", "short", "source-outputs"});
        return split(streams, "protocol-native").size() - 1;
    }

private:
    static std::string control(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "pactl");
        const FinishedProcess done = run_process({arguments}).value();
        EXPECT_TRUE(done.succeeded()) << done.error.text();
        return done.output.text();
    }

    // Without `norewinds` a new stream would wait for up to two seconds of silence that are made already.
    static void add_sink(const std::string& name) {
        control({"load-module", "module-null-sink", "sink_name=" + name, "rate=48000", "norewinds=1",
                 "sink_properties=device.description=" + name});
    }

    static void play(const std::string& sink, std::span<const float> sound, int rate) {
        const std::string pcm = to_pcm16(sound);
        const auto done = run_process({{"pacat", "--device=" + sink, "--format=s16le", "--channels=1",
                                        "--rate=" + std::to_string(rate)}},
                                      {.limit = 5min, .input = pcm});
        EXPECT_TRUE(done && done->succeeded());
    }

    TestFolder folder_;
    std::optional<ChildProcess> server_;
};

inline std::vector<float> tone(double hertz, double seconds, int rate = 16000, float loudness = 0.3f) {
    std::vector<float> samples(std::size_t(seconds * rate));
    for (std::size_t at = 0; at < samples.size(); ++at)
        samples[at] = loudness * float(std::sin(2 * std::numbers::pi * hertz * double(at) / rate));
    return samples;
}

// For how many seconds that tone is to be heard in the sound. Its frequency is a multiple of 100.
inline double seconds_of_tone(std::span<const float> sound, double hertz, int rate = 16000) {
    const std::size_t frame = rate / 100;
    double seconds = 0;
    for (; sound.size() >= frame; sound = sound.subspan(frame)) {
        double sine = 0, cosine = 0;
        for (std::size_t at = 0; at < frame; ++at) {
            const double angle = 2 * std::numbers::pi * hertz * double(at) / rate;
            sine += sound[at] * std::sin(angle);
            cosine += sound[at] * std::cos(angle);
        }
        if (2 * std::hypot(sine, cosine) / double(frame) > 0.2) seconds += 0.01;
    }
    return seconds;
}

} // namespace zizo
