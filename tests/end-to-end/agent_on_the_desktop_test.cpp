/*
 * Lets the whole program work on real windows, with a backend that plays the model. A test gives
 * each task a list of tool calls; the program asks the backend for each step, next_part hands out
 * the next call of that task, and when none is left it says that all is done. The page of the main
 * window starts the tasks and collects their answers and progress. What counts in the end is
 * mostly what the other programs hold or have saved.
 */
#include "end-to-end/running_program.h"
#include "support/accessible_desktop.h"
#include "support/chinese_input.h"
#include "support/hands.h"
#include "support/scripted_backend.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

namespace zizo {
namespace {

using testing::HasSubstr;

// Builds one part of a model's reply, in the form in which the backend sends it.
Json call(std::string_view tool, Json arguments) {
    return {{"functionCall", {{"name", tool}, {"args", std::move(arguments)}}}};
}

// The program with a signed-in user who lets it control what it asks for, and a model that does for each task
// what the test says.
class AgentOnTheDesktop : public testing::Test {
protected:
    explicit AgentOnTheDesktop(const Environment& environment = {}) {
        const std::string user = R"("user":{"id":"ana","name":"Ana"})";
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
        backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
        // A script entry can be one part or an array of parts. A single one is wrapped, so that
        // the program gets an array either way.
        backend.on("POST /api/agent/step", [this](const ServedRequest& request) {
            const Json next = next_part(parse_json(request.body).value());
            return ScriptedBackend::reply(
                write_json({{"parts", next.is_array() ? next : Json::array({next})}}));
        });
        // Started here and not as a plain member, because it needs the port of the backend, and
        // its replies have to be in place before anybody signs in.
        program.emplace(RunningProgram::Options{
            .environment = environment, .backend_port = backend.port(), .home = &home});
        page = &program->page("main");
        page->run("shell.invoke('sign_in_with_token', { accessToken: 'google-token' })");
        // Keeps the answers by task and a line for each progress event, and approves whatever the
        // program asks to confirm. Without that, a run would wait for a user who isn't there.
        page->run("(window.answers = {}, window.feed = [], shell.listen('agent-progress', event => {"
                  "  feed.push(event.kind + ' ' + event.message);"
                  "  if (event.kind === 'confirm')"
                  "    shell.invoke('agent_confirm', { requestId: event.request_id, approved: true });"
                  "}), true)");
    }

    // Starts a task and returns at once, so that several can run side by side. The task is also
    // its source, the key of its answer and the words by which next_part recognizes it, so it has
    // to be unique and free of single quotes.
    void start(std::string_view task, std::vector<Json> calls, WindowId window = 0,
               std::string_view command = "agent_run") {
        {
            // The script must be in place before the page starts the run, as the first request can
            // come right away.
            const std::lock_guard held(lock);
            script[std::string(task)] = {calls.begin(), calls.end()};
        }
        page->run(
            fmt::format("void shell.invoke('{2}', {{ task: '{0}', source: '{0}', targetHwnd: {1} }})"
                        ".then(reply => answers['{0}'] = reply.text, failure => answers['{0}'] = failure)",
                        task, window, command));
    }
    // On a busy machine a whole task takes long, but not until the next news of it.
    std::string answer(std::string_view task) {
        const std::string reply = fmt::format("answers['{}']", task);
        // Each wait ends with the answer or with a longer feed, so its time limit begins anew with
        // each event. With 3 lines in the feed the first wait ends at once, as 3 > 0, and the next
        // one waits for the fourth.
        for (Json news = 0; !page->run("!!" + reply).get<bool>(); news = page->run("feed.length"))
            page->wait_until(fmt::format("{} || feed.length > {}", reply, news.get<int>()));
        return page->run(reply).get<std::string>();
    }
    std::string feed() { return page->run("feed.join('\\n')").get<std::string>(); }

