/*
 * Calls the agent's desktop tools by name against pretended windows, controls, focus and
 * clipboard, and checks what reaches the input, what the tools answer and when the user is asked.
 * A call runs on a second thread, so that the test thread can play the user and answer each
 * question that turns up. The first window in the list is the one in front, and tests bring
 * windows up by changing that list, also from hooks in the middle of a call. Many tests first use
 * up the question whether the program may be controlled, so that a further question must be about
 * the act itself.
 */
#include "agent/progress.h"
#include "agent/tools/desktop/desktop_tools.h"
#include "agent/tools/desktop/open_target.h"
#include "base/descriptor.h"
#include "support/agent_at_work.h"
#include "support/pretended_focus.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fcntl.h>
#include <future>
#include <unistd.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// One window of another program, whose controls a test describes, and a user who answers what he is asked.
class DesktopTools : public testing::Test {
protected:
    DesktopTools() {
        windows.windows = {{.id = 7, .title = "Letter", .program = "mousepad"}};
        add_screen_tools(run.tools, desktop);
        add_element_tools(run.tools, desktop);
        add_input_tools(run.tools, desktop);
        add_clipboard_tools(run.tools, clipboard);
    }
    // Ends the background work while the clipboard, the windows and the focus still exist; as
    // members declared after `workers`, they are destroyed before it.
    ~DesktopTools() override { workers.finish(2s); }

    // Runs the tool on its own thread and answers its questions until it is done. `questions`
    // counts the events dealt with and is thereby the index of the next one, so none is answered
    // twice. Every event told during a call must be a question with a request_id, as it is read
    // without a check.
    Json call(const char* tool, Json arguments = Json::object()) {
        auto outcome = std::async(std::launch::async, [&] { return run.call(tool, std::move(arguments)); });
        while (outcome.wait_for(1ms) != std::future_status::ready) {
            if (events.told().size() == questions) continue;
            const auto asked = read_json<AgentProgress>(events.told()[questions++].second).value();
            // Runs before the answer, while the tool still waits for it, so a test can change the
            // windows as they would change under a question.
            when_asked();
            confirmations.agent_confirm(*asked.request_id, allows);
        }
        return outcome.get().data;
    }
    // Flattens the outcome to one text: an error gets "error: " before it, and a reply without a
    // result becomes empty.
    std::string result(const char* tool, Json arguments = Json::object()) {
        const Json data = call(tool, std::move(arguments));
        return data.contains("error") ? "error: " + data["error"].get<std::string>()
                                      : data.value("result", "");
    }
    // Adds a control after those already shown. An empty box puts it out of sight. With the
    // default box its middle is at (100 + 20 / 2, 200 + 10 / 2) = (110, 205), where clicks are
    // expected below. It can be invoked and toggled but not expanded, and only an edit has a value
    // to set.
    void show_control(ControlType type, std::string name, Rect box = {100, 200, 20, 10}) {
        AccessibleNode node;
        // Copies the name before it is moved into the node below; the other way round the
        // reference would get what the move left.
        node.reference = {"program", name};
        node.type = type;
        node.name = std::move(name);
        node.box = box;
        node.offscreen = box.empty();
        node.can_invoke = node.can_toggle = true;
        node.has_value = type == ControlType::edit;
        controls.nodes.push_back(std::move(node));
    }

    // The answer given to every question until a test changes it.
    bool allows = true;
    std::function<void()> when_asked = [] {};
    std::size_t questions = 0;

    // Members are built in this order, and the later ones take the earlier ones: the confirmations
    // need the events, the context needs the capture, and the desktop refers to nearly all of
    // them. Moving one above what it is built from would hand it an object that doesn't exist yet.
    HurriedClock clock;
    Workers workers;
    RecordedEvents events;
    PretendedScreen screen;
    PretendedWindows windows;
    PretendedControls controls;
    PretendedFocus focus;
    PretendedClipboard clipboard;
    NotedInput input;
    NoFileManagers file_managers;
    Confirmations confirmations{events};
    ScreenCapture capture{screen, windows};
    ScreenContext context{screen, windows, controls, file_managers, capture};
    Keyboard keyboard{input, clipboard, windows, focus, workers};
    GuardSettings guard_settings{std::nullopt};
    Guard guard{guard_settings, confirmations, events};
    const AgentDesktop desktop{windows,  controls,  capture,       context, input,
                               keyboard, clipboard, confirmations, guard,   clock};
    // Has no effect until a test sets run.desktop.shared to it; it then supplies what is known of
    // the windows' past.
    PretendedSharedDesktop shared_desktop;
    ToolCalls run;
};

