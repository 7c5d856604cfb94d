// Recording and playback on PulseAudio.

#include "platform/audio.h"

#include "base/log.h"
#include "platform/linux/pulse/pulse_connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <pthread.h>
#include <thread>

namespace zizo {

namespace {

constexpr auto for_ever = PulseConnection::Deadline::max();
constexpr std::uint32_t servers_choice = UINT32_MAX;

// The server hands sound over in pieces of this length. Left to itself it would take two seconds.
std::uint32_t piece_bytes(std::uint32_t sample_rate) { return sample_rate / 20 * sizeof(float); }

void append_keeping_newest(std::deque<float>& samples, std::span<const float> more, std::size_t most) {
    samples.insert(samples.end(), more.begin(), more.end());
    if (samples.size() > most) samples.erase(samples.begin(), samples.end() - std::ptrdiff_t(most));
}

struct SourceTexts {
    const char* label;
    std::string_view none, unavailable;
};
constexpr SourceTexts microphone_texts{"microphone", "No microphone found", "Microphone unavailable"};
constexpr SourceTexts system_texts{"system audio", "No speaker/output device found for system audio",
                                   "System audio unavailable"};

class PulseRecording : public Recording {
public:
    PulseRecording(SoundSource source, std::uint32_t sample_rate)
        : source_(source), texts_(source == SoundSource::microphone ? microphone_texts : system_texts),
          sample_rate_(sample_rate) {}

    Result<> start(const std::stop_token& stop) {
        TRY(open(stop));
        thread_ = std::jthread([this](std::stop_token closed) { keep_recording(closed); });
        pthread_setname_np(thread_.native_handle(), "meeting-audio");
        return {};
    }

    std::vector<float> take() override {
        const std::lock_guard held(lock_);
        std::vector<float> taken(heard_.begin(), heard_.end());
        heard_.clear();
        return taken;
    }

    std::optional<std::string> device_name() override {
        const std::lock_guard held(lock_);
        return device_ ? std::optional(device_->name) : std::nullopt;
    }

private:
    Result<> open(const std::stop_token& stop) {
        const auto deadline = PulseConnection::in(10s);
        const auto failed = [](std::string_view what, const Failure& failure) {
            if (failure.kind == FailureKind::timed_out)
                return fail("Audio devices didn't respond in time", failure.kind);
            return fail(fmt::format("{}: {}", what, failure.sentence), failure.kind);
        };
        server_.emplace();
        auto connected = server_->connect(deadline, stop);
        auto device = connected ? default_device(deadline, stop) : std::unexpected(connected.error());
        if (!device) return failed(texts_.unavailable, device.error());
        if (!*device) return fail(std::string(texts_.none));

        const auto connect = [&](pa_stream* stream) {
            const auto readable = [](pa_stream* stream, std::size_t, void* self) {
                static_cast<PulseRecording*>(self)->read(stream);
            };
            pa_stream_set_read_callback(stream, readable, this);
            const pa_buffer_attr pieces{servers_choice, 0, 0, 0, piece_bytes(sample_rate_)};
            // When a microphone is pulled out, the server would move its stream to a monitor.
            const auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
            return pa_stream_connect_record(stream, (*device)->id.c_str(), &pieces, flags);
        };
        if (auto opened = server_->open_stream(texts_.label, sample_rate_, connect, deadline, stop); !opened)
            return failed(fmt::format("Couldn't open {} audio", texts_.label), opened.error());
        set_device(std::move(*device));
        return {};
    }

    Result<std::optional<PulseDevice>> default_device(PulseConnection::Deadline deadline,
                                                      const std::stop_token& stop) {
        return source_ == SoundSource::microphone ? server_->default_microphone(deadline, stop)
                                                  : server_->default_speaker(deadline, stop);
    }

    void keep_recording(const std::stop_token& closed) {
        while (true) {
            const Result<> ended = record_while_default(closed);
            if (closed.stop_requested()) return;
            if (!ended)
                log("meeting", fmt::format("{} stream error: {}", texts_.label, ended.error().sentence));
            while (!open(closed)) {
                server_.reset();
                set_device(std::nullopt);
                if (!system_clock().sleep(500ms, closed)) return;
            }
        }
    }

    Result<> record_while_default(const std::stop_token& closed) {
        while (true) {
            TRY(server_->run_until([this] { return server_->take_device_change(); }, for_ever, closed));
            const auto device = TRY(default_device(PulseConnection::in(10s), closed));
            if (!device || device->id != device_->id) return {};
        }
    }

    void read(pa_stream* stream) {
        const void* data = nullptr;
        std::size_t bytes = 0;
        while (pa_stream_peek(stream, &data, &bytes) == 0 && bytes > 0) {
            if (data) { // else a hole
                const std::lock_guard held(lock_);
                append_keeping_newest(heard_, {static_cast<const float*>(data), bytes / sizeof(float)},
                                      std::size_t{60} * sample_rate_);
            }
            pa_stream_drop(stream);
        }
    }