    // Finds the script by looking for the task in the first content of the request. A task whose
    // words occur in the text of another one could therefore take the calls of that one.
    Json next_part(const Json& request) {
        const std::string task_text = write_json(request["contents"][0]);
        std::unique_lock held(lock);
        results.push_back(request["contents"].back());
        for (auto& [task, calls] : script) {
            if (!task_text.contains(task) || calls.empty()) continue;
            Json next = std::move(calls.front());
            calls.pop_front();
            if (next != thinks_for_long) return next;
            is_thinking = true;
            // The lock is released while this run pauses, so that the requests of other runs are
            // still answered.
            held.unlock();
            eventually([&] { return !is_thinking; });
            // Asks again for the entry after the pause. This notes the same result a second time.
            return next_part(request);
        }
        return {{"text", "All is done."}};
    }

    const Json thinks_for_long = "until the test lets it go on";
    // Set by the request that pauses and cleared by the test, which run on different threads.
    std::atomic<bool> is_thinking = false;

    AccessibleDesktop desktop;
    TestFolder home;
    std::mutex lock;
    std::map<std::string, std::deque<Json>> script;
    std::vector<Json> results; // what the model was told last, at each step
    ScriptedBackend backend;
    // Declared after what the backend's handler uses, so that the program ends first and no
    // request meets a member that is gone.
    std::optional<RunningProgram> program;
    DrivenPage* page = nullptr;
};

// What differs between the desktops on which a letter is saved: the language, the names that
// depend on it, and the input method.
struct Session {
    std::string language, documents = "Documents", save_button = "Save";
    bool writes_chinese = false;
};

class InASession : public testing::WithParamInterface<Session> {
protected:
    // The variables with which the program starts, and through it the editor that a task opens.
    Environment environment() const {
        if (GetParam().writes_chinese) return {{"GTK_IM_MODULE", "fcitx"}};
        if (GetParam().language == "english") return {};
        // Builds the German locale in a folder of the test, to which LOCPATH points, so the
        // machine need not have it installed.
        EXPECT_TRUE(
            run_process({{"localedef", "-i", "de_DE", "-f", "UTF-8", locales / "de_DE.UTF-8"}})->succeeded());
        return {{"LOCPATH", locales.path()}, {"LANG", "de_DE.UTF-8"}, {"LANGUAGE", "de"}};
    }

    TestFolder locales;
};

// InASession must stay the first base: environment() writes into its folder while the second base
// is constructed.
class AgentInASession : public InASession, public AgentOnTheDesktop {
protected:
    AgentInASession() : AgentOnTheDesktop(environment()) {
        // Runs before the test opens an editor that wants to use it.
        if (GetParam().writes_chinese) chinese.emplace(ChineseInput::Method::fcitx5);
    }