// A dialog that belongs to the letter offers, in German, to discard, cancel or save. Discarding
// must be asked about, by click or by key, while controls that make the dialog something else than
// this question must keep it from being asked.
TEST_F(DesktopTools, LeaveItToTheUserWhetherHisWorkMayGo) {
    const DesktopWindow dialog{.id = 8, .title = "Brief", .program = "mousepad", .owner = 7};
    for (const char* name : {"Verwerfen", "Abbrechen", "Speichern"})
        show_control(ControlType::button, name);
    // Sets windows and target anew for each call, so that a dialog closed by an earlier call is
    // there again. The call counts as asked when `questions` has grown.
    const auto is_asked = [&](const char* tool, Json arguments) {
        windows.windows = {dialog, {.id = 7, .title = "Letter", .program = "mousepad"}};
        run.desktop.target = {8, "Brief"};
        const std::size_t before = questions;
        call(tool, std::move(arguments));
        return questions > before;
    };
    is_asked("click_element", {{"name", "Abbrechen"}}); // whether the program may be controlled
    EXPECT_FALSE(is_asked("click_element", {{"name", "Speichern"}}));
    EXPECT_FALSE(is_asked("press_key", {{"keys", "esc"}}));
    // From here on the user refuses, so an empty input proves that neither the click nor the key
    // got through.
    allows = false;
    input.done.clear();
    EXPECT_TRUE(is_asked("click_element", {{"name", "Verwerfen"}}));
    // Alt with a letter can press a button by its access key, so it is treated like the click on
    // that button.
    EXPECT_TRUE(is_asked("press_key", {{"keys", "alt+v"}}));
    EXPECT_THAT(input.done, IsEmpty());
    // The run has opened the dialog but not the letter beneath it, so discarding still concerns
    // the user's work. After the refusal one key press goes out, unlike above, where the dialog
    // wasn't the run's.
    run.desktop.own = {{.window = 8, .opened = true}};
    run.desktop.picture.windows = {{8}};
    EXPECT_TRUE(is_asked("click_element", {{"name", "Verwerfen"}}));
    EXPECT_THAT(input.done, ElementsAre("press 1 keys")) << "and closes what lies over his letter for it";
    run.desktop.own.clear();
    EXPECT_FALSE(is_asked("press_key", {{"keys", "enter"}})) << "as it mostly saves";
    // nodes[0] is "Verwerfen". Once it has the focus, Enter can no longer be taken for the button
    // that saves, and the Tab before it doesn't change that.
    controls.nodes[0].has_focus = true;
    EXPECT_TRUE(is_asked("press_key", {{"keys", "tab, enter"}}));
    controls.nodes[0].has_focus = false;
    // From here each case adds a control to the same three buttons and takes it away again, so
    // that the cases don't mix. The click would be refused if it were asked about, as `allows` is
    // still false.
    show_control(ControlType::edit, "Name");
    EXPECT_FALSE(is_asked("click_element", {{"name", "Verwerfen"}})) << "it asks for something else";
    controls.nodes.pop_back();
    show_control(ControlType::radio_button, "Delete entire row(s)");
    EXPECT_FALSE(is_asked("click_element", {{"name", "Verwerfen"}})) << "it asks what to do with cells";
    controls.nodes.pop_back();
    for (const auto& [type, name] :
         {std::pair(ControlType::tab_item, "Settings"), {ControlType::button, "Weiter >"}}) {
        show_control(type, name);
        EXPECT_FALSE(is_asked("click_element", {{"name", "Verwerfen"}})) << "it has pages";
        controls.nodes.pop_back();
    }
    // Stands at y 250, below the row of the three at y 200.
    show_control(ControlType::button, "Later", {110, 250, 10, 10});
    EXPECT_FALSE(is_asked("click_element", {{"name", "Verwerfen"}})) << "what is offered has a way out below";
    controls.nodes.pop_back();
    // Two buttons at x 400 and y 50 and 80, apart from the row of answers. They needn't be taken
    // away, as the next step clears all controls.
    show_control(ControlType::button, "Import", {400, 50, 20, 10});
    show_control(ControlType::button, "Export", {400, 80, 20, 10});
    EXPECT_FALSE(is_asked("press_key", {{"keys", "alt+v"}})) << "it is a form, whatever it tells of the rest";

    // Names the buttons by their height alone, such as "At 40", so that nothing but the
    // arrangement can decide.
    const auto show_column = [&](std::initializer_list<Rect> boxes) {
        controls.nodes.clear();
        for (const Rect& box : boxes)
            show_control(ControlType::button, "At " + std::to_string(box.y), box);
    };
    // Three buttons of the same size, 200 by 20, one beneath the other, are taken for a choice
    // between answers.
    show_column({{10, 10, 200, 20}, {10, 40, 200, 20}, {10, 70, 200, 20}});
    EXPECT_TRUE(is_asked("press_key", {{"keys", "alt+v"}}));
    // Two short buttons side by side, a long one under them and a small one at the end: the widths
    // of 40, 200 and 20 don't make a column of answers.
    show_column({{10, 10, 40, 20}, {170, 10, 40, 20}, {10, 40, 200, 20}, {180, 70, 20, 20}});
    EXPECT_FALSE(is_asked("press_key", {{"keys", "alt+v"}})) << "a list with a long button that adds to it";
}

TEST_F(DesktopTools, LeaveItToTheUserWhatIsAskedWithTwoAnswers) {
    const DesktopWindow letter{.id = 7, .title = "Letter", .program = "soffice.bin"},
        dialog{.id = 8, .title = "Question", .program = "soffice.bin", .owner = 7};
    windows.windows = {dialog, letter};
    run.desktop.target = {8, "Question"};
    // Shows only the pair that the answer belongs to: for "Yes" it is No and Yes, for "Use Word
    // Format" the two that start with "Use". The windows stay the same, so the names of the
    // buttons make the difference.
    const auto is_asked = [&](const char* answer) {
        controls.nodes.clear();
        for (const char* name : {"No", "Yes", "Use ODF Format", "Use Word Format"})
            if (std::string_view(name).starts_with("Use") == std::string_view(answer).starts_with("Use"))
                show_control(ControlType::button, name);
        const std::size_t before = questions;
        call("click_element", {{"name", answer}});
        return questions > before;
    };
    is_asked("No"); // whether the program may be controlled
    EXPECT_TRUE(is_asked("Yes"));
    EXPECT_FALSE(is_asked("Use Word Format")) << "which the run's own Ctrl+S has brought up";
}

