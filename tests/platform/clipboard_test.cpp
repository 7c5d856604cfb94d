/*
 * Carries texts and pictures between clipboards on an X desktop of the test's own, with two
 * clipboard objects standing for two programs. Reading needs the owner's help, since X keeps no
 * copy itself, so the tests also cover an owner that never answers, no owner and no X server.
 * Others check who owns or has read a copy, and when Wayland makes the X clipboard useless.
 */
#include "platform/clipboard.h"
#include "support/accessible_desktop.h"
#include "support/test_home.h"
#include "support/test_windows.h"

namespace zizo {
namespace {

// Another program that has copied something and does not answer.
class SilentOwner {
public:
    // Takes the clipboard but never handles an event, so whoever asks for its content gets no
    // reply.
    SilentOwner() {
        const auto window = xcb_generate_id(x_);
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, window, x_.root(), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_set_selection_owner(x_, window, x_.atom("CLIPBOARD"), XCB_CURRENT_TIME);
        // Without this the requests could stay in the client's buffer and the server would not
        // learn of the new owner.
        xcb_flush(x_);
    }

private:
    // Has to stay open: when a connection ends, X takes the selection away from its windows.
    XConnection x_;
};

TEST(Clipboard, carries_texts_between_programs) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto here = desktop_clipboard(), there = desktop_clipboard();
    std::string long_text;
    while (long_text.size() < 3'000'000)
        long_text += "Zeile mit Ümlaut und 🚀\n";
    for (const std::string& text :
         {std::string("short"), std::string("Ωραία 你好"), std::string(), long_text}) {
        ASSERT_TRUE(here->set_text(text));
        EXPECT_TRUE(there->text() == text) << text.size() << " bytes";
        EXPECT_TRUE(here->text() == text);
    }
}

TEST(Clipboard, says_when_wayland_keeps_the_real_one_from_us) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    TestHome home;
    home.set("XDG_SESSION_TYPE", "wayland");
    home.set("XDG_CURRENT_DESKTOP", "KDE");
    const auto clipboard = desktop_clipboard();
    EXPECT_FALSE(clipboard->set_text("lost"));
    EXPECT_EQ(clipboard->text().error().kind, FailureKind::unreachable);

    // The same object now succeeds, so the desktop's name is looked at on each call and not just
    // when the clipboard is made.
    home.set("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");
    EXPECT_TRUE(clipboard->set_text("shared"));

    home.set("XDG_CURRENT_DESKTOP", "KDE");
    XConnection manager;
    const xcb_window_t active = manager.root();
    // The test plays window manager here and names the root window as the active one. After that
    // the copy can be read even under KDE.
    xcb_change_property(manager, XCB_PROP_MODE_REPLACE, manager.root(), manager.atom("_NET_ACTIVE_WINDOW"),
                        XCB_ATOM_WINDOW, 32, 1, &active);
    xcb_flush(manager);
    EXPECT_TRUE(eventually([&] { return clipboard->text() == "shared"; }));
}

TEST(Clipboard, knows_whether_it_still_holds_a_copy) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto ours = desktop_clipboard(), other = desktop_clipboard();
    // Equal texts on purpose: a copy is known by its own mark, not by its words, so the second one
    // makes the first stale.
    const auto first = ours->set_text("same"), second = ours->set_text("same");
    ASSERT_TRUE(first && second);
    EXPECT_FALSE(ours->still_holds(*first));
    EXPECT_TRUE(ours->still_holds(*second));
    ASSERT_TRUE(other->set_text("same"));
    EXPECT_FALSE(ours->still_holds(*second));
}

TEST(Clipboard, keeps_a_picture_and_gives_it_back) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto ours = desktop_clipboard(), other = desktop_clipboard();
    EXPECT_EQ(ours->content().value(), ClipboardContent());
    // There is no plain text, only other forms, and the zero bytes would be lost if anything took
    // them for the end of a string.
    const ClipboardContent picture{
        std::nullopt, {{"image/png", std::string(500'000, '\0')}, {"text/uri-list", "file:///picture.png"}}};
    ASSERT_TRUE(other->set_content(picture));
    // Has to be read before the next line, which takes the clipboard over from `other`.
    const auto kept = ours->content();
    ASSERT_TRUE(ours->set_passing_text("ours"));
    // This form asks clipboard managers such as KDE's not to keep the text in their history.
    EXPECT_EQ(other->form("x-kde-passwordManagerHint"), "secret");
    ASSERT_TRUE(ours->set_content(kept.value()));
    EXPECT_TRUE(other->content().value() == picture);
    ASSERT_TRUE(ours->set_content({}));
    EXPECT_EQ(other->content().value(), ClipboardContent());
}

TEST(Clipboard, knows_which_program_has_read_it) {
    VirtualDesktop desktop;
    auto ours = desktop_clipboard();
    XConnection x;
    const WindowId here = open_window(x, {"Here"});
    const OpenProgram terminal({"xterm", "-title", "There", "-e", "cat"}, "There");
    ASSERT_TRUE(ours->set_text("text"));
    ASSERT_EQ(desktop_clipboard()->text(), "text");
    EXPECT_EQ(ours->times_read_by(terminal.window()), 0u);
    // `here` was opened over another connection than the one that read, so a reading is counted
    // for the program and not for a single window.
    EXPECT_EQ(ours->times_read_by(here), 1u);
}

TEST(Clipboard, does_not_wait_for_a_program_that_hangs) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto clipboard = desktop_clipboard();
    EXPECT_FALSE(clipboard->text()) << "nobody has copied anything";
    const SilentOwner owner;
    ASSERT_TRUE(eventually([&] {
        const auto text = clipboard->text();
        return !text && text.error().kind == FailureKind::timed_out;
    }));
    // Taking the clipboard over needs no answer from the old owner.
    ASSERT_TRUE(clipboard->set_text("ours"));
    EXPECT_EQ(clipboard->text(), "ours");
}

TEST(Clipboard, fails_without_a_desktop) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    // No server has this display number. Making the clipboard still works; the failure comes with
    // each call.
    setenv("DISPLAY", ":59999", 1);
    auto clipboard = desktop_clipboard();
    EXPECT_FALSE(clipboard->text());
    EXPECT_FALSE(clipboard->set_text("a"));
}

} // namespace
} // namespace zizo
