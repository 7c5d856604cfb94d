#include "meeting/meeting_record.h"

#include "base/log.h"

#include <utility>

namespace zizo {

namespace {

constexpr Milliseconds between_saves = 4s, time_to_make_room = 30s;
constexpr std::size_t most_cards = 200;

} // namespace

bool is_meeting_mode(std::string_view mode) {
    return mode == "meeting" || mode == "interview" || mode == "practice";
}

MeetingRecord::MeetingRecord(Surroundings& around, UserSession user, std::string id, const Json& saved)
    : user(std::move(user)), around_(around), id_(std::move(id)),
      mode_(text_member(saved, "mode").value_or("")), started_ms_(integer_member(saved, "started_ms")),
      cards_(list_member(saved, "cards")) {
    if (!is_meeting_mode(mode_)) mode_ = "meeting";
    if (auto lines = from_json_value<std::vector<TranscriptEntry>>(list_member(saved, "transcript")))
        entries_ = std::move(*lines);
    for (const TranscriptEntry& entry : entries_) {
        auto next = around_.next_entry_id.load();
        while (next <= entry.id && !around_.next_entry_id.compare_exchange_weak(next, entry.id + 1))
            continue;
    }
}

void MeetingRecord::begin(std::string mode) {
    const std::lock_guard held(lock_);
    mode_ = std::move(mode);
    is_live_ = true;
    if (!started_ms_) started_ms_ = around_.clock.unix_milliseconds();
}

void MeetingRecord::end() {
    const std::lock_guard held(lock_);
    is_unsaved_ |= std::exchange(is_live_, false);
}

TranscriptEntry MeetingRecord::add_transcript_entry(std::string speaker, std::string text) {
    TranscriptEntry entry{0, std::move(speaker), std::move(text), around_.clock.unix_milliseconds()};
    {
        const std::lock_guard held(lock_);
        if (is_deleted_) return entry;
        entry.id = around_.next_entry_id++;
        entries_.push_back(entry);
        if (is_shown_) around_.events.emit("meeting-transcript", entry); // under the lock, so in this order
    }
    autosave_session();
    return entry;
}

void MeetingRecord::emit_partial_transcript(const std::string& speaker, std::string text) {
    if (is_shown_)
        around_.events.emit("meeting-transcript-partial", Json{{"speaker", speaker}, {"text", text}});
    const std::lock_guard held(lock_);
    (speaker == "me" ? partial_of_me_ : partial_of_them_) = std::move(text);
}

void MeetingRecord::add_answer_card(Json card, const std::string& asked_in) {
    if (is_shown_) {
        Json told = card;
        told["asked_in"] = asked_in; // both windows hear of it
        around_.events.emit("meeting-card", told);
    }
    {
        const std::lock_guard held(lock_);
        if (is_deleted_) return;
        cards_.push_back(std::move(card));
        if (cards_.size() > most_cards) cards_.erase(cards_.begin(), cards_.end() - most_cards);
        last_save_ = {}; // at once
    }
    autosave_session();
}

std::string MeetingRecord::mode() const {
    const std::lock_guard held(lock_);
    return mode_;
}

std::optional<std::int64_t> MeetingRecord::started_ms() const {
    const std::lock_guard held(lock_);
    return started_ms_;
}

bool MeetingRecord::has_lines() const {
    const std::lock_guard held(lock_);
    return !entries_.empty();
}

bool MeetingRecord::is_saved_as(const std::string& id) const {
    const std::lock_guard held(lock_);
    return !id_.empty() && id_ == id;
}

std::vector<TranscriptEntry> MeetingRecord::transcript() const {
    const std::lock_guard held(lock_);
    return entries_;
}

std::string MeetingRecord::transcript_tail_text(std::size_t budget_bytes) const {
    const std::lock_guard held(lock_);
    return zizo::transcript_tail_text(entries_, budget_bytes);
}

std::string MeetingRecord::still_speaking(const std::string& speaker) const {
    const std::lock_guard held(lock_);
    return speaker == "me" ? partial_of_me_ : partial_of_them_;
}

void MeetingRecord::autosave_session() {
    Milliseconds wait;
    {
        const std::lock_guard held(lock_);
        is_unsaved_ = true;
        wait = std::chrono::ceil<Milliseconds>(last_save_ + between_saves - around_.clock.steady_now());
        // One that is coming takes this along: behind a slow disk they would pile up, a thread each.
        const bool is_urgent = last_save_ == decltype(last_save_)();
        if (std::exchange(save_is_coming_, true) && !is_urgent) return;
    }
    // The end of the program cuts the wait short.
    const bool handed_on = around_.workers.run([self = shared_from_this(), wait](std::stop_token stop) {
        if (wait > 0ms) self->around_.clock.sleep(wait, stop);
        self->save();
    });
    if (!handed_on) save();
}

void MeetingRecord::save() {
    const std::lock_guard one_at_a_time(saving_);
    const auto snapshot = take_snapshot();
    if (!snapshot) return;
    const auto written = around_.files.write_session_file(snapshot->first, snapshot->second);
    const bool failed_before = std::exchange(saving_fails_, !written);
    if (written) return;
    log("pilot", "could not save the session: " + written.error().sentence);
    if (!failed_before) around_.warn(written.error().sentence);
    const std::lock_guard held(lock_);
    is_unsaved_ = true;
    if (save_is_coming_) return;
    save_is_coming_ = around_.workers.run([self = shared_from_this()](std::stop_token stop) {
        self->around_.clock.sleep(time_to_make_room, stop);
        self->save();
    });
}

std::optional<std::pair<std::string, Json>> MeetingRecord::take_snapshot() {
    const std::string his_id = user.user_id();
    const std::lock_guard held(lock_);
    save_is_coming_ = false;
    if (!std::exchange(is_unsaved_, false) || (entries_.empty() && cards_.empty())) return std::nullopt;
    last_save_ = around_.clock.steady_now();
    const std::int64_t now = around_.clock.unix_milliseconds(), started = started_ms_.value_or(now);
    if (id_.empty()) id_ = "s" + std::to_string(started);
    Json transcript = Json::array();
    for (const TranscriptEntry& entry : entries_)
        transcript.push_back(to_json_value(entry));
    Json saved = {{"id", id_},
                  {"title", session_title(entries_, started)},
                  {"mode", mode_},
                  {"started_ms", started},
                  {"updated_ms", now},
                  {"ended", !is_live_},
                  {"transcript", std::move(transcript)},
                  {"cards", cards_}};
    if (!his_id.empty()) saved["user"] = his_id;
    return std::pair(id_, std::move(saved));
}

Result<> MeetingRecord::clear(bool goes_on) {
    const std::lock_guard one_at_a_time(saving_);
    std::string id;
    {
        const std::lock_guard held(lock_);
        id = std::exchange(id_, "");
        entries_.clear();
        cards_.clear();
        is_deleted_ = !goes_on;
        started_ms_ = is_live_ ? std::optional(around_.clock.unix_milliseconds()) : std::nullopt;
    }
    if (id.empty()) return {};
    return around_.files.session_delete_file(user.user_id(), id);
}

} // namespace zizo
