// A realtime model over a WebSocket.
#include "agent/live/live_session.h"

#include "agent/live/live_tools.h"
#include "agent/live/video.h"
#include "agent/progress.h"
#include "agent/run/prompt/notes.h"
#include "agent/run/prompt/phrases.h"
#include "base/encoding.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "net/web_socket.h"

#include <fmt/format.h>

namespace zizo {

namespace {

using enum LiveEnd::Kind;
using Moment = std::chrono::steady_clock::time_point;
using MaybeEnd = std::optional<LiveEnd>; // none: the session goes on

// The first of these also caps every wait in time_until(), so no single receive outlasts a second.
// While the microphone listens, its sound goes out about ten times a second.
constexpr Milliseconds between_looks = 1s, between_sounds = 100ms, patience_with_user = 150s;
constexpr int most_nudges = 2;

// Tells a server that remembers nothing all it needs. Everything comes from LiveRun, so the same
// function serves the first connection and a later one without a handle; there the list of
// finished actions keeps the model from starting over.
std::string task_turn(const LiveRun& run) {
    std::string turn = fmt::format("[TASK] {}\n\nThe screen is streaming to you now. Start right away; call "
                                   "task_done when it is finished.",
                                   run.task);
    if (!run.actions.empty())
        turn +=
            fmt::format("\n\n[RECONNECTED] The connection dropped and was restored. Already done: {}. Look "
                        "at the screen and continue from there.",
                        on_one_line(join(run.actions, ", ")));
    if (!run.conversation.empty())
        turn += fmt::format("\n\n{}\n\nWhat the user has ruled out there holds for this task too.",
                            trim_end(run.conversation));
    if (!run.ledger.earlier_task.empty()) turn += "\n\n" + run.ledger.earlier_task;
    if (!run.said_since.empty())
        turn +=
            "\n\nThis was said since, and the user's last word counts:\n- " + join(run.said_since, "\n- ");
    // Only refusals are repeated, each cut to 160 characters and put on one line. A new
    // conversation would otherwise not know of them and might ask again.
    for (const UserAnswer& answer : run.mandate->answers())
        if (!answer.allowed)
            turn +=
                "\n\n" + fmt::format(notes::not_allowed, on_one_line(truncate_ellipsis(answer.what, 160)));
    return turn;
}

// Needs run.done to be set, which answer() checks first. With success false and the summary "No
// network." it gives "Could not finish: No network."; a blank summary is replaced by what the
// model said last.
std::string live_end_text(const LiveRun& run) {
    const std::string_view summary = trim(run.done->summary);
    return fmt::format(
        "{}{}", run.done->success ? "" : "Could not finish: ", summary.empty() ? run.last_said : summary);
}

// Sends and receives by turns in the calling thread. What the next connection needs is written to
// the LiveRun; the nudges, the waiting and the unfinished texts end with this object. Each step
// returns a MaybeEnd, and the first one that is set ends the loop.
class LiveConnection {
public:
    LiveConnection(LiveRun& run, WebSocket& socket) : run_(run), socket_(socket) {}

    LiveEnd work(const Json& setup) {
        MaybeEnd end = send(setup);
        if (!end) end = wait_for_setup();
        if (!end) end = begin();
        while (!end) {
            end = do_what_is_due();
            if (!end) end = listen();
        }
        report_speech(); // of a turn that was broken off
        return *end;
    }

private:
    // ---- The beginning

    MaybeEnd wait_for_setup() {
        // The 12 seconds cover the whole wait. Each receive gives up after a second at most,
        // because time_until() clamps, so a timeout here only means another round.
        const Moment deadline = now() + 12s;
        while (now() < deadline) {
            const auto message = socket_.receive(time_until(deadline), run_.stop);
            // A receive can time out, fail, or succeed without a message, which is taken as the
            // server's closing. In that last case a held handle is given up and the end is
            // "dropped", so that the next connection starts with the full task; without a handle
            // it is "refused".
            if (!message && message.error().kind == FailureKind::timed_out) continue;
            if (!message) return LiveEnd{refused, message.error().sentence};
            // A server that no longer knows the conversation would take a new one.
            if (!*message)
                return LiveEnd{std::exchange(run_.handle, std::nullopt) ? dropped : refused, farewell()};
            if (live_parse_server_message((*message)->data).setup_complete) return std::nullopt;
        }
        return LiveEnd{failed, "The live session did not start (no answer to setup)."};
    }

    MaybeEnd begin() {
        if (run_.reconnects > 0) remark(run_.status()); // in place of "Reconnecting"
        // The frame goes first, so that the model can already see the screen when the task tells
        // it to start.
        if (auto end = show(video_.frame_if_due())) return end;
        if (run_.handle) return std::nullopt; // the server remembers the task
        run_.task_sent = true;
        return say(task_turn(run_));
    }

