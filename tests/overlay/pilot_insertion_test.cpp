/*
 * Lets PilotInsertion type and paste into real programs on a test desktop: a form, an editor,
 * terminals and browsers. Most tests open a program, wait for the title that shows it is ready,
 * insert a text and then read the result from the form, a file or the window title. Pages report
 * their state by writing it into document.title. Some tests let a second thread or a keyboard act
 * as the user in the middle of an insertion, to check who gets which letters and what is left on
 * the clipboard.
 */
#include "overlay/pilot_insertion.h"
#include "platform/field_text.h"
#include "support/accessible_desktop.h"
#include "support/hands.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

struct PilotInsertionAtWork : testing::Test {
    // Turns an insertion that ended early without an error into a failure as well, so a test can
    // check both with one truth value.
    Result<> insert(const std::string& text, const std::string& mode) {
        const auto inserted = insertion.copilot_insert(text, mode, {});
        if (!inserted) return std::unexpected(inserted.error());
        return inserted->completed ? Result<>() : fail("stopped");
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    ApplicationWindow application{*hands.windows};
    std::unique_ptr<Screen> screen = desktop_screen();
    // Refers to the members above, which must therefore be declared before it.
    PilotInsertion insertion{application, *hands.windows, *screen, hands.keyboard, *hands.activity};
};

TEST_F(PilotInsertionAtWork, TypesIntoAFormWithoutUsingItsButtonsAndWhileTheUserScrolls) {
    const OrderForm form(folder);
    const std::jthread user([&] {
        // max() stands until there has been input of our own, so the scrolling begins once the
        // insertion is at work. Button 5 is the wheel turned down: 20 clicks, 20 ms apart.
        eventually([&] { return hands.activity->since_own_input() != Milliseconds::max(); });
        (void)run_process({{"xdotool", "click", "--repeat", "20", "--delay", "20", "5"}});
    });
    ASSERT_TRUE(insert("late?\tsend\nleave", "type"));
    // The tab arrives as four spaces, since a Tab key would lead on to the next control of the
    // form.
    EXPECT_TRUE(form.comes_to_hold("notes=late?    send\nleave")) << form.content();
    // No order was placed, so neither the line break nor a letter has pressed a button.
    EXPECT_THAT(form.content(), testing::HasSubstr("orders=0"));
}

TEST_F(PilotInsertionAtWork, GivesAnEditorTheTextAsItIs) {
    const std::string code = "if (late) {\n\tsend();\n\tleave();\n}";
    ASSERT_TRUE(create_file(folder / "code", ""));
    const OpenProgram editor({"mousepad", "--disable-server", folder / "code"}, "code");
    ASSERT_TRUE(insert(code, "type"));
    ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+s"));
    // The editor puts a star before the title while there are unsaved changes.
    const auto is_changed = [&] { return editor.title().starts_with('*'); };
    // Waiting for the star to go matters for the next step too: a star left over would make the
    // user below cancel before the long text has begun.
    EXPECT_TRUE(eventually([&] { return read_file(folder / "code") == code && !is_changed(); }))
        << read_file(folder / "code").value_or("");
    const std::jthread user([&] {
        eventually(is_changed);
        insertion.copilot_insert_cancel();
    });
    // Cancelling leaves completed false, which insert reports as a failure.
    EXPECT_FALSE(insert(std::string(300, 'x'), "type")) << "it can't be stopped";
}

// Nobody knows all terminals by their names.
TEST_F(PilotInsertionAtWork, NeverRunsWhatItPastesIntoATerminal) {
    for (const char* name : {"xterm", "console"}) {
        SCOPED_TRACE(name);
        // The same program under two names, so the second terminal can't be recognised by its
        // name.
        fs::copy_file("/usr/bin/xterm", folder / name);
        const OpenProgram terminal({folder / name, "-class", name, "-title", "Shell", "-e",
                                    "cd '" + folder.path().string() + "'; PS1= exec bash --norc"},
                                   "Shell");
        // Keys typed before the shell reads them may be lost, so the command is repeated until its
        // file appears. Repeating touch does no harm.
        ASSERT_TRUE(eventually([&] { // the shell reads its keys
            EXPECT_TRUE(hands.input->type_text("touch ready\n"));
            return eventually([&] { return fs::exists(folder / "ready"); }, 1s);
        }));
        // Typing is refused in xterm and accepted in the terminal with the unknown name, yet in
        // neither may the lines be run.
        EXPECT_EQ(insert("touch one\ntouch two\n", "type").has_value(), name == std::string_view("console"));
        ASSERT_TRUE(insert("touch one\ntouch two\n", "paste"));
        // Drops what stands in the command line, so the next command starts on an empty one.
        ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+c"));
        ASSERT_TRUE(hands.input->type_text("touch end\n"));
        // The shell reads in order: once "end" exists, an earlier "touch one" would have been run
        // too, and its missing file proves that it wasn't.
        ASSERT_TRUE(eventually([&] { return fs::exists(folder / "end"); }));
        EXPECT_FALSE(fs::exists(folder / "one"));
        // Without this the next round would find the files at once and not wait for its own shell.
        for (const char* file : {"ready", "end"})
            fs::remove(folder / file);
    }
}

// Each line would be a message of its own.
TEST_F(PilotInsertionAtWork, SendsNoFormWithATextOfSeveralLines) {
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <form onsubmit="document.title = 'sent'; return false"><input autofocus
            onfocus="document.title = 'Ready'" oninput="document.title = value"></form>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Ready");
    // Enter in a field of one line submits its form, so the line break must not arrive as that
    // key.
    ASSERT_TRUE(insert("We ship on Friday.\nOur floor is 400 euros.", "type"));
    EXPECT_TRUE(eventually([&] { return browser.title().contains("400 euros"); })) << browser.title();
    EXPECT_TRUE(browser.title().contains("We ship on Friday")) << browser.title();
}

TEST_F(PilotInsertionAtWork, KeepsTheIndentationWhereAPageIndentsByItself) {
    const OpenProgram browser(browser_with(folder, "file://" TEST_PROGRAMS "/code_editor.html"), "Text:");
    ASSERT_TRUE(insert("if late:\n  send()\nleave()", "type"));
    // The title shows spaces as dots and line breaks as bars. Indentation typed on top of the
    // page's own would give more than two dots before send().
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: if·late:|··send()|leave()"; }))
        << browser.title();
}

TEST_F(PilotInsertionAtWork, TypesIndentedTextBehindTheUsersOwnWhereAPageLeavesItAsItIs) {
    ASSERT_TRUE(create_file(folder / "page.html", R"-(<title>Loading</title>
        <textarea rows="20" onfocus="document.title = 'Ready'" onpaste="window.isPasted = true"
                  oninput="document.title = (window.isPasted ? 'Pasted:' : 'Typed:') +
                                            value.replaceAll('\n', '|').replaceAll(' ', '·')">Buy:</textarea>
        <script>
            const field = document.querySelector("textarea");
            field.setSelectionRange(4, 4);
            field.focus();
        </script>)-"));
    const std::string page = "file://" + (folder / "page.html").string();
    // Runs the same page in two browsers, as the way to the field's text may differ between them.
    for (const auto& start : {browser_with(folder, page), firefox_with(folder, {page})}) {
        const OpenProgram browser(start, "Ready");
        ASSERT_TRUE(eventually([&] { // Firefox turns to its address first
            const auto field = hands.focus->text_in(hands.windows->describe(browser.window()));
            const auto lines = field ? field->lines() : std::vector<FieldText::Line>();
            return !lines.empty() && lines.front().text == "Buy:";
        }));
        // The place is set behind "Buy:", so the text must follow it there. An empty line and
        // lines of different depth show whether indentation is lost or added.
        ASSERT_TRUE(insert("\n- tea\n  - green\n\n  - black\n- milk", "type"));
        EXPECT_TRUE(eventually([&] {
            // "Typed:" proves that no paste event reached the page. The empty line gives two bars
            // with no dots between them.
            return browser.title().starts_with("Typed:Buy:|-·tea|··-·green||··-·black|-·milk");
        })) << browser.title();
    }
}

// His letters would stand between ours, and a click or Tab leads ours elsewhere.
TEST_F(PilotInsertionAtWork, StopsTypingAtAnyKeyOrButtonOfTheUsers) {
    const OrderForm form(folder);
    TestKeyboard keys;
    XConnection x;
    const Rect place = hands.windows->rect(form.window()).value_or(Rect());
    // The pointer is put on the middle of the form beforehand, so that the click later falls into
    // it.
    x.put_pointer({place.x + place.width / 2, place.y + place.height / 2});
    const std::function<void()> key = [&] { keys.press({XKB_KEY_Right}); }, button = [&] {
        for (const auto change : {XCB_BUTTON_PRESS, XCB_BUTTON_RELEASE})
            xcb_test_fake_input(x, change, 1, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        x.focus();
    };
    // Each round has its own letter: the X's left in the form can't make the second user act too
    // early.
    for (const auto& [press, letter] : {std::pair(key, 'X'), std::pair(button, 'Y')}) {
        const std::jthread user([&] {
            // Waits for the first letter, so the user interferes while the rest of the 300 are
            // still being typed.
            eventually([&] { return form.content().contains(letter); });
            press();
        });
        EXPECT_FALSE(insert(std::string(300, letter), "type")) << form.content();
    }
}

// A browser fetches what is pasted in each of these cases.
TEST_F(PilotInsertionAtWork, PastesIntoAPageOnlyWhereAFieldTakesIt) {
    ASSERT_TRUE(create_file(folder / "page.html",
                            "<title>Ready</title><p>Nothing to fill</p><input onpaste='return false'>"
                            "<textarea oninput='document.title = value'></textarea>"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Ready");
    // An attempt may fail for another reason while the page is still settling, so it is repeated
    // until the error is the expected one.
    const auto fails = [&] { // once nothing else changes in the window any more
        return eventually([&] {
            const auto inserted = insert("Dear Ann", "paste");
            return !inserted && inserted.error().sentence.contains("didn't take the text");
        });
    };
    EXPECT_TRUE(fails()) << "without a field";
    // The focus goes from nothing to the refusing input, and with the next Tab to the textarea
    // that takes the text.
    ASSERT_TRUE(hands.keyboard.press_key_combo("tab"));
    EXPECT_TRUE(fails()) << "in a field that refuses it";
    ASSERT_TRUE(hands.keyboard.press_key_combo("tab"));
    EXPECT_TRUE(insert("Dear Ann", "paste"));
    EXPECT_TRUE(eventually([&] { return browser.title() == "Dear Ann"; })) << browser.title();
}

// As a mail page does: one of them deletes.
TEST_F(PilotInsertionAtWork, TypesNoLettersWhereAPageTakesThemForCommands) {
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Ready</title><input><script>
        onkeydown = event => { if (!event.ctrlKey && event.key.length == 1) document.title = 'Deleted'; }
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Ready");
    // The input is there but has no focus, so letters would go to the page's key handler.
    EXPECT_FALSE(insert("Dear Ann", "type"));
    EXPECT_EQ(browser.title(), "Ready");
    // Shows that the handler does work; otherwise the unchanged title above would prove nothing.
    ASSERT_TRUE(hands.keyboard.press_key_combo("x"));
    EXPECT_TRUE(eventually([&] { return browser.title() == "Deleted"; })) << "by the user";
}

TEST_F(PilotInsertionAtWork, LetsTheUserPasteHisOwnRightAfter) {
    const OrderForm form(folder);
    ASSERT_TRUE(hands.clipboard->set_text("his"));
    // The letter v lies on another key in Dvorak, and the last user pastes with Shift+Insert, so a
    // paste can't be told by one fixed key.
    const struct {
        std::vector<std::string> set_layout;
        std::initializer_list<xcb_keysym_t> paste;
    } users[] = {{{"setxkbmap", "us"}, {XKB_KEY_Control_L, XKB_KEY_v}},
                 {{"setxkbmap", "us", "dvorak"}, {XKB_KEY_Control_L, XKB_KEY_v}},
                 {{"setxkbmap", "de"}, {XKB_KEY_Shift_L, XKB_KEY_Insert}}};
    std::string notes = "notes=";
    for (const auto& [set_layout, paste] : users) {
        ASSERT_TRUE(run_process({set_layout})->succeeded());
        ASSERT_TRUE(insert("ours ", "paste"));
        TestKeyboard keys(TestKeyboard::User::here);
        keys.press({XKB_KEY_a});
        // A letter typed right after the insertion must land behind our text.
        EXPECT_TRUE(form.comes_to_hold(notes + "ours a")) << "what comes before doesn't wait";
        // Pasting now must bring "his" and not "ours ", although ours was pasted just before.
        keys.press(paste);
        keys.press({XKB_KEY_b});
        // The form keeps its text between rounds, so the expectation grows: "ours ahisb" after the
        // first, twice that after the second.
        notes += "ours ahisb";
        EXPECT_TRUE(form.comes_to_hold(notes)) << set_layout.back() << ": " << form.content();
    }
    EXPECT_EQ(hands.clipboard->text(), "his");
}

TEST_F(PilotInsertionAtWork, PastesBeforeWhatTheUserWritesMeanwhile) {
    // Passes every call on to the real screen and uses one of them as the moment for the user's
    // key.
    struct WatchedScreen : Screen {
        std::vector<Monitor> monitors() override { return screen->monitors(); }
        Point pointer() override { return screen->pointer(); }
        Result<ScreenPicture> picture_of(Rect area, OurWindows ours) override {
            return screen->picture_of(area, ours);
        }
        Result<ScreenPicture> picture_of(WindowId window) override {
            // exchange lets the key be pressed at the first picture of a window and not again,
            // however many are taken.
            if (!std::exchange(has_pressed, true)) keys.press({XKB_KEY_a});
            return screen->picture_of(window);
        }
        std::unique_ptr<Screen> screen = desktop_screen();
        TestKeyboard keys{TestKeyboard::User::here};
        bool has_pressed = false;
    } watched;
    const OrderForm form(folder);
    PilotInsertion beside_him(application, *hands.windows, watched, hands.keyboard, *hands.activity);
    ASSERT_TRUE(beside_him.copilot_insert("ours ", "paste", {}));
    // The a was pressed during the insertion and must still come behind the pasted text.
    EXPECT_TRUE(form.comes_to_hold("notes=ours a")) << form.content();
}

TEST_F(PilotInsertionAtWork, GivesABusyPageItsTextAndNotTheUsersOwn) {
    // The page is busy for a second at each key press, so it reads the clipboard long after the
    // paste key was sent. Had the user's text been put back by then, the page would get that
    // instead.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <textarea autofocus onfocus="document.title = 'Ready'" oninput="document.title = value"
                  onkeydown="for (const start = Date.now(); Date.now() - start < 1000;);"></textarea>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Ready");
    ASSERT_TRUE(hands.clipboard->set_text("the user's own"));
    (void)insert("Dear Ann", "paste"); // it can't wait for every page
    EXPECT_TRUE(eventually([&] { return browser.title() != "Ready"; }));
    EXPECT_EQ(browser.title(), "Dear Ann");
    // The user's own text returns to the clipboard, if only after the page has had ours.
    EXPECT_TRUE(eventually([&] { return hands.clipboard->text() == "the user's own"; }));
}

} // namespace
} // namespace zizo
