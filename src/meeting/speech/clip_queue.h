#pragma once

#include "meeting/meeting_record.h"
#include "meeting/speech/capture_buffer.h"
#include "meeting/speech/speech_to_text.h"

#include <condition_variable>
#include <future>
#include <list>

namespace zizo {

// The clips of one call on their way to the transcript. They are transcribed side by side, and their lines
// are added in the order of the cuts. From any thread.
class ClipQueue {
public:
    struct Surroundings {
        SpeechToText& speech;
        MeetingProfileFile& profile;
        Events& events;
        Clock& clock;
        std::function<void(std::optional<std::string> warning)> warn; // none: it works again
    };
    ClipQueue(Surroundings around, const CallChannels& channels, MeetingRecord& record,
              std::stop_token given_up)
        : around_(std::move(around)), channels_(channels), record_(record), given_up_(std::move(given_up)) {}

    enum class Cut { everything, whole_words };
    void transcribe_clip_pair(Cut cut); // takes the sound from the channels, and returns at once

    std::size_t transcribing_count() const;
    Milliseconds longest_wait() const; // of those under way
    // Until all that was cut so far has had its turn. False when the limit or the stop came first.
    bool wait_for_lines(Milliseconds limit, std::stop_token stop);
    bool has_given_up() const { return has_given_up_; } // something that was said is in no line

private:
    // None: what was said is lost.
    std::optional<std::vector<SpokenLine>> transcribe(std::uint64_t turn, const ClipPair& clips);
    bool waits_for_user(const Failure& failure) const;
    bool waits_for_turn(std::uint64_t turn);
    bool may_try(std::uint64_t turn, std::size_t tries);
    void add_in_turn(std::uint64_t turn, const std::optional<std::vector<SpokenLine>>& lines);
    void forget_oldest();

    const Surroundings around_;
    const CallChannels& channels_;
    MeetingRecord& record_;
    const std::stop_token given_up_;
    std::atomic<unsigned> consecutive_failures_ = 0;
    std::atomic<bool> has_given_up_ = false, is_away_ = false; // the service

    mutable std::mutex lock_;
    std::condition_variable_any turn_passed_;
    std::uint64_t clip_sequence_ = 0, commit_sequence_ = 0, first_kept_ = 0;
    struct UnderWay {
        std::chrono::steady_clock::time_point cut_at;
        Milliseconds length;
    };
    std::list<UnderWay> under_way_;
    bool is_in_gap_ = false;             // the last pair is lost
    std::list<std::future<void>> pairs_; // last: they are waited for first
};

} // namespace zizo
