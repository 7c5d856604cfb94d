#include "meeting/running_session.h"
#include "support/call_in_a_test.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using Lines = std::vector<SpokenLine>;

TEST(AClip, IsAWavFileOfAllTheSoundWhenTwelveFramesAreVoice) {
    const auto with_frames = [](std::size_t voiced, float loudness) {
        std::vector<float> sound(16000);
        std::fill_n(sound.begin(), voiced * 480, loudness);
        return encode_voiced_wav(sound, 0.012f);
    };
    EXPECT_FALSE(with_frames(11, 0.5f));
    EXPECT_FALSE(with_frames(30, 0.01f));
    const std::string wav = with_frames(12, 0.5f).value();
    EXPECT_EQ(wav.size(), 32044u);
    EXPECT_EQ(hex_encode(wav.substr(0, 44)),
              "52494646247d000057415645666d74201000000001000100803e0000007d00000200100064617461007d0000");
    for (const auto& [loudness, written] : {std::pair(0.05f, 0.6f), {0.5f, 0.9f}, {0.87f, 0.87f}})
        EXPECT_NEAR(from_pcm16(with_frames(12, loudness)->substr(44))[0], written, 0.001) << loudness;
}

TEST(AClip, IsCutAtAPauseOrWhenItIsLong) {
    const std::pair<ChunkState, bool> cases[] = {
        {{1080ms, true}, false},        {{1200ms, true}, true},        {{4920ms, false}, false},
        {{5040ms, false}, true},        {{7900ms, true, true}, false}, {{8000ms, false, true}, true},
        {{30s, true, false, 3}, false}, {{45s, false, false, 3}, true}};
    for (const auto& [chunk, is_cut] : cases)
        EXPECT_EQ(is_time_to_cut(chunk), is_cut) << chunk.elapsed.count();
}

struct HeardOnce : Recording {
    explicit HeardOnce(std::vector<float> sound) : sound(std::move(sound)) {}
    std::vector<float> take() override { return std::exchange(sound, {}); }
    std::optional<std::string> device_name() override { return ""; }
    std::vector<float> sound;
};

TEST(AClip, ThatCannotWaitForAPauseEndsBetweenTwoWords) {
    std::vector<float> sound = tone(400, 3.5);
    sound.resize(sound.size() + 2400);
    std::ranges::copy(tone(900, 1.4), std::back_inserter(sound));
    CaptureBuffer buffer(std::make_unique<HeardOnce>(sound));
    buffer.update_noise_floor();
    EXPECT_FALSE(buffer.ends_in_pause());
    EXPECT_NEAR(buffer.level_meter(), 0.97, 0.01);

    const auto first = buffer.take_whole_words(), second = buffer.take();
    EXPECT_NEAR(seconds_of_tone(first, 400), 3.5, 0.02);
    EXPECT_NEAR(seconds_of_tone(second, 900), 1.4, 0.02);
    EXPECT_EQ(first.size() + second.size(), sound.size());
}

TEST(WhatAServiceHeard, IsBelievedUnlessItIsMadeUpOrAnEcho) {
    const std::tuple<std::string, std::string, Lines> cases[] = {
        {"Thank you.", "so what do we ship first", {{"me", "so what do we ship first"}}},
        {"we ship on Friday we ship on Friday We ship on Friday.", "...", {{"them", "we ship on Friday"}}},
        {"go to bed go to bed go to bed go to bed", "Subtitles by the volunteer community", {}},
        {"we ship the release on Friday",
         "ship the release Friday",
         {{"them", "we ship the release on Friday"}}},
        {"Größe zählt", "sounds good to me", {{"them", "Größe zählt"}, {"me", "sounds good to me"}}},
    };
    for (const auto& [them, me, lines] : cases)
        EXPECT_EQ(believable_lines(them, me), lines) << them;
}

TEST(WhatAModelHeard, IsTakenByItsLabels) {
    EXPECT_EQ(labelled_lines("Here:\nthem: hi\n THEM: Hello everyone\nME:\n\nextra words"),
              (Lines{{"them", "Hello everyone"}, {"me", "extra words"}}));
    EXPECT_EQ(labelled_lines("THEM: [Inaudible]\nME: N/A\nTHEM: ...\nME:"), (Lines{{"them", "..."}}));
}

TEST(TheGlossary, HoldsTheNamesOfTheProfile) {
    MeetingProfile profile{
        .about = "at DataHub and DATAHUB, see https://Big.example or Ann@Big.example in Łódź",
        .session_context = "We deploy Kestrel with Atlas-7. Then Anna reviews the Cloud+ plan."};
    EXPECT_THAT(build_glossary(profile),
                ElementsAre("Kestrel", "Atlas-7", "Anna", "Cloud+", "DataHub", "Łódź"));
    for (int number = 0; number < 50; ++number)
        profile.projects += " term" + std::to_string(number);
    EXPECT_EQ(build_glossary(profile).size(), 40u);
    profile.skip_context = true;
    EXPECT_TRUE(build_glossary(profile).empty());
}

} // namespace
} // namespace zizo