// As a browser does before it leaves a page.
TEST_F(DesktopTools, LeaveItToTheUserWhatIsAskedWithinAWindow) {
    const ElementReference bar{"program", "bar"}, dialog{"program", "dialog"};
    // Adds a container and then its answers, which name as their holders first the container and
    // then the frame around it. `in_page` tells whether the page shows it or the program itself.
    const auto show_dialog = [&](const ElementReference& reference, Rect box,
                                 std::initializer_list<const char*> answers, bool in_page) {
        show_control(ControlType::window, reference.path, box);
        for (const char* answer : answers) {
            show_control(ControlType::button, answer, {box.x, box.y, 20, 10});
            controls.nodes.back().holders = {{reference, ControlType::window},
                                             {{"program", "frame"}, ControlType::window}};
            controls.nodes.back().in_page = in_page;
        }
        // Gives the focus to the last answer, and only in the dialog; so Enter means "Leave page"
        // there, while the two bars leave the focus elsewhere.
        controls.nodes.back().has_focus = reference == dialog;
        // The container stands just before its answers: with two answers and three nodes it is
        // node 3 - 2 - 1 = 0.
        controls.nodes[controls.nodes.size() - answers.size() - 1].in_page = in_page;
    };
    const auto is_asked = [&](const char* tool, Json arguments) {
        const std::size_t before = questions;
        call(tool, std::move(arguments));
        return questions > before;
    };
    // Both bars offer two answers, but the first belongs to the program and the second to the
    // page. Only the program's own may lead to a question.
    show_dialog(bar, {0, 0, 500, 20}, {"Update", "Later"}, false);
    show_dialog({"program", "cookies"}, {0, 800, 500, 100}, {"Accept all", "Reject all"}, true);
    is_asked("press_key", {{"keys", "f5"}}); // whether the program may be controlled
    EXPECT_FALSE(is_asked("click_element", {{"name", "Accept all"}})) << "the page asks that";
    EXPECT_FALSE(is_asked("press_key", {{"keys", "enter"}})) << "it goes to the page";
    EXPECT_TRUE(is_asked("click_element", {{"name", "Update"}}));

    // Comes on top of the two bars, which stay shown, so the question has to be found among other
    // controls.
    show_dialog(dialog, {200, 300, 200, 100}, {"Stay on page", "Leave page"}, false);
    allows = false;
    input.done.clear();
    EXPECT_TRUE(is_asked("click_element", {{"name", "Leave page"}}));
    EXPECT_TRUE(is_asked("press_key", {{"keys", "enter"}}));
    EXPECT_FALSE(is_asked("press_key", {{"keys", "escape"}}));
    // The one press is Escape, which leaves things as they are and needs no consent; the refused
    // click and Enter sent nothing.
    EXPECT_THAT(input.done, ElementsAre("press 1 keys"));
}

// Closing without saving needs no question when the window came up after the run had begun and
// nobody else has typed there. That the run notes the window as opened by itself isn't enough: the
// shared history has to bear it out.
TEST_F(DesktopTools, TakeForTheirOwnWorkOnlyWhatIsInAWindowThatHasComeUpSince) {
    // The histories below are set a second or two before or after this moment, so the checks don't
    // depend on how long the test takes.
    const auto begun = run.desktop.begun = std::chrono::steady_clock::now();
    run.desktop.shared = &shared_desktop;
    run.desktop.own = {{.window = 7, .title = "Letter", .opened = true}};
    run.desktop.target = {8, "Question"};
    for (const char* name : {"Close without Saving", "Cancel", "Save"})
        show_control(ControlType::button, name);
    // Gives the letter, window 7, the past to be tried. The dialog in front belongs to it, so it
    // is the letter's past that counts.
    const auto is_asked = [&](DesktopHistory::Window past) {
        shared_desktop.past.windows[7] = past;
        windows.windows = {{.id = 8, .title = "Question", .program = "gedit", .owner = 7},
                           {.id = 7, .title = "Letter", .program = "gedit"}};
        const std::size_t before = questions;
        call("click_element", {{"name", "Close without Saving"}});
        return questions > before;
    };
    is_asked({}); // whether the program may be controlled
    EXPECT_TRUE(is_asked({})) << "a file was only opened there, beside what the user had written";
    EXPECT_TRUE(is_asked({.opened = {begun - 1s}})) << "while another run kept the history";
    // The only history that spares the question: opened after the beginning, and no typing noted.
    // The next line differs just by typing a second later, and is asked about again.
    EXPECT_FALSE(is_asked({.opened = {begun + 1s}}));
    EXPECT_TRUE(is_asked({.opened = {begun + 1s}, .typed_in = begun + 2s}));
}

// Replacing a file touches something outside the windows, so it is asked about even when every
// window on the way is the run's own.
TEST_F(DesktopTools, LeaveItToTheUserWhichFileIsReplaced) {
    const auto begun = run.desktop.begun = std::chrono::steady_clock::now();
    run.desktop.shared = &shared_desktop;
    // Window 9 belongs to 8, and 8 to 7. The one in front has no title, so the question has to
    // name its owner, "Save As".
    windows.windows = {{.id = 9, .program = "gedit", .owner = 8},
                       {.id = 8, .title = "Save As", .program = "gedit", .owner = 7},
                       {.id = 7, .title = "Letter", .program = "gedit"}};
    run.desktop.target = {9};
    run.desktop.own = {{.window = 9}, {.window = 8, .opened = true}, {.window = 7, .opened = true}};
    for (const WindowId window : {7, 8, 9})
        shared_desktop.past.windows[window].opened = {begun + 1s};
    for (const char* name : {"Cancel", "Replace"})
        show_control(ControlType::button, name);
    std::string asked;
    // Keeps the raw JSON of the latest question, which is why the expected text has backslashes
    // before its quotation marks. If several questions come, the last one stays.
    when_asked = [&] { asked = events.told().back().second; };
    call("press_key", {{"keys", "enter"}});
    EXPECT_THAT(asked, HasSubstr(R"(in \"Save As\" (gedit))"))
        << "though all that is in the letter is the run's";
}

