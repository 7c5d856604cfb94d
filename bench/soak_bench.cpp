// Ten minutes of everything, round after round. What the program holds has to level off.
#include "end-to-end/user_with_tasks.h"
#include "measure.h"
#include "processes.h"
#include "support/accessible_desktop.h"
#include "support/call_in_a_test.h"
#include "support/test_keyboard.h"

#include <future>

namespace zizo {
namespace {

// Taken when a round has ended: minute counts from the start of the soak, and held is read right
// after it.
struct Sample {
    double minute;
    Held held;
};

// Runs a command, and then says so.
ServedResponse next_step(const ServedRequest& request) {
    // A job takes two requests. The first has no result in it and gets the command; the next
    // carries the result and gets the text. The bold word is what the waits below look for, as a
    // strong element or as the raw "numbers**".
    if (request.body.contains("functionResponse"))
        return ScriptedModel::reply({{{"text", "It printed **numbers**."}}});
    return ScriptedModel::reply({ScriptedModel::call("run_command", {{"command", "seq 2000"}})});
}

// One program that lives through the whole soak, and a round of work that can be repeated. Each
// part of a round puts back what it opened: the tabs return to one, the meeting stops, the lens
// starts a new chat. So what still grows from round to round is held by the program and not by the
// work left open.
class BusyDay : UserWithTasks {
public:
    BusyDay() {
        backend.keeps_requests = false;
        // The program runs already, as members are built before this body. The replies are set
        // before the user signs in.
        backend.on("POST /api/agent/step", next_step);
        backend.on("POST /api/agent/log", R"({"conversationId":"c1"})");
        backend.on("POST /api/chat", R"({"success":true,"text":"A **letter**."})");
        backend.on("POST /api/meeting/transcribe", transcribe_tones);
        sign_in(main_);
        // The bridge has no port at first. link_ is read once, and its port and pair code serve
        // all rounds.
        main_.wait_until("shell.invoke('bridge_status').then(({ port }) => port)");
        link_ = main_.run("shell.invoke('link_info')");
        // The mistakes give check_with_quill its marks. The file has to be there before the editor
        // opens it, which is why editor_ is optional and filled here.
        replace_file(folder_ / "letter.txt", "Their is a mistaek in this leter.").value();
        editor_.emplace(std::vector<std::string>{"mousepad", "--disable-server", folder_ / "letter.txt"},
                        "letter.txt");
    }

    void round() {
        main_.run(
            "shell.invoke('meeting_start', { mode: 'meeting', captureMic: true, captureSystem: true })");
        // The sound and the task from the browser run beside the two tabs and the terminal, so
        // that they compete as they would in use. get() below waits for both and passes on what
        // they threw.
        auto spoken = std::async(std::launch::async, [&] { sound_.play_on_speaker(tone(400, 1.5)); });
        auto handed_over = std::async(std::launch::async, [&] { hand_a_task_over(); });
        ask_in_a_new_tab(0);
        ask_in_a_new_tab(1);
        use_a_terminal();
        handed_over.get();
        spoken.get();
        // At least one line has to have come through before the meeting is stopped, or the round
        // would not have used the transcription.
        main_.wait_until("shell.invoke('meeting_transcript').then(lines => lines.length > 0)");
        main_.run("shell.invoke('meeting_stop').then(() => shell.invoke('copilot_hide'))");
        ask_the_lens();
        check_with_quill();
        main_.collect_garbage(); // which the engine leaves for as long as there is room, and nobody holds
    }

    pid_t process() { return program_.process().id(); }

private:
    // Needs exactly one open tab, and leaves one. mode is the index of the radio button.
    void ask_in_a_new_tab(int mode) { // Chat, Agent
        main_.click(".side-top .item");
        main_.wait_until("document.querySelectorAll('.tab').length === 2");
        main_.run(fmt::format(
            "document.querySelectorAll('.panel:not([hidden]) .composer [type=radio]')[{}].click()", mode));
        say(main_, "Count");
        // The bold word shows that the answer is there, the missing lamp that the job is over.
        // Only then is the tab closed.
        main_.wait_until(
            "!!document.querySelector('.answer strong') && !document.querySelector('.tab .lamp')");
        main_.click(".tab[aria-selected=true] .close");
        main_.wait_until("document.querySelectorAll('.tab').length === 1");
    }

