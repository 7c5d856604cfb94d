#pragma once

#include "base/process.h"
#include "platform/linux/x11/x_connection.h"
#include "support/eventually.h"
#include "support/test_folder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>
#include <optional>
#include <stdlib.h>
#include <string>
#include <unistd.h>
#include <utility>
#include <vector>

namespace zizo {

// A desktop of the test's own: an X server without a monitor, with openbox or without any window manager. As
// long as it is there DISPLAY names it, for us and for the programs that the test starts. Everything ends
// with it, and when the test program dies.
class VirtualDesktop {
public:
    // Openbox has Ctrl+Alt with the arrows for itself, unless it is without keys.
    enum class Manager { openbox, openbox_without_keys, none };

    explicit VirtualDesktop(Manager manager = Manager::openbox, std::string_view screen = "1920x1080x24") {
        if (const char* display = getenv("DISPLAY")) display_before_ = display;
        note_the_test();
        start_server(screen);
        setenv("DISPLAY", display_.c_str(), 1);
        if (manager == Manager::openbox) start_manager("/etc/xdg/openbox/rc.xml");
        if (manager == Manager::openbox_without_keys) {
            const TestFolder folder;
            std::ofstream(folder / "rc.xml") << "<openbox_config><keyboard/></openbox_config>";
            start_manager(folder / "rc.xml");
        }
    }

    ~VirtualDesktop() {
        if (display_before_)
            setenv("DISPLAY", display_before_->c_str(), 1);
        else
            unsetenv("DISPLAY");
    }

    const std::string& display() const { return display_; } // ":123"

    // A program that ends with the test program, however that ends.
    static ProcessSpec dies_with_us(std::vector<std::string> arguments) {
        ProcessSpec spec;
        spec.arguments = {"setpriv", "--pdeathsig", "KILL", "--"};
        for (auto& argument : arguments)
            spec.arguments.push_back(std::move(argument));
        return spec;
    }

private:
    // ./test repeats a failed test only if it finds it in this file.
    static void note_the_test() {
        const char* file = getenv("TESTS_ON_A_DESKTOP");
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        if (file && test)
            std::ofstream(file, std::ios::app) << test->test_suite_name() << '.' << test->name() << '\n';
    }

    void start_server(std::string_view screen) {
        const ChildProcess::Streams says_when_ready{ChildProcess::Stream::nothing, ChildProcess::Stream::pipe,
                                                    ChildProcess::Stream::nothing};
        const int first_number = 100 + getpid() % 5000;
        for (int number = first_number; number < first_number + 50; ++number) {
            display_ = fmt::format(":{}", number);
            auto started =
                ChildProcess::start(dies_with_us({"Xvfb", display_, "-displayfd", "1", "-noreset",
                                                  "-nolisten", "tcp", "-screen", "0", std::string(screen)}),
                                    says_when_ready);
            if (!started) break;
            const auto ready = started->read(30s);
            if (ready && !ready->empty()) {
                server_.emplace(std::move(*started));
                return;
            }
        }
        ADD_FAILURE() << "No virtual X server can be started";
    }

    void start_manager(const std::string& settings) {
        const ChildProcess::Streams silent{ChildProcess::Stream::nothing, ChildProcess::Stream::nothing,
                                           ChildProcess::Stream::nothing};
        auto started =
            ChildProcess::start(dies_with_us({"openbox", "--sm-disable", "--config-file", settings}), silent);
        ASSERT_TRUE(started) << "openbox can't be started";
        manager_.emplace(std::move(*started));
        XConnection& x = asking_.emplace();
        const auto window = xcb_generate_id(x);
        xcb_create_window(x, XCB_COPY_FROM_PARENT, window, x.root(), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
        ASSERT_TRUE(eventually([&] { return looks_after(x, window); })) << "openbox does not come up";
    }

    // What comes before the manager is at work is lost; so this asks again each time.
    static bool looks_after(XConnection& x, xcb_window_t window) {
        xcb_client_message_event_t question{};
        question.response_type = XCB_CLIENT_MESSAGE;
        question.format = 32;
        question.window = window;
        question.type = x.atom("_NET_REQUEST_FRAME_EXTENTS");
        xcb_send_event(x, 0, x.root(),
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&question));
        const auto asked = xcb_get_property(x, 0, window, x.atom("_NET_FRAME_EXTENTS"), XCB_ATOM_ANY, 0, 4);
        return !numbers_of(Reply<xcb_get_property_reply_t>(xcb_get_property_reply(x, asked, nullptr)))
                    .empty();
    }

    std::optional<std::string> display_before_;
    std::string display_;
    std::optional<ChildProcess> server_, manager_; // the manager leaves first
    // Stays: the next program's first window would get the number of the one that was asked about, and with
    // it the size that a manager still at those questions gives it.
    std::optional<XConnection> asking_;
};

} // namespace zizo
