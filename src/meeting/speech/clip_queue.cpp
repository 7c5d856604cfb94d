/*
 * Cuts both channels into a pair of clips, transcribes each pair in a thread of its own and writes
 * the lines in the order of the cuts. A pair gets its turn from clip_sequence_; commit_sequence_
 * says whose turn it is to write, and under_way_ holds the pairs from that one on. These are
 * guarded by lock_, and turn_passed_ wakes the threads that wait for them. First tries may
 * overlap, later ones go one at a time, and given_up_ ends them all.
 */
#include "meeting/speech/clip_queue.h"

#include "base/log.h"

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

constexpr Milliseconds most_kept = 30min;
constexpr std::size_t most_broken_off = 2; // before the service is asked for something else

Milliseconds length_of(const ClipPair& clips) {
    const std::size_t bytes = std::max(clips.them.value_or("").size(), clips.me.value_or("").size());
    // Two bytes a sample: 320000 bytes are 10 seconds. The header hardly counts.
    return Milliseconds(bytes / 2 * 1000 / speech_rate);
}

std::string warning_about(const Failure& failure, bool is_away) {
    if (lacks_service(failure)) return failure.sentence;
    // What such a failure advises elsewhere, as to start the program again, would cost the words that wait.
    const bool is_unreachable =
        failure.kind == FailureKind::unreachable || (is_away && failure.kind == FailureKind::other);
    return "Transcription is failing: " +
           (is_unreachable ? "the service can't be reached. What is said is kept and written when it answers "
                             "again - don't quit until then."
                           : failure.sentence);
}

} // namespace

void ClipQueue::transcribe_clip_pair(Cut cut) {
    const auto clip_of = [cut](CaptureBuffer* buffer) -> std::optional<std::string> {
        if (!buffer) return std::nullopt;
        return encode_voiced_wav(cut == Cut::everything ? buffer->take() : buffer->take_whole_words(),
                                 buffer->voice_threshold());
    };
    // Held from taking the sound to counting the turn, so that with two callers a later sound
    // can't get an earlier turn.
    const std::lock_guard held(lock_);
    ClipPair clips{clip_of(channels_.system.get()), clip_of(channels_.mic.get())};
    if (!clips.them && !clips.me) return;

    // The destructor of such a future waits for its thread. Only finished ones may go here, as the
    // others may still need lock_ to finish.
    std::erase_if(pairs_, [](const auto& pair) { return pair.wait_for(0s) == std::future_status::ready; });
    if (under_way_.empty()) around_.events.emit("meeting-transcribing", true);
    under_way_.push_back({around_.clock.steady_now(), length_of(clips)});
    forget_oldest();
    // Not on the workers: they take no job when the program ends, and the last words come just then.
    pairs_.push_back(std::async(std::launch::async, [this, turn = clip_sequence_, clips = std::move(clips)] {
        add_in_turn(turn, transcribe(turn, clips));
    }));
    ++clip_sequence_;
}

void ClipQueue::forget_oldest() {
    Milliseconds kept = 0ms;
    for (const UnderWay& pair : under_way_)
        kept += pair.length;
    // The front of under_way_ has the turn commit_sequence_. If that is 4 and the two oldest have
    // to go, first_kept_ becomes 5 and then 6, so 4 and 5 are dropped. They stay in under_way_
    // until their turn passes, and max keeps first_kept_ from going back.
    for (auto pair = under_way_.begin(); kept > most_kept; ++pair) {
        kept -= pair->length;
        first_kept_ = std::max(first_kept_, commit_sequence_ + 1 + std::distance(under_way_.begin(), pair));
    }
    turn_passed_.notify_all();
}

