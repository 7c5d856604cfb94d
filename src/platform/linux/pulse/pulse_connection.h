#pragma once

#include "base/clock.h"
#include "base/result.h"

#include <pulse/pulseaudio.h>

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>

// libpulse, which PulseAudio and PipeWire both answer, as ordinary calls that wait.
namespace zizo {

struct PulseDevice {
    std::string id;   // of the source to record from; for a loudspeaker that is its monitor
    std::string name; // as the user knows it
};

// One connection to the sound server with its one stream. For one thread at a time: callbacks run in that
// thread, while it waits here. A failure's sentence is the server's reason alone.
class PulseConnection {
public:
    using Deadline = std::chrono::steady_clock::time_point;
    static Deadline in(Milliseconds time) { return std::chrono::steady_clock::now() + time; }

    PulseConnection();
    PulseConnection(const PulseConnection&) = delete;
    ~PulseConnection();

    Result<> connect(Deadline deadline, const std::stop_token& stop);
    // None: the server has no real one, only what it makes up in its place.
    Result<std::optional<PulseDevice>> default_microphone(Deadline deadline, const std::stop_token& stop);
    Result<std::optional<PulseDevice>> default_speaker(Deadline deadline, const std::stop_token& stop);
    // Since the last time a device has come or gone, or another one has become the default.
    bool take_device_change() { return std::exchange(devices_changed_, false); }

    // Mono floats. `connect` sets the callbacks and connects the stream.
    Result<> open_stream(const char* name, std::uint32_t sample_rate,
                         const std::function<int(pa_stream*)>& connect, Deadline deadline,
                         const std::stop_token& stop);

    // Also fails when the server is gone, or the stream that was opened.
    Result<> run_until(const std::function<bool()>& is_so, Deadline deadline, const std::stop_token& stop);

private:
    Result<> finish(pa_operation* operation, Deadline deadline, const std::stop_token& stop);
    std::unexpected<Failure> last_failure() const;

    pa_mainloop* loop_;
    pa_context* context_;
    pa_stream* stream_ = nullptr;
    bool devices_changed_ = false;
};

} // namespace zizo
