// Deepgram's live transcription protocol, over a WebSocket.

#include "meeting/speech/live_stream.h"

#include "backend/speech.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "meeting/speech/speech_to_text.h"
#include "net/web_socket.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

// Each round of converse listens for between_frames, which also paces the sending.
// keep_alive_after counts from the last send of either kind, so a KeepAlive goes out only while no
// sound does.
constexpr Milliseconds between_frames = 100ms, keep_alive_after = 8s, longest_silence = 10s;
constexpr Milliseconds longest_send = 5s, wait_for_last_words = 3s, before_reconnect = 800ms;
constexpr Milliseconds longest_unanswered_speech = 6s;
constexpr int most_reconnects = 2;
// Both count samples of one side: half a second of lead, thirty seconds of unanswered sound.
constexpr std::size_t most_lead = speech_rate / 2, most_unanswered = 30 * speech_rate;

auto now() { return std::chrono::steady_clock::now(); }

// Two channels are announced only when both devices are there. The count has to match the number
// of sides that send_sound interleaves, or the samples would be read as the wrong speaker's.
std::string address(const LiveTranscription& live, const SttToken& token) {
    const bool has_both = live.channels.mic && live.channels.system;
    std::string url =
        fmt::format("{}?model={}&encoding=linear16&sample_rate={}&channels={}&interim_results=true"
                    "&smart_format=true&punctuate=true&endpointing=500&utterance_end_ms=1200"
                    "&vad_events=true",
                    live.url, token.model, speech_rate, has_both ? "2&multichannel=true" : "1");
    // Key terms go only to models whose name begins with nova-3. The glossary is asked for anew
    // with each connection, and its terms are encoded because they may hold characters that mean
    // something in a query.
    if (token.model.starts_with("nova-3"))
        for (const std::string& term : live.glossary())
            url += "&keyterm=" + percent_encode(term);
    return url;
}

// The space stands only between two parts that both have words, so the first piece of a segment
// gets no blank in front.
std::string continued(const std::string& text, const std::string& more) {
    return text.empty() || more.empty() ? text + more : text + " " + more;
}

// Reads the first alternative alone. A missing channel, list or transcript gives an empty text,
// which the callers treat as no words.
std::string transcript_in(const Json& results) {
    const Json* channel = member(results, "channel");
    if (!channel) return "";
    const Json& alternatives = list_member(*channel, "alternatives");
    return alternatives.empty() ? ""
                                : std::string(trim(text_member(alternatives[0], "transcript").value_or("")));
}

// One connection, from its first frame to its end.
class TranscriptionStream {
public:
    // The microphone comes first, so it is channel 0 and the system sound channel 1 when both are
    // there. side_named relies on this order, and on at least one side being present.
    TranscriptionStream(WebSocket socket, const CallChannels& channels, MeetingRecord& record)
        : socket_(std::move(socket)), record_(record) {
        if (channels.mic) sides_.push_back({"me", *channels.mic});
        if (channels.system) sides_.push_back({"them", *channels.system});
    }

    // False when another connection would help no more.
    bool run(const std::stop_token& call_ends, const std::stop_token& given_up) {
        const Result<> ended = converse(call_ends, given_up);
        if (!ended) log("meeting", ended.error().sentence);
        // What was final but not yet in the transcript is written out, however the connection
        // ended. Then the sound goes back for the next one who takes it: the unsent part is the
        // later one, the unanswered part the earlier. After a clean end the unanswered part stays
        // out, since the service has finished with it.
        for (Side& side : sides_) {
            flush_final_segment(side);
            side.buffer.put_back(side.unsent);
            if (!ended) side.buffer.put_back(side.unanswered);
        }
        // True after a clean end as well. The caller then stops because the call has ended.
        return !is_deaf_;
    }

private:
    // A sample moves from buffer to unsent, from there to unanswered when it goes into a frame,
    // and is dropped with the next final result of its side. final_text gathers the final pieces
    // of a segment until flush_final_segment hands them to the record.
    struct Side {
        std::string speaker;
        CaptureBuffer& buffer;
        std::vector<float> unsent{};
        std::vector<float> unanswered{}; // sent since its last final result: lost if the connection is
        std::string final_text{};
        std::optional<std::chrono::steady_clock::time_point> speaks_since{}; // without any result
    };

