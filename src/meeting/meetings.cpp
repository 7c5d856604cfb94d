/*
 * Runs calls around one session slot and one shown record, both guarded by lock_. A start or a
 * restore claims the slot with a Starting, releases the lock for the slow work on devices or
 * files, and frees the slot on the way out; a stop waits on changed_ for that. Sessions and
 * records are shared pointers, so a thread copies what it needs under the lock and can go on with
 * it after another has replaced it. Events are emitted with lock_ released.
 */
#include "meeting/meetings.h"

#include "base/text.h"
#include "base/waiting.h"
#include "meeting/running_session.h"

namespace zizo {

namespace {

constexpr Milliseconds longest_start = 30s, longest_stop = 20s;

} // namespace

// The right to fill the empty slot. Made under the lock.
class Meetings::Starting {
public:
    explicit Starting(Meetings& meetings) : meetings_(meetings) { meetings_.is_starting_ = true; }
    Starting(const Starting&) = delete;
    // Locks for itself, so lock_ must be free when the scope ends, on early returns too. Several
    // starts and stops may be waiting, hence notify_all.
    ~Starting() {
        const std::lock_guard held(meetings_.lock_);
        meetings_.is_starting_ = false;
        meetings_.changed_.notify_all();
    }

private:
    Meetings& meetings_;
};

struct Meetings::Opened {
    CallChannels channels;
    std::optional<std::string> warning;
};

Meetings::Meetings(MeetingServices services)
    : services_(std::move(services)), files_(services_.data_folder),
      speech_(services_.http, services_.groq_url, services_.clock),
      around_records_{services_.events, services_.workers, files_, services_.clock,
                      [this](std::string warning) { emit_status_warning(std::move(warning)); }},
      record_(std::make_shared<MeetingRecord>(around_records_, services_.backend.present_user())) {}

Meetings::~Meetings() = default;

Result<MeetingStatus> Meetings::meeting_start_session(MeetingStart start, std::stop_token stop) {
    const UserSession user = services_.backend.present_user();
    // Fetched before lock_ is taken, because until_next_stop() locks it too. A stop that comes
    // during the wait below therefore calls off this start as well.
    const AnyStop stopped(until_next_stop(), user.until_he_leaves());
    const AnyStop called_off(std::move(stop), stopped.token());
    std::unique_lock held(lock_);
    // On a stop this returns whether the slot is free, not that it was stopped, so called_off is
    // asked again once the devices are open.
    const bool is_free =
        changed_.wait_for(held, called_off.token(), longest_start, [this] { return !is_starting_; });
    if (!is_free || session_) {
        held.unlock();
        return meeting_status();
    }
    // Lives until the function returns, so a stop that waits for it finds the session in place or
    // the start given up.
    const Starting starting(*this);
    auto record = record_;
    held.unlock();

    const bool resumes = start.resume && record->has_lines();
    if (resumes && is_blank(start.mode)) start.mode = record->mode();
    if (!is_meeting_mode(start.mode)) return fail("Unknown mode: " + start.mode);
    auto opened = open_channels(start, called_off.token());
    // Asked before the error is looked at, so a start that was called off answers with the status
    // and not with a failed recording.
    if (called_off.token().stop_requested()) return meeting_status();
    if (!opened) return std::unexpected(opened.error());

    if (!resumes) {
        record->save();
        record = std::make_shared<MeetingRecord>(around_records_, user);
        show(record, Json::array());
    }
    record->begin(start.mode);
    speech_.call_begins();
    const auto session = std::make_shared<RunningSession>(
        services_, speech_, record, std::move(opened->channels),
        [this](std::optional<std::string> warning) { emit_status_warning(std::move(warning)); });
    held.lock();
    session_ = session;
    // Only a weak pointer: it expires when the worker and the other holders have let go of the
    // session, which can be later than the emptying of session_.
    last_session_ = session;
    held.unlock();
    if (start.show_bar) services_.show_bar();
    const MeetingStatus status = emit_status_warning(std::move(opened->warning));
    if (!services_.workers.run([session](std::stop_token program_ends) { session->run(program_ends); }))
        session->stop();
    return status;
}

// One side is better than none.
Result<Meetings::Opened> Meetings::open_channels(const MeetingStart& start, const std::stop_token& stop) {
    std::vector<std::string> warnings;
    // An unwanted side and a failed one both give nullptr; only the failure leaves a warning.
    const auto open = [&](bool wanted, SoundSource source) -> std::unique_ptr<CaptureBuffer> {
        if (!wanted) return nullptr;
        auto recording = services_.audio.record(source, speech_rate, stop);
        if (recording) return std::make_unique<CaptureBuffer>(std::move(*recording));
        warnings.push_back(recording.error().sentence);
        return nullptr;
    };
    // Braces are evaluated from left to right, so the microphone's warning comes first. If both
    // sides fail with A and B, the error is "A · B"; if only the microphone fails, the call opens
    // with the warning A.
    Opened opened{{open(start.capture_mic, SoundSource::microphone),
                   open(start.capture_system, SoundSource::system_audio)}};
    if (warnings.empty()) return opened;
    opened.warning = join(warnings, " · ");
    if (!opened.channels.mic && !opened.channels.system) return fail(*opened.warning);
    return opened;
}

MeetingStatus Meetings::meeting_stop(std::stop_token stop) {
    std::unique_lock held(lock_);
    // The fresh source serves later starts; the old one calls off those that took their token
    // before. It is triggered unlocked because request_stop runs callbacks in this very thread.
    const std::stop_source starts = std::exchange(next_stop_, {});
    held.unlock();
    starts.request_stop();
    held.lock();
    changed_.wait_for(held, stop, longest_start, [this] { return !is_starting_; });
    const auto session = session_;
    const auto record = record_;
    held.unlock();

    if (session) {
        session->stop();
        session->wait_until_done(longest_stop, stop);
        held.lock();
        if (session_ == session) { // another stop may have been faster, and a new call may run
            record->end();
            session_ = nullptr;
        }
        held.unlock();
    }
    record->save();
    return emit_status_warning(std::nullopt);
}

// A start under way needs no stop request, since it listens to until_he_leaves() itself. The new
// record is shown before the wait for the last words, or the old lines could stay visible for
// twenty seconds more.
void Meetings::user_leaves(std::stop_token stop) {
    std::unique_lock held(lock_);
    changed_.wait_for(held, stop, longest_start, [this] { return !is_starting_; });
    if (!record_->user.has_left()) return; // the next one is here already
    const auto session = std::exchange(session_, nullptr);
    const auto record = record_;
    held.unlock();

    if (session) session->stop();
    show(std::make_shared<MeetingRecord>(around_records_, services_.backend.present_user()), Json::array());
    emit_status_warning(std::nullopt);
    if (session) session->wait_until_done(longest_stop, stop);
    record->end();
    record->save();
}

// Another speaker, "Them" with a capital too, becomes a note. No call has to be running.
Result<TranscriptEntry> Meetings::meeting_add_entry(const std::string& speaker, const std::string& text) {
    if (is_blank(text)) return fail("Nothing to add.");
    return current()->add_transcript_entry(speaker == "me" || speaker == "them" ? speaker : "note",
                                           std::string(trim(text)));
}

void Meetings::meeting_clear() {
    if (const auto deleted = delete_call(current()); !deleted) emit_status_warning(deleted.error().sentence);
}

// The last words of one that is over, or an answer, may still be on their way.
Result<> Meetings::delete_call(const std::shared_ptr<MeetingRecord>& record) {
    std::unique_lock held(lock_);
    const bool is_present = record == record_;
    // While a call runs or starts, its record stays and is cleared in place. A closing session
    // doesn't count, so its late words go to the record put away here.
    const bool goes_on = is_present && (is_starting_ || (session_ && !session_->is_closing()));
    if (is_present && !goes_on) {
        record->put_away();
        record_ = std::make_shared<MeetingRecord>(around_records_, record->user, record->mode());
    }
    held.unlock();
    auto deleted = record->clear(goes_on);
    if (!is_present) return deleted;
    services_.events.emit("meeting-replaced", Json{{"cards", Json::array()}});
    emit_status_warning(std::nullopt);
    return deleted;
}

// One that was put away may still get late words, or be about to save itself.
std::shared_ptr<MeetingRecord> Meetings::record_of(const std::string& id) const {
    // The present record is the fallback even if it isn't saved under this id, so callers have to
    // check is_saved_as().
    for (const auto& earlier : put_away_)
        if (auto record = earlier.lock(); record && record->is_saved_as(id) && !record->user.has_left())
            return record;
    return record_;
}

Result<Json> Meetings::meeting_restore(const std::string& id) {
    std::unique_lock held(lock_);
    if (session_ || is_starting_) return fail("Pause the current call before opening another session.");
    const Starting starting(*this);
    const auto last = record_, opened = record_of(id);
    held.unlock();

    // Both are saved before the file is read, or it could lack their newest lines. They are the
    // same record if no earlier one matches.
    last->save();
    opened->save();
    const UserSession user = services_.backend.present_user();
    Json saved = TRY(files_.read_session_file(user.user_id(), id));
    // A record still in memory is shown itself; a second object for the same session would miss
    // its late words.
    show(opened->is_saved_as(id) ? opened : std::make_shared<MeetingRecord>(around_records_, user, id, saved),
         list_member(saved, "cards"));
    return Json{{"status", to_json_value(emit_status_warning(std::nullopt))}, {"session", std::move(saved)}};
}

// Two windows show the call, and only one of them has asked for the change.
void Meetings::show(std::shared_ptr<MeetingRecord> record, const Json& cards) {
    {
        const std::lock_guard held(lock_);
        if (record_ != record) {
            record_->put_away();
            std::erase_if(put_away_, [](const auto& earlier) { return earlier.expired(); });
            put_away_.push_back(record_);
            record->take_out();
        }
        record_ = std::move(record);
    }
    services_.events.emit("meeting-replaced", Json{{"cards", cards}});
}

void Meetings::flush(std::stop_token stop) {
    std::unique_lock held(lock_);
    const auto session = session_;
    held.unlock();
    if (session) session->flush(std::move(stop));
}

Result<> Meetings::session_delete(const std::string& id) {
    std::unique_lock held(lock_);
    const auto record = record_of(id);
    held.unlock();
    return record->is_saved_as(id) ? delete_call(record)
                                   : files_.session_delete_file(record->user.user_id(), id);
}

std::stop_token Meetings::until_next_stop() const {
    const std::lock_guard held(lock_);
    return next_stop_.get_token();
}

bool Meetings::meeting_is_live() const {
    const std::lock_guard held(lock_);
    return session_ != nullptr;
}

bool Meetings::is_at_work() const {
    const std::lock_guard held(lock_);
    return !last_session_.expired();
}

MeetingStatus Meetings::meeting_status() const {
    // Session and record are read under one lock so that they belong together. Whoever holds lock_
    // already must not call this.
    const std::lock_guard held(lock_);
    MeetingStatus status{.mode = record_->mode(), .started_at_ms = record_->started_ms()};
    if (!session_) {
        status.resumable = record_->has_lines();
        return status;
    }
    status.live = true;
    status.mic = session_->hears_mic();
    status.system = session_->hears_system();
    status.streaming = session_->is_streaming();
    return status;
}

std::shared_ptr<MeetingRecord> Meetings::current() const {
    const std::lock_guard held(lock_);
    return record_;
}

MeetingStatus Meetings::emit_status_warning(std::optional<std::string> warning) {
    // Without it, one thread could read "live", another read and tell "over", and the first tell
    // its old status last. telling_ is taken before lock_, so a caller may not hold lock_.
    const std::lock_guard in_order(telling_);
    MeetingStatus status = meeting_status();
    status.warning = std::move(warning);
    services_.events.emit("meeting-status", status);
    return status;
}

} // namespace zizo
