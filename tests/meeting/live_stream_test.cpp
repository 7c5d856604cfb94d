#include "meeting/call_fixture.h"
#include "net/web_socket.h"

namespace zizo {
namespace {

std::string results(int channel, std::string_view words, bool is_final, bool speech_final = false) {
    return write_json({{"type", "Results"},
                       {"channel_index", {channel, 2}},
                       {"channel", {{"alternatives", {{{"transcript", words}}}}}},
                       {"is_final", is_final},
                       {"speech_final", speech_final}});
}

// What comes until the stream is closed, or until `enough` says so: the sound of both channels.
using Stereo = std::array<std::vector<float>, 2>;
Stereo listen_to(WebSocket& socket, const std::function<bool(const Stereo&)>& enough = {}) {
    Stereo heard;
    while (!enough || !enough(heard)) {
        const auto message = socket.receive(60s);
        if (!message || !*message || (*message)->data == R"({"type":"CloseStream"})") break;
        if (!(*message)->binary) continue;
        const auto samples = from_pcm16((*message)->data);
        for (std::size_t at = 0; at < samples.size(); ++at)
            heard[at % 2].push_back(samples[at]);
    }
    return heard;
}

struct LiveSpeechService {
    std::function<void(WebSocket&, const ServedRequest&)> serve;
    std::atomic<int> connections = 0;
    WebSocketServer server = WebSocketServer::listen(
                                 std::array<std::uint16_t, 1>{0}, [](auto&) { return std::nullopt; },
                                 [this](WebSocket socket, const ServedRequest& request, std::stop_token) {
                                     ++connections;
                                     serve(socket, request);
                                 })
                                 .value();
};

class ALiveStream : protected LiveSpeechService, public CallFixture {
protected:
    ALiveStream() : CallFixture(fmt::format("ws://127.0.0.1:{}/v1/listen", server.port())) {
        backend.on("POST /api/meeting/stt-token", R"({"token":"short-lived"})");
    }
    bool streams() {
        return eventually([&] { return meetings.meeting_status().streaming; });
    }
};

TEST_F(ALiveStream, ShowsWordsAsTheyComeAndSavesThoseAfterTheStop) {
    ASSERT_TRUE(profile.meeting_context_append(backend.user(), "", "The plan is Cloud+ now."));
    serve = [](WebSocket& socket, const ServedRequest& request) {
        EXPECT_EQ(request.header("authorization"), "Bearer short-lived");
        EXPECT_EQ(
            request.target,
            "/v1/listen?model=nova-3&encoding=linear16&sample_rate=16000&channels=2&multichannel=true"
            "&interim_results=true&smart_format=true&punctuate=true&endpointing=500&utterance_end_ms=1200"
            "&vad_events=true&keyterm=Cloud%2B");
        for (const std::string& frame :
             {results(1, "hello", false), results(1, " hello there ", true), std::string("no JSON"),
              results(1, "how", false), results(1, "how are you", true, true), results(0, "fine", true),
              std::string(R"({"type":"UtteranceEnd","channel":[0,2]})")})
            EXPECT_TRUE(socket.send(frame));
        const Stereo heard = listen_to(socket);
        for (const int channel : {0, 1})
            EXPECT_TRUE(socket.send(results(channel, tones_in(heard[channel]), true)));
    };
    start();
    ASSERT_TRUE(has_lines(2));
    std::vector<std::string> partials;
    for (const Json& partial : told("meeting-transcript-partial"))
        if (partial["speaker"] == "them") partials.push_back(partial["text"]);
    EXPECT_THAT(partials, ElementsAre("hello", "hello there", "hello there how", ""));

    audio.say(me, 400);
    audio.say(them, 900);
    meetings.meeting_stop({});
    EXPECT_THAT(lines(),
                ElementsAre("them: hello there how are you", "me: fine", "me: tone400", "them: tone900"));
    EXPECT_EQ(saved_call()["transcript"].size(), 4u);
    EXPECT_THAT(requests_to("/api/meeting/transcribe"), IsEmpty());
}

TEST_F(ALiveStream, ThatDropsThreeTimesLeavesTheCallAndItsLastSoundToClips) {
    serve = [this](WebSocket& socket, const ServedRequest&) {
        if (connections == 1) return void(socket.send(R"({"type":"Error"})"));
        if (connections == 3)
            listen_to(socket, [](const Stereo& heard) { return !tones_in(heard[1]).empty(); });
    };
    start();
    ASSERT_TRUE(eventually([&] { return connections == 3; }) && streams());
    audio.say(them, 400);
    ASSERT_TRUE(has_lines(1));
    EXPECT_THAT(lines(), ElementsAre("them: tone400"));
    meetings.meeting_stop({});
    EXPECT_EQ(warnings_with("Live transcription dropped - continuing with chunked transcription"), 1u);
    EXPECT_EQ(connections, 3);
}

TEST_F(ALiveStream, ThatTakesAllSoundAndSaysNothingLeavesTheCallToClips) {
    serve = [](WebSocket& socket, const ServedRequest&) { listen_to(socket); };
    start();
    ASSERT_TRUE(streams());
    audio.say(them, 400);
    ASSERT_TRUE(has_lines(1));
    EXPECT_THAT(lines(), ElementsAre("them: tone400"));
    EXPECT_TRUE(warns("Live transcription dropped"));
    EXPECT_EQ(connections, 1);
}

TEST_F(ALiveStream, ThatNeverFinishesDoesNotKeepTheLastWords) {
    serve = [](WebSocket& socket, const ServedRequest&) {
        EXPECT_TRUE(socket.send(results(1, "so far", true)));
        listen_to(socket);
        listen_to(socket);
    };
    start();
    ASSERT_TRUE(eventually([&] { return meetings.current()->still_speaking("them") == "so far"; }));
    audio.say(me, 500);
    meetings.meeting_stop({});
    EXPECT_THAT(lines(), ElementsAre("them: so far", "me: tone500"));
}

} // namespace
} // namespace zizo
