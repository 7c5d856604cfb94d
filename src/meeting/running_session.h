#pragma once

#include "meeting/meeting_services.h"
#include "meeting/speech/clip_queue.h"

#include <map>

namespace zizo {

// A call from its start to its stop: it watches both channels, and has what they hear transcribed, by the
// live stream while there is one and else in clips.
class RunningSession {
public:
    using TellStatus = std::function<void(std::optional<std::string> warning)>;
    RunningSession(const MeetingServices& services, SpeechToText& speech,
                   std::shared_ptr<MeetingRecord> record, CallChannels channels, TellStatus tell_status);

    // In the calling thread, until the last line has come after a stop or the program ends.
    void run(std::stop_token program_ends);

    // From any thread.
    void stop(); // the devices are closed when it returns
    void wait_until_done(Milliseconds limit, std::stop_token stop);
    void flush(std::stop_token stop); // what was said until now gets some seconds to reach the transcript

    bool hears_mic() const { return channels_.mic != nullptr; }
    bool hears_system() const { return channels_.system != nullptr; }
    bool is_streaming() const { return live_stream_active_; }
    bool is_closing() const { return is_closing_; } // only its last words are still to come

private:
    void capture_loop(const std::stop_token& call_ends);
    void stream_live(const std::stop_token& call_ends);
    // Until the next warning about the same, or none: then the pages take it away.
    void warn_about(std::string_view subject, std::optional<std::string> warning);
    void tell_levels();
    void watch_device(CaptureBuffer* buffer, std::string_view what, std::optional<std::string>& known);
    void watch_microphone();
    void watch_service();
    std::optional<ClipQueue::Cut> cut_after(Milliseconds elapsed);
    void wait_for_last_lines(const std::stop_token& program_ends);

    const MeetingServices& services_;
    SpeechToText& speech_;
    const std::shared_ptr<MeetingRecord> record_;
    const CallChannels channels_;
    const TellStatus tell_status_;

    std::stop_source stop_, give_up_;
    std::atomic<bool> is_closing_ = false, live_stream_active_ = false;
    std::mutex lock_;
    std::condition_variable_any changed_;
    bool stream_is_over_ = false, capture_done_ = false;

    // What the user knows.
    std::optional<std::string> mic_name_, system_name_;
    bool mic_warned_ = false;
    std::mutex warning_;
    std::map<std::string_view, std::string> warned_; // by subject

    ClipQueue clips_; // last: its threads use the others
};

// Whether the sound gathered for so long is cut now.
struct ChunkState {
    Milliseconds elapsed;
    bool in_pause = false, backing_off = false;
    std::size_t under_way = 0;
};
bool is_time_to_cut(const ChunkState& chunk);

} // namespace zizo