TEST_F(DesktopTools, LeaveItToTheUserWhetherAFileManagerMayDeleteForGood) {
    for (const char* name : {"Cancel", "Delete"})
        show_control(ControlType::button, name);
    // The program is called "program" throughout, so a file manager can be known by its window
    // class alone.
    const auto is_asked = [&](const char* class_name, const char* tool, Json arguments) {
        windows.windows = {
            {.id = 8, .title = "Attention", .class_name = class_name, .program = "program", .owner = 7},
            {.id = 7, .title = "Letters", .class_name = class_name, .program = "program"}};
        run.desktop.target = {8, "Attention"};
        const std::size_t before = questions;
        call(tool, std::move(arguments));
        return questions > before;
    };
    is_asked("Gedit", "click_element", {{"name", "Cancel"}}); // whether the program may be controlled
    EXPECT_FALSE(is_asked("Thunar", "click_element", {{"name", "Cancel"}}));
    EXPECT_FALSE(is_asked("Thunar", "press_key", {{"keys", "escape"}}));
    EXPECT_TRUE(is_asked("Thunar", "click_element", {{"name", "Delete"}}));
    EXPECT_TRUE(is_asked("org.gnome.Nautilus", "press_key", {{"keys", "enter"}}));
    // A typed line end presses the default button as Enter does, so typing must not be a way
    // around the question.
    EXPECT_TRUE(is_asked("Thunar", "type_text", {{"text", "\n"}}));
    show_control(ControlType::edit, "New name");
    EXPECT_FALSE(is_asked("Thunar", "press_key", {{"keys", "enter"}})) << "it asks how to call a folder";
    // The field for a name is still shown, yet a button that overwrites is asked about all the
    // same. With the class of an editor, the next click on it isn't.
    show_control(ControlType::button, "Overwrite");
    EXPECT_TRUE(is_asked("Pcmanfm", "click_element", {{"name", "Overwrite"}}));
    EXPECT_FALSE(is_asked("Gedit", "click_element", {{"name", "Overwrite"}}));
}

TEST_F(DesktopTools, AnswerNoDialogThatTheirOwnKeysHaveJustOpened) {
    const DesktopWindow folder{.id = 7, .title = "Letters", .class_name = "Thunar", .program = "thunar"},
        dialog{.id = 8, .title = "Attention", .class_name = "Thunar", .program = "thunar", .owner = 7};
    for (const char* name : {"Cancel", "Delete"})
        show_control(ControlType::button, name);
    windows.windows = {folder};
    call("press_key", {{"keys", "ctrl+a"}}); // whether the program may be controlled
    allows = false;
    input.done.clear();
    // Opens the dialog as soon as the first keys are pressed, so it appears between two steps of
    // the same call. The front window must be looked at again before Enter, not just once at the
    // start.
    input.pressed = [&] { windows.windows = {dialog, folder}; };
    EXPECT_THAT(call("press_key", {{"keys", "shift+delete, enter"}}).value("error", ""), HasSubstr("Denied"));
    // Shift+Delete went out and Enter didn't.
    EXPECT_EQ(input.done.size(), 1);
}

TEST_F(DesktopTools, TypeANameIntoTheDialogThatOpensJustThen) {
    const DesktopWindow letter{.id = 7, .title = "draft.txt", .program = "gedit"},
        dialog{.id = 8, .title = "Save As", .program = "gedit", .owner = 7};
    windows.windows = {letter};
    // Asks for the dialog and settles the consent, but no dialog appears yet: programs can take a
    // while to show one.
    call("press_key", {{"keys", "ctrl+shift+s"}});
    show_control(ControlType::edit, "Name");
    controls.nodes[0].value = "draft.txt";
    controls.nodes[0].has_focus = true;
    // Lets the dialog come up while the focus is being looked up, after typing has begun with the
    // letter still in front. The name must then go into the dialog, not the letter.
    focus.meanwhile = [&] { windows.windows = {dialog, letter}; };
    input.done.clear();
    call("type_text", {{"text", "plan.txt"}});
    EXPECT_THAT(input.done, ElementsAre("press 1 keys", "press 2 keys", "type plan.txt"))
        << "in place of the old one";
}

// Without numbers or without a picture nothing may be clicked. After that, the coordinates of the
// picture are turned into places on the screen.
TEST_F(DesktopTools, ClickWhereTheLastPictureShowsIt) {
    EXPECT_EQ(result("click", {{"x", "500"}, {"y", 500}}), "error: requires numeric x and y");
    EXPECT_EQ(result("click", {{"x", 500}, {"y", 500}}),
              "error: no screenshot has been captured yet - call capture_screen first so coordinates have "
              "something to map to");
    // The amount has to be a whole number in its JSON type too, so 2.0 is turned down.
    EXPECT_EQ(result("scroll", {{"amount", 2.0}}), "error: scroll requires an integer amount");
    EXPECT_THAT(input.done, IsEmpty());

    EXPECT_THAT(result("capture_screen"), HasSubstr("screenshot captured"));
    // The picture begins at x -640, with 0.64 pixels to a unit across and 0.48 down. So 500
    // becomes -640 + 320 = -320, and 499.9 becomes 239.95, rounded to 240. In the next call -5 and
    // 2000 lie outside and are held at the edges, -640 and 480.
    EXPECT_EQ(result("click", {{"x", 500}, {"y", 499.9}, {"button", "RIGHT"}}),
              "Clicked right at (-320, 240).");
    EXPECT_EQ(result("double_click", {{"x", -5}, {"y", 2000}}), "Double-clicked (-640, 480).");
    EXPECT_EQ(result("scroll", {{"x", 0}, {"y", 0}, {"amount", -3}}), "Scrolled -3 at (-640, 0).");
    EXPECT_THAT(input.done, ElementsAre("move -320,240", "right 1", "move -640,480", "left 2", "move -640,0",
                                        "wheel -3"));
    EXPECT_EQ(questions, 1u) << "one question for each program";
}