    void use_a_terminal() {
        // The listener is in place before the terminal starts, so a quick exit can't be missed.
        // over() takes it away again, or each round would leave one behind. The id can be used
        // again because the promise waits for the exit.
        main_.run("new Promise(async ended => { const over = await shell.listen('pty-exit', () => (over(), "
                  "ended(true)));"
                  " await shell.invoke('pty_spawn', { id: 'soak', cols: 80, rows: 24 });"
                  " await shell.invoke('pty_write', { id: 'soak', data: 'seq 20000; exit\\n' }); })");
    }

    void hand_a_task_over() {
        WebSocket browser =
            WebSocket::connect(fmt::format("ws://127.0.0.1:{}/", link_["port"].dump()), {}).value();
        // The pair code goes first, then the task. Counting up tasks_ gives each round an id of
        // its own; no two threads touch it, since round() waits for this one to end.
        browser.send(write_json({{"type", "hello"}, {"pairCode", link_["pair_code"]}})).value();
        browser
            .send(write_json({{"type", "desktop_task"}, {"id", std::to_string(++tasks_)}, {"task", "Count"}}))
            .value();
        // Messages without the final text are passed over.
        while (!browser.receive(60s).value().value().data.contains("numbers**"))
            continue;
    }

    void ask_the_lens() {
        DrivenPage& lens = program_.page("overlay");
        main_.run("shell.invoke('ask_at_cursor')");
        // Keys typed before the field has the focus would go elsewhere.
        lens.wait_until("document.hasFocus() && document.activeElement.matches('textarea, input')");
        lens.type("What is this?");
        lens.press("Enter");
        lens.wait_until("!!document.querySelector('.answer strong')");
        lens.run(
            "document.querySelector('[aria-label^=\"New chat\"]').click()"); // or one chat grows all the time
        lens.wait_until("!document.querySelector('.answer')");
        lens.run("shell.invoke('collapse_overlay')");
    }

    void check_with_quill() {
        DrivenPage& quill = program_.page("quill");
        // The editor has to be in front, as the keys go to whichever window has the focus.
        if (!eventually([&] { return windows_->activate(editor_->window()).has_value(); }))
            throw std::runtime_error("The editor is gone.");
        keys_.press({XKB_KEY_Control_L, XKB_KEY_a});
        keys_.press({XKB_KEY_Control_L, XKB_KEY_Alt_L, XKB_KEY_g});
        quill.wait_until("!document.hidden && !!document.querySelector('mark')");
        quill.run("shell.invoke('quill_hide')");
    }

    // The order counts: program_ needs the port of the backend in the base class, and main_ refers
    // to a page of program_.
    SoundServer sound_;
    TestFolder folder_;
    RunningProgram program_{{.environment = {{"PELKO_AI_GROQ_API_KEY", ""}}, .backend_port = backend.port()}};
    DrivenPage& main_ = program_.page("main");
    std::optional<OpenProgram> editor_;
    std::unique_ptr<DesktopWindows> windows_ = desktop_windows();
    TestKeyboard keys_;
    Json link_;
    int tasks_ = 0;
};

// The least of two minutes: what a round has under way comes and goes.
void print_level(std::string_view what, const std::vector<Sample>& samples, double Held::* amount) {
    // The least amount among the samples from minute up to, but not including, minute + 2. Samples
    // at 2.3, 3.1 and 4.0 put the first two in least_from(2) and the third in least_from(4). A
    // span without samples stays infinite and is printed as inf.
    const auto least_from = [&](double minute) {
        double least = std::numeric_limits<double>::infinity();
        for (const auto& [at, held] : samples)
            if (at >= minute && at < minute + 2) least = std::min(least, held.*amount);
        return least;
    };
    print_row(fmt::format("{} in minutes 2, 4, 6 and 8 of a soak ({} rounds)", what, samples.size()),
              fmt::format("{:.0f}, {:.0f}, {:.0f}, {:.0f}", least_from(2), least_from(4), least_from(6),
                          least_from(8)),
              "levels off");
}

} // namespace
} // namespace zizo

int main() {
    using namespace zizo;
    BusyDay day;
    std::vector<Sample> samples;
    // The time is looked at between rounds only, so the last round runs past ten minutes. Its
    // sample then lies outside the four spans that are printed.
    for (const Stopwatch watch; watch.milliseconds() < 10 * 60'000;) {
        day.round();
        samples.push_back({watch.milliseconds() / 60'000, held_by(day.process())});
    }
    print_level("megabytes", samples, &Held::megabytes);
    print_level("megabytes without the pages' processes", samples, &Held::own_megabytes);
    print_level("threads", samples, &Held::threads);
    print_level("descriptors", samples, &Held::descriptors);
    print_level("processes", samples, &Held::processes);
}