    // ---- What we send by the clock

    MaybeEnd do_what_is_due() {
        if (now() >= next_look_) {
            // Counted from now and not from the missed moment: after a tool call of five seconds
            // there is one look, not five in a row.
            next_look_ = now() + between_looks;
            if (auto end = look_around()) return end;
        }
        if (now() < next_sound_) return std::nullopt;
        // Moment::max() takes sound out of the schedule for the rest of this connection, and
        // listen() then waits for the next look alone.
        next_sound_ = run_.voice.is_listening() ? now() + between_sounds : Moment::max();
        const std::string heard = run_.voice.take_heard();
        return heard.empty() ? std::nullopt : send(live_audio_message(heard));
    }

    MaybeEnd look_around() {
        if (run_.is_out_of_time()) return LiveEnd{failed, "The live session reached its time limit."};
        for (const std::string& update : run_.services.runs.take_user_updates(run_.id)) {
            remark("You: " + truncate_chars_note(update, 200), Remark::heard);
            // Recorded before it is sent: if the sending fails, task_turn() still gives these
            // words to the next connection, which has no handle and so gets the full text.
            run_.hear(update);
            run_.handle.reset(); // that conversation may not have them
            waiting_since_.reset();
            nudges_ = 0;
            if (auto end = say("[USER UPDATE] " + update)) return end;
        }
        // Checked after the updates, so an answer that has just arrived still counts. The end is
        // "finished" because the model's last words stand as the answer.
        if (waiting_since_ && now() - *waiting_since_ > patience_with_user)
            return LiveEnd{finished, run_.last_said + " (No answer came, so the live session ended.)"};
        return show(video_.frame_if_due());
    }

    // ---- What the server says

    MaybeEnd listen() {
        // Sleeps until the earlier of the two due times. With a look due in 400 ms and sound in 60
        // ms it waits 60 ms, then do_what_is_due() gets its turn.
        const auto message = socket_.receive(time_until(std::min(next_look_, next_sound_)), run_.stop);
        if (!message && message.error().kind == FailureKind::timed_out) return std::nullopt;
        if (!message) return LiveEnd{dropped, message.error().sentence};
        if (!*message) return LiveEnd{dropped, farewell()};
        return follow(live_parse_server_message((*message)->data));
    }

    MaybeEnd follow(const LiveServerMessage& message) {
        for (const std::string& pcm : message.audio)
            run_.voice.speak(pcm);
        // Speech arrives in pieces. They are gathered until the turn ends, a tool is called or the
        // connection ends, and report_speech() then takes them as a whole.
        model_text_ += message.model_text;
        if (message.user_text) {
            user_text_ += *message.user_text;
            run_.handle.reset(); // likewise
            waiting_since_.reset();
        }
        if (message.interrupted) run_.voice.fall_silent();
        if (auto end = message.turn_complete ? end_turn() : std::nullopt) return end;
        if (auto end = message.calls.empty() ? std::nullopt : answer(message.calls)) return end;
        if (message.new_handle) run_.handle = message.new_handle;
        // Comes last, so that the speech, the calls and a new handle in the same message are taken
        // in before the connection is given up.
        if (message.go_away) return LiveEnd{dropped, "the server asked to reconnect"};
        return std::nullopt;
    }

    MaybeEnd end_turn() {
        const std::string said = report_speech();
        if (std::exchange(turn_had_calls_, false)) {
            nudges_ = 0;
            return std::nullopt;
        }
        // No nudge while the user is being waited for; look_around() ends that wait.
        if (waiting_since_) return std::nullopt;
        if (said.ends_with('?') || (run_.with_voice && !said.empty())) {
            waiting_since_ = now();
            remark("Waiting for your answer - type it (or say it) and Zizo continues.");
            return std::nullopt;
        }
        // The first and second idle turns are answered with a nudge, the third ends the session. A
        // turn with calls or a typed update starts the count again.
        if (++nudges_ > most_nudges)
            return LiveEnd{finished, run_.last_said.empty() ? "Live session ended." : run_.last_said};
        return say(
            "[ZIZO] Continue with the next action now. If the task is already complete, check the latest "
            "frame and call task_done.");
    }

