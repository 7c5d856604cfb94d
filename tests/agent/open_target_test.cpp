/*
 * Runs the open_url and open_app tools with openers supplied by the tests, so that nothing is
 * really started. The first test records what reaches an opener and compares it, together with the
 * tool's answer, for a table of targets. The others let the opener change a pretended list of
 * windows and check which window the run then takes for the one it has opened: a new one, one with
 * a changed title, or one whose process began at the right time.
 */
#include "agent/tools/desktop/open_target.h"
#include "base/files.h"
#include "base/text.h"
#include "support/agent_at_work.h"
#include "support/tool_calls.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(OpenTools, OpenAddressesFilesAndApplicationsButNoCommands) {
    const TestHome home;
    const std::string letter = (home / "letter.odt").string();
    ASSERT_TRUE(replace_file(letter, "Dear Ann"));
    const std::string invoice = (home / "invoice.pdf.desktop").string();
    ASSERT_TRUE(replace_file(invoice, "[Desktop Entry]"));
    // Both openers write here through their reference capture, so an empty string means that
    // neither of them has accepted anything.
    std::string opened;
    ToolCalls run;
    HurriedClock clock;
    PretendedWindows windows;
    add_open_tools(run.tools,
                   {.open = [&](const std::string& what, std::stop_token) -> Result<Opened> {
                        opened = what;
                        return what.ends_with(".desktop") ? Opened::as_text : Opened::as_meant;
                    },
                    .open_with = [&](const std::string& name, const std::string& what) -> Result<> {
                        // Only these two applications exist. That makes the tool split "firefox
                        // localhost:3000" into a name and an argument, while "Text Editor" has to
                        // be found as one name in spite of its space.
                        if (name != "firefox" && name != "Text Editor")
                            return fail("no application of this name is installed");
                        opened = name + " <- " + what;
                        return {};
                    }},
                   windows, clock);
    const std::string no_network =
                          "error: network (UNC) paths are not opened automatically - open the folder "
                          "yourself or use a local path",
                      no_such_address =
                          "error: only http(s), file and mailto URLs can be opened (got \"{}:\"). "
                          "Pass an exact https:// URL.",
                      odd =
                          "error: the target contains control characters or is too long - pass an exact URL, "
                          "path or app name",
                      no_command =
                          "error: \"{}\" is neither an existing path nor a plain app name. Pass an app "
                          "name (notepad, code, chrome), an absolute path, or an https:// URL - never a "
                          "shell command.";
    const auto with = [](std::string text, std::string_view value) { return replace_all(text, "{}", value); };
    // A case that leaves out opened expects a refusal before anything is opened.
    struct Case {
        const char* tool;
        std::string target, answer, opened = "";
    };
    // Spaces around a target are trimmed, but its case is kept. The tilde leads to the test's own
    // home folder. An argument for an application must be a file or a web address, so an option
    // such as --profile=/tmp is refused although firefox exists. The long address has 8 + 2041 =
    // 2049 characters, which is too many.
    const Case cases[] = {
        {"open_url", " https://Example.org ", "Opened https://Example.org.", "https://Example.org"},
        {"open_url", "example.org", with(no_such_address, "example.org")},
        {"open_url", "javascript:alert(1)", with(no_such_address, "javascript")},
        {"open_app", "MAILTO:ann@example.org", "Opened MAILTO:ann@example.org.", "MAILTO:ann@example.org"},
        {"open_app", "~/letter.odt", "Opened " + letter + ".", letter},
        {"open_app", invoice,
         invoice + " is code that would run, and no document. So it was not started, but is shown as text.",
         invoice},
        {"open_app", "firefox", "Opened firefox.", "firefox <- "},
        {"open_app", "Text Editor", "Opened Text Editor.", "Text Editor <- "},
        {"open_app", "firefox " + letter, "Opened firefox " + letter + ".", "firefox <- " + letter},
        {"open_app", "firefox localhost:3000", "Opened firefox localhost:3000.", "firefox <- localhost:3000"},
        {"open_app", "firefox --profile=/tmp",
         "error: could not open firefox --profile=/tmp: --profile=/tmp is neither a file nor a web address"},
        {"open_app", "nothing", "error: could not open nothing: no application of this name is installed"},
        {"open_app", "/bin/rm -rf x", with(no_command, "/bin/rm -rf x")},
        {"open_app", "//server/share", no_network},
        {"open_app", "\\\\server\\share", no_network},
        {"open_url", "file://server/share", no_network},
        {"open_app", "fire\tfox", odd},
        {"open_url", "https://" + std::string(2041, 'a'), odd},
        {"open_app", "  ", "error: nothing to open"},
    };
    for (const Case& each : cases) {
        // The string outlives a case, so without this a refused target would seem to have opened
        // what the case before it did.
        opened.clear();
        // The two tools name their one argument differently.
        const char* argument = std::string_view(each.tool) == "open_url" ? "url" : "target";
        EXPECT_EQ(run.call(each.tool, {{argument, each.target}}).text, each.answer);
        EXPECT_EQ(opened, each.opened) << each.target;
    }
}