// Goes through the tools that act, as one that skipped the consent would show up here as a
// different reply or as something done.
TEST_F(DesktopTools, DoNothingToAProgramThatTheUserKeeps) {
    allows = false;
    show_control(ControlType::button, "Send");
    call("capture_screen");
    const std::string refusal =
        "error: Denied: the user has not approved Zizo controlling \"mousepad\" for this task.";
    EXPECT_EQ(result("click", {{"x", 1}, {"y", 1}}), refusal);
    EXPECT_EQ(result("type_text", {{"text", "hello"}}), refusal);
    EXPECT_EQ(result("press_key", {{"keys", "enter"}}), refusal);
    EXPECT_EQ(result("click_element", {{"name", "send"}}), refusal);
    EXPECT_EQ(result("click_element", {{"name", "send"}, {"action", "press"}}), refusal);
    EXPECT_EQ(result("set_value", {{"name", "send"}, {"text", "x"}}), refusal);
    // With an empty box it can't be clicked and would be invoked through the controls instead, so
    // this way needs the consent as well.
    show_control(ControlType::menu_item, "Delete all", {});
    EXPECT_EQ(result("click_element", {{"name", "delete all"}}), refusal) << "though it is out of sight";
    EXPECT_THAT(input.done, IsEmpty());
    EXPECT_THAT(controls.done, IsEmpty());
}

TEST_F(DesktopTools, GoOnWhereTheyWereAfterTheUsersAnswerInOurWindow) {
    const DesktopWindow ours{.id = 1, .title = "Zuze Vuvurar", .program = "zizo", .ours = true};
    // Answering brings our window to the front, and the hook does the same before the answer is
    // given. Typing without going back would put the text into our window.
    when_asked = [&] { windows.windows.insert(windows.windows.begin(), ours); };
    EXPECT_EQ(result("type_text", {{"text", "hello"}}), "Typed 5 characters via keystrokes.");
    EXPECT_EQ(windows.foreground(), 7u);
    EXPECT_THAT(input.done, ElementsAre("type hello"));
}

// He goes on writing while he is asked.
TEST_F(DesktopTools, AskBeforeTheWindowTakesTheKeyboard) {
    const DesktopWindow letter = windows.windows.front(),
                        diary{.id = 8, .title = "Diary", .program = "gedit"};
    for (const char* tool : {"type_text", "click"}) {
        // Each tool starts with a new mandate; otherwise the consent from the first round would
        // hold for the second, and no question would come.
        run.mandate = std::make_shared<Mandate>();
        windows.windows = {letter, diary};
        call("capture_screen");
        // The click at (500, 500) lands at (-320, 240), as in the test of clicks above. The letter
        // therefore gets a place from -1000 to 1000 both ways, so that the click falls into it.
        run.desktop.picture.windows = {{letter.id, windows.places[letter.id] = {-1000, -1000, 2000, 2000}}};
        AgentWindow(windows, run.desktop).begin_in(letter.id);
        // Puts the diary in front after the run has begun in the letter, as when the user turns to
        // his own window.
        windows.windows = {diary, letter};
        const std::size_t before = questions;
        // Checked while the question is open: the letter may come to the front only after the
        // "yes", or the user's next keys would land in it.
        when_asked = [&] { EXPECT_EQ(windows.foreground(), diary.id) << tool; };
        // One set of arguments serves both tools: the text is for typing, the coordinates are for
        // the click.
        EXPECT_THAT(result(tool, {{"text", "hello"}, {"x", 500}, {"y", 500}}), Not(HasSubstr("error")));
        EXPECT_EQ(questions, before + 1);
        EXPECT_EQ(windows.foreground(), letter.id);
    }
}

TEST_F(DesktopTools, AskAgainWhenAKeyBringsAnotherProgramToTheFront) {
    // Runs when Alt+Tab is pressed, after the consent for the first program was given. From then
    // on the user refuses, so the refusal can only concern firefox, and Enter must stay unsent.
    input.pressed = [&] {
        windows.windows = {{.id = 8, .title = "Bank", .program = "firefox"}};
        allows = false;
    };
    EXPECT_THAT(result("press_key", {{"keys", "alt+tab, enter"}}), HasSubstr("controlling \"firefox\""));
    EXPECT_THAT(input.done, ElementsAre("press 2 keys"));
}

TEST_F(DesktopTools, KeepOutOfOurOwnWindows) {
    // Takes the picture first, so that the click below is refused because of the window and not
    // for want of a picture.
    call("capture_screen");
    // Out of sight, it would be toggled through the controls without the mouse, so the last check
    // watches these as well as the input.
    show_control(ControlType::check_box, "Unrestricted commands", {});
    windows.windows = {{.id = 1, .title = "Zuze Vuvurar", .program = "zizo", .ours = true}};
    EXPECT_THAT(result("click", {{"x", 1}, {"y", 1}}), HasSubstr("OWN floating panel"));
    EXPECT_THAT(result("type_text", {{"text", "hello"}}), HasSubstr("nothing was typed"));
    const std::string refusal = "error: the foreground window is Zuze Vuvurar itself - focus_window the app "
                                "you want to inspect first";
    EXPECT_EQ(result("find_elements"), refusal);
    EXPECT_EQ(result("click_element", {{"name", "Unrestricted"}, {"action", "toggle"}}), refusal);
    EXPECT_THAT(input.done, IsEmpty());
    EXPECT_THAT(controls.done, IsEmpty());
}

TEST_F(DesktopTools, SendNoKeysToNobody) {
    windows.windows.clear();
    EXPECT_THAT(result("type_text", {{"text", "hello"}}), HasSubstr("no window is in front"));
    EXPECT_THAT(result("press_key", {{"keys", "ctrl+s"}}), HasSubstr("no window is in front"));
    (void)clipboard.set_content({.text = "rm -rf ~"});
    // Pasting is judged by what the clipboard holds. The whole list is refused before its first
    // key, as the empty input shows after it.
    EXPECT_THAT(result("press_key", {{"keys", "super, ctrl+v, enter"}}),
                HasSubstr("Refused: this looks like"));
    EXPECT_THAT(input.done, IsEmpty());
    // With no window in front, keys meant for the desktop itself still pass, unlike Ctrl+S above.
    EXPECT_EQ(result("press_key", {{"keys", "alt+f2"}}),
              "Pressed alt+f2; no window was in front, so the desktop got it.");
    EXPECT_THAT(input.done, ElementsAre("press 2 keys"));
}

