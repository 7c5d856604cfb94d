#include "meeting/call_fixture.h"

#include <future>

namespace zizo {
namespace {

// Holds a reply back until it is opened.
struct Gate {
    std::shared_ptr<std::atomic<bool>> is_open = std::make_shared<std::atomic<bool>>(false);
    void open() const { *is_open = true; }
    void pass() const {
        eventually([this] { return is_open->load(); });
    }
};

class ACall : public CallFixture {
protected:
    void hold_back(const std::string& words, const Gate& gate) {
        backend.on("POST /api/meeting/transcribe", [=](const ServedRequest& request) {
            if (tones_sent_in(request) == words) gate.pass();
            return transcribe_tones(request);
        });
    }
    bool has_sent_clips(std::size_t count) {
        return eventually([&] { return requests_to("/api/meeting/transcribe").size() >= count; });
    }
};

TEST_F(ACall, KeepsTheOrderOfWhatWasSaidWhenTheServiceIsSlow) {
    const Gate first;
    hold_back("tone400", first);
    start();
    audio.say(them, 400);
    ASSERT_TRUE(has_sent_clips(1));
    audio.say(me, 500);
    ASSERT_TRUE(has_sent_clips(2));
    EXPECT_TRUE(warns("Transcription is slow"));
    EXPECT_THAT(lines(), IsEmpty());
    first.open();
    audio.say(them, 600);

    const MeetingStatus ended = meetings.meeting_stop({});
    EXPECT_THAT(lines(), ElementsAre("them: tone400", "me: tone500", "them: tone600"));
    EXPECT_TRUE(!ended.live && ended.resumable);
    EXPECT_EQ(audio.open_devices(), 0);
    EXPECT_EQ(saved_call()["transcript"].size(), 3u);
    EXPECT_EQ(saved_call()["ended"], true);
    EXPECT_EQ(told("meeting-transcribing").back(), false);
}

TEST_F(ACall, GoesOnWithOneSideAndRefusesWithNone) {
    audio.plug(me, std::nullopt);
    const MeetingStatus status = start();
    EXPECT_TRUE(status.live && status.system && !status.mic);
    EXPECT_EQ(status.warning, "No microphone");
    EXPECT_TRUE(start({"no mode at all"}).live);
    ASSERT_TRUE(meetings.meeting_add_entry("coach", " kept "));
    meetings.meeting_stop({});

    audio.plug(them, std::nullopt);
    EXPECT_EQ(meetings.meeting_start_session({"meeting"}, {}).error().sentence, "No microphone · No speaker");
    EXPECT_EQ(meetings.meeting_start_session({"Meeting"}, {}).error().sentence, "Unknown mode: Meeting");
    EXPECT_THAT(lines(), ElementsAre("note: kept"));
    EXPECT_TRUE(start({"practice", false, false}).live);
    EXPECT_FALSE(meetings.meeting_stop({}).live);
}

TEST_F(ACall, TellsOfAMicrophoneThatIsSilentOrGone) {
    start();
    EXPECT_TRUE(warns("Your microphone (\"Headset\") is almost silent"));
    audio.plug(me, std::nullopt);
    EXPECT_TRUE(warns("Your microphone is gone"));
    audio.plug(me, "Spare");
    EXPECT_TRUE(warns("Your microphone is now \"Spare\"."));
    meetings.meeting_stop({});
    EXPECT_EQ(warnings_with("Your "), 3u);
    EXPECT_THAT(told("meeting-warning-over"),
                Contains("Your microphone is gone - that side of the call is not "
                         "heard until there is one again."));
}

TEST_F(ACall, LeavesNoDeviceOpenHoweverStartsAndStopsOverlap) {
    audio.while_opening = [](std::stop_token) { std::this_thread::sleep_for(2ms); };
    {
        std::vector<std::jthread> users;
        for (int user = 0; user < 6; ++user)
            users.emplace_back([this, user] {
                for (int round = 0; round < 15; ++round) {
                    (round + user) % 2 ? start() : meetings.meeting_stop({});
                    EXPECT_LE(audio.open_devices(), 2);
                }
            });
    }
    EXPECT_FALSE(meetings.meeting_stop({}).live);
    EXPECT_EQ(audio.open_devices(), 0);
}

TEST_F(ACall, ThatIsStillStartingIsEndedByAStop) {
    const Gate opening;
    audio.while_opening = [&](std::stop_token stop) {
        opening.open();
        system_clock().sleep(60s, stop);
    };
    auto started = std::async([this] { return start(); });
    opening.pass();
    EXPECT_EQ(meetings.meeting_restore("s1").error().sentence,
              "Pause the current call before opening another session.");
    EXPECT_FALSE(meetings.meeting_stop({}).live);
    EXPECT_EQ(audio.open_devices(), 0);
    EXPECT_FALSE(started.get().live);
}

TEST_F(ACall, GetsItsLateLinesAndTheNextOneDoesNot) {
    const Gate late;
    hold_back("tone400", late);
    start();
    audio.say(them, 400);
    ASSERT_TRUE(has_sent_clips(1));
    const std::stop_source no_patience;
    no_patience.request_stop();
    meetings.meeting_stop(no_patience.get_token());
    EXPECT_EQ(audio.open_devices(), 0);

    start();
    audio.say(me, 500);
    ASSERT_TRUE(has_lines(1));
    late.open();
    ASSERT_TRUE(eventually([&] { return saved_calls().size() == 2; }));
    EXPECT_THAT(lines(), ElementsAre("me: tone500"));
    EXPECT_EQ(told("meeting-transcript").size(), 1u);
    EXPECT_THAT(write_json(saved_calls()), HasSubstr(R"("preview":"tone400")"));
}

TEST_F(ACall, LosesNothingToARateLimit) {
    const auto refusals = std::make_shared<std::atomic<int>>(2);
    backend.on("POST /api/meeting/transcribe", [=](const ServedRequest& request) {
        return (*refusals)-- > 0 ? ScriptedBackend::reply("{}", 429) : transcribe_tones(request);
    });
    start();
    audio.say(them, 400);
    ASSERT_TRUE(has_lines(1));
    EXPECT_THAT(lines(), ElementsAre("them: tone400"));
    EXPECT_TRUE(warns("takes fewer requests"));
    EXPECT_TRUE(warns("Transcription is failing: Transcription failed (429)"));
    EXPECT_THAT(told("meeting-warning-over"),
                Contains("Transcription is failing: Transcription failed (429): {}"));
}

TEST_F(ACall, LosesNothingWhileTheServiceIsAwayAndSaysWhatItRefuses) {
    const auto status = std::make_shared<std::atomic<int>>(503);
    backend.on("POST /api/meeting/transcribe", [=](const ServedRequest& request) {
        return *status != 200 ? ScriptedBackend::reply("{}", *status) : transcribe_tones(request);
    });
    backend.on("POST /api/agent/step", "{}", 502);
    start();
    audio.say(them, 400);
    ASSERT_TRUE(has_sent_clips(2));
    audio.say(me, 500);
    ASSERT_TRUE(has_sent_clips(6));
    *status = 200;
    ASSERT_TRUE(has_lines(2));
    *status = 400;
    backend.on("POST /api/agent/step", "{}", 400);
    for (int refused = 0; refused < 2; ++refused) {
        const std::size_t before = requests_to("/api/meeting/transcribe").size();
        audio.say(them, 600);
        ASSERT_TRUE(has_sent_clips(before + 1));
    }
    ASSERT_TRUE(has_lines(3));
    meetings.meeting_stop({});
    EXPECT_THAT(lines(),
                ElementsAre("them: tone400", "me: tone500", HasSubstr("note: Some words are missing here.")));
}

// Its server is away behind a gateway that hangs up or answers with a page of its own.
TEST_F(ACall, LosesNothingWhileSomebodyElseAnswersForTheServiceOrTheSessionHasRunOut) {
    for (const int status : {200, 401}) {
        SCOPED_TRACE(status);
        const std::size_t said = status == 200 ? 0 : 2;
        for (const char* path : {"transcribe", "stt-token"})
            backend.on(std::string("POST /api/meeting/") + path, "<html>Welcome</html>", status);
        backend.on("POST /api/agent/step", "<html>Welcome</html>", status);
        if (said == 0) start();
        const std::size_t before = requests_to("/api/meeting/transcribe").size();
        audio.say(them, 400);
        ASSERT_TRUE(has_sent_clips(before + 1));
        audio.say(me, 500);
        if (status == 200)
            ASSERT_TRUE(has_sent_clips(before + 6));
        else
            ASSERT_TRUE(warns("until you sign in"));
        backend.on("POST /api/meeting/transcribe", transcribe_tones);
        backend.sign_in("new-token");
        ASSERT_TRUE(has_lines(said + 2)) << join(lines(), "; ");
    }
    EXPECT_THAT(lines(), ElementsAre("them: tone400", "me: tone500", "them: tone400", "me: tone500"));
}

TEST_F(ACall, LosesNothingToAModelThatCannotHearWhenTheServiceFailsOnce) {
    const auto failures = std::make_shared<std::atomic<int>>(0);
    backend.on("POST /api/meeting/transcribe", [=](const ServedRequest& request) {
        return (*failures)-- > 0 ? ScriptedBackend::reply("{}", 500) : transcribe_tones(request);
    });
    start();
    std::size_t said = 0;
    for (const char* answer : {"I'm sorry, but I can't listen to audio.", "THEM:\\nME:"}) {
        backend.on("POST /api/agent/step", fmt::format(R"({{"parts":[{{"text":"{}"}}]}})", answer));
        *failures = 1;
        audio.say(them, 400);
        ASSERT_TRUE(has_lines(++said)) << answer;
    }
    EXPECT_THAT(lines(), ElementsAre("them: tone400", "them: tone400"));
    EXPECT_EQ(requests_to("/api/agent/step").size(), said);
}

// What was said first is missed the least.
TEST_F(ACall, KeepsTheLastHalfHourWhileTheServiceIsAway) {
    backend.keeps_requests = false; // of two megabytes each
    const auto is_away = std::make_shared<std::atomic<bool>>(true);
    const auto tries = std::make_shared<std::atomic<int>>(0);
    backend.on("POST /api/meeting/transcribe", [=](const ServedRequest&) {
        ++*tries;
        return *is_away ? ScriptedBackend::reply("{}", 503) : ScriptedBackend::reply(R"({"text":"kept"})");
    });
    backend.on("POST /api/agent/step", "{}", 502);
    start();
    std::stop_source no_patience;
    no_patience.request_stop();
    constexpr int minutes = 33, too_many = 3;
    for (int minute = 0; minute < minutes; ++minute) {
        audio.say(them, 400, 59);
        meetings.flush(no_patience.get_token());
        ASSERT_TRUE(eventually([&] { return *tries >= 2; })) << "before others are cut, the first has failed";
    }
    *is_away = false;
    ASSERT_TRUE(has_lines(1 + minutes - too_many)) << join(lines(), "; ");
    meetings.meeting_stop({});
    const auto all = lines();
    EXPECT_THAT(all.front(), HasSubstr("Some words are missing here."));
    // One that was just being tried again when the service came back may be written after all.
    EXPECT_THAT(std::ranges::count(all, "them: kept"),
                testing::AnyOf(minutes - too_many, minutes - too_many + 1));
}

TEST_F(ACall, IsHeardByTheModelWhenTheBackendHasNoService) {
    backend.on("POST /api/meeting/transcribe", "", 404);
    backend.on(
        "POST /api/agent/step",
        R"({"parts":[{"text":"ME: no","thought":true},{"text":"THEM: Thank you.\nME: [no speech]"}]})");
    start();
    for (const std::size_t count : {1, 2}) {
        audio.say(them, 400);
        ASSERT_TRUE(has_lines(count));
    }
    EXPECT_THAT(lines(), ElementsAre("them: Thank you.", "them: Thank you."));
    EXPECT_EQ(requests_to("/api/meeting/transcribe").size(), 1u);
    const Json parts = Json::parse(requests_to("/api/agent/step")[0].body)["contents"][0]["parts"];
    ASSERT_EQ(parts.size(), 3u);
    EXPECT_EQ(parts[2]["inlineData"]["mimeType"], "audio/wav");
}

TEST_F(ACall, GoesToGroqWhenThereIsAKey) {
    home.set("GROQ_API_KEY", " key ");
    ASSERT_TRUE(profile.meeting_context_append(backend.user(), "", "We deploy Kestrel."));
    backend.on("POST /groq", R"({"text":" We ship on Friday "})");
    start();
    audio.say(me, 400);
    ASSERT_TRUE(has_lines(1));
    EXPECT_THAT(lines(), ElementsAre("me: We ship on Friday"));
    const ServedRequest sent = requests_to("/groq").at(0);
    EXPECT_EQ(sent.header("authorization"), "Bearer key");
    for (const char* part : {"filename=\"chunk.wav\"", "RIFF", "whisper-large-v3", "Glossary: Kestrel."})
        EXPECT_TRUE(sent.body.contains(part)) << part;
}

TEST_F(ACall, IsSavedWithoutAnybodyAskingAndWholeWhenTheProgramEnds) {
    start();
    for (const char* text : {"one", "two"})
        ASSERT_TRUE(meetings.meeting_add_entry("me", text));
    ASSERT_TRUE(eventually([&] { return !saved_calls().empty() && saved_calls()[0]["lines"] == 2; }));
    EXPECT_EQ(saved_call()["ended"], false);

    ASSERT_TRUE(meetings.meeting_add_entry("me", "three"));
    quit();
    EXPECT_EQ(audio.open_devices(), 0);
    EXPECT_EQ(saved_call()["transcript"].size(), 3u);
    EXPECT_EQ(saved_call()["ended"], true);
}

TEST_F(ACall, SaysWhatIsMissingWhenTheProgramEndsBeforeItsLastWordsAreWritten) {
    const Gate never;
    hold_back("tone400", never);
    start();
    audio.say(them, 400);
    ASSERT_TRUE(has_sent_clips(1));
    quit();
    never.open();
    EXPECT_THAT(lines(), ElementsAre(HasSubstr("note: The last words are missing.")));
    EXPECT_EQ(saved_call()["transcript"].size(), 1u);
}

TEST_F(ACall, EndsWithItsLastWordsWhenItsUserLeavesAndIsNotThereForTheNextOne) {
    backend.client.set_session("hers", {.id = "ann"});
    const Gate signs_out;
    hold_back("tone400", signs_out);
    start();
    audio.say(me, 400);
    ASSERT_TRUE(has_sent_clips(1));
    std::jthread leaving([&] {
        backend.client.clear_session();
        meetings.user_leaves({});
    });
    ASSERT_TRUE(eventually([&] { return audio.open_devices() == 0 && !meetings.meeting_status().live; }));
    backend.client.set_session("his", {.id = "ben"});
    signs_out.open();
    leaving.join();
    EXPECT_THAT(lines(), IsEmpty());
    EXPECT_THAT(saved_calls(), IsEmpty());
    EXPECT_FALSE(meetings.meeting_status().resumable);

    backend.client.set_session("hers", {.id = "ann"});
    ASSERT_EQ(saved_calls().size(), 1u);
    EXPECT_EQ(saved_call()["transcript"][0]["text"], "tone400");
    EXPECT_EQ(saved_call()["ended"], true);
    EXPECT_EQ(requests_to("/api/meeting/transcribe").back().header("authorization"), "Bearer hers");
}

TEST_F(ACall, SaysBeforehandWhenNothingCanTranscribeIt) {
    EXPECT_EQ(meetings.what_is_missing({}), std::nullopt);
    backend.on("POST /api/meeting/stt-token", R"({"error":"Connect a service."})", 501);
    EXPECT_EQ(meetings.what_is_missing({}), "Connect a service.");
    backend.client.clear_session();
    EXPECT_EQ(meetings.what_is_missing({}), "Nothing is transcribed until you sign in.");
    home.set("GROQ_API_KEY", "key");
    EXPECT_EQ(meetings.what_is_missing({}), std::nullopt);
}

TEST_F(ACall, ThatWasDeletedStaysDeletedUntilSomethingIsAdded) {
    start();
    ASSERT_TRUE(meetings.meeting_add_entry("me", "one"));
    ASSERT_TRUE(eventually([&] { return !saved_calls().empty(); }));
    ASSERT_TRUE(meetings.meeting_add_entry("me", "two")); // its save is still to come
    ASSERT_TRUE(meetings.session_delete(saved_calls()[0]["id"]));
    meetings.meeting_stop({});
    start({.mode = "meeting", .resume = true});
    meetings.meeting_stop({});
    EXPECT_THAT(saved_calls(), IsEmpty());

    ASSERT_TRUE(meetings.meeting_add_entry("me", "three"));
    ASSERT_TRUE(eventually([&] { return !saved_calls().empty(); }));
    ASSERT_TRUE(meetings.meeting_add_entry("me", "four"));
    meetings.meeting_clear();
    quit();
    EXPECT_THAT(saved_calls(), IsEmpty());
}

TEST_F(ACall, ThatWasDeletedWhilePausedTakesNothingMore) {
    const Gate late;
    hold_back("tone400", late);
    start({"practice"});
    ASSERT_TRUE(meetings.meeting_add_entry("me", "one"));
    audio.say(them, 400);
    ASSERT_TRUE(has_sent_clips(1) && eventually([&] { return !saved_calls().empty(); }));
    std::jthread pausing([&] { meetings.meeting_stop({}); });
    ASSERT_TRUE(eventually([&] { return audio.open_devices() == 0; }));
    const auto deleted = meetings.current();
    ASSERT_TRUE(meetings.session_delete(saved_calls()[0]["id"]));
    late.open();
    pausing.join();
    deleted->add_answer_card({{"text", "late"}}, "main");
    EXPECT_THAT(lines(), IsEmpty());
    EXPECT_THAT(told("meeting-card"), IsEmpty());
    EXPECT_EQ(meetings.meeting_status().mode, "practice");
    quit();
    EXPECT_THAT(saved_calls(), IsEmpty());
}

TEST_F(ACall, IsReopenedAndContinuedInItsOwnFile) {
    const Json saved = Json::parse(R"({"mode":"interview","started_ms":5,"cards":[{"text":"Say"}],
                                       "transcript":[{"id":41,"speaker":"them","text":"Hello","at_ms":6}]})");
    ASSERT_TRUE(meetings.saved().write_session_file("old", saved));
    EXPECT_EQ(meetings.meeting_restore("gone").error().sentence, "That session could not be found.");
    EXPECT_EQ(meetings.meeting_restore("old").value()["session"], saved);

    const MeetingStatus status = start({.mode = " ", .resume = true});
    EXPECT_EQ(status.mode, "interview");
    EXPECT_EQ(status.started_at_ms, 5);
    EXPECT_EQ(meetings.meeting_add_entry("me", "Hi")->id, 42u);
    meetings.meeting_stop({});
    ASSERT_EQ(saved_calls().size(), 1u);
    EXPECT_EQ(saved_calls()[0]["id"], "old");
    EXPECT_EQ(saved_calls()[0]["lines"], 2);
    EXPECT_EQ(saved_calls()[0]["answers"], 1);
}

TEST_F(ACall, SaysWhenItCannotBeSaved) {
    ASSERT_TRUE(create_file(home / "sessions"));
    ASSERT_TRUE(meetings.meeting_add_entry("me", "one"));
    EXPECT_TRUE(warns("Cannot create the sessions folder"));
    fs::remove(home / "sessions");
    meetings.meeting_stop({});
    EXPECT_EQ(saved_calls().size(), 1u);
}

} // namespace
} // namespace zizo