    void set_device(std::optional<PulseDevice> device) {
        const std::lock_guard held(lock_);
        device_ = std::move(device);
    }

    const SoundSource source_;
    const SourceTexts& texts_;
    const std::uint32_t sample_rate_;
    std::mutex lock_;
    std::deque<float> heard_;
    std::optional<PulseDevice> device_;
    std::optional<PulseConnection> server_;
    std::jthread thread_; // last: it uses the others
};

class PulsePlayback : public Playback {
public:
    explicit PulsePlayback(std::uint32_t sample_rate) : sample_rate_(sample_rate) {}

    Result<> start(const std::stop_token& stop) {
        const auto deadline = PulseConnection::in(4s);
        const auto failed = [](std::string_view what, const Failure& failure) {
            if (failure.kind == FailureKind::timed_out) return fail("Speaker did not start", failure.kind);
            return fail(fmt::format("{}: {}", what, failure.sentence), failure.kind);
        };
        auto connected = server_.connect(deadline, stop);
        auto device =
            connected ? server_.default_speaker(deadline, stop) : std::unexpected(connected.error());
        if (!device) return failed("Speaker unavailable", device.error());
        if (!*device) return fail("No speaker found");

        const auto connect = [this](pa_stream* stream) {
            const auto writable = [](pa_stream* stream, std::size_t bytes, void* self) {
                static_cast<PulsePlayback*>(self)->write(stream, bytes);
            };
            pa_stream_set_write_callback(stream, writable, this);
            const pa_buffer_attr ahead{servers_choice, 3 * piece_bytes(sample_rate_), servers_choice,
                                       servers_choice, 0};
            return pa_stream_connect_playback(stream, nullptr, &ahead, PA_STREAM_ADJUST_LATENCY, nullptr,
                                              nullptr);
        };
        if (auto opened = server_.open_stream("voice", sample_rate_, connect, deadline, stop); !opened)
            return failed("Couldn't open the speaker", opened.error());
        thread_ = std::jthread([this](std::stop_token closed) {
            const Result<> ended = server_.run_until([] { return false; }, for_ever, closed);
            if (!closed.stop_requested()) log("live", "speaker error: " + ended.error().sentence);
            broken_ = true;
            clear();
        });
        pthread_setname_np(thread_.native_handle(), "live-voice");
        return {};
    }

    void queue(std::span<const float> samples) override {
        const std::lock_guard held(lock_);
        if (!broken_) append_keeping_newest(queue_, samples, std::size_t{10} * sample_rate_);
    }

    void clear() override {
        const std::lock_guard held(lock_);
        queue_.clear();
    }

    std::size_t queued() override {
        const std::lock_guard held(lock_);
        return queue_.size();
    }

    std::optional<std::chrono::steady_clock::time_point> last_output() override {
        const std::lock_guard held(lock_);
        return last_output_;
    }

private:
    void write(pa_stream* stream, std::size_t bytes) {
        piece_.assign(bytes / sizeof(float), 0.0f);
        {
            const std::lock_guard held(lock_);
            const auto end = queue_.begin() + std::ptrdiff_t(std::min(piece_.size(), queue_.size()));
            if (!queue_.empty()) last_output_ = std::chrono::steady_clock::now();
            std::copy(queue_.begin(), end, piece_.begin());
            queue_.erase(queue_.begin(), end);
        }
        pa_stream_write(stream, piece_.data(), piece_.size() * sizeof(float), nullptr, 0, PA_SEEK_RELATIVE);
    }

    const std::uint32_t sample_rate_;
    std::mutex lock_;
    std::deque<float> queue_;
    std::optional<std::chrono::steady_clock::time_point> last_output_;
    std::atomic<bool> broken_ = false; // whoever waits for the queue to be empty would wait for ever
    std::vector<float> piece_;
    PulseConnection server_;
    std::jthread thread_; // last: it uses the others
};

class PulseAudio : public Audio {
public:
    Result<std::unique_ptr<Recording>> record(SoundSource source, std::uint32_t sample_rate,
                                              std::stop_token stop) override {
        auto recording = std::make_unique<PulseRecording>(source, sample_rate);
        TRY(recording->start(stop));
        return recording;
    }

    Result<std::unique_ptr<Playback>> play(std::uint32_t sample_rate, std::stop_token stop) override {
        auto playback = std::make_unique<PulsePlayback>(sample_rate);
        TRY(playback->start(stop));
        return playback;
    }
};

} // namespace

std::unique_ptr<Audio> desktop_audio() { return std::make_unique<PulseAudio>(); }

} // namespace zizo