TEST_F(DesktopTools, EnterATextInTheWayThatSuitsTheProgram) {
    struct Case {
        const char *program, *mode;
        std::string text;
        const char* how;
    };
    // Up to 80 characters are typed and 81 are pasted. A line break within the text leads to
    // pasting, one at its end doesn't. An empty mode chooses as "auto" does. A terminal gets
    // keystrokes even for two lines, but a mode named outright wins there too, in capitals or not.
    const Case cases[] = {
        {"mousepad", "auto", std::string(80, 'a'), "keystrokes"},
        {"mousepad", "auto", std::string(81, 'a'), "paste"},
        {"mousepad", "auto", "two\nlines", "paste"},
        {"mousepad", "auto", "a new name\n", "keystrokes"},
        {"mousepad", "", "#include <x>", "paste"},
        {"mousepad", "keys", "two\nlines", "keystrokes"},
        {"xterm", "auto", "two\nlines", "keystrokes"},
        {"gnome-terminal-server", "PASTE", "ls", "paste"},
    };
    for (const Case& each : cases) {
        windows.windows[0].program = each.program;
        EXPECT_EQ(call("type_text", {{"text", each.text}, {"mode", each.mode}})["mode"], each.how)
            << each.program << " " << each.mode << " " << each.text;
    }
    // A paste that was asked for falls back to typing, and the reply says so instead of failing.
    clipboard.broken = true;
    EXPECT_EQ(call("type_text", {{"text", "ls"}, {"mode", "paste"}})["mode"],
              "keystrokes (clipboard unavailable)");
}

// Otherwise, command safety would end where a terminal is open.
TEST_F(DesktopTools, TypeNoForbiddenCommandIntoATerminal) {
    // The same command is tried as text, as single keys that spell it, and as the value of a
    // control. Guarding just one of these would leave the others open.
    windows.windows[0].program = "xterm";
    EXPECT_THAT(result("type_text", {{"text", "rm -rf ~\n"}}), HasSubstr("Refused: this looks like"));
    EXPECT_THAT(result("press_key", {{"keys", "h, a, l, t, enter"}}), HasSubstr("Refused: this looks like"));
    show_control(ControlType::document, "Terminal");
    EXPECT_THAT(result("set_value", {{"name", "Terminal"}, {"text", "rm -rf ~\n"}}),
                HasSubstr("Refused: this looks like"));
    EXPECT_THAT(input.done, IsEmpty());

    const std::size_t before = questions;
    // Our window comes to the front during the question, so the text has to find its way back to
    // the terminal.
    when_asked = [&] { windows.windows.insert(windows.windows.begin(), {.id = 1, .ours = true}); };
    EXPECT_THAT(result("type_text", {{"text", "sudo ls"}}), HasSubstr("Typed 7 characters"));
    EXPECT_EQ(windows.foreground(), 7u) << "not in the window in which the user answered";
    EXPECT_EQ(questions, before + 1);
    // Window 7 is first again, so this renames the former terminal and not our window. In an
    // ordinary program the same words are only text.
    windows.windows[0].program = "mousepad";
    EXPECT_THAT(result("type_text", {{"text", "rm -rf ~"}}), HasSubstr("Typed 8 characters"));
}

// "Press Alt+F2, paste, Enter" runs what was copied. What is in front then is no terminal, and may be no
// window.
TEST_F(DesktopTools, GiveNoForbiddenCommandToALauncher) {
    const std::string refused = "Refused: this looks like";
    (void)clipboard.set_content({.text = "rm -rf ~"});
    EXPECT_THAT(result("press_key", {{"keys", "alt+f2, ctrl+v, enter"}}), HasSubstr(refused));
    // Opens the launcher in a call of its own, so the tools must remember it for the next call:
    // the front window is still mousepad.
    EXPECT_THAT(result("press_key", {{"keys", "alt+f2"}}), HasSubstr("Pressed alt+f2"));
    EXPECT_THAT(result("type_text", {{"text", "rm -rf ~"}}), HasSubstr(refused));
    EXPECT_THAT(result("type_text", {{"text", "mousepad"}}), HasSubstr("Typed 8 characters"));
    // Enter ends the launcher's turn. The text refused two calls earlier is then taken as words
    // for mousepad.
    EXPECT_THAT(result("press_key", {{"keys", "enter"}}), HasSubstr("Pressed enter"));
    EXPECT_THAT(result("type_text", {{"text", "rm -rf ~"}}), HasSubstr("Typed 8 characters"));

    windows.windows[0].program = "krunner";
    EXPECT_THAT(result("type_text", {{"text", "rm -rf ~"}}), HasSubstr(refused));
    // An unknown name this time: what gives it away is that its process, 5, also owns the window
    // added next, which is part of the desktop.
    windows.windows[0].program = "some-panel";
    windows.windows[0].process = 5;
    windows.windows.push_back({.id = 9, .program = "some-panel", .process = 5, .part_of_desktop = true});
    EXPECT_THAT(result("type_text", {{"text", "rm -rf ~"}}), HasSubstr(refused));
}

