/*
 * Drives the shell, its pages and its windows on a virtual desktop and checks them by what pages
 * tell, by X properties, by the desktop's list of windows and by processes. Where pages say
 * "ready", a test takes one such text for each page before it goes on, as a leftover would be read
 * as a later answer. The desktop reacts late, so its state is mostly polled with eventually().
 * xdotool, xrandr and xterm play the user, the screen and another program, and must be installed.
 */
#include "base/files.h"
#include "base/process.h"
#include "overlay/window_order.h"
#include "platform/desktop_windows.h"
#include "shell/granted_commands.h"
#include "shell/shell_in_a_test.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <xcb/shape.h>

#include <array>
#include <csignal>

namespace zizo {
namespace {

using testing::HasSubstr;

TEST(Pages, HearWhatHappenedWhileTheyWereLoadedAndThenEverythingInOrder) {
    // The page begins to listen only at its load event, while the body may emit long before that.
    // Numbers sent too early have to be kept and delivered ahead of later ones.
    const char* listens_late = "addEventListener('load', () => shell.listen('count', tell))";
    in_own_process({{"main", listens_late}}, [](Shell& shell, Told& told) {
        std::string heard_natively;
        shell.listen("count", [&](std::string_view payload) { heard_natively += payload; });
        for (int number = 0; number < 100; ++number)
            shell.emit("count", number);
        for (int number = 0; number < 100; ++number)
            EXPECT_EQ(told.next(), std::to_string(number));
        // The native listener joins the numbers without gaps, so the last two, 98 and 99, end the
        // text as 9899.
        EXPECT_THAT(heard_natively, testing::EndsWith("9899"));
    });
}

TEST(Pages, HoldUpAStreamUntilTheyTookItButNotForEver) {
    const char* counts = "let taken = 0;"
                         "shell.listen('piece', () => ++taken).then(() => tell('ready'));"
                         "shell.listen('how many', () => tell(taken));"
                         "shell.listen('hang', () => { for (;;); })";
    in_own_process({{"main", counts}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        // Each piece is sent after the wait for the one before it. The count is asked for last and
        // must be 50, so none was dropped or overtaken by the question.
        for (int number = 0; number < 50; ++number)
            shell.emit_json_and_wait("piece", "null");
        shell.emit("how many", nullptr);
        EXPECT_EQ(told.next(), "50");
        // From here on the page loops for ever and can take nothing more. This wait has to give
        // up, and so do the thousand after it; if each used up a long limit of its own, the test
        // would hardly end.
        shell.emit_json_and_wait("hang", "null");
        for (int number = 0; number < 1000; ++number)
            shell.emit_json_and_wait("piece", "null");
    });
}

TEST(Pages, GetAnswersFailuresAndNumbersAsTheyStand) {
    // The four calls are refused or answered by different parts: the test's own hook knows no
    // "nothing", the grants refuse the exit, the opener refuses a file link, and the version comes
    // from the shell's options.
    const char* calls = "const failure = call => call.catch(sentence => tell(sentence));"
                        "tell([9007199254740991, 1.5, 'é\\n\\u2028\"']);"
                        "failure(shell.invoke('nothing'));"
                        "failure(shell.invoke('plugin:process|exit'));"
                        "failure(shell.invoke('plugin:opener|open_url', { url: 'file:///etc/passwd' }));"
                        "shell.invoke('plugin:app|version').then(tell);";
    in_own_process({{"main", calls}}, [](Shell&, Told& told) {
        // 9007199254740991 is the largest whole number that JavaScript counts exactly, and it must
        // not turn into a rounded or exponential form. The line break and the quote come back
        // escaped, é and U+2028 as themselves.
        EXPECT_EQ(told.next(), "[9007199254740991,1.5,\"é\\n\u2028\\\"\"]");
        std::string all;
        // The answers may come in any order, so all four are gathered before they are searched.
        for (int answer = 0; answer < 4; ++answer)
            all += told.next() + '\n';
        EXPECT_THAT(all, HasSubstr("\"No such command.\""));
        EXPECT_THAT(all, HasSubstr("Pages may not use the command"));
        EXPECT_THAT(all, HasSubstr("This link cannot be opened: file:///etc/passwd"));
        EXPECT_THAT(all, HasSubstr("\"1.2.3\""));
    });
}

TEST(Pages, StayWhereTheyAreAndLoadNothingForeign) {
    // Each picture is awaited before the next, so the results come in the order of these lines.
    // The page then tries to leave for a local file and tells its address 100 ms later.
    const char* tries = "const picture = address => new Promise(done => { const image = new Image();"
                        " image.onload = () => done('shown'); image.onerror = () => done('refused');"
                        " image.src = address; });"
                        "addEventListener('load', async () => {"
                        " tell(await picture(shell.assetUrl(PICTURE)));"
                        " tell(await picture(shell.assetUrl('/dev/zero')));"
                        " tell(await picture('http://127.0.0.1:1/'));"
                        " tell(await picture('/not there.png'));"
                        " location.href = 'file:///etc/passwd'; setTimeout(() => tell(location.href), 100);"
                        "});";
    const TestFolder folder;
    // A space, #, ?, % and é have a meaning in addresses or need escaping there, so the picture is
    // shown only if assetUrl() encodes the path and the shell decodes it again.
    const auto path = folder / "a #?% é.svg";
    ASSERT_TRUE(replace_file(path, "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>"));
    // Written as JSON, the path becomes a valid JavaScript string, whatever characters it has.
    const std::string script = "const PICTURE = " + write_json(Json(path.string())) + ";" + tries;
    in_own_process({{"main", script}}, [](Shell&, Told& told) {
        EXPECT_EQ(told.next(), "\"shown\"");
        // Refused in turn are a device that is no picture and would never end, a foreign address,
        // and a page file that does not exist. Then the address must still be that of the page.
        EXPECT_EQ(told.next(), "\"refused\"");
        EXPECT_EQ(told.next(), "\"refused\"");
        EXPECT_EQ(told.next(), "\"refused\"");
        EXPECT_EQ(told.next(), "\"zizo://app/main.html\"");
    });
}

// The processes that the web engine runs pages in. How far below us they stand depends on its sandbox.
std::vector<pid_t> page_processes() {
    // Reads the process number and its parent's from each stat file, skipping the name in brackets
    // and the state letter. Skipped fields do not count, so a full match gives 2. Entries of /proc
    // that have no such file are passed over.
    const auto children = [](pid_t parent) {
        std::vector<pid_t> found;
        for (const auto& entry : fs::directory_iterator("/proc")) {
            const auto stat = read_file(entry.path() / "stat");
            int process = 0, its_parent = 0;
            if (stat && std::sscanf(stat->c_str(), "%d (%*[^)]) %*c %d", &process, &its_parent) == 2 &&
                its_parent == parent)
                found.push_back(process);
        }
        return found;
    };
    std::vector<pid_t> found = children(getpid());
    // The list grows while it is walked: children are added at the end and are visited in their
    // turn, until no descendant is left. An index stays valid when the vector moves its memory; an
    // iterator would not.
    for (std::size_t at = 0; at < found.size(); ++at)
        std::ranges::copy(children(found[at]), std::back_inserter(found));
    // Keeps the processes whose command line marks them as renderers. One that has ended meanwhile
    // reads as empty and drops out.
    std::erase_if(found, [](pid_t process) {
        return !read_file(fs::path("/proc") / std::to_string(process) / "cmdline")
                    .value_or("")
                    .contains("--type=renderer");
    });
    return found;
}

TEST(Pages, AreLoadedAgainWhenTheirProcessDies) {
    const char* listens = "shell.listen('again', tell).then(() => tell('ready'))";
    in_own_process({{"main", listens}, {"overlay", listens}}, [](Shell& shell, Told& told) {
        // The first round takes the two first loads and then kills the page processes. The second
        // round gets its two texts only if both pages were loaded again and their scripts ran
        // anew.
        for (int time = 0; time < 2; ++time) {
            EXPECT_EQ(told.next(), "\"ready\"");
            EXPECT_EQ(told.next(), "\"ready\"");
            if (time == 0)
                for (const pid_t process : page_processes())
                    kill(process, SIGKILL);
        }
        // The listener died with the old page, so this arrives only if the new page's listener was
        // registered in its place.
        shell.emit_to("overlay", "again", 1);
        EXPECT_EQ(told.next(), "1");
    });
}

TEST(Pages, MayUseExactlyTheGrantedCommands) {
    // A fixed count, so that a command cannot be granted or withdrawn without a change here as
    // well.
    EXPECT_EQ(granted_commands().size(), 136u);
    for (const char* command :
         {"plugin:window|set_position", "plugin:global-shortcut|register", "plugin:event|emit"})
        EXPECT_TRUE(is_granted(command)) << command;
    // Besides real commands that are not granted, these are broken forms: no command after the
    // plugin, no "plugin:" in front, and both names empty.
    for (const char* command : {"plugin:dialog|message", "plugin:process|exit", "plugin:opener|open_path",
                                "plugin:window|set_title", "plugin:window", "window|hide", "plugin:|"})
        EXPECT_FALSE(is_granted(command)) << command;
}

TEST(Program, EndsInOrderWhenItIsKilled) {
    in_own_process({{"main", "tell('ready')"}}, [](Shell&, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        // The signal goes to the child process that runs the shell. The end hook must still be
        // called, and the process must then leave with 0, which in_own_process() checks.
        kill(getpid(), SIGTERM);
        EXPECT_EQ(told.next(), "end");
    });
}

// Tests of this class run twice, with a window manager and without one, since moving and resizing
// must work in both cases.
class Windows : public testing::TestWithParam<VirtualDesktop::Manager> {};
INSTANTIATE_TEST_SUITE_P(With, Windows,
                         testing::Values(VirtualDesktop::Manager::openbox, VirtualDesktop::Manager::none),
                         [](const auto& manager) {
                             // GoogleTest allows only letters, digits and underscores in these
                             // names.
                             return manager.param == VirtualDesktop::Manager::none ? "NoWindowManager"
                                                                                   : "Openbox";
                         });

TEST_P(Windows, GoWhereTheProgramPutsThemAndWhereTheUserDragsThem) {
    const char* drags = "addEventListener('pointerdown', () => shell.invoke('plugin:window|start_dragging'));"
                        "tell('ready')";
    const auto test = [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        // A page is loaded and runs its script while its window is still hidden; the window
        // appears only when it is shown.
        EXPECT_FALSE(shell.state("main")->visible);
        shell.resize("main", 54, 54); // below what the user may choose
        shell.move("main", {300, 200});
        shell.show("main", OwnWindows::Activate::no);
        shell.settle();
        const auto stands_at = [&](Rect place) { return shell.state("main")->frame == place; };
        EXPECT_TRUE(eventually([&] { return stands_at({300, 200, 54, 54}); }));
        EXPECT_TRUE(shell.state("main")->visible);

        // The pointer grips the window 20 pixels inside its corner at 300,200. It moves from
        // 320,220 to 420,320, so the window should go 100 each way, to 400,300. The short first
        // step and the pauses let the drag begin before the long step.
        const auto moved =
            run_process({.arguments = {"xdotool",   "mousemove", "320",     "220",       "sleep",     "0.5",
                                       "mousedown", "1",         "sleep",   "0.5",       "mousemove", "330",
                                       "230",       "sleep",     "0.2",     "mousemove", "420",       "320",
                                       "sleep",     "0.2",       "mouseup", "1"}});
        ASSERT_TRUE(moved && moved->succeeded());
        EXPECT_TRUE(eventually([&] { return stands_at({400, 300, 54, 54}); }));
        // Places on the way may be told as well, so texts are read until the final one. The
        // program's own move to 300,200 must not be among them, as only the user's moves are
        // reported. If nothing more comes, the loop ends after one wait.
        std::string last;
        while (last != "main moved to 400,300" && last != "nothing was told")
            EXPECT_NE(last = told.next(), "main moved to 300,200"); // that was the program
        EXPECT_EQ(last, "main moved to 400,300");
    };
    in_own_process({{"main", drags}}, test, GetParam());
}

TEST_P(Windows, AreMadeLargerByTheirEdgesWithinLimits) {
    const char* grows = "addEventListener('pointerdown', () =>"
                        " shell.invoke('plugin:window|start_resize_dragging', { value: 'SouthEast' }));"
                        "tell('ready')";
    const auto test = [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        shell.move("main", {300, 200});
        shell.show("main", OwnWindows::Activate::yes);
        const auto stands_at = [&](Rect place) { return shell.state("main")->frame == place; };
        EXPECT_TRUE(eventually([&] { return stands_at({300, 200, 400, 300}); }));
        // The window covers 300,200 to 700,500, so the pointer grips it 10 pixels inside its lower
        // right corner.
        const auto drag = [](const char* x, const char* y) {
            return run_process(
                {.arguments = {"xdotool",   "mousemove", "690",     "490",       "sleep",     "0.5",
                               "mousedown", "1",         "sleep",   "0.5",       "mousemove", "680",
                               "480",       "sleep",     "0.2",     "mousemove", x,           y,
                               "sleep",     "0.2",       "mouseup", "1"}});
        };
        // From 690,490 to 310,210 is 380 to the left and 280 up, which would leave 20 by 20. The
        // window must stop at the 200 by 100 that the options set, with its upper left corner in
        // place.
        ASSERT_TRUE(drag("310", "210"));
        EXPECT_TRUE(eventually([&] { return stands_at({300, 200, 200, 100}); }));
    };
    in_own_process({{"main", grows}}, test, GetParam());
}

TEST(WindowsOnADesktop, TakeTheKeyboardAndAPlaceInTheTaskbarOnlyWhenTheyShall) {
    const char* ready = "tell('ready')";
    in_own_process({{"main", ready}, {"overlay", ready}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        EXPECT_EQ(told.next(), "\"ready\"");
        const auto focused = [&](const char* window) {
            return [&, window] { return shell.state(window)->focused; };
        };
        // One connection serves all the questions. It is held by a shared pointer so that the
        // lambda, whose own members are const, can still use it. Up to 32 states are read.
        const auto in_taskbar = [&, x = std::make_shared<XConnection>()](const char* window) {
            const auto question = xcb_get_property(*x, 0, xcb_window_t(shell.state(window)->id),
                                                   x->atom("_NET_WM_STATE"), XCB_ATOM_ATOM, 0, 32);
            const auto states =
                numbers_of(Reply<xcb_get_property_reply_t>(xcb_get_property_reply(*x, question, nullptr)));
            // The desktop marks the windows that are left out, so a window without this state, or
            // without the property at all, counts as being in the taskbar.
            return !std::ranges::count(states, x->atom("_NET_WM_STATE_SKIP_TASKBAR"));
        };
        shell.show("main", OwnWindows::Activate::yes);
        EXPECT_TRUE(eventually(focused("main")));
        shell.show("overlay", OwnWindows::Activate::no);
        EXPECT_TRUE(eventually([&] { return shell.state("overlay")->visible; }));
        EXPECT_FALSE(in_taskbar("overlay"));
        EXPECT_TRUE(in_taskbar("main"));
        // Showing the overlay must not have taken the keyboard; that it is visible was awaited
        // first, so the question is not put too early.
        EXPECT_TRUE(shell.state("main")->focused);

        shell.focus("overlay");
        EXPECT_TRUE(eventually(focused("overlay")));
        shell.set_in_taskbar("main", false);
        EXPECT_TRUE(eventually([&] { return !in_taskbar("main"); }));
        // The wish for a place in the taskbar is changed while the window is hidden and has to
        // hold when it is shown again.
        shell.hide("main");
        shell.set_in_taskbar("main", true);
        shell.show("main", OwnWindows::Activate::yes);
        EXPECT_TRUE(eventually([&] { return in_taskbar("main"); }));
    });
}

// Another program beside ours, whose window has the keyboard and lies where ours opens.
class AnEditor {
public:
    // Members are initialised before this body runs, so the program has been started by now. The
    // wait lasts until its window is there and has the keyboard, so a test can go on from that
    // state at once.
    explicit AnEditor(DesktopWindows& windows) : windows_(windows) {
        EXPECT_TRUE(program_);
        EXPECT_TRUE(eventually([&] { return window() != 0 && windows.foreground() == window(); }));
    }
    // Finds the window anew by its title on each call and gives 0 while there is none. The
    // constructor therefore asks for more than 0: otherwise no window and no foreground could pass
    // as equal.
    WindowId window() {
        const auto all = windows_.list();
        const auto found = std::ranges::find(all, "Editor", &DesktopWindow::title);
        return found == all.end() ? 0 : found->id;
    }

private:
    DesktopWindows& windows_;
    // The terminal runs cat, which waits for input, so the window stays open by itself.
    Result<ChildProcess> program_ = ChildProcess::start(
        VirtualDesktop::dies_with_us({"xterm", "-T", "Editor", "-geometry", "60x15+780+420", "-e", "cat"}),
        {});
};

TEST(WindowsOnADesktop, ComeToTheUserWithoutHisKeyboardAndTakeItWhenHeAsks) {
    // The page says "ready" only once its listener is registered, so the later request to minimise
    // finds it.
    const char* ready = "shell.listen('minimize', () => shell.invoke('plugin:window|minimize'))"
                        ".then(() => tell('ready'))";
    in_own_process({{"main", ready}, {"shield", ready}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        EXPECT_EQ(told.next(), "\"ready\"");
        const auto windows = desktop_windows();
        shell.show("shield", OwnWindows::Activate::no);
        shell.bring_up("main");
        EXPECT_TRUE(eventually([&] { return shell.state("main")->focused; }));
        // For window 0 this asks the root window for the current workspace, otherwise for the one
        // the window is on. EWMH marks a window on all workspaces by 0xFFFFFFFF, which becomes -1
        // here, as does a missing property.
        const auto workspace = [&, x = std::make_shared<XConnection>()](WindowId window) {
            const auto asked = xcb_get_property(*x, 0, window ? xcb_window_t(window) : x->root(),
                                                x->atom(window ? "_NET_WM_DESKTOP" : "_NET_CURRENT_DESKTOP"),
                                                XCB_ATOM_CARDINAL, 0, 1);
            const auto value =
                numbers_of(Reply<xcb_get_property_reply_t>(xcb_get_property_reply(*x, asked, nullptr)));
            return value.empty() ? -1 : int(value.front());
        };
        // The third number of WM_HINTS is the state a window wants to begin in, and 3 stands for
        // minimised. Left behind, it could make a window manager minimise the window when it is
        // shown next.
        const auto would_begin_minimized = [x = std::make_shared<XConnection>()](WindowId window) {
            const auto asked =
                xcb_get_property(*x, 0, xcb_window_t(window), XCB_ATOM_WM_HINTS, XCB_ATOM_WM_HINTS, 0, 9);
            const auto hints =
                numbers_of(Reply<xcb_get_property_reply_t>(xcb_get_property_reply(*x, asked, nullptr)));
            return hints.size() > 2 && hints[2] == 3; // ICCCM 4.1.2.4
        };
        // The shell's own view and the desktop's must agree that the window is not minimised, and
        // it must be on the workspace the user is on now.
        const auto is_here = [&] {
            const OwnWindow main = *shell.state("main");
            return main.visible && !main.minimized && !windows->describe(main.id).minimized &&
                   workspace(main.id) == workspace(0);
        };
        const auto xdotool = [](std::string what, std::string argument) {
            EXPECT_TRUE(run_process({.arguments = {"xdotool", what, argument}}));
        };
        // The first two minimise the window from outside and from its page. The third moves the
        // user to another workspace and leaves the window behind, so that it has to follow.
        const std::pair<const char*, std::function<void()>> ways_to_leave[] = {
            {"minimised by the desktop",
             [&] { xdotool("windowminimize", std::to_string(shell.state("main")->id)); }},
            {"minimised by its own button", [&] { shell.emit_to("main", "minimize", nullptr); }},
            {"on another workspace", [&] { xdotool("set_desktop", "1"); }}};
        for (const auto& [way, leave] : ways_to_leave) {
            leave();
            EXPECT_TRUE(eventually([&] { return !is_here(); })) << way;
            // A new editor in each round takes the keyboard after the window has gone. Showing
            // without activation must bring the window back and leave the keyboard with the
            // editor; only focus() may take it.
            AnEditor editor(*windows);
            shell.show("main", OwnWindows::Activate::no);
            EXPECT_TRUE(eventually(is_here)) << way;
            EXPECT_FALSE(would_begin_minimized(shell.state("main")->id)) << way << ": KWin would do it";
            EXPECT_EQ(windows->foreground(), editor.window()) << way;
            shell.focus("main");
            EXPECT_TRUE(eventually([&] { return shell.state("main")->focused; })) << way;
        }
        EXPECT_EQ(workspace(shell.state("shield")->id), -1) << "on every one";
    });
}

TEST(WindowsOnADesktop, ComeBackThoughTheirPartOfTheScreenHasGone) {
    in_own_process({{"main", "tell('ready')"}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        const auto x = [&] { return shell.state("main")->frame.x; };
        // The window is 400 wide, so at 950 it reaches to 1350, well past the 1000 that the screen
        // will have left.
        shell.move("main", {950, 300});
        shell.show("main", OwnWindows::Activate::yes);
        EXPECT_TRUE(eventually([&] { return x() == 950; }));
        shell.hide("main");
        // Defines a mode of 1000 by 700, allows it for the output and switches to it. Each step
        // needs the one before.
        for (const std::vector<std::string>& change :
             std::vector<std::vector<std::string>>{{"xrandr", "--newmode", "small", "63.5", "1000", "1072",
                                                    "1176", "1328", "700", "771", "775", "798"},
                                                   {"xrandr", "--addmode", "screen", "small"},
                                                   {"xrandr", "--output", "screen", "--mode", "small"}})
            ASSERT_TRUE(run_process({.arguments = change})->succeeded());
        EXPECT_TRUE(eventually([&] {
            // Where a window may stand is checked when it is shown, so one try made before the
            // change is known would prove nothing. Each round hides and shows it again, until its
            // right edge is within 1000, which means x is at most 600.
            shell.hide("main"); // until Qt has heard of it
            shell.show("main", OwnWindows::Activate::yes);
            shell.settle();
            return x() + 400 <= 1000;
        })) << x();
    });
}

// Compares the whole list, front window first, so a missing or an additional window counts as the
// wrong order too.
bool comes_into_order(DesktopWindows& windows, const std::vector<std::string>& titles) {
    return eventually([&] {
        std::vector<std::string> now;
        for (const DesktopWindow& window : windows.list())
            now.push_back(window.title);
        return now == titles;
    });
}

TEST(WindowsOnADesktop, AreInAnOrderInWhichNoneIsLost) {
    const char* ready = "tell('ready')";
    in_own_process({{"main", ready}, {"shield", ready}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        EXPECT_EQ(told.next(), "\"ready\"");
        const auto windows = desktop_windows();
        const auto activity = desktop_user_activity();
        const auto screen = desktop_screen();
        const RunRegistries runs;
        const InputLease input{runs};
        WindowOrder order({shell, *windows, *activity, *screen}, input);
        // The thread is declared last, so it is stopped and joined before the order it keeps, and
        // all that the order refers to, is destroyed.
        const std::jthread keeps([&](std::stop_token stop) { order.keep(std::move(stop)); });

        const auto order_is = [&](const std::vector<std::string>& titles) {
            return comes_into_order(*windows, titles);
        };
        shell.show("shield", OwnWindows::Activate::no);
        shell.bring_up("main");
        // The shield stays in front although main was brought up after it.
        EXPECT_TRUE(order_is({"shield", "main"}));
        AnEditor editor(*windows);
        // run_shell() makes main stay on top, yet a program the user opens has to come before it.
        // The shield alone keeps its place.
        EXPECT_TRUE(order_is({"shield", "Editor", "main"}));
        shell.bring_up("main");
        EXPECT_TRUE(order_is({"shield", "main", "Editor"}));
        // WindowOrder is given the user's activity, so a key is pressed before the editor is
        // activated from here.
        EXPECT_TRUE(run_process({{"xdotool", "key", "Shift_L"}})->succeeded()); // as a user turns to it
        EXPECT_TRUE(windows->activate(editor.window()));
        EXPECT_TRUE(order_is({"shield", "Editor", "main"}));
    });
}

TEST(WindowsOnADesktop, MayLieAmongTheOthersAndStillComeForward) {
    in_own_process({{"plain", "tell('ready')"}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        const auto windows = desktop_windows();
        // "plain" is the one label whose window does not stay on top, so other programs may cover
        // it.
        shell.bring_up("plain");
        EXPECT_TRUE(eventually([&] { return shell.state("plain")->focused; }));
        AnEditor editor(*windows);
        EXPECT_TRUE(comes_into_order(*windows, {"Editor", "plain"}));
        // Coming forward and taking the keyboard are separate: the window goes above the editor,
        // which keeps the foreground until bring_up() below.
        shell.show("plain", OwnWindows::Activate::no);
        EXPECT_TRUE(comes_into_order(*windows, {"plain", "Editor"}));
        EXPECT_EQ(windows->foreground(), editor.window());
        shell.bring_up("plain");
        // A request still on its way could raise the window again after the editor is activated
        // below and spoil the last order.
        shell.settle(); // all that it asks of the desktop has been asked
        EXPECT_TRUE(eventually([&] { return windows->foreground() == shell.state("plain")->id; }));
        EXPECT_TRUE(windows->activate(editor.window()));
        EXPECT_TRUE(comes_into_order(*windows, {"Editor", "plain"}));
    });
}

TEST(WindowsOnADesktop, LeaveToOthersWhatLiesOutsideOfTheirPanels) {
    in_own_process({{"overlay", "tell('ready')"}}, [](Shell& shell, Told& told) {
        EXPECT_EQ(told.next(), "\"ready\"");
        const std::array panels = {OwnWindows::Panel{{10, 20, 100, 40}, 20},
                                   OwnWindows::Panel{{50, 100, 30, 30}, 0}};
        // Gives the smallest rectangle around the window's shape, as the X server knows it. Gaps
        // between panels do not show in it.
        const auto shape = [&, x = std::make_shared<XConnection>()] {
            const auto question = xcb_shape_query_extents(*x, xcb_window_t(shell.state("overlay")->id));
            const Reply<xcb_shape_query_extents_reply_t> extents(
                xcb_shape_query_extents_reply(*x, question, nullptr));
            return Rect{extents->bounding_shape_extents_x, extents->bounding_shape_extents_y,
                        extents->bounding_shape_extents_width, extents->bounding_shape_extents_height};
        };
        shell.show("overlay");
        shell.set_shape("overlay", panels);
        shell.settle();
        // The panels span x from 10 to 110 and y from 20 to 130, the second one ending lowest:
        // together 100 wide and 110 high.
        EXPECT_EQ(shape(), (Rect{10, 20, 100, 110}));
        // No panels means no limit: the whole 400 by 300 window has its shape back, and not an
        // empty one.
        shell.set_shape("overlay", {});
        shell.settle();
        EXPECT_EQ(shape(), (Rect{0, 0, 400, 300}));
    });
}

} // namespace
} // namespace zizo
