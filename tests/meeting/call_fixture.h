#pragma once

#include "support/call_in_a_test.h"
#include "support/test_home.h"

#include <gmock/gmock.h>

namespace zizo {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Calls with pretended devices, a backend that hears tones, and a clock that is ten times as fast.
class CallFixture : public testing::Test {
protected:
    static constexpr SoundSource me = SoundSource::microphone, them = SoundSource::system_audio;

    explicit CallFixture(const std::string& live_url = "ws://127.0.0.1:9/v1/listen")
        : meetings({.events = events,
                    .workers = workers,
                    .audio = audio,
                    .http = backend.http,
                    .backend = backend.client,
                    .profile = profile,
                    .data_folder = home.path(),
                    .groq_url = backend.url() + "/groq",
                    .live_transcription_url = live_url,
                    .clock = clock}) {
        for (const char* name : {"PELKO_AI_GROQ_API_KEY", "GROQ_API_KEY", "PELKO_AI_WHISPER_MODEL"})
            home.set(name, nullptr);
        backend.sign_in();
        backend.on("POST /api/meeting/transcribe", transcribe_tones);
    }
    ~CallFixture() override { quit(); }

    void quit() { EXPECT_TRUE(workers.finish(60s)); }
    MeetingStatus start(MeetingStart how = {"meeting"}) {
        return meetings.meeting_start_session(how, {}).value();
    }

    std::vector<std::string> lines() {
        std::vector<std::string> all;
        for (const TranscriptEntry& entry : meetings.current()->transcript())
            all.push_back(entry.speaker + ": " + entry.text);
        return all;
    }
    bool has_lines(std::size_t count) {
        return eventually([&] { return lines().size() >= count; });
    }

    std::vector<Json> told(std::string_view event) {
        std::vector<Json> payloads;
        for (const auto& [name, payload] : events.told())
            if (name == event) payloads.push_back(Json::parse(payload));
        return payloads;
    }
    std::size_t warnings_with(std::string_view words) {
        return std::ranges::count_if(told("meeting-status"), [&](const Json& status) {
            return text_member(status, "warning").value_or("").contains(words);
        });
    }
    bool warns(std::string_view words) {
        return eventually([&] { return warnings_with(words) > 0; });
    }

    std::vector<ServedRequest> requests_to(std::string_view path) {
        auto requests = backend.requests();
        std::erase_if(requests, [&](const ServedRequest& request) { return request.path != path; });
        return requests;
    }

    Json saved_calls() { return meetings.saved().session_list(backend.user().user_id()).value(); }
    Json saved_call(std::size_t place = 0) {
        return meetings.saved()
            .read_session_file(backend.user().user_id(), saved_calls().at(place)["id"])
            .value();
    }

    TestHome home;
    FastClock clock{10};
    RecordedEvents events;
    PretendedAudio audio;
    ScriptedBackend backend;
    Workers workers;
    MeetingProfileFile profile{home.path(), events};
    Meetings meetings;
};

} // namespace zizo