    // Succeeds when the service has said all that it has heard.
    Result<> converse(const std::stop_token& call_ends, const std::stop_token& given_up) {
        // The end of the call is read before the sending, so the round that notices it still sends
        // all that is left, padded if need be. Read afterwards, it could end the loop with the
        // lead of one side unsent.
        for (bool is_last = false; !is_last;) {
            is_last = call_ends.stop_requested();
            TRY(send_sound(is_last));
            if (!is_last && TRY(listen_for(between_frames, given_up)) == Service::has_closed)
                return fail("stt stream closed: by the service");
            // Not asked in the last round: there the wait after CloseStream decides whether the
            // service has finished.
            is_deaf_ = !is_last && std::ranges::any_of(sides_, speaks_in_vain);
            if (is_deaf_) return fail("stt stream closed: the service does not answer");
        }
        TRY(send(R"({"type":"CloseStream"})", false));
        // Only the closing by the service counts as success. If the time runs out first, converse
        // fails, and run gives the unanswered sound back.
        if (TRY(listen_for(wait_for_last_words, given_up)) == Service::listens)
            return fail("stt stream closed: the service did not finish");
        return {};
    }

    // The clock starts when the unanswered sound holds a voice, so a silent side is not held
    // against the service. Any result stops it, but an interim one leaves the sound unanswered,
    // and the next round may start it again. A voice first noticed at second 10 with no result by
    // second 16 makes the connection deaf just after that.
    static bool speaks_in_vain(Side& side) {
        if (!side.speaks_since && has_voice(side.unanswered, side.buffer.voice_threshold()))
            side.speaks_since = now();
        return side.speaks_since && now() - *side.speaks_since > longest_unanswered_speech;
    }

    // Sends what both sides have and keeps the lead of the faster one. With 0.3 s and 0.2 s
    // waiting, 0.2 s goes out and 0.1 s stays. With 0.9 s and 0.2 s the lead of 0.7 s exceeds
    // most_lead, so 0.9 s goes out and the slower side is filled with 0.7 s of silence; otherwise
    // a device that delivers nothing would hold up the other.
    Result<> send_sound(bool all_of_it) {
        std::size_t shortest = SIZE_MAX, longest = 0;
        for (Side& side : sides_) {
            const std::vector<float> heard = side.buffer.take();
            side.unsent.insert(side.unsent.end(), heard.begin(), heard.end());
            shortest = std::min(shortest, side.unsent.size());
            longest = std::max(longest, side.unsent.size());
        }
        // Two devices never deliver in step. Filling the one that is a little behind with silence would tear
        // holes into its words.
        const std::size_t count = all_of_it || longest - shortest > most_lead ? longest : shortest;
        // Also reached when one side has a little sound and the other none: that sound waits in
        // unsent.
        if (count == 0)
            return now() - last_sent_ > keep_alive_after ? send(R"({"type":"KeepAlive"})", false)
                                                         : Result<>();

        // The samples are interleaved, one of each side in turn, in the order of sides_.
        std::string frame;
        for (std::size_t at = 0; at < count; ++at)
            for (const Side& side : sides_)
                push_pcm16_sample(frame, at < side.unsent.size() ? side.unsent[at] : 0);
        // A padded side has fewer samples than count. Only its own move on, so the zeros cannot
        // come back to its buffer.
        for (Side& side : sides_)
            note_as_sent(side, std::min(count, side.unsent.size()));
        return send(frame, true);
    }

    // Past thirty seconds the newest fifteen are kept, and what is older is not given back if the
    // connection drops. Cutting to half the limit, not to the limit itself, spares an erase with
    // every further frame.
    static void note_as_sent(Side& side, std::size_t count) {
        const auto sent = side.unsent.begin() + std::ptrdiff_t(count);
        side.unanswered.insert(side.unanswered.end(), side.unsent.begin(), sent);
        side.unsent.erase(side.unsent.begin(), sent);
        if (side.unanswered.size() > most_unanswered)
            side.unanswered.erase(side.unanswered.begin(), side.unanswered.end() - most_unanswered / 2);
    }

    // The time is noted for sound and for control messages alike, which is what the KeepAlive in
    // send_sound is measured by. After a failed send the messages already received are still read,
    // but the failure reported is that of the send.
    Result<> send(std::string_view data, bool binary) {
        last_sent_ = now();
        const Result<> sent = socket_.send(data, binary, longest_send);
        if (sent) return {};
        (void)listen_for(0ms, {}); // what it said before it went
        return fail("stt stream closed: " + sent.error().sentence);
    }

