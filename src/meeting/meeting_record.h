#pragma once

#include "backend/user_session.h"
#include "base/workers.h"
#include "meeting/saved_sessions.h"
#include "meeting/transcript.h"
#include "platform/events.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

namespace zizo {

// All that is kept of one call, over its pauses: lines and answers. It saves itself, four seconds after a
// change at the latest. Whoever works for a call holds its record, so what comes late never lands in the
// next. From any thread; what waits for the disk says so.
class MeetingRecord : public std::enable_shared_from_this<MeetingRecord> {
public:
    struct Surroundings {
        Events& events;
        Workers& workers;
        SavedSessions& files;
        Clock& clock;
        std::function<void(std::string warning)> warn;
        std::atomic<std::uint64_t> next_entry_id = 1;
    };
    MeetingRecord(Surroundings& around, UserSession user, std::string mode = "")
        : user(std::move(user)), around_(around), mode_(std::move(mode)) {}
    MeetingRecord(Surroundings& around, UserSession user, std::string id, const Json& saved);

    const UserSession user; // whose call it is

    void begin(std::string mode);
    void end();
    void put_away() { is_shown_ = false; } // the pages show another call from now on
    void take_out() { is_shown_ = true; }

    TranscriptEntry add_transcript_entry(std::string speaker, std::string text);
    void emit_partial_transcript(const std::string& speaker, std::string text); // what is still being said
    void add_answer_card(Json card, const std::string& asked_in);               // the label of a window

    std::string mode() const;
    std::optional<std::int64_t> started_ms() const;
    bool has_lines() const;
    bool is_saved_as(const std::string& id) const;
    std::vector<TranscriptEntry> transcript() const;
    std::string transcript_tail_text(std::size_t budget_bytes) const;
    std::string still_speaking(const std::string& speaker) const;

    // These wait for the disk.
    void save();
    Result<> clear(bool goes_on); // with its file; one that doesn't go on takes nothing more

private:
    void autosave_session();
    std::optional<std::pair<std::string, Json>> take_snapshot();

    Surroundings& around_;
    std::atomic<bool> is_shown_ = true;

    std::mutex saving_; // from the look at the state to the end of writing: the newest is written last
    mutable std::mutex lock_;
    std::string id_, mode_;
    std::optional<std::int64_t> started_ms_;
    std::vector<TranscriptEntry> entries_;
    Json cards_ = Json::array();
    std::string partial_of_me_, partial_of_them_;
    bool is_live_ = false, is_unsaved_ = false, is_deleted_ = false, save_is_coming_ = false;
    bool saving_fails_ = false;
    std::chrono::steady_clock::time_point last_save_{};
};

bool is_meeting_mode(std::string_view mode);

} // namespace zizo
