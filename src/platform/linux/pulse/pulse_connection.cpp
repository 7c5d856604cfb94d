#include "platform/linux/pulse/pulse_connection.h"

#include <algorithm>
#include <string_view>

namespace zizo {

namespace {

std::string text_or_empty(const char* text) { return text ? text : ""; }

} // namespace

PulseConnection::PulseConnection()
    : loop_(pa_mainloop_new()),
      context_(loop_ ? pa_context_new(pa_mainloop_get_api(loop_), "Zuze Vuvurar") : nullptr) {}

PulseConnection::~PulseConnection() {
    if (context_) pa_context_disconnect(context_);
    if (stream_) pa_stream_unref(stream_);
    if (context_) pa_context_unref(context_);
    if (loop_) pa_mainloop_free(loop_);
}

Result<> PulseConnection::connect(Deadline deadline, const std::stop_token& stop) {
    if (!context_) return fail("Too many open files");
    if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        return fail("no sound server is running", FailureKind::unreachable);
    TRY(run_until([this] { return pa_context_get_state(context_) == PA_CONTEXT_READY; }, deadline, stop));

    const auto changed = [](pa_context*, pa_subscription_event_type_t event, std::uint32_t, void* self) {
        // A device that only changes its volume is still the same.
        if ((event & PA_SUBSCRIPTION_EVENT_FACILITY_MASK) == PA_SUBSCRIPTION_EVENT_SERVER ||
            (event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) != PA_SUBSCRIPTION_EVENT_CHANGE)
            static_cast<PulseConnection*>(self)->devices_changed_ = true;
    };
    pa_context_set_subscribe_callback(context_, changed, this);
    const auto devices = pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_SOURCE);
    return finish(pa_context_subscribe(context_, devices, nullptr, nullptr), deadline, stop);
}

Result<std::optional<PulseDevice>> PulseConnection::default_microphone(Deadline deadline,
                                                                       const std::stop_token& stop) {
    std::optional<PulseDevice> device;
    const auto told = [](pa_context*, const pa_source_info* source, int, void* found) {
        // Without a microphone the default is a loudspeaker's monitor: the user would seem to say all he
        // hears.
        if (source && source->monitor_of_sink == PA_INVALID_INDEX)
            *static_cast<decltype(device)*>(found) = {source->name, text_or_empty(source->description)};
    };
    TRY(finish(pa_context_get_source_info_by_name(context_, "@DEFAULT_SOURCE@", told, &device), deadline,
               stop));
    return device;
}

Result<std::optional<PulseDevice>> PulseConnection::default_speaker(Deadline deadline,
                                                                    const std::stop_token& stop) {
    std::optional<PulseDevice> device;
    const auto told = [](pa_context*, const pa_sink_info* sink, int, void* found) {
        if (sink && sink->name != std::string_view("auto_null"))
            *static_cast<decltype(device)*>(found) = {text_or_empty(sink->monitor_source_name),
                                                      text_or_empty(sink->description)};
    };
    TRY(finish(pa_context_get_sink_info_by_name(context_, "@DEFAULT_SINK@", told, &device), deadline, stop));
    return device;
}

Result<> PulseConnection::open_stream(const char* name, std::uint32_t sample_rate,
                                      const std::function<int(pa_stream*)>& connect, Deadline deadline,
                                      const std::stop_token& stop) {
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, sample_rate, 1};
    stream_ = pa_stream_new(context_, name, &format, nullptr);
    if (!stream_ || connect(stream_) < 0) return last_failure();
    return run_until([this] { return pa_stream_get_state(stream_) == PA_STREAM_READY; }, deadline, stop);
}

Result<> PulseConnection::run_until(const std::function<bool()>& is_so, Deadline deadline,
                                    const std::stop_token& stop) {
    using std::chrono::microseconds;
    const std::stop_callback wake(stop, [this] { pa_mainloop_wakeup(loop_); });
    while (true) {
        if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context_))) return last_failure();
        if (stream_ && !PA_STREAM_IS_GOOD(pa_stream_get_state(stream_))) return last_failure();
        if (is_so()) return {};
        const auto left = std::chrono::ceil<microseconds>(deadline - std::chrono::steady_clock::now());
        if (left <= 0us) return fail("timed out", FailureKind::timed_out);
        if (pa_mainloop_prepare(loop_, int(std::min<microseconds>(left, 1min).count())) < 0)
            return last_failure();
        if (stop.stop_requested()) pa_mainloop_wakeup(loop_); // preparing forgets an earlier wake-up
        if (pa_mainloop_poll(loop_) < 0 || pa_mainloop_dispatch(loop_) < 0) return last_failure();
        if (stop.stop_requested()) return fail("stopped", FailureKind::stopped);
    }
}

Result<> PulseConnection::finish(pa_operation* operation, Deadline deadline, const std::stop_token& stop) {
    if (!operation) return last_failure();
    const auto is_over = [&] { return pa_operation_get_state(operation) != PA_OPERATION_RUNNING; };
    const Result<> done = run_until(is_over, deadline, stop);
    if (!is_over()) pa_operation_cancel(operation); // its callback would write to what is gone by then
    pa_operation_unref(operation);
    return done;
}

std::unexpected<Failure> PulseConnection::last_failure() const {
    return fail(pa_strerror(pa_context_errno(context_)));
}

} // namespace zizo
