/*
 * Runs one call in the caller's thread: a loop wakes at short intervals, reports levels, watches
 * devices and service, and cuts the gathered sound into clips. A second thread carries the live
 * stream, and while that is active the loop leaves the sound to it. stop() closes the buffers and
 * then ends loop and stream through stop_; after that the rest is cut and its lines are awaited.
 * Flags under lock_ tell through changed_ that the stream is over and the call done, and give_up_
 * breaks off transcription that takes too long.
 */
#include "meeting/running_session.h"

#include "base/waiting.h"
#include "meeting/speech/live_stream.h"

#include <fmt/format.h>

#include <thread>

namespace zizo {

namespace {

constexpr Milliseconds tick = 120ms, silent_too_long = 20s, slow_service = 10s, longest_flush = 8s;
constexpr Milliseconds longest_outage = 30min; // after the call
constexpr Milliseconds last_moment = 1200ms;   // of the two seconds that the program's end has

struct MeetingLevel {
    double mic = 0, system = 0;

    FIELDS(MeetingLevel, mic, system)
};

} // namespace

bool is_time_to_cut(const ChunkState& chunk) {
    if (chunk.elapsed >= 45s) return true; // soon the channels would begin to forget
    // While the service backs off, a clip has to reach 8 seconds, and by then the 5 second rule
    // lets it go without a pause. Otherwise 1.3 seconds are enough in a pause. With three clips
    // under way nothing is cut before 45 seconds.
    if (chunk.elapsed < (chunk.backing_off ? 8000ms : 1200ms) || chunk.under_way > 2) return false;
    return chunk.in_pause || chunk.elapsed >= 5s;
}

RunningSession::RunningSession(const MeetingServices& services, SpeechToText& speech,
                               std::shared_ptr<MeetingRecord> record, CallChannels channels,
                               TellStatus tell_status)
    : services_(services), speech_(speech), record_(std::move(record)), channels_(std::move(channels)),
      tell_status_(std::move(tell_status)),
      mic_name_(hears_mic() ? channels_.mic->device_name() : std::nullopt),
      system_name_(hears_system() ? channels_.system->device_name() : std::nullopt),
      clips_({speech, services.profile, services.events, services.clock,
              [this](auto warning) { warn_about("transcription", std::move(warning)); }},
             channels_, *record_, give_up_.get_token()) {}

void RunningSession::run(std::stop_token program_ends) {
    const std::stop_callback stop_with_program(program_ends, [this] { stop(); });
    if (hears_mic() || hears_system()) {
        const std::jthread stream([this] { stream_live(stop_.get_token()); });
        capture_loop(stop_.get_token());
        wait_for_last_lines(program_ends);
        if (clips_.has_given_up())
            record_->add_transcript_entry("note",
                                          "The last words are missing. There was no time to write them.");
    } else {
        while (system_clock().sleep(1h, stop_.get_token()))
            continue;
    }
    if (program_ends.stop_requested()) record_->end();
    record_->save();
    // Set after the save, so whoever returns from wait_until_done because of it finds the record
    // saved.
    const std::lock_guard held(lock_);
    capture_done_ = true;
    changed_.notify_all();
}

void RunningSession::stop() {
    is_closing_ = true; // the stop comes last, when the channels have all that was heard
    for (CaptureBuffer* buffer : {channels_.mic.get(), channels_.system.get()})
        if (buffer) buffer->close();
    stop_.request_stop();
}

void RunningSession::wait_until_done(Milliseconds limit, std::stop_token stop) {
    std::unique_lock held(lock_);
    changed_.wait_for(held, stop, limit, [this] { return capture_done_; });
}

// With a live stream there is nothing to cut. Otherwise all is taken, even within a word, and the
// wait ends after 8 seconds whether the lines came or not.
void RunningSession::flush(std::stop_token stop) {
    if (live_stream_active_) return;
    clips_.transcribe_clip_pair(ClipQueue::Cut::everything);
    clips_.wait_for_lines(longest_flush, std::move(stop));
}

void RunningSession::capture_loop(const std::stop_token& call_ends) {
    Clock& clock = services_.clock;
    const auto start = clock.steady_now();
    auto last_cut = start;
    while (clock.sleep(tick, call_ends)) {
        const auto now = clock.steady_now();
        // First, because it gathers the new sound and moves the noise floor; cut_after judges
        // pauses by both without gathering itself.
        tell_levels();
        watch_device(channels_.mic.get(), "microphone", mic_name_);
        watch_device(channels_.system.get(), "speaker", system_name_);
        watch_service();
        if (hears_mic()) services_.while_microphone_is_open();
        if (now - start > silent_too_long) watch_microphone();
        if (live_stream_active_) {
            // Moves along during the stream, so that when the stream breaks off, the age of the
            // next clip counts from there and not from the last cut before it.
            last_cut = now;
        } else if (const auto cut = cut_after(std::chrono::floor<Milliseconds>(now - last_cut))) {
            last_cut = now;
            clips_.transcribe_clip_pair(*cut);
        }
    }
}

// A side that isn't heard counts as pausing.
std::optional<ClipQueue::Cut> RunningSession::cut_after(Milliseconds elapsed) {
    const auto pauses = [](const auto& buffer) { return !buffer || buffer->ends_in_pause(); };
    const bool in_pause = pauses(channels_.system) && pauses(channels_.mic);
    if (!is_time_to_cut({elapsed, in_pause, speech_.is_backing_off(), clips_.transcribing_count()}))
        return std::nullopt;
    return in_pause ? ClipQueue::Cut::everything : ClipQueue::Cut::whole_words;
}

void RunningSession::stream_live(const std::stop_token& call_ends) {
    if (speech_.needs_backend() && !record_->user.is_signed_in()) tell_status_(std::string(needs_sign_in));
    const auto set_streaming = [this](bool streaming) {
        live_stream_active_ = streaming;
        tell_status_(std::nullopt);
    };
    const auto warn = [this](const Failure& failure) {
        if (!lacks_service(failure) || speech_.needs_backend()) tell_status_(failure.sentence);
    };
    const auto glossary = [this] {
        return build_glossary(services_.profile.load_meeting_profile(record_->user));
    };
    live_stream_task({services_.live_transcription_url, channels_, *record_, glossary, set_streaming, warn},
                     call_ends, give_up_.get_token());
    const std::lock_guard held(lock_);
    stream_is_over_ = true;
    changed_.notify_all();
}

void RunningSession::wait_for_last_lines(const std::stop_token& program_ends) {
    const std::jthread patience([&](std::stop_token all_came) {
        const AnyStop either(all_came, program_ends);
        system_clock().sleep(longest_outage, either.token());
        if (system_clock().sleep(last_moment, all_came)) give_up_.request_stop();
    });
    {
        std::unique_lock held(lock_);
        // The stream takes from the same buffers, so the last cut waits until it is over.
        changed_.wait(held, [this] { return stream_is_over_; });
    }
    clips_.transcribe_clip_pair(ClipQueue::Cut::everything);
    clips_.wait_for_lines(2 * longest_outage, {});
}

void RunningSession::warn_about(std::string_view subject, std::optional<std::string> warning) {
    // Held while telling too: the loop and the clip threads both come here, and the end of an old
    // warning has to go out before the new one.
    const std::lock_guard in_order(warning_);
    const auto last = warned_.find(subject);
    if (last != warned_.end()) {
        if (warning == last->second) return;
        services_.events.emit("meeting-warning-over", last->second);
        warned_.erase(last);
    }
    if (!warning) return;
    // The key is only a view, so a subject has to outlive the session, as the literals passed here
    // do.
    warned_.emplace(subject, *warning);
    tell_status_(std::move(warning));
}

void RunningSession::tell_levels() {
    const auto level_of = [](const auto& buffer) {
        if (!buffer) return 0.0f;
        buffer->update_noise_floor();
        return buffer->level_meter();
    };
    services_.events.emit("meeting-level", MeetingLevel{level_of(channels_.mic), level_of(channels_.system)});
}

void RunningSession::watch_device(CaptureBuffer* buffer, std::string_view what,
                                  std::optional<std::string>& known) {
    if (!buffer) return;
    auto name = buffer->device_name();
    // stop() sets is_closing_ before it closes the devices. Read after the name, it tells a device
    // that was closed here from one that went away.
    if (name == known || is_closing_) return;
    warn_about(what, name ? fmt::format("Your {} is now \"{}\".", what, *name)
                          : fmt::format("Your {} is gone - that side of the call is not heard until there is "
                                        "one again.",
                                        what));
    known = std::move(name);
}

// Said at most once in a call, and taken back when a frame was loud enough. mic_name_ is set only
// if there is a microphone channel, so it also guards the pointer.
void RunningSession::watch_microphone() {
    if (mic_warned_ && !channels_.mic->was_always_silent()) warn_about("silence", std::nullopt);
    if (mic_warned_ || !mic_name_ || !channels_.mic->was_always_silent()) return;
    mic_warned_ = true;
    warn_about(
        "silence",
        fmt::format("Your microphone{} is almost silent - it may be muted or the wrong input. Check the "
                    "input in your desktop's sound settings.",
                    mic_name_->empty() ? "" : " (\"" + *mic_name_ + "\")"));
}

// Both causes share one subject, so one text replaces the other; when both hold, the limit is
// told. With neither, the empty warning takes the last one away.
void RunningSession::watch_service() {
    const bool is_limited = speech_.is_backing_off(), is_slow = clips_.longest_wait() > slow_service;
    std::optional<std::string> warning;
    if (is_limited)
        warning = "The transcription service takes fewer requests for now - lines come a few seconds later.";
    else if (is_slow)
        warning = "Transcription is slow - lines come late, and in their order.";
    warn_about("speed", std::move(warning));
}

} // namespace zizo