    enum class Service { listens, has_closed };
    // Listens until the time is up, reading whatever comes. The deadline is set once, so messages
    // do not prolong it. The rest is rounded up to whole milliseconds: 0.4 ms left is asked for as
    // 1 ms.
    Result<Service> listen_for(Milliseconds time, const std::stop_token& stop) {
        const auto deadline = now() + time;
        while (true) {
            const auto message = socket_.receive(std::chrono::ceil<Milliseconds>(deadline - now()), stop);
            if (!message && message.error().kind == FailureKind::timed_out) return Service::listens;
            if (!message) return fail("stt stream closed: " + message.error().sentence);
            if (!*message) return Service::has_closed;
            if (!(*message)->binary) TRY(read((*message)->data));
        }
    }

    // Text that is no JSON has no type and is passed over, like types not named here. UtteranceEnd
    // closes a segment whose final pieces came without speech_final.
    Result<> read(const std::string& text) {
        const Json message = parse_json(text).value_or(Json());
        const auto type = text_member(message, "type");
        if (type == "Error") return fail("stt stream error: " + text);
        if (type == "UtteranceEnd") flush_final_segment(side_named(list_member(message, "channel")));
        if (type == "Results") read_results(message, side_named(list_member(message, "channel_index")));
        return {};
    }

    // An interim text replaces the one before it, so it is shown behind the final pieces but not
    // stored. After the final "we meet", an interim "at noon" shows "we meet at noon", while
    // final_text remains "we meet".
    void read_results(const Json& results, Side& side) {
        side.speaks_since.reset();
        const std::string words = transcript_in(results);
        if (bool_member(results, "is_final") != true) {
            if (!words.empty())
                record_.emit_partial_transcript(side.speaker, continued(side.final_text, words));
            return;
        }
        // These words are now in final_text, which run writes out even if the connection fails.
        // Sound kept beyond this point would be transcribed a second time.
        side.unanswered.clear();
        side.final_text = continued(side.final_text, words);
        if (bool_member(results, "speech_final") == true)
            flush_final_segment(side);
        else
            record_.emit_partial_transcript(side.speaker, side.final_text);
    }

    // The first element is the number of the channel: [1, 2] means the second of two. A missing
    // number means the first side, and with a single side both branches give the same one.
    Side& side_named(const Json& channel) {
        const bool is_second = !channel.empty() && channel[0].is_number_integer() && channel[0] > 0;
        return is_second ? sides_.back() : sides_.front();
    }

    // The text is emptied as it is handed over, so an UtteranceEnd right after speech_final adds
    // no second entry. The empty partial goes out in either case and replaces an interim text that
    // never became final.
    void flush_final_segment(Side& side) {
        if (!side.final_text.empty())
            record_.add_transcript_entry(side.speaker, std::exchange(side.final_text, ""));
        record_.emit_partial_transcript(side.speaker, "");
    }

    WebSocket socket_;
    MeetingRecord& record_;
    std::vector<Side> sides_; // in the order of the channels
    std::chrono::steady_clock::time_point last_sent_ = now();
    bool is_deaf_ = false;
};

} // namespace

void live_stream_task(const LiveTranscription& live, std::stop_token call_ends, std::stop_token given_up) {
    // Three connections at most over the whole call: a long one that worked does not reset the
    // count, and a failed connect uses one up.
    for (int attempt = 0; attempt <= most_reconnects; ++attempt) {
        if (attempt > 0 && !system_clock().sleep(before_reconnect, call_ends)) return;
        const auto token = backend_stt_token(live.record.user, call_ends);
        if (call_ends.stop_requested()) return;
        if (!token) log("meeting", "live transcription token failed: " + token.error().sentence);
        if (!token && lacks_service(token.error())) live.warn(token.error());
        // Without a token at the first attempt nothing has been live yet, so there is no drop to
        // report. Later the loop ends and the warning below follows.
        if (!token || !*token) {
            if (attempt == 0) return;
            break;
        }
        const WebSocket::Options options{.headers = {{"Authorization", "Bearer " + (*token)->token}},
                                         .silence_limit = longest_silence};
        // Up to here the end of the call stops everything. Once connected, only given_up cuts the
        // listening short, so the last words can still arrive.
        auto socket = WebSocket::connect(address(live, **token), options, call_ends);
        if (!socket) continue;
        live.set_streaming(true);
        const bool may_try_again =
            TranscriptionStream(std::move(*socket), live.channels, live.record).run(call_ends, given_up);
        // Cleared after run has put the sound back, so whoever takes over the channels finds it
        // there.
        live.set_streaming(false);
        if (!may_try_again) break;
    }
    if (!call_ends.stop_requested())
        live.warn(
            {"Live transcription dropped - continuing with chunked transcription (a few seconds behind)."});
}

} // namespace zizo
