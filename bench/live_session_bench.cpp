// A live session with a real sound server: how soon it falls silent when it is interrupted, and ends when it
// is stopped.

#include "agent/live/live_mode.h"
#include "base/encoding.h"
#include "measure.h"
#include "support/agent_at_work.h"
#include "support/scripted_live_server.h"
#include "support/sound_server.h"

namespace zizo {
namespace {

class LiveSessionBench {
public:
    void measure() {
        std::jthread run = start();
        LiveLine line = server_.next_connection();
        line.accept_setup();
        line.next_text();
        std::vector<double> silences;
        for (int round = 0; round < 7; ++round)
            silences.push_back(time_to_silence(line));
        print_row("an interrupted live session falls silent", fmt::format("{:.0f} ms", median(silences)),
                  "100 ms");
        measure_stop("listens", run);

        run = start();
        LiveLine unanswered = server_.next_connection();
        unanswered.next("/setup");
        measure_stop("waits for its server", run);
    }

private:
    std::jthread start() {
        return std::jthread([this] {
            live_mode_run({agent_.services, *audio_}, {.source = "main:1", .user = agent_.backend.user()},
                          {"talk", true}, {});
        });
    }

    // Until the last of the tone has been heard.
    double time_to_silence(LiveLine& line) {
        const Json part = {{"inlineData", {{"data", base64_encode(to_pcm16(tone(400, 5, 24000)))}}}};
        line.send({{"serverContent", {{"modelTurn", {{"parts", Json::array({part})}}}}}});
        system_clock().sleep(500ms);
        loudspeaker_->take();
        const Stopwatch watch;
        line.send({{"serverContent", {{"interrupted", true}}}});
        double last_heard = 0;
        for (; watch.milliseconds() < 600; system_clock().sleep(2ms))
            if (seconds_of_tone(loudspeaker_->take(), 400) > 0) last_heard = watch.milliseconds();
        return last_heard;
    }

    void measure_stop(std::string_view doing, std::jthread& run) {
        const double taken = milliseconds([&] {
            agent_.runs.cancel_run("main:1");
            run.join();
        });
        print_row(fmt::format("a stop while a live session {}", doing), fmt::format("{:.1f} ms", taken),
                  "200 ms");
    }

    SoundServer sound_;
    const std::unique_ptr<Audio> audio_ = desktop_audio();
    const std::unique_ptr<Recording> loudspeaker_ =
        audio_->record(SoundSource::system_audio, 16000, {}).value();
    AgentAtWork agent_{system_clock()};
    ScriptedLiveServer server_{agent_.backend};
};

} // namespace
} // namespace zizo

int main() { zizo::LiveSessionBench().measure(); }
