// Calls: how well real speech comes through, how soon it is on the screen, and what hours of it cost.

#include "base/files.h"
#include "end-to-end/running_program.h"
#include "measure.h"
#include "support/call_in_a_test.h"

#include <ctime>
#include <numeric>

namespace zizo {
namespace {

// Plays speech and tones into calls, and prints word errors, delays, processor time and growth of
// memory. ProgramInACall drives the whole program through its page, while NativeCall runs Meetings
// in this process; both talk to a scripted backend that plays the transcription service. For word
// errors that service is a recogniser on this machine, for delays it replies with the time. main()
// measures memory first, on pretended audio, and then starts the desktop and the sound server that
// the other three measurements share.
const std::pair<std::string, std::string> conversation[] = {
    {"them", "good morning and thank you for taking the time to talk with us today"},
    {"me", "we would need the posters by the first week of june"},
    {"them",
     "that works for us but the price of paper went up last month and the trucks cost more than they did a "
     "year ago so we have to ask whether you can accept four percent more for the whole order"},
    {"me", "two percent would be fine if the delivery is free as it was last time"},
    {"them", "let me ask our office one moment please"},
    {"me",
     "while you do that i will look at the numbers again because my manager wants to know how many people "
     "will see them in the city and whether we should print another hundred for the train station"},
    {"them", "they agree and you will have the new offer tomorrow morning"},
    {"me", "very good then i will send the pictures this afternoon"},
};

// Gives the whole WAV file, header included. The two sides get different voices, and the file
// lives in a folder of its own that goes with the function.
std::string spoken_by(const std::string& speaker, const std::string& text) {
    const TestFolder folder;
    const char* voice = speaker == "them" ? "rms" : "awb";
    run_process({{"flite", "-voice", voice, "-t", text, "-o", folder / "said.wav"}}).value();
    return read_file(folder / "said.wav").value();
}

// Used both on the clips themselves and on what the program sends, so the gap between the two
// results comes from the way through the program and not from the recogniser. Line ends become
// spaces to make one run of words.
std::string recognise(const std::string& wav) {
    const TestFolder folder;
    replace_file(folder / "clip.wav", wav, Access::as_it_was, SafeFrom::crashes).value();
    const auto heard =
        run_process({{"pocketsphinx_continuous", "-infile", folder / "clip.wav"}}, {.limit = 2min});
    return replace_all(heard.value().output.text(), "\n", " ");
}

// Words changed, added and left out.
std::size_t word_errors(std::string_view said, std::string_view heard) {
    // The edit distance, counted in words and kept in a single row. After some wanted words,
    // row[i] holds the fewest errors between them and the first i heard words. "good day" heard as
    // "good bye" starts with 0 1 2, becomes 1 0 1 after "good" and 2 1 1 after "day": one error.
    const auto wanted = split_words(said), got = split_words(heard);
    std::vector<std::size_t> row(got.size() + 1);
    // With nothing wanted yet, each heard word is one too many.
    std::iota(row.begin(), row.end(), 0);
    for (const std::string_view word : wanted) {
        // Keeps the old first cell as the diagonal and raises it, since with nothing heard one
        // more word is left out.
        std::size_t diagonal = row[0]++;
        // The three choices are a word left out, a word added, and a word matched or changed.
        // exchange() stores the new cell and hands back the old one, which is the diagonal for the
        // next cell.
        for (std::size_t at = 1; at < row.size(); ++at)
            diagonal = std::exchange(
                row[at], std::min({row[at] + 1, row[at - 1] + 1, diagonal + (word != got[at - 1])}));
    }
    return row.back();
}

// A signed-in program with a call running, ready once the transcript is on the page. The backend's
// answers are set before the page signs in, because signing in asks for them.
struct ProgramInACall {
    ProgramInACall() {
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token","user":{"id":"ana"}})");
        backend.on("GET /api/auth/me", R"({"success":true,"user":{"id":"ana"}})");
        main.run("shell.invoke('sign_in_with_token', { accessToken: 'x' })");
        main.run("shell.emitTo('main', 'open-meeting-view', null)");
        main.click(".call-setup .button.solid");
        main.wait_until("!!document.querySelector('.transcript')");
    }

