/*
 * Runs a shell with small scripted pages on a virtual desktop in a child process, while the test's
 * body drives it from a second thread. in_own_process() starts the child, which calls run_shell();
 * there the pages and the shell's hooks put texts into Told, and the body takes them out in order.
 * When the body returns, the shell is told to quit, and its exit code and any failed expectations
 * become the exit status that the parent checks.
 */
#pragma once

#include "shell/shell.h"
#include "support/test_folder.h"
#include "support/virtual_desktop.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

namespace zizo {

// What pages say to a test, by `shell.invoke("tell", { what })`.
class Told {
public:
    void add(std::string what) {
        std::lock_guard held(lock_);
        told_.push_back(std::move(what));
        changed_.notify_all();
    }
    // Takes the oldest text, or waits up to 30 seconds for one. Running out of time gives a plain
    // sentence that matches no expected text, so the test fails readably, and loops can stop at
    // it.
    std::string next() { // as JSON text
        std::unique_lock held(lock_);
        if (!changed_.wait_for(held, 30s, [&] { return !told_.empty(); })) return "nothing was told";
        std::string first = std::move(told_.front());
        told_.pop_front();
        return first;
    }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<std::string> told_;
};

// Runs a test against the real window shell, whose pages have these scripts. The web engine starts only once
// in a process, so each test has one of its own: TEST(...) { in_own_process({{"main", "..."}}, [](Shell&,
// Told&) {...}); }
using Scripts = std::map<std::string, std::string, std::less<>>; // by window
using ShellTest = std::function<void(Shell&, Told&)>;

inline int run_shell(const Scripts& scripts, const ShellTest& test, VirtualDesktop::Manager manager) {
    // The desktop comes first so that it is there before the shell is created and goes after it.
    const VirtualDesktop desktop(manager);
    const TestFolder folder;
    Told told;

    Shell::Options options{.version = "1.2.3", .data_folder = folder.path()};
    // The shell is given views into these strings, so the map must outlive it and must not change
    // once it runs.
    std::map<std::string, std::string, std::less<>> files;
    for (const auto& [window, script] : scripts) {
        // The label decides how a window behaves: "shield" floats, "plain" does not stay on top,
        // and "main" alone can be minimised and stands in the taskbar. Tests choose their labels
        // for this.
        options.windows.push_back({.label = window,
                                   .page = window + ".html",
                                   .title = window,
                                   .width = 400,
                                   .height = 300,
                                   .minimum = {{200, 100}},
                                   .floats = window == "shield",
                                   .stays_on_top = window != "plain",
                                   .centred = true,
                                   .resizable = true,
                                   .minimizable = window == "main",
                                   .in_taskbar = window == "main"});
        files["/" + window + ".html"] =
            "<html><head><script src=\"/" + window + ".js\"></script></head><body></body></html>";
        files["/" + window + ".js"] = "const tell = what => shell.invoke('tell', { what });" + script;
    }
    options.asset = [&](std::string_view path) -> std::optional<std::string_view> {
        const auto file = files.find(path);
        return file == files.end() ? std::nullopt : std::optional<std::string_view>(file->second);
    };

    int count = 1;
    std::string name = "test";
    char* arguments[] = {name.data(), nullptr};
    const auto shell = Shell::create(count, arguments, std::move(options));
    // Declared after the shell, so it is joined before the shell is destroyed; the body uses the
    // shell until its last line.
    std::jthread driver;
    ShellHooks hooks;
    hooks.invoke = [&](Invocation call) {
        // Cuts the value out of the text: {"what": takes 8 characters, and the closing brace is
        // the ninth that is dropped. {"what":"a"} has 12, so 3 remain: "a" with its quotes.
        if (call.command == "tell")
            told.add(call.arguments.substr(8, call.arguments.size() - 9)); // {"what":...}
        call.answer(call.command == "tell", call.command == "tell" ? "null" : "\"No such command.\"");
    };
    hooks.moved = [&](std::string_view window, Point place) {
        told.add(fmt::format("{} moved to {},{}", window, place.x, place.y));
    };
    hooks.end = [&](std::stop_token) { told.add("end"); };
    // run() keeps this thread busy, so the body needs its own. A failed ASSERT only leaves the
    // body, and quit() still follows, so the shell ends then too.
    hooks.set_up = [&]() -> Result<> {
        driver = std::jthread([&] {
            test(*shell, told);
            shell->quit(0);
        });
        return {};
    };
    return shell->run(std::move(hooks));
}

// The process that asked for the test shows only what stands on the error stream.
inline bool tell_failures() {
    // Failures recorded in the child are lost when it exits, so their places and texts are
    // printed, and the result turns the exit code into 1.
    const auto& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int part = 0; part < result.total_part_count(); ++part)
        fmt::print(stderr, "{}:{}: {}\n", result.GetTestPartResult(part).file_name(),
                   result.GetTestPartResult(part).line_number(), result.GetTestPartResult(part).message());
    return result.Failed();
}

// In the threadsafe style the child starts the test program anew and runs this test up to here.
// What a test does before this call therefore happens in both processes. The child leaves by
// _Exit, without running static destructors.
inline void in_own_process(const Scripts& scripts, const ShellTest& test,
                           VirtualDesktop::Manager manager = VirtualDesktop::Manager::openbox) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(
        {
            const int exit_code = run_shell(scripts, test, manager);
            std::_Exit(tell_failures() ? 1 : exit_code);
        },
        testing::ExitedWithCode(0), "");
}

} // namespace zizo
