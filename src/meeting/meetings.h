#pragma once

#include "meeting/meeting_record.h"
#include "meeting/meeting_services.h"
#include "meeting/speech/speech_to_text.h"

#include <condition_variable>

namespace zizo {

class RunningSession;

struct MeetingStatus {
    bool live = false;
    std::string mode;
    bool mic = false, system = false;
    std::optional<std::int64_t> started_at_ms;
    std::optional<std::string> warning; // only in the one status that tells it
    bool streaming = false, resumable = false;

    FIELDS(MeetingStatus, live, mode, mic, system, started_at_ms, warning, streaming, resumable)
};

struct MeetingStart {
    std::string mode; // "meeting", "interview" or "practice"; when resuming also blank
    bool capture_mic = true, capture_system = true, show_bar = true, resume = false;
};

// The one call that runs, or ran last, and those that are saved. From any thread; from the window's only what
// says that it returns at once.
class Meetings {
public:
    explicit Meetings(MeetingServices services);
    ~Meetings(); // after the workers have finished

    // While a call runs, its status and nothing else. A stop that comes meanwhile ends the start.
    Result<MeetingStatus> meeting_start_session(MeetingStart start, std::stop_token stop);
    // The devices are closed at once; the last lines get twenty seconds.
    MeetingStatus meeting_stop(std::stop_token stop);
    // The same when its user leaves, and nobody sees it any more. His last words still become lines.
    void user_leaves(std::stop_token stop);
    Result<TranscriptEntry> meeting_add_entry(const std::string& speaker, const std::string& text);
    void meeting_clear();
    Result<Json> meeting_restore(const std::string& id);
    void flush(std::stop_token stop); // what was said until now gets some seconds to reach the transcript

    std::optional<std::string> what_is_missing(std::stop_token stop) {
        return speech_.what_is_missing(services_.backend.present_user(), stop);
    }

    SavedSessions& saved() { return files_; }
    Result<> session_delete(const std::string& id);

    // At once.
    std::stop_token until_next_stop() const;
    bool meeting_is_live() const;
    bool is_at_work() const; // also while the last words of a call are not written yet
    MeetingStatus meeting_status() const;
    std::shared_ptr<MeetingRecord> current() const;

private:
    class Starting;
    struct Opened;
    Result<Opened> open_channels(const MeetingStart& start, const std::stop_token& stop);
    std::shared_ptr<MeetingRecord>
    record_of(const std::string& id) const; // under the lock; or the present one
    void show(std::shared_ptr<MeetingRecord> record, const Json& cards);
    Result<> delete_call(const std::shared_ptr<MeetingRecord>& record);
    MeetingStatus emit_status_warning(std::optional<std::string> warning);

    const MeetingServices services_;
    SavedSessions files_;
    SpeechToText speech_;
    MeetingRecord::Surroundings around_records_;

    std::mutex telling_; // the status that is told last is the newest
    mutable std::mutex lock_;
    std::condition_variable_any changed_;
    bool is_starting_ = false; // or restoring: the record is about to be replaced
    std::stop_source next_stop_;
    std::shared_ptr<RunningSession> session_;
    std::weak_ptr<RunningSession> last_session_; // there until all its words are written
    std::shared_ptr<MeetingRecord> record_;
    std::vector<std::weak_ptr<MeetingRecord>> put_away_; // others, as long as somebody works for them
};

} // namespace zizo
