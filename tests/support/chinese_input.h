#pragma once

#include "base/files.h"
#include "base/text.h"
#include "platform/linux/x11/x_connection.h"
#include "support/accessible_desktop.h"

#include <algorithm>

namespace zizo {

// The user writes Chinese, with one of the two input methods that there are. It ends with the test.
class ChineseInput {
public:
    enum class Method { fcitx5, ibus };

    explicit ChineseInput(Method method) : method_(method) {
        std::vector<std::string> start{"ibus-daemon", "--xim", "--panel", "disable"};
        if (method == Method::fcitx5) {
            EXPECT_TRUE(create_file(folder_ / "fcitx5/profile", R"([Groups/0]
Name=Default
Default Layout=us
DefaultIM=pinyin
[Groups/0/Items/0]
Name=keyboard-us
[Groups/0/Items/1]
Name=pinyin
[GroupOrder]
0=Default
)"));
            EXPECT_TRUE(create_file(folder_ / "fcitx5/config", "[Behavior]\nActiveByDefault=True\n"));
            start = {"env", "XDG_CONFIG_HOME=" + folder_.path().string(), "fcitx5"};
        }
        const auto nothing = ChildProcess::Stream::nothing;
        auto started =
            ChildProcess::start(VirtualDesktop::dies_with_us(std::move(start)), {nothing, nothing, nothing});
        EXPECT_TRUE(started);
        if (started) process_.emplace(std::move(*started));
        EXPECT_TRUE(eventually([&] { return serves_programs(); })) << "or they do without it";
        EXPECT_TRUE(method == Method::ibus || eventually([&] { return rests(); }));
        if (method == Method::ibus) {
            EXPECT_TRUE(eventually([&] {
                (void)run_process({{"ibus", "engine", "libpinyin"}});
                return engine() == "libpinyin";
            }));
        }
    }

    // "pinyin", once a program has the focus.
    std::string engine() const {
        const bool is_ibus = method_ == Method::ibus;
        const auto told = run_process({is_ibus ? std::vector<std::string>{"ibus", "engine"}
                                               : std::vector<std::string>{"fcitx5-remote", "-n"}});
        return std::string(trim(told->output.text()));
    }

    // How to start a program that uses it and has one field, called "Field", whose content is in the file.
    // "3.0" is a version of GTK; without one it is xterm.
    static std::vector<std::string> field(Method method, const std::string& gtk, const std::string& file) {
        const std::string name = method == Method::ibus ? "ibus" : "fcitx";
        std::vector<std::string> start{"env", "XMODIFIERS=@im=" + name, "GTK_IM_MODULE=" + name};
        const std::vector<std::string> program{"/usr/bin/python3", TEST_PROGRAMS "/field.py", gtk, file},
            terminal{"xterm", "-title", "Field", "-e", "stty -icanon -echo; cat > '" + file + "'"};
        std::ranges::copy(gtk.empty() ? terminal : program, std::back_inserter(start));
        return start;
    }

private:
    bool serves_programs() {
        const auto question =
            xcb_get_selection_owner(x_, x_.atom(method_ == Method::ibus ? "@server=ibus" : "@server=fcitx"));
        const Reply<xcb_get_selection_owner_reply_t> server(
            xcb_get_selection_owner_reply(x_, question, nullptr));
        return server && server->owner != XCB_NONE;
    }

    // As long as it is still starting, it may go back to Chinese by itself.
    bool rests() const {
        const auto state = [&] {
            return read_file(fmt::format("/proc/{}/stat", process_->id())).value_or("");
        };
        const auto before = state();
        system_clock().sleep(500ms);
        return state() == before && before.contains(") S "); // and didn't only wait for its turn
    }

    Method method_;
    TestFolder folder_;
    XConnection x_;
    std::optional<ChildProcess> process_;
};

} // namespace zizo