    // The order of the members matters: the program is started with the backend's port, and main
    // is a page of that program. At the end the program goes before the backend it talks to.
    ScriptedBackend backend;
    RunningProgram program{{.environment = {{"PELKO_AI_GROQ_API_KEY", ""}}, .backend_port = backend.port()}};
    DrivenPage& main = program.page("main");
};

void measure_word_errors(SoundServer& sound) {
    ProgramInACall call;
    // Stands in for the service: takes the sound out of the request and answers with what the
    // local recogniser hears in it.
    call.backend.on("POST /api/meeting/transcribe", [](const ServedRequest& request) {
        const auto wav = base64_decode(Json::parse(request.body)["audio"].get<std::string>());
        return ScriptedBackend::reply(write_json({{"text", recognise(wav.value())}}));
    });
    std::map<std::string, std::string> said, direct, through;
    std::vector<std::string> clips;
    for (const auto& [speaker, text] : conversation) {
        said[speaker] += text + " ";
        // The clip is kept for playing below, and is also recognised as it is, which gives the
        // errors that speech and recogniser make without the program.
        direct[speaker] += recognise(clips.emplace_back(spoken_by(speaker, text)));
    }
    for (std::size_t turn = 0; turn < clips.size(); ++turn) {
        // Only samples are to be played, so the header of a plain WAV file, 44 bytes, is cut off.
        const auto speech = from_pcm16(clips[turn].substr(44));
        conversation[turn].first == "them" ? sound.play_on_speaker(speech)
                                           : sound.say_into_microphone(speech);
        system_clock().sleep(300ms);
    }
    // void drops the promise, so that run() does not wait for it; the flag tells when the stop is
    // through. The transcript is read after that, to have the last lines in it.
    call.main.run("void shell.invoke('meeting_stop').then(() => window.stopped = true)");
    eventually([&] { return call.main.run("window.stopped") == true; });

    int misplaced = 0;
    for (const Json& line : call.main.run("shell.invoke('meeting_transcript')")) {
        const std::string speaker = line["speaker"], text = line["text"];
        through[speaker] += text + " ";
        // Roughly how many words of the line occur, in order, in all that one side said. Against
        // 60 words, a line of 8 that fits leaves 52 errors and gives 8; one with no word in common
        // gives 60 errors and so 0.
        const auto found_in = [&](const std::string& all) {
            return split_words(all).size() - word_errors(all, text);
        };
        // Compares the side the line was given to with the other side. A tie does not count as
        // misplaced, since such a line speaks for neither.
        misplaced +=
            found_in(said[speaker]) < found_in(said[speaker] == said["me"] ? said["them"] : said["me"]);
    }
    // Errors of both sides over all words said: 10 and 5 errors in 150 words are 10 %. A side with
    // no lines at all gets an empty text here, so all its words count as left out.
    const auto percent = [&](auto& heard) {
        return 100.0 *
               double(word_errors(said["me"], heard["me"]) + word_errors(said["them"], heard["them"])) /
               double(split_words(said["me"] + said["them"]).size());
    };
    print_row("word errors of two voices through the whole program",
              fmt::format("{:.0f} %", percent(through)), "10 points more",
              fmt::format("sent directly {:.0f} %", percent(direct)));
    print_row("lines given to the wrong speaker", std::to_string(misplaced), "0");
}

// The service's words hold the time at which they left it.
void measure_delays(SoundServer& sound) {
    ProgramInACall call;
    const auto stamp = [] { return fmt::format("at{} ", system_clock().unix_milliseconds()); };
    call.backend.on("POST /api/meeting/transcribe",
                    [&](auto&) { return ScriptedBackend::reply(write_json({{"text", stamp()}})); });
    // Forty pieces, 80 ms apart, each with the time of its own sending. The measurement waits for
    // twenty of them.
    call.backend.on("POST /api/agent/stream", [&](auto&) {
        return ServedResponse{.stream = [&](const auto& send, std::stop_token) {
            for (int piece = 0; piece < 40 && system_clock().sleep(80ms); ++piece)
                send("data: " + write_json({{"delta", stamp()}}) + "\n\n");
        }};
    });
    // Sets the watcher up before the cause, so that the first words are not missed, and
    // disconnects the one of an earlier place. A stamp counts once, however often the text around
    // it changes. The time is read in a timeout after an animation frame, so that drawing is in
    // it: "at1700000000000" read at 1700000000030 gives 30 ms. This works because page and service
    // share one machine's clock. Doubled braces are single ones to the page.
    const auto median_delay = [&](std::string_view place, std::size_t count, const auto& cause) {
        call.main.run(fmt::format(
            "(window.delays = [], window.seen = new Set(), window.watch?.disconnect(), (place => {{"
            " window.watch = new MutationObserver(() => {{ const sent = "
            "place.textContent.match(/at\\d{{13}}/g)?.at(-1);"
            "  if (!sent || seen.has(sent)) return; seen.add(sent);"
            "  requestAnimationFrame(() => setTimeout(() => delays.push(Date.now() - sent.slice(2)))); }});"
            " watch.observe(place, {{ subtree: true, childList: true, characterData: true }});"
            "}})(document.querySelector('{}')))",
            place));
        cause();
        call.main.wait_until(fmt::format("delays.length >= {}", count));
        return fmt::format("{:.0f} ms", median(call.main.run("delays").get<std::vector<double>>()));
    };
    // Eight tones with pauses for the five lines waited for, which leaves some to spare if tones
    // run together.
    const auto speak = [&] {
        for (int line = 0; line < 8; ++line) {
            sound.play_on_speaker(tone(400, 1));
            system_clock().sleep(600ms);
        }
    };
    print_row("from the service's reply to the line on the screen", median_delay(".transcript", 5, speak),
              "50 ms");
    print_row("the same for a piece of an answer",
              median_delay(".call-answers", 20, [&] { call.main.click("[data-action=summary]"); }), "50 ms");

    // No line of the live call may mix with those sent below, and the watcher's own work would
    // count as part of their cost.
    call.main.run("shell.invoke('meeting_stop').then(() => window.watch.disconnect())");
    // Sends lines straight to the page, one at a time, and waits until each has changed the
    // transcript. Reading scrollHeight forces the layout, which would otherwise happen after the
    // time was taken. The ids run on from call to call, beginning at 101, so each line is a new
    // one.
    const auto cost_of_lines = [&](int count) {
        return median(
            call.main
                .run(fmt::format(
                    "(async () => {{ const place = document.querySelector('.transcript'), times = [];"
                    " for (let count = 0; count < {}; ++count) {{ const start = performance.now();"
                    "  const shown = new Promise(done => new MutationObserver((_, watch) => "
                    "done(watch.disconnect()))"
                    "   .observe(place, {{ subtree: true, childList: true }}));"
                    "  shell.emitTo('main', 'meeting-transcript', {{ id: window.id = (window.id ?? 100) + 1,"
                    "   speaker: 'them', text: 'That works, but can you accept four percent more for paper?' "
                    "}});"
                    "  await shown; place.scrollHeight; times.push(performance.now() - start); }}"
                    " return times; }})()",
                    count))
                .get<std::vector<double>>());
    };
    // After the first hundred come 35 hundreds that are not printed, so the last hundred starts at
    // 3,600 lines: three hours with a line every three seconds.
    const double first = cost_of_lines(100);
    for (int hundred = 0; hundred < 35; ++hundred)
        cost_of_lines(100);
    print_row("a new line on the page after three hours", fmt::format("{:.1f} ms", cost_of_lines(100)),
              "as the first", fmt::format("the first {:.1f} ms", first));
}

// Without windows, in this process.
struct NativeCall {
    // Drops the events, so that hours of them do not pile up here and pass for memory of the call.
    struct Unheard : RecordedEvents {
        void emit_json(std::string_view, std::string) override {}
    };