TEST(OpenTools, BringWhatOpensBeforeOurOwnWindow) {
    HurriedClock clock;
    PretendedWindows windows;
    windows.windows = {{.id = 1, .title = "Zuze Vuvurar", .ours = true}, {.id = 2, .title = "Film"}};
    ToolCalls run;
    // The opener stands in for the desktop: it adds the window that a browser would bring up, and
    // the tool has to find it by comparing the windows.
    const auto open = [&](const std::string&, std::stop_token) -> Result<Opened> {
        windows.windows.push_back({.id = 3, .title = "Weather"});
        return Opened::as_meant;
    };
    add_open_tools(run.tools, {open, {}}, windows, clock);
    run.call("open_url", {{"url", "https://example.org"}});
    EXPECT_EQ(windows.foreground(), 3u);

    // Puts another window first in the list, so the run has to remember window 3 and cannot just
    // take the first one.
    std::ranges::rotate(windows.windows, windows.windows.begin() + 1);
    EXPECT_TRUE(AgentWindow(windows, run.desktop).come_to_front());
    EXPECT_EQ(windows.foreground(), 3u) << "the agent works there from now on";

    windows.windows = {{.id = 1, .title = "Zuze Vuvurar", .ours = true},
                       {.id = 2, .title = "Film 0:01", .program = "vlc"},
                       {.id = 3, .title = "Weather", .program = "firefox"}};
    // A second ToolCalls has a desktop of its own, so it knows nothing of the window that the
    // first run opened.
    ToolCalls next_run;
    const auto open_tab = [&](const std::string&, std::stop_token) -> Result<Opened> {
        // No window is added this time, and two titles change at once. The film merely counts on,
        // and although it stands first in the list, the browser's window must be taken for the
        // address.
        windows.windows[1].title = "Film 0:02";
        windows.windows[2].title = "News";
        return Opened::as_meant;
    };
    add_open_tools(next_run.tools, {open_tab, {}}, windows, clock);
    next_run.call("open_url", {{"url", "https://example.org"}});
    EXPECT_EQ(windows.foreground(), 3u) << "a new tab in a window that was there";
}

TEST(OpenTools, FindTheNextTextOfTheirEditorInATabOfIt) {
    HurriedClock clock;
    PretendedWindows windows;
    windows.windows = {{.id = 2, .title = "Untitled 1 - Mousepad", .program = "mousepad"}};
    ToolCalls run;
    const auto open = [&](const std::string&, const std::string&) -> Result<> {
        // Each call changes the title, so the three calls below differ only in the program asked
        // for and in whether the window already belongs to the run.
        windows.windows[0].title += "1";
        return {};
    };
    add_open_tools(run.tools, {{}, open}, windows, clock);
    const auto finds = [&](const char* program) {
        return !run.call("open_app", {{"target", program}}).still_waiting;
    };
    EXPECT_FALSE(finds("mousepad")) << "it is the user's, and changes its title by itself";
    // From here on the window counts as one that this run has opened. Its changed title is then
    // accepted for Mousepad, whatever the case of the name, but still not for writer.
    AgentWindow(windows, run.desktop).note_opened(windows.windows[0]);
    EXPECT_FALSE(finds("writer"));
    EXPECT_TRUE(finds("Mousepad"));
}

// His diary takes its time, and comes up while the run waits for its letter.
TEST(OpenTools, TakeNothingForWhatTheyHaveOpenedThatTheUserHasStartedBefore) {
    HurriedClock clock;
    PretendedWindows windows;
    windows.windows = {{.id = 1, .title = "Zuze Vuvurar", .ours = true}};
    // Process 30 began a second before the run opens anything, although its window appears only
    // later.
    windows.starts[30] = {std::chrono::steady_clock::now() - 1s, false};
    ToolCalls run;
    const auto open = [&](const std::string&, const std::string&) -> Result<> {
        windows.starts[40] = {std::chrono::steady_clock::now(), true};
        // Both windows are new, and the diary even stands first. What tells them apart is the
        // entry of their process in starts, so the letter must win.
        windows.windows.insert(windows.windows.begin(), {.id = 3, .title = "Diary", .process = 30});
        windows.windows.push_back({.id = 4, .title = "Letter", .process = 40});
        return {};
    };
    add_open_tools(run.tools, {{}, open}, windows, clock);
    run.call("open_app", {{"target", "writer"}});
    EXPECT_EQ(windows.foreground(), 4u);
}

} // namespace
} // namespace zizo