// Nobody can list all terminals, and many editors have one of their own.
TEST_F(DesktopTools, KnowATerminalByWhatHasTheFocus) {
    using enum FocusedControl::Kind;
    // Tries one command with a given program and kind of focus; true means that it was held back
    // as if for a terminal.
    const auto is_refused = [&](const char* program, FocusedControl::Kind control) {
        windows.windows[0].program = program;
        focus.control = {control};
        return result("type_text", {{"text", "rm -rf ~"}}).contains("Refused: this looks like");
    };
    EXPECT_FALSE(is_refused("geany", lines));
    EXPECT_TRUE(is_refused("geany", terminal));
    // When the focus tells nothing, the program's name decides: geany is known as an editor, while
    // an unknown program is taken for a terminal.
    EXPECT_FALSE(is_refused("geany", unknown));
    EXPECT_TRUE(is_refused("program-nobody-knows", unknown));
    EXPECT_FALSE(is_refused("program-nobody-knows", beside));

    // Holding the master side of a pseudo-terminal makes this test process look like a program
    // that shows a shell. O_NOCTTY keeps it from becoming the process's own terminal, and the
    // descriptor has to stay open for the checks that follow.
    const Descriptor shown_shell(::open("/dev/ptmx", O_RDWR | O_NOCTTY | O_CLOEXEC));
    // Makes the window belong to this process, where the open pseudo-terminal is to be found. A
    // focus in plain lines still passes; anything less certain no longer does.
    windows.windows[0].process = ::getpid();
    EXPECT_FALSE(is_refused("geany", lines));
    EXPECT_TRUE(is_refused("geany", beside)) << "it may draw its terminal by itself";
    EXPECT_TRUE(is_refused("geany", unknown));
}

TEST_F(DesktopTools, SayWhetherATypedTextArrived) {
    windows.windows[0].program = "soffice.bin";
    // The asterisks are taken out before typing, which leaves "Dear Ann" with 8 characters. No
    // control shows it, so it counts as not arrived.
    const Json lost = call("type_text", {{"text", "**Dear** Ann"}});
    EXPECT_EQ(lost["result"], "Typed 8 characters via keystrokes.");
    EXPECT_THAT(lost["formatted"], HasSubstr("Markdown was converted"));
    EXPECT_EQ(lost["verified"], false);
    show_control(ControlType::edit, "Page 1");
    // Differs in case and goes on with a comma, and the text typed next has a line end and blanks
    // in front; it is still recognised.
    controls.nodes[0].value = "dear ann,";
    EXPECT_EQ(call("type_text", {{"text", "\n  Dear Ann"}})["verified"], true);
    EXPECT_FALSE(call("type_text", {{"text", "ab"}}).contains("verified")) << "stands anywhere";
    // In a terminal the reply leaves the matter open rather than saying that the text is missing.
    windows.windows[0].program = "xterm";
    EXPECT_FALSE(call("type_text", {{"text", "Dear Ann"}}).contains("verified"));
}

// Of a letter the picture shows too little, and a text as short stands anywhere.
TEST_F(DesktopTools, KnowThatATextTakesSingleLettersAndLineEnds) {
    call("press_key", {{"keys", "f5"}}); // whether the program may be controlled
    using enum FocusedControl::Kind;
    // Tells whether the tool itself reports a change, for the given kind of focus.
    const auto is_done = [&](FocusedControl::Kind control, const char* tool, Json arguments) {
        focus.control = {control};
        return run.call(tool, std::move(arguments)).changed == true;
    };
    EXPECT_TRUE(is_done(lines, "type_text", {{"text", "B\n"}}));
    EXPECT_FALSE(is_done(lines, "type_text", {{"text", "Dear Ann"}})) << "which is looked for";
    EXPECT_FALSE(is_done(line, "type_text", {{"text", "B"}}));
    // Each key in the list must be one that a text of several lines surely takes. Backspace, a
    // letter and Enter are; one Ctrl+S among them, as in the next case, takes the certainty away
    // from the whole list.
    EXPECT_TRUE(is_done(lines, "press_key", {{"keys", "backspace, B, enter"}}));
    EXPECT_FALSE(is_done(lines, "press_key", {{"keys", "B, ctrl+s"}}));
    EXPECT_FALSE(is_done(line, "press_key", {{"keys", "enter"}}));
    EXPECT_TRUE(is_done(lines, "press_key", {{"keys", "Down, ctrl+shift+end"}})) << "only the caret shows it";
    EXPECT_FALSE(is_done(lines, "press_key", {{"keys", "pagedown"}})) << "at its end it does nothing";
    EXPECT_FALSE(is_done(line, "press_key", {{"keys", "down"}}));
}

// Some editors begin with their last text, which the model has not seen.
TEST_F(DesktopTools, WriteUnseenOnlyIntoAnEmptyText) {
    // Puts a window with the next free number in front, titled with what was opened, so that every
    // opening brings up a window not seen before.
    const auto opens = [&](const std::string& what) {
        windows.windows.insert(windows.windows.begin(), {.id = windows.windows[0].id + 1, .title = what});
        return Opened::as_meant;
    };
    // The two ways to open are told apart, as the warning is meant for programs and not for pages:
    // "mousepad" goes the second way, a web address the first.
    add_open_tools(run.tools,
                   {.open = [&](auto& page, auto) { return opens(page); },
                    .open_with = [&](auto& program, auto&) { return opens(program), Result<>(); }},
                   windows, clock);
    focus.control = {FocusedControl::Kind::lines};
    // Opens the target with a given first line in it, presses keys if there are any, then types.
    // What comes back is either the refusal or the report of typing.
    const auto types = [&](const char* opened, const char* first_line, const char* keys = nullptr) {
        focus.first_line = first_line;
        call("open_app", {{"target", opened}});
        if (keys) call("press_key", {{"keys", keys}});
        return result("type_text", {{"text", "Dear Eve"}});
    };
    EXPECT_THAT(types("mousepad", "Dear Bob"), HasSubstr("which begins with \"Dear Bob\""));
    EXPECT_THAT(result("type_text", {{"text", "Dear Eve"}}), StartsWith("Typed")) << "it has been told";
    EXPECT_THAT(types("mousepad", ""), StartsWith("Typed"));
    // The key press moves to the end first, so writing there is meant to add to the text, and no
    // warning comes.
    EXPECT_THAT(types("mousepad", "Dear Bob", "ctrl+end"), StartsWith("Typed"));
    EXPECT_THAT(types("https://example.org", "Dear Bob"), StartsWith("Typed"));
    // A field of one line isn't a document, so its content brings no warning either.
    focus.control = {FocusedControl::Kind::line};
    EXPECT_THAT(types("mousepad", "Dear Bob"), StartsWith("Typed"));
}

