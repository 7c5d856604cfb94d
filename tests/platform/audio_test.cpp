/*
 * Records and plays through a sound server of the test's own. Tones of different pitch are sent
 * into the microphone or the speaker, and what a recording hears is measured by pitch, which tells
 * the two sides apart. Devices and the server itself come and go while a recording stays open, and
 * it has to find its way back without being made anew.
 */
#include "platform/audio.h"
#include "support/sound_server.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

class Sound : public testing::Test {
protected:
    std::unique_ptr<Recording> record(SoundSource source) { return audio->record(source, 16000, {}).value(); }

    // All that it has heard when that tone has come.
    static std::vector<float> heard_until(Recording& recording, double hertz) {
        std::vector<float> heard;
        // The pieces are joined before they are measured, so a tone spread over several takes
        // still adds up to the 0.2 s.
        EXPECT_TRUE(eventually([&] {
            const auto more = recording.take();
            heard.insert(heard.end(), more.begin(), more.end());
            return !more.empty() && seconds_of_tone(heard, hertz) > 0.2;
        })) << hertz;
        return heard;
    }

    // Declared before `audio`, so it is running when that is made and is still there when that is
    // destroyed.
    SoundServer server;
    std::unique_ptr<Audio> audio = desktop_audio();
};

TEST_F(Sound, EachSourceHearsItsOwnSideUntilItIsClosed) {
    auto microphone = record(SoundSource::microphone), system = record(SoundSource::system_audio);
    EXPECT_EQ(microphone->device_name(), "Headset");
    server.play_on_speaker(tone(400, 0.5, 44100), 44100);
    server.say_into_microphone(tone(900, 0.5));
    EXPECT_EQ(seconds_of_tone(heard_until(*microphone, 900), 400), 0);
    EXPECT_EQ(seconds_of_tone(heard_until(*system, 400), 900), 0);

    EXPECT_EQ(server.recordings(), 2u);
    microphone.reset();
    system.reset();
    EXPECT_TRUE(eventually([&] { return server.recordings() == 0; }));
}

TEST_F(Sound, AMonitorIsNeverTakenForTheMicrophone) {
    const auto microphone = record(SoundSource::microphone);
    server.unplug_microphones();
    ASSERT_TRUE(eventually([&] { return !microphone->device_name(); }));
    // The speaker could still be listened to, but the recording must wait without a device rather
    // than switch to it.
    EXPECT_EQ(server.recordings(), 0u);
    EXPECT_EQ(audio->record(SoundSource::microphone, 16000, {}).error().sentence, "No microphone found");

    server.plug_in_microphone("Spare");
    ASSERT_TRUE(eventually([&] { return microphone->device_name() == "Spare"; }));
    server.say_into_microphone(tone(900, 0.5));
    heard_until(*microphone, 900);
}

TEST_F(Sound, ARecordingFollowsTheDefaultAndOutlivesTheServer) {
    const auto system = record(SoundSource::system_audio);
    server.plug_in_speaker("headphones");
    ASSERT_TRUE(eventually([&] { return system->device_name() == "headphones"; }));

    server.end();
    ASSERT_TRUE(eventually([&] { return !system->device_name(); }));
    EXPECT_EQ(audio->record(SoundSource::system_audio, 16000, {}).error().sentence,
              "System audio unavailable: no sound server is running");
    EXPECT_EQ(audio->play(24000, {}).error().sentence, "Speaker unavailable: no sound server is running");

    server.start();
    ASSERT_TRUE(eventually([&] { return system->device_name() == "speaker"; }));
    server.play_on_speaker(tone(400, 0.5));
    heard_until(*system, 400);
}

TEST_F(Sound, WhatIsQueuedComesOutOfTheLoudspeaker) {
    const auto system = record(SoundSource::system_audio);
    const auto playback = audio->play(24000, {}).value();
    EXPECT_FALSE(playback->last_output());
    // 12 s are 288,000 samples, but no more than 240,000, or 10 s, may be waiting.
    playback->queue(tone(600, 12, 24000));
    EXPECT_LE(playback->queued(), 240'000u);
    heard_until(*system, 600);
    EXPECT_TRUE(playback->last_output());
    playback->clear();
    EXPECT_EQ(playback->queued(), 0u);
}

TEST(Pcm, IsCutOffAtFullScale) {
    // Little-endian: 1.5 is held at 32767 (ff 7f), -1.5 at -32767 (01 80), and NAN becomes
    // silence. The length is given because the bytes contain zeros.
    EXPECT_EQ(to_pcm16(std::vector{1.5f, -1.5f, 0.5f, NAN}), std::string("\xff\x7f\x01\x80\xff\x3f\0\0", 8));
    // -32768 and 16384 are divided by 32768; the odd fifth byte is dropped.
    EXPECT_EQ(from_pcm16(std::string("\0\x80\0\x40\x01", 5)), (std::vector{-1.0f, 0.5f}));
}

} // namespace
} // namespace zizo