    // The speech is reported first, so that the user's latest words are in the ledger before a
    // tool acts on them.
    MaybeEnd answer(std::span<const LiveCall> calls) {
        report_speech();
        turn_had_calls_ = true;
        waiting_since_.reset();
        LiveAnswers answers = live_tool_batch(run_, calls);
        const Json responses = live_tool_response_message(std::move(answers.responses));
        // The end is settled once task_done has been called, so it does not matter here whether
        // this last send succeeds.
        if (run_.done) {
            send(responses);
            return LiveEnd{finished, live_end_text(run_)};
        }
        // The model reads the results with the frame that shows them.
        MaybeEnd end = answers.settle ? show(video_.frame_after_settle(*answers.settle)) : std::nullopt;
        if (!end) end = send(responses);
        // The conversation that it leads to does not know what was done, and would have it done again.
        run_.handle.reset();
        return end;
    }

    // Gives what the model has said.
    std::string report_speech() {
        // Both texts are emptied as they are read, so a second call in the same turn reports
        // nothing twice. The user's words are recorded before the model's, which keeps said_since
        // in order.
        const std::string heard(trim(std::exchange(user_text_, {}))),
            said(trim(std::exchange(model_text_, {})));
        if (!heard.empty()) {
            remark("\nYou said: " + truncate_chars_note(heard, 300));
            run_.hear(heard);
        }
        // Speech without a real word leaves last_said alone, since that may become the final
        // answer. It is still returned to end_turn().
        if (has_real_word(said)) {
            emit_agent_progress(run_.services.events, {run_.id, "thinking", truncate_chars_note(said, 400)});
            run_.last_said = said;
            run_.said_since.push_back("You: " + said);
        }
        return said;
    }

    // ---- The socket

    MaybeEnd send(const Json& message) {
        // Every message passes through here, so a stop is noticed at the next send whatever the
        // session is doing.
        if (run_.stop.stop_requested()) return LiveEnd{stopped};
        const auto sent = socket_.send(write_json(message), false, 30s, run_.stop);
        // It is chance whether sending or receiving notices first.
        return sent ? MaybeEnd() : LiveEnd{dropped, "live connection lost: " + sent.error().sentence};
    }
    MaybeEnd say(std::string_view text) { return send(live_text_turn_message(text)); }
    MaybeEnd show(const std::optional<std::string>& frame) {
        return frame ? send(live_video_frame_message(*frame)) : std::nullopt;
    }

    std::string farewell() const {
        const auto reason = socket_.close_reason();
        return reason ? fmt::format("{} {}", reason->code, reason->text) : "closed";
    }

    void remark(std::string message, Remark remark = Remark::status) const {
        emit_remark(run_.services.events, run_.id, std::move(message), remark);
    }
    Moment now() const { return run_.services.clock.steady_now(); }
    Milliseconds time_until(Moment moment) const {
        // Rounded up, because a rest of 0.4 ms cut to zero would make the loop spin. A moment
        // already past gives 0, and Moment::max() gives one second.
        return std::clamp(std::chrono::ceil<Milliseconds>(moment - now()), 0ms, between_looks);
    }

    LiveRun& run_;
    WebSocket& socket_;
    LiveVideo video_{run_};
    // Both start as due, so the first round looks and listens at once. now() and video_ use run_,
    // which therefore has to be declared before them.
    Moment next_look_ = now(), next_sound_ = now();

    std::string model_text_, user_text_; // of the turn
    bool turn_had_calls_ = false;
    int nudges_ = 0;
    std::optional<Moment> waiting_since_; // for the user's answer
};

LiveEnd connect_and_work(LiveRun& run, const LiveToken& token, const Json& tools) {
    const auto lost = run.reconnects > 0 ? dropped : failed; // another network takes a moment
    auto socket = WebSocket::connect(live_address(token), {.headers = {}, .silence_limit = 20s}, run.stop);
    if (!socket && socket.error().kind == FailureKind::timed_out)
        return {lost, "Could not open the live session (timed out)."};
    if (!socket) return {lost, "Could not open the live session: " + socket.error().sentence};
    // The LiveConnection is a temporary that refers to the socket. It is gone when this statement
    // ends, and only then may the socket be moved to the worker.
    LiveEnd end =
        LiveConnection(run, *socket).work(live_setup_message(token, tools, run.with_voice, run.handle));
    // Closing waits for the server's answer, and nobody should wait for that.
    run.services.workers.run([socket = std::move(*socket)](std::stop_token) mutable { socket.close(); });
    return end;
}

} // namespace

LiveEnd live_session(LiveRun& run, const LiveToken& token, const Json& tools) {
    LiveEnd end = connect_and_work(run, token, tools);
    if (end.kind == finished) return end;
    // A stop also breaks off a receive or a connect, which then reports a lost connection. Asking
    // the token here turns that into "stopped", so that nobody reconnects.
    if (run.stop.stop_requested()) return {stopped};
    // A server may repeat the address in its farewell.
    for (const std::string& secret : {percent_encode(token.token), token.token})
        end.text = replace_all(std::move(end.text), secret, "[redacted]");
    return end;
}

} // namespace zizo