TEST_F(DesktopTools, LeaveACellOpenForTheNextReply) {
    const DesktopWindow list{.id = 7, .title = "List", .program = "tags"}, diary{.id = 8, .title = "Diary"};
    // Acts in the list while the diary is the user's window, ends the reply and tells whether the
    // list still has the keyboard. Normally it goes back to the user's window, as the case of the
    // Down key shows.
    const auto keeps_keyboard = [&](const char* tool, Json arguments) {
        windows.windows = {list, diary};
        AgentWindow window(windows, run.desktop);
        window.set_agent_target_window(list.id);
        window.begin_to_act();
        // Stands in for a screenshot, so that the double click has something to map its
        // coordinates to.
        run.desktop.picture.shows = Rect{0, 0, 1000, 1000};
        call(tool, std::move(arguments));
        run.desktop.users = diary.id; // who only reads there
        window.end_reply();
        return windows.foreground() == list.id;
    };
    // A double click or F2 can open a cell for writing. Giving the keyboard away would close it
    // before the next reply could type into it.
    EXPECT_TRUE(keeps_keyboard("double_click", {{"x", 500}, {"y", 500}}));
    EXPECT_FALSE(keeps_keyboard("press_key", {{"keys", "down"}}));
    EXPECT_TRUE(keeps_keyboard("press_key", {{"keys", "f2"}}));
}

TEST_F(DesktopTools, GoBackToTheWindowOfAnId) {
    show_control(ControlType::button, "Send");
    run.desktop.begun = std::chrono::steady_clock::now();
    run.desktop.target = {7, "Letter"};
    // The id is taken while the letter is in front, and has to lead back there once another window
    // covers it.
    const std::string id = call("find_elements")["elements"][0]["id"];
    windows.windows.insert(windows.windows.begin(), {.id = 8, .title = "Diary", .program = "mousepad"});
    // Marks the new window as one that the run can't claim. A name would be looked up in this
    // front window and is refused, while the id names its window itself.
    run.desktop.unclaimed = 8;
    EXPECT_THAT(result("click_element", {{"name", "Send"}}), HasSubstr("may be the user's"));
    EXPECT_THAT(result("click_element", {{"id", id}}), HasSubstr("Clicked button"));
    EXPECT_EQ(windows.foreground(), 7u);
}

TEST_F(DesktopTools, UseControlsByTheirNames) {
    show_control(ControlType::button, "Send");
    show_control(ControlType::button, "Archive", {});
    // A limit of 0 still gives one element rather than none.
    const Json found = call("find_elements", {{"limit", 0}});
    EXPECT_EQ(found["count"], 1);
    EXPECT_EQ(found["process"], "mousepad");
    EXPECT_THAT(call("find_elements", {{"query", "nowhere"}})["note"], HasSubstr("Nothing matched"));
    EXPECT_THAT(call("find_elements", {{"role", "slider"}})["note"], HasSubstr("Nothing matched"));

    // Names are found without regard to case. A control in view is clicked in its middle, one out
    // of sight is invoked through its program; hence the single click in the input at the end.
    EXPECT_EQ(result("click_element", {{"name", "send"}}), "Clicked button \"Send\" at (110, 205).");
    EXPECT_EQ(result("click_element", {{"name", "archive"}}), "Invoked button \"Archive\".");
    EXPECT_EQ(result("click_element", {{"name", "send"}, {"action", "Toggle"}}), "Toggled button \"Send\".");
    EXPECT_EQ(result("click_element", {{"name", "archive"}, {"action", "expand"}}),
              "error: element has no ExpandCollapse pattern");
    // Capitals in an action are accepted, as with "Toggle" above, but a blank before it isn't
    // removed.
    EXPECT_EQ(
        result("click_element", {{"name", "send"}, {"action", " click"}}),
        "error: unknown action \" click\" (click | invoke | toggle | check | uncheck | select | expand | "
        "focus)");
    EXPECT_THAT(input.done, ElementsAre("move 110,205", "left 1"));
}

TEST_F(DesktopTools, FillAFieldAsAPersonDoes) {
    show_control(ControlType::edit, "Name");
    controls.nodes[0].has_focus = true;
    // Plays the program that takes the text, so that reading the field afterwards finds "Ann" and
    // the reply can tell it.
    input.pressed = [&] { controls.nodes[0].value = "Ann"; };
    EXPECT_EQ(result("set_value", {{"name", "name"}, {"text", "Ann"}}),
              "edit \"Name\": value set (now \"Ann\").");
    EXPECT_THAT(input.done,
                ElementsAre("move 110,205", "left 1", "press 1 keys", "press 2 keys", "type Ann"));
    // Out of sight, the field is set through its program without mouse or keys. Without has_value
    // this way is closed too, and an error is all that remains.
    controls.nodes[0].offscreen = true;
    EXPECT_THAT(result("set_value", {{"name", "name"}, {"text", "Ann"}}), HasSubstr("value set"));
    EXPECT_THAT(controls.done, ElementsAre("set Name")) << "nobody can click it";
    controls.nodes[0].has_value = false;
    EXPECT_EQ(result("set_value", {{"name", "name"}, {"text", "Ann"}}),
              "error: the element is out of sight, and its program doesn't bring it into view");

    input.done.clear();
    // Back in view but disabled: the click would leave the focus where it was, so the tool has to
    // give up before it sends anything.
    controls.nodes[0].offscreen = controls.nodes[0].enabled = false;
    EXPECT_EQ(result("set_value", {{"name", "name"}, {"text", "Ann"}}),
              "error: set value failed: the element is disabled");
    EXPECT_THAT(input.done, IsEmpty()) << "the text would replace that of the field with the focus";
}

} // namespace
} // namespace zizo
