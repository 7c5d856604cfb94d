#include "meeting/speech/clip_queue.h"

#include "base/log.h"

namespace zizo {

void ClipQueue::transcribe_clip_pair(Cut cut) {
    const auto clip_of = [cut](CaptureBuffer* buffer) -> std::optional<std::string> {
        if (!buffer) return std::nullopt;
        return encode_voiced_wav(cut == Cut::everything ? buffer->take() : buffer->take_whole_words(),
                                 buffer->voice_threshold());
    };
    const std::lock_guard held(lock_);
    ClipPair clips{clip_of(channels_.system.get()), clip_of(channels_.mic.get())};
    if (!clips.them && !clips.me) return;

    std::erase_if(pairs_, [](const auto& pair) { return pair.wait_for(0s) == std::future_status::ready; });
    // Not on the workers: they take no job when the program ends, and the last words come just then.
    pairs_.push_back(std::async(std::launch::async, [this, turn = clip_sequence_, clips = std::move(clips)] {
        add_in_turn(turn, transcribe(clips));
    }));
    ++clip_sequence_;
    if (cut_times_.empty()) around_.events.emit("meeting-transcribing", true);
    cut_times_.push_back(around_.clock.steady_now());
}

// What was said cannot be said again, so a failure that may pass gets two more tries.
std::vector<SpokenLine> ClipQueue::transcribe(const ClipPair& clips) {
    const auto glossary = build_glossary(around_.profile.load_meeting_profile());
    for (const Milliseconds pause : {0s, 2s, 6s}) {
        if (pause > 0s && !around_.clock.sleep(pause, given_up_)) break;
        auto lines = around_.speech.transcribe(record_.user, clips, glossary, given_up_);
        if (lines) {
            consecutive_failures_ = 0;
            return std::move(*lines);
        }
        const Failure& failure = lines.error();
        if (failure.kind == FailureKind::stopped) break;
        log("meeting", "transcription failed: " + failure.sentence);
        const bool is_lost = !may_pass(failure);
        if (consecutive_failures_++ > 0 || is_lost)
            around_.warn((lacks_service(failure) ? "" : "Transcription is failing: ") + failure.sentence);
        if (is_lost) break;
    }
    if (given_up_.stop_requested()) has_given_up_ = true;
    return {};
}

void ClipQueue::add_in_turn(std::uint64_t turn, const std::vector<SpokenLine>& lines) {
    std::unique_lock held(lock_);
    turn_passed_.wait(held, [&] { return commit_sequence_ == turn; }); // each before it has its limits
    held.unlock();
    for (const auto& [speaker, text] : lines)
        record_.add_transcript_entry(speaker, text);
    held.lock();
    ++commit_sequence_;
    cut_times_.pop_front();
    if (cut_times_.empty()) around_.events.emit("meeting-transcribing", false);
    turn_passed_.notify_all();
}

std::size_t ClipQueue::transcribing_count() const {
    const std::lock_guard held(lock_);
    return cut_times_.size();
}

Milliseconds ClipQueue::longest_wait() const {
    const std::lock_guard held(lock_);
    if (cut_times_.empty()) return 0ms;
    return std::chrono::floor<Milliseconds>(around_.clock.steady_now() - cut_times_.front());
}

bool ClipQueue::wait_for_lines(Milliseconds limit, std::stop_token stop) {
    std::unique_lock held(lock_);
    return turn_passed_.wait_for(held, stop, limit,
                                 [this, last = clip_sequence_] { return commit_sequence_ >= last; });
}

} // namespace zizo