    // The service's answer and the sign-in come before the session starts. Requests are not kept,
    // as their sound would grow with the length of the call.
    NativeCall(Audio& audio, Clock& clock)
        : meetings({.events = events,
                    .workers = workers,
                    .audio = audio,
                    .http = backend.http,
                    .backend = backend.client,
                    .profile = profile,
                    .data_folder = backend.folder(),
                    .clock = clock}) {
        backend.keeps_requests = false;
        backend.sign_in();
        backend.on("POST /api/meeting/transcribe",
                   R"({"text":"Can you accept four percent more for paper?"})");
        meetings.meeting_start_session({"meeting"}, {}).value();
    }
    // Runs before any member is destroyed, so work still under way finds the meetings and the
    // backend alive.
    ~NativeCall() { workers.finish(10s); }

    // meetings comes last because it is given references to the members above it.
    Unheard events;
    ScriptedBackend backend;
    Workers workers;
    MeetingProfileFile profile{backend.folder(), events};
    Meetings meetings;
};

void measure_processor(SoundServer& sound) {
    const auto audio = desktop_audio();
    const auto speech = tone(400, 12);
    const NativeCall call(*audio, system_clock());
    const std::jthread them([&] { sound.play_on_speaker(speech); }),
        me([&] { sound.say_into_microphone(speech); });
    // The first second is left out, so that starting up does not count.
    system_clock().sleep(1s);
    // std::clock() counts the processor time of the whole process, not time on the wall. Over ten
    // seconds, 0.2 s of work give 10 * 0.2 = 2 %.
    const std::clock_t before = std::clock();
    system_clock().sleep(10s);
    print_row("capturing both sides of a call",
              fmt::format("{:.1f} % of a core", 10.0 * double(std::clock() - before) / CLOCKS_PER_SEC),
              "3 %");
}

void measure_memory() {
    // Memory of the process that no file backs. The kernel gives it in kB, and stod() skips the
    // blanks before the number and stops at the unit: 20480 kB become 20 MB.
    const auto megabytes = [] {
        const std::string status = read_file("/proc/self/status").value();
        return std::stod(status.substr(status.find("RssAnon:") + 8)) / 1024;
    };
    FastClock clock(300);
    PretendedAudio audio;
    NativeCall call(audio, clock);
    // A line every three seconds, each waited for: a service that is 300 times too slow is another matter.
    const auto talk_for = [&](Milliseconds time) {
        // The division gives the number of lines: 600 for 30 minutes and 3,000 for 150, together
        // 3,600.
        for (auto left = time / 3s; left > 0; --left) {
            audio.say(SoundSource::system_audio, 400);
            call.meetings.flush({});
            clock.sleep(3s);
        }
    };
    talk_for(30min);
    // Read after half an hour, so that what is set up once at the beginning is not taken for
    // growth.
    const double early = megabytes();
    talk_for(150min);
    print_row(
        "more memory after three hours of a call than after half an hour",
        fmt::format("{:.1f} MB, {} lines", megabytes() - early, call.meetings.current()->transcript().size()),
        "the transcript");
}

} // namespace
} // namespace zizo

int main() {
    setenv("PELKO_AI_GROQ_API_KEY", "", 1); // nothing leaves this machine
    // Needs neither desktop nor sound server, and runs before them so that they do not add to the
    // memory of this process.
    zizo::measure_memory();
    zizo::VirtualDesktop desktop;
    zizo::SoundServer sound;
    zizo::measure_processor(sound);
    zizo::measure_delays(sound);
    zizo::measure_word_errors(sound);
}
