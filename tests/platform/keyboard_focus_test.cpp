/*
 * Runs small GTK programs and a test form on a desktop made for each test, and checks which kind
 * of control is reported to have the keyboard and whether a caret can be put back after another
 * window came in between. Programs start, take the focus and select text in their own time, so
 * most checks poll with eventually() instead of looking once. The caret tests ask keep_caret_in()
 * for a PutBack while the field has the keyboard, and call it once the field's window is active
 * again. What the field then holds, read from the file it writes, shows where the next letter
 * went.
 */
#include "platform/input.h"
#include "platform/keyboard_focus.h"
#include "platform/user_activity.h"
#include "support/accessible_desktop.h"
#include "support/test_keyboard.h"

namespace zizo {
namespace {

using Kind = FocusedControl::Kind;

// Members are built from top to bottom and destroyed in reverse, so the desktop must stay first,
// and activity, input and focus must keep their order, as each is handed to the next.
struct TheKeyboardFocus : testing::Test {
    // Describes the window anew at each call, so that a poll does not go on judging by an old
    // description.
    Kind kind_in(const OpenProgram& program) {
        return focus->control_in(windows->describe(program.window())).kind;
    }
    bool comes_to_be(Kind kind, const OpenProgram& program) {
        return eventually([&] { return kind_in(program) == kind; });
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    std::unique_ptr<UserActivity> activity = desktop_user_activity();
    std::unique_ptr<Input> input = desktop_input(*activity);
    std::unique_ptr<KeyboardFocus> focus = desktop_keyboard_focus(*input);
};

TEST_F(TheKeyboardFocus, IsToldByEachToolkit) {
    const auto python = [&](const char* program, const char* gtk, const char* more = "") {
        return std::vector<std::string>{"/usr/bin/python3", std::string(TEST_PROGRAMS "/") + program, gtk,
                                        folder / "content", more};
    };
    // The same script gives a line or several lines depending on its last argument, so the kind
    // has to come from the focused control and not from the program or its title.
    const std::tuple<std::vector<std::string>, const char*, Kind> cases[] = {
        {python("field.py", "3.0", "entry"), "Field", Kind::line},
        {python("field.py", "4.0", "entry"), "Field", Kind::line},
        {python("field.py", "4.0", "chat"), "Field", Kind::lines},
        {python("drawn_terminal.py", "3.0"), "Workbench", Kind::beside},
        {python("drawn_terminal.py", "4.0"), "Workbench", Kind::beside},
        {{TEST_FORM, folder / "form"}, "Order form", Kind::lines},
    };
    for (const auto& [start, title, kind] : cases) {
        // Lives for one round only, so that it is gone before the next program with the same title
        // starts.
        const OpenProgram program(start, title);
        EXPECT_TRUE(comes_to_be(kind, program))
            << start[1] << " " << start[2] << " " << int(kind_in(program));
    }
}

// With GTK 4 the dialog's field goes on saying that it has the keyboard.
TEST_F(TheKeyboardFocus, IsInNoDialogThatHasClosed) {
    const OpenProgram program(
        {"/usr/bin/python3", TEST_PROGRAMS "/field.py", "4.0", folder / "content", "dialog"}, "Field");
    // The line is the dialog's field. Return closes the dialog, after which the main window's
    // field of several lines should be reported.
    ASSERT_TRUE(comes_to_be(Kind::line, program));
    TestKeyboard().press({XKB_KEY_Return});
    ASSERT_TRUE(eventually([&] { return windows->foreground() == program.window(); }));
    EXPECT_TRUE(comes_to_be(Kind::lines, program));
    // comes_to_be() is content with one right answer, so further looks make sure that the closed
    // dialog's field does not show up again in between.
    for (int look = 0; look < 5; ++look)
        EXPECT_NE(kind_in(program), Kind::line);
}

TEST_F(TheKeyboardFocus, ComesBackToTheSameCaretInAFieldThatSelectsItsText) {
    const OpenProgram field(
        {"/usr/bin/python3", TEST_PROGRAMS "/field.py", "3.0", folder / "content", "selecting"}, "Field");
    const DesktopWindow window = windows->describe(field.window());
    const auto content = [&] { return read_file(folder / "content").value_or(""); };
    TestKeyboard keys;
    // Each try begins by selecting everything, so it replaces what the last one left. If the field
    // selects its text between the two letters, "c" replaces "a" and the content is "c", which
    // ends the inner wait but fails the comparison with "ac" and leads to another try.
    ASSERT_TRUE(eventually([&] { // it may select the first letter before the second arrives
        keys.press({XKB_KEY_Control_L, XKB_KEY_a});
        for (const xcb_keysym_t key : {XKB_KEY_a, XKB_KEY_c})
            keys.press({key});
        return eventually([&] { return content().ends_with('c'); }) && content() == "ac";
    }));
    KeyboardFocus::PutBack put_back;
    // Home and Right drop any selection and leave the caret between "a" and "c". The PutBack from
    // the successful try is the one used below.
    ASSERT_TRUE(eventually([&] {
        keys.press({XKB_KEY_Home}); // it may have selected only now what was typed before
        keys.press({XKB_KEY_Right});
        return bool(put_back = focus->keep_caret_in(window));
    }));

    const OrderForm other(folder);
    ASSERT_TRUE(windows->activate(field.window()));
    // No caret is to be had while the text is selected, so an empty result tells that the field
    // has made its selection. Putting the caret back earlier would let that selection undo it.
    // With the selection still there, "b" would replace all and give "b" instead of "abc".
    ASSERT_TRUE(eventually([&] { return !focus->keep_caret_in(window); })) << "it has selected nothing";
    put_back({});
    keys.press({XKB_KEY_b});
    EXPECT_TRUE(eventually([&] { return content() == "abc"; })) << content();
}

TEST_F(TheKeyboardFocus, WaitsOnlyOnceForAFieldThatLeavesItsCaret) {
    const OpenProgram field(
        {"/usr/bin/python3", TEST_PROGRAMS "/field.py", "3.0", folder / "content", "entry"}, "Field");
    const DesktopWindow window = windows->describe(field.window());
    TestKeyboard().press({XKB_KEY_a});
    KeyboardFocus::PutBack put_back;
    // The loop ends with a PutBack in hand and the letter written, so the field is known to be
    // focused and to have taken its input.
    ASSERT_TRUE(eventually([&] {
        put_back = focus->keep_caret_in(window);
        return put_back && read_file(folder / "content") == "a";
    }));
    // The window kept the keyboard all along and this field does not select its text, so the caret
    // is still where it was. After that one attempt no caret is kept for this field any more.
    put_back({});
    EXPECT_FALSE(focus->keep_caret_in(window));
}

TEST_F(TheKeyboardFocus, GoesBehindWhatAProgramSelectsThatDescribesNothing) {
    // NO_AT_BRIDGE=1 keeps GTK 3 from joining the accessibility bus, so neither the caret nor the
    // selection can be read.
    const OpenProgram field({"/usr/bin/env", "NO_AT_BRIDGE=1", "/usr/bin/python3", TEST_PROGRAMS "/field.py",
                             "3.0", folder / "content", "selecting"},
                            "Field");
    const auto content = [&] { return read_file(folder / "content").value_or(""); };
    TestKeyboard keys;
    keys.press({XKB_KEY_a});
    ASSERT_TRUE(eventually([&] { return content() == "a"; }));
    // Without a known caret the text goes to the end. From "a" with the caret at the front, "b"
    // must give "ab"; at the old caret it would give "ba", and over a selection just "b". The
    // second round repeats this from "ab".
    for (const char* text : {"ab", "abb"}) {
        keys.press({XKB_KEY_Home}); // which nothing tells
        const auto put_back = focus->keep_caret_in(windows->describe(field.window()));
        const OrderForm other(folder);
        ASSERT_TRUE(windows->activate(field.window()));
        put_back({});
        keys.press({XKB_KEY_b});
        EXPECT_TRUE(eventually([&] { return content() == text; })) << content();
    }
}

TEST_F(TheKeyboardFocus, IsUnknownWhereAProgramHangs) {
    const OrderForm form(folder);
    // Seeing the right kind first makes sure that the unknown one below comes from the hang and
    // not from a form that is still starting.
    ASSERT_TRUE(comes_to_be(Kind::lines, form));
    form.hang();
    const FocusedControl control = focus->control_in(windows->describe(form.window()));
    EXPECT_EQ(control.kind, Kind::unknown);
    EXPECT_TRUE(control.hangs);
}

} // namespace
} // namespace zizo