    std::optional<ChineseInput> chinese;
};

TEST_P(AgentInASession, EndsALetterAndSavesItUnderAnotherName) {
    const fs::path documents = home / GetParam().documents;
    // Names the folder for documents as the language does. In the German session the letter lies
    // in Dokumente, while the model asks for ~/Documents below, so the program has to find the one
    // for the other.
    ASSERT_TRUE(replace_file(home / ".config/user-dirs.dirs",
                             fmt::format("XDG_DOCUMENTS_DIR=\"{}\"\n", documents.string())));
    fs::create_directories(documents);
    ASSERT_TRUE(create_file(documents / "letter.txt", "Dear Ann,\n"));
    // Line breaks, a tab, an apostrophe, umlauts and an emoji have to arrive unchanged, and the
    // next text directly behind them.
    const std::string rest = "\nthe Käse arrived at 7 o'clock - thank you! 🧀\n\tYours, Zoë\n";
    start("letter", {call("open_app", {{"target", "mousepad ~/Documents/letter.txt"}}),
                     call("press_key", {{"keys", "ctrl+end"}}), call("type_text", {{"text", rest}}),
                     call("type_text", {{"text", "PS: hello, my friend"}}),
                     call("press_key", {{"keys", "ctrl+shift+s"}}),
                     call("set_value", {{"name", "Name"}, {"role", "edit"}, {"text", "For Ann.txt"}}),
                     call("click_element", {{"name", GetParam().save_button}, {"role", "button"}})});
    EXPECT_EQ(answer("letter"), "All is done.");
    const auto saved = [&] { return read_file(documents / "For Ann.txt").value_or("(nothing)"); };
    // Saving goes on after the last call has returned, so the file is read until it is complete.
    EXPECT_TRUE(eventually([&] { return saved() == "Dear Ann,\n" + rest + "PS: hello, my friend"; }))
        << saved() << feed() << write_json(results.back());
}

INSTANTIATE_TEST_SUITE_P(, AgentInASession,
                         testing::Values(Session{"english"}, Session{"german", "Dokumente", "Speichern"},
                                         Session{"english_with_chinese_input", "Documents", "Save", true}),
                         [](const auto& info) { return info.param.language; });

// Our window stands in the middle of the screen and above all others, but not on the model's pictures.
TEST_F(AgentOnTheDesktop, ClicksWhatItsPictureShowsBehindOurWindow) {
    const auto file = home / "form";
    // The form reaches from 700 to 1100 and from 300 to 800, so it lies under our window in the
    // middle of the screen.
    const OpenProgram form({TEST_FORM, file.string(), "-qwindowgeometry", "400x500+700+300"}, "Order form");
    const auto holds = [&](std::string_view text) {
        return eventually([&] { return read_file(file).value_or("").contains(text); });
    };
    start("order", {call("click_element", {{"name", "Send order"}}),
                    call("set_value", {{"name", "Customer"}, {"text", "Ann"}})});
    EXPECT_EQ(answer("order"), "All is done.");
    EXPECT_TRUE(holds("orders=1")) << feed();
    EXPECT_TRUE(holds("customer=Ann")) << feed();

    // The point 1250, 540 is to the right of the form, which ends at 1100. Our window has to be
    // found there again once the run is over.
    const auto main_window = desktop_windows()->at({1250, 540}); // beside the form, which was brought forward
    EXPECT_EQ(desktop_windows()->describe(main_window).title, "Zuze Vuvurar") << "it takes clicks again";
}

// The first picture shows all of the window that the user has asked about.
TEST_F(AgentOnTheDesktop, ClicksIntoTheWindowThatIsMeantWhereAnotherOneOfItsProgramCoversIt) {
    for (const char* name : {"behind.txt", "front.txt"})
        ASSERT_TRUE(create_file(home / name, "Dear Ann,"));
    // Opens each file in a window of its own, both in one process, so the process alone can't tell
    // which window is meant.
    const OpenProgram front(
        {"mousepad", "--disable-server", "-o", "window", home / "behind.txt", home / "front.txt"}, "txt");
    const auto windows = desktop_windows();
    // Gives the window with this title a size of 600 by 400 and moves it, or returns 0 as long as
    // it isn't open.
    const auto place = [&](std::string_view title, Point corner) {
        const auto open = windows->list();
        const auto window =
            std::ranges::find_if(open, [&](const DesktopWindow& each) { return each.title.contains(title); });
        if (window == open.end()) return WindowId(0);
        const std::string id = std::to_string(window->id);
        EXPECT_TRUE(run_process({{"xdotool", "windowsize", id, "600", "400", "windowmove", id,
                                  std::to_string(corner.x), std::to_string(corner.y)}})
                        ->succeeded());
        return window->id;
    };
    WindowId behind = 0;
    ASSERT_TRUE(eventually([&] { return (behind = place("behind.txt", {100, 100})) != 0; }));
    const WindowId cover = place("front.txt", {300, 200});
    ASSERT_TRUE(windows->activate(cover));
    // The move is carried out by the window manager some time later. The run may start only when
    // the cover really lies over this point.
    ASSERT_TRUE(eventually([&] { return windows->rect(cover).value_or(Rect()).contains({600, 400}); }));

    // In a window of 600 by 400 at 100, 100 the point 800, 800 of 1000 is about 580, 420 on the
    // screen. The other window covers that place from 300, 200 on, so the click reaches the right
    // one only if that is brought forward.
    start("sign",
          {call("click", {{"x", 800}, {"y", 800}}), call("press_key", {{"keys", "ctrl+end"}}),
           call("type_text", {{"text", "Bob"}}), call("press_key", {{"keys", "ctrl+s"}})},
          behind);
    EXPECT_EQ(answer("sign"), "All is done.");
    EXPECT_EQ(read_file(home / "behind.txt"), "Dear Ann,Bob") << feed();
    EXPECT_EQ(read_file(home / "front.txt"), "Dear Ann,") << feed();
}

// One way to give a dialog a name and close it.
struct Answer {
    std::string way;
    std::vector<Json> calls;
};

class AgentInADialog : public AgentOnTheDesktop, public testing::WithParamInterface<Answer> {};

TEST_P(AgentInADialog, WritesOnInTheLetterWhenThatIsSaved) {
    const OpenProgram dialog({"/usr/bin/python3", TEST_PROGRAMS "/slow_save.py", home / "letter"}, "Save As");
    // The name, the closing and the letter go out as one step. The model can't look in between, so
    // the program itself has to notice that the dialog gives way to the letter before it types on.
    Json reply = GetParam().calls;
    reply.push_back(call("type_text", {{"text", "Dear Ann"}}));
    start("write", {reply}, dialog.window());
    EXPECT_EQ(answer("write"), "All is done.");
    EXPECT_TRUE(eventually([&] { return read_file(home / "letter") == "Dear Ann"; })) << feed();
}

const Json types_name = call("type_text", {{"text", "plan"}});
INSTANTIATE_TEST_SUITE_P(
    , AgentInADialog,
    testing::Values(Answer{"by_key", {types_name, call("press_key", {{"keys", "enter"}})}},
                    Answer{"by_line", {call("type_text", {{"text", "plan\n"}})}},
                    Answer{"by_button", {types_name, call("click_element", {{"name", "Save"}})}}),
    [](const auto& info) { return info.param.way; });

// Both tasks type key by key and are long enough to overlap. Either may come first, but their
// letters must not mix.
TEST_F(AgentOnTheDesktop, LetsOneRunTypeAfterTheOther) {
    const OrderForm form(home);
    const std::string first(700, 'a'), second(700, 'b');
    start("first", {call("type_text", {{"text", first}, {"mode", "type"}})});
    start("second", {call("type_text", {{"text", second}, {"mode", "type"}})});
    EXPECT_EQ(answer("first"), "All is done.");
    EXPECT_EQ(answer("second"), "All is done.");
    EXPECT_TRUE(eventually([&] {
        const std::string content = form.content();
        return content.contains("notes=" + first + second) || content.contains("notes=" + second + first);
    })) << form.content();
}

// While the model of one thinks, another works in a window that covers that one's.
TEST_F(AgentOnTheDesktop, KeepsEachRunInItsOwnProgram) {
    const OpenProgram letter({"mousepad", "--disable-server"}, "Mousepad");
    const OrderForm form(home);
    const auto goes_to = [](std::string_view title) {
        return call("focus_window", {{"title_contains", title}});
    };
    // The id u1 comes from the search before the pause. The other run makes a search of its own
    // meanwhile, and afterwards the id must still mean the button of this run.
    start("order",
          {goes_to("Order form"), call("click_element", {{"name", "Customer"}}),
           call("type_text", {{"text", "Ann"}}), call("find_elements", {{"query", "Send order"}}),
           thinks_for_long, call("type_text", {{"text", " Smith"}}), call("click_element", {{"id", "u1"}})});
    // The second run starts only when the first one is in its pause, so that it surely works in
    // between.
    ASSERT_TRUE(eventually([&] { return is_thinking.load(); }));
    start("write", {goes_to("Mousepad"), call("press_key", {{"keys", "alt+F10"}}),
                    call("find_elements", {{"query", "File"}}), call("type_text", {{"text", "Dear Bob"}})});
    EXPECT_EQ(answer("write"), "All is done.");
    is_thinking = false;
    EXPECT_EQ(answer("order"), "All is done.");
    EXPECT_TRUE(form.comes_to_hold("customer=Ann Smith")) << form.content() << feed();
    // The order was sent once, so the click after the pause has hit the button in the right
    // window.
    EXPECT_TRUE(form.comes_to_hold("orders=1")) << form.content() << feed();
    EXPECT_THAT(Hands().accessibility->descendants(letter.window(), {.types = {ControlType::edit}}).value(),
                testing::Contains(testing::Field(&AccessibleNode::value, "Dear Bob")));
}

TEST_F(AgentOnTheDesktop, PastesAnAnswerWhereTheUserIsAndNotWhereTheRunHasWorked) {
    const OpenProgram notes({"mousepad", "--disable-server"}, "Mousepad");
    const OrderForm form(home);
    // Leaves the run in its pause, so that the test can change what is in front before the answer
    // comes.
    const auto ask = [&](std::string_view task, std::vector<Json> calls) {
        start(task, std::move(calls), 0, "copilot_agent_run");
        ASSERT_TRUE(eventually([&] { return is_thinking.load(); }));
    };
    // Brings our window forward, lets the run finish and asks for the answer to be pasted. The
    // target therefore has to be the window in which the user was before ours.
    const auto paste_answer = [&, windows = desktop_windows()](std::string_view task) {
        page->run("shell.invoke('show_main_window')"); // where he waits
        ASSERT_TRUE(
            eventually([&] { return windows->describe(windows->foreground()).title == "Zuze Vuvurar"; }));
        is_thinking = false;
        EXPECT_EQ(answer(task), "All is done.");
        page->run("shell.invoke('copilot_insert', { text: 'We deliver.', mode: 'paste' })");
    };
    // The run has moved to Mousepad, but the user was in the form, which was opened last. So the
    // answer belongs into its notes.
    ask("look", {call("focus_window", {{"title_contains", "Mousepad"}}), thinks_for_long});
    paste_answer("look");
    EXPECT_TRUE(form.comes_to_hold("notes=We deliver.")) << form.content();

    ask("think", {thinks_for_long});
    // Opened while the run is in its pause, so the place of the user is newer than the start of
    // the task.
    const OpenProgram letter({"mousepad", "--disable-server"}, "Mousepad"); // he has pressed nothing there
    paste_answer("think");
    const Hands hands;
    EXPECT_TRUE(eventually([&] {
        return testing::Value(
            hands.accessibility->descendants(letter.window(), {.types = {ControlType::edit}}).value(),
            testing::Contains(testing::Field(&AccessibleNode::value, "We deliver.")));
    }));
}

TEST_F(AgentOnTheDesktop, WaitsUntilTheUserHasFinishedTyping) {
    const OrderForm form(home);
    // Plays a user who types a letter about every 20 ms until the thread is told to stop.
    std::jthread user([](std::stop_token stop) {
        for (TestKeyboard keyboard; !stop.stop_requested(); system_clock().sleep(20ms))
            keyboard.press({XKB_KEY_u});
    });
    ASSERT_TRUE(eventually([&] { return form.content().contains("notes=uuu"); }));
    // Where his last words were newer than the run's last look, a model has to look and type once more.
    start("writer", {call("type_text", {{"text", "hello"}}), call("type_text", {{"text", "hello"}})});
    // The run has to notice the typing and say that it waits, before the user is allowed to stop.
    page->wait_until("feed.some(line => line.includes('you are using the mouse or keyboard'))");
    // Assigning an empty thread requests the stop and joins, so no further letter comes after this
    // line.
    user = {};
    EXPECT_EQ(answer("writer"), "All is done.");
    EXPECT_TRUE(eventually([&] { return form.content().contains("hello"); })) << feed();
    // The words of the run follow the last u, once or twice. A u between or behind them would mean
    // that it typed while the user did.
    EXPECT_THAT(form.content(), testing::ContainsRegex("notes=u+hello(hello)?$"));
}

TEST_F(AgentOnTheDesktop, StopsTheRunThatTypesWhenTheUserPressesEscape) {
    const OrderForm form(home);
    // Long enough that the run is still typing, key by key, when Escape is pressed.
    const std::string endless(20'000, 'a');
    // A second run that doesn't type. Escape must leave it alone, so it ends normally.
    start("reader", {call("wait", {{"seconds", 3}})});
    start("writer", {call("type_text", {{"text", endless}, {"mode", "type"}})});
    ASSERT_TRUE(eventually([&] { return form.content().contains("notes=aaaa"); })) << feed();
    TestKeyboard().press({XKB_KEY_Escape});
    // Without its first letter the word matches whether it is written with a capital or not.
    EXPECT_THAT(answer("writer"), HasSubstr("topped"));
    EXPECT_EQ(answer("reader"), "All is done.");
    EXPECT_FALSE(form.content().contains(endless));
}

} // namespace
} // namespace zizo