// What was said cannot be said again, so it is tried as long as the service is away: the oldest alone, and
// the others when their turn has come.
std::optional<std::vector<SpokenLine>> ClipQueue::transcribe(std::uint64_t turn, const ClipPair& clips) {
    const auto glossary = build_glossary(around_.profile.load_meeting_profile(record_.user));
    bool has_answered = false; // the service, though not to this
    for (std::size_t tries = 0; may_try(turn, tries); ++tries) {
        auto lines = around_.speech.transcribe(record_.user, clips, glossary, given_up_);
        if (lines) {
            consecutive_failures_ = 0;
            is_away_ = false;
            around_.warn(std::nullopt);
            return std::move(*lines);
        }
        const Failure& failure = lines.error();
        if (failure.kind == FailureKind::stopped) break;
        log("meeting", "transcription failed: " + failure.sentence);
        const bool is_signed_out = waits_for_user(failure);
        const bool has_broken_off = !is_signed_out && failure.kind == FailureKind::other;
        // A failure of the kind other is tried again even when may_pass says no. After the second
        // try the service is probed: if it answers, the next such failure gives the pair up; if
        // not, it counts as away and the tries go on.
        const bool is_lost = !is_signed_out && !may_pass(failure) && (!has_broken_off || has_answered);
        const bool is_doubtful = has_broken_off && !is_lost && tries + 1 >= most_broken_off;
        has_answered = is_doubtful && around_.speech.answers(record_.user, given_up_);
        is_away_ = is_signed_out || may_pass(failure) || (is_doubtful && !has_answered);
        // The second failure in a row is told, counted over all pairs; a single one passes quietly
        // unless it loses the words.
        if (consecutive_failures_++ == 1 || is_lost)
            around_.warn(is_signed_out ? std::string(needs_sign_in) : warning_about(failure, is_away_));
        if (is_lost) return std::nullopt;
    }
    if (given_up_.stop_requested()) has_given_up_ = true;
    return std::nullopt;
}

// His session may run out during the call. It goes on when he signs in again.
bool ClipQueue::waits_for_user(const Failure& failure) const {
    return around_.speech.needs_backend() && !record_.user.has_left() &&
           (failure.status == 401 || !record_.user.is_signed_in());
}

// False when nobody waits for it any more.
bool ClipQueue::waits_for_turn(std::uint64_t turn) {
    std::unique_lock held(lock_);
    turn_passed_.wait(held, given_up_, [&] { return commit_sequence_ == turn || turn < first_kept_; });
    return !given_up_.stop_requested() && turn >= first_kept_;
}

bool ClipQueue::may_try(std::uint64_t turn, std::size_t tries) {
    // The first try starts at once unless the service is away. Later ones wait for the turn, so
    // just the oldest pair tries again, and check once more after the pause, since the pair may
    // have been forgotten meanwhile.
    if (tries == 0) return !is_away_ || waits_for_turn(turn);
    const Milliseconds pause = tries == 1 ? 2s : tries == 2 ? 6s : 10s;
    return waits_for_turn(turn) && around_.clock.sleep(pause, given_up_) && waits_for_turn(turn);
}

void ClipQueue::add_in_turn(std::uint64_t turn, const std::optional<std::vector<SpokenLine>>& lines) {
    std::unique_lock held(lock_);
    // Not ended by given_up_: a pair without lines has to pass its turn too, or those behind it
    // would go on waiting.
    turn_passed_.wait(held, [&] { return commit_sequence_ == turn; }); // each before it has its limits
    // A run of lost pairs gets one note.
    const bool was_in_gap = std::exchange(is_in_gap_, !lines);
    // Other pairs can't write in between, because the turn is still this one's.
    held.unlock();
    if (!lines && !was_in_gap && !given_up_.stop_requested())
        record_.add_transcript_entry("note", "Some words are missing here. They couldn't be written.");
    for (const auto& [speaker, text] : lines.value_or(std::vector<SpokenLine>()))
        record_.add_transcript_entry(speaker, text);
    held.lock();
    ++commit_sequence_;
    under_way_.pop_front();
    if (under_way_.empty()) around_.events.emit("meeting-transcribing", false);
    turn_passed_.notify_all();
}

std::size_t ClipQueue::transcribing_count() const {
    const std::lock_guard held(lock_);
    return under_way_.size();
}

Milliseconds ClipQueue::longest_wait() const {
    const std::lock_guard held(lock_);
    if (under_way_.empty()) return 0ms;
    return std::chrono::floor<Milliseconds>(around_.clock.steady_now() - under_way_.front().cut_at);
}

bool ClipQueue::wait_for_lines(Milliseconds limit, std::stop_token stop) {
    std::unique_lock held(lock_);
    // The last turn is fixed at the call, so clips cut later aren't waited for. A lost pair counts
    // as passed too, and false means that the limit or the stop came first.
    return turn_passed_.wait_for(held, stop, limit,
                                 [this, last = clip_sequence_] { return commit_sequence_ >= last; });
}

} // namespace zizo
