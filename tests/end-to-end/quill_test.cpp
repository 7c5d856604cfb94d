/*
 * Drives the built program beside an editor, a browser, a Qt form or a terminal on a virtual
 * desktop, and judges it mostly by the text that the other program ends up with. A test opens the
 * other program, and capture() presses Ctrl+Alt+G there and returns what the page was told.
 * fix_and_apply() then has the page mend the text and send it back, and saves() or a title or
 * field shows what arrived. Real key presses go to the window that has the focus, so the steps
 * between them wait for a page to gain or lose it.
 */
#include "end-to-end/open_dock.h"
#include "end-to-end/running_program.h"
#include "platform/clipboard.h"
#include "support/accessible_desktop.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

// The real program beside real editors. What counts is the text that they hold in the end.
class QuillAtWork : public testing::Test {
protected:
    // The listener has to be in place before the first capture(), which does nothing but read
    // window.captured. The closing then() gives run() a plain value to carry back, whatever
    // listen() resolves to.
    QuillAtWork() {
        page.wait_until("!!document.querySelector('.quill')");
        page.run("shell.listen('quill-capture', capture => window.captured = capture).then(() => true)");
        program.page("main").wait_until("document.hasFocus()"); // or it takes the keyboard from the editor
        // The mark that clipboard_is_back() looks for: captures and pastes may borrow the
        // clipboard, but this text has to be there again afterwards.
        EXPECT_TRUE(clipboard->set_text("the user's own"));
    }

    std::string file_with(std::string_view name, std::string_view text) {
        EXPECT_TRUE(replace_file(folder / name, text));
        return (folder / name).string();
    }

    // Again and again: the shortcut is set up in the background, and a press during a capture does nothing.
    Json capture() {
        // Without this, a second capture() in the same test would return at once with the result
        // of the first.
        page.run("window.captured = null");
        EXPECT_TRUE(eventually([&] {
            // One press gets ten seconds to bring a capture; only then is it pressed again.
            keys.press({XKB_KEY_Control_L, XKB_KEY_Alt_L, XKB_KEY_g});
            return eventually([&] { return !page.run("window.captured").is_null(); }, 10s);
        }));
        // The keys that tests press next, such as Escape or Ctrl+Return, are meant for our page
        // and would otherwise still land in the editor.
        page.wait_until("document.hasFocus()");
        return page.run("window.captured");
    }

    // Needs a text with at least one mistake: it waits for a mark in the text and for the lamp in
    // the foot to go out. It returns right after Ctrl+Return, so the paste may still be under way.
    void fix_and_apply() {
        page.wait_until("!!document.querySelector('mark') && !document.querySelector('.quill-foot .lamp')");
        page.click(".quill-foot .solid");
        keys.press({XKB_KEY_Control_L, XKB_KEY_Return});
    }

    // Not before the paste is over: our Ctrl would mix with its keys.
    bool saves(const std::string& file, std::string_view text) {
        page.wait_until("document.hidden && !document.querySelector('[data-tip^=Paste]').disabled");
        // Ctrl+S is pressed anew each second, since an early one may save the file before the new
        // text is in it. The text need only occur somewhere in the file; a test that cares about
        // the rest has to read the file itself.
        const bool saved = eventually([&] {
            keys.press({XKB_KEY_Control_L, XKB_KEY_s});
            return eventually([&] { return read_file(file).value_or("").contains(text); }, 1s);
        });
        // The failure is recorded here, with the file and the page as they stand, so callers may
        // ignore the result unless their next lines depend on it.
        EXPECT_TRUE(saved) << read_file(file).value_or("") << page.text("body");
        return saved;
    }

    bool clipboard_is_back() {
        return eventually([&] { return clipboard->text().value_or("") == "the user's own"; });
    }

    // The order of these members matters: the desktop has to exist before the program that is
    // shown on it, and the program before its page. They go in reverse, so the desktop outlasts
    // what runs on it.
    VirtualDesktop desktop;
    TestFolder folder;
    RunningProgram program;
    // Belongs to the program and is valid until that lets go of its pages, as quit() and kill()
    // do.
    DrivenPage& page = program.page("quill");
    std::unique_ptr<Clipboard> clipboard = desktop_clipboard();
    TestKeyboard keys;
};

// Adds a GTK editor with one file. open() comes first in a test, because editor and file are empty
// until then.
class QuillInGtk : public QuillAtWork {
protected:
    void open(std::string_view text) {
        file = file_with("letter.txt", text);
        // With a home and settings in the test's folder the editor neither reads nor changes those
        // of the developer. --disable-server keeps it from handing the file to an instance that is
        // already running.
        editor.emplace(std::vector<std::string>{"env", "HOME=" + folder.path().string(),
                                                "XDG_CONFIG_HOME=" + (folder / "settings").string(),
                                                "XDG_DATA_HOME=" + (folder / "data").string(), "mousepad",
                                                "--disable-server", file},
                       "letter.txt");
    }

    std::string file;
    // As a member of the derived class it ends before the folder with its file and before the
    // desktop.
    std::optional<OpenProgram> editor;
};

// Lines two and three are selected, line breaks included. The capture has them with \n, but the
// file must get its \r\n back, and the joined emoji must come through in one piece. The "Teh" in
// the first and last lines shows that nothing outside the selection was touched.
TEST_F(QuillInGtk, ReplacesTheSelectionAlsoWhenTheEditorHasDroppedIt) {
    open("Teh first line stays.\r\nWe recieved it 👩‍👩‍👧.\r\nIts a shame.\r\nTeh last line "
         "stays.\r\n");
    keys.press({XKB_KEY_Down});
    keys.press({XKB_KEY_Shift_L, XKB_KEY_Down});
    keys.press({XKB_KEY_Shift_L, XKB_KEY_Down});
    const Json captured = capture();
    EXPECT_EQ(captured["text"], "We recieved it 👩‍👩‍👧.\nIts a shame.\n");
    EXPECT_EQ(captured["scope"], "selection");
    EXPECT_TRUE(clipboard_is_back());

    keys.press({XKB_KEY_Shift_L, XKB_KEY_End}); // takes the PRIMARY selection away from the editor
    // The key travels through the desktop, so the page's selection comes a little later than the
    // press.
    page.wait_until("getSelection().toString() !== ''");
    fix_and_apply();
    saves(file,
          "Teh first line stays.\r\nWe received it 👩‍👩‍👧.\r\nIt's a shame.\r\nTeh last line "
          "stays.\r\n");
    EXPECT_TRUE(clipboard_is_back());
}

TEST_F(QuillInGtk, PutsWhatTheUserTypesMeanwhileBehindTheText) {
    open("We recieved it.");
    keys.press({XKB_KEY_Control_L, XKB_KEY_a});
    capture();
    fix_and_apply();
    // Only from here on do the keys go to the editor instead of our page.
    page.wait_until("document.hidden");
    // Six keys, 50 ms apart, may fall before, into or after the paste. Whichever it is, they have
    // to stand behind the full stop, in their order.
    for (const auto key : {XKB_KEY_t, XKB_KEY_h, XKB_KEY_a, XKB_KEY_n, XKB_KEY_k, XKB_KEY_s}) {
        keys.press({xcb_keysym_t(key)});
        system_clock().sleep(50ms);
    }
    saves(file, "We received it.thanks");
}

// Nothing is selected, so the capture takes the whole text. If it left that text selected, the x
// would replace everything; if it moved the caret, the x would not stand right behind "Dear Ann,".
TEST_F(QuillInGtk, LeavesTheTextAndItsCaretAloneWhenItIsClosed) {
    open("Dear Ann,\nWe recieved it.\n");
    keys.press({XKB_KEY_End});
    EXPECT_EQ(capture()["scope"], "all");
    keys.press({XKB_KEY_Escape});
    page.wait_until("document.hidden");
    ASSERT_TRUE(desktop_windows()->activate(editor->window()));
    page.wait_until("!document.hasFocus()");
    keys.press({XKB_KEY_x});
    // Compares the whole file, where saves() would be content with a part of it.
    EXPECT_TRUE(eventually([&] {
        keys.press({XKB_KEY_Control_L, XKB_KEY_s});
        return eventually([&] { return read_file(file) == "Dear Ann,x\nWe recieved it.\n"; }, 1s);
    })) << read_file(file).value_or("");
}

TEST_F(QuillInGtk, TakesAVeryLongTextWholeAndGivesItBack) {
    std::string rest;
    // A line has 33 bytes, so the loop stops after 6061 lines, at 200,013 bytes.
    while (rest.size() < 200'000)
        rest += "This line is right as it stands.\n";
    open("We recieved it.\n" + rest);
    EXPECT_EQ(capture()["scope"], "all");
    page.wait_until("document.body.innerText.includes('very long')");
    fix_and_apply();
    ASSERT_TRUE(saves(file, "We received it.\n"));
    // saves() has only seen the first line, so the rest is compared here. A plain == keeps a
    // failure from printing both long texts.
    EXPECT_TRUE(read_file(file).value() == "We received it.\n" + rest);
}

// An empty text is reported to the page as well, or capture() would never return; the page then
// shows it as an alert.
TEST_F(QuillInGtk, SaysThatThereIsNoText) {
    open("");
    capture();
    page.wait_until("!!document.querySelector('[role=alert]')");
    EXPECT_EQ(page.text("[role=alert]"),
              "No text found. Click into the text you are writing, or select some, then press Ctrl+Alt+G.");
    EXPECT_TRUE(clipboard_is_back());
}

TEST_F(QuillInGtk, KeepsTheMendedTextWhenTheEditorHasClosed) {
    open("We recieved it.");
    capture();
    editor->leave();
    // The window must really be gone first, or the text could still be pasted into it.
    ASSERT_TRUE(eventually([&] { return !desktop_windows()->rect(editor->window()); }));
    fix_and_apply();
    page.wait_until("!!document.querySelector('[role=alert]') && !document.hidden");
    EXPECT_THAT(page.text("[role=alert]"), HasSubstr("Click into the app you want to change first"));
    // The mended text stays in the page, so the user can still take it from there.
    EXPECT_EQ(page.text(".cm-content"), "We received it.");
}

// On X11 the owner of the clipboard hands out its content on request, so a stopped editor leaves
// the request unanswered. The capture has to end with an error, and the copy must still be there
// once the editor runs again.
TEST_F(QuillInGtk, LeavesAClipboardAloneWhoseOwnerHangs) {
    open("Copied before");
    keys.press({XKB_KEY_Control_L, XKB_KEY_a});
    keys.press({XKB_KEY_Control_L, XKB_KEY_c});
    const auto holds_the_copy = [&] { return clipboard->text().value_or("") == "Copied before"; };
    ASSERT_TRUE(eventually(holds_the_copy));
    // Takes the focus, so that the shortcut is pressed in a program that still answers.
    const OrderForm form(folder);
    editor->hang();
    EXPECT_EQ(capture()["error"],
              "Clipboard unavailable: The program that owns the clipboard does not answer.");
    editor->go_on();
    EXPECT_TRUE(eventually(holds_the_copy));
}

TEST_F(QuillAtWork, MendsAQtFieldButNotOneThatHasChangedSince) {
    const OrderForm form(folder);
    for (const auto key : {XKB_KEY_t, XKB_KEY_e, XKB_KEY_h})
        keys.press({xcb_keysym_t(key)});
    ASSERT_TRUE(form.comes_to_hold("notes=teh"));
    capture();

    fix_and_apply();
    ASSERT_TRUE(form.comes_to_hold("notes=the")) << form.content();
    // The second round starts only when the first has put the clipboard back.
    ASSERT_TRUE(clipboard_is_back());

    capture();
    ASSERT_TRUE(desktop_windows()->activate(form.window()));
    page.wait_until("!document.hasFocus()");
    keys.press({XKB_KEY_x});
    ASSERT_TRUE(form.comes_to_hold("notes=thex"));
    // catch() turns the refusal into a value, since run() throws when a promise is rejected. The x
    // has changed the field since the capture, so 'other' must not get into it.
    EXPECT_THAT(page.run("shell.invoke('quill_apply', { text: 'other' }).catch(why => why)").dump(),
                HasSubstr("no longer selected"));
    EXPECT_TRUE(form.comes_to_hold("notes=thex"));
}

TEST_F(QuillAtWork, MendsABrowsersTextField) {
    // The title is how the test sees into the browser: "Ready" once the field has the focus, and
    // after each input the field's value.
    const auto file = file_with("field.html", "<textarea autofocus onfocus=\"document.title='Ready'\" "
                                              "oninput='document.title=value'>We recieved it.</textarea>");
    const OpenProgram browser(browser_with(folder, "file://" + file), "Ready");
    EXPECT_EQ(capture()["text"], "We recieved it.");
    fix_and_apply();
    EXPECT_TRUE(eventually([&] { return browser.title() == "We received it."; }))
        << browser.title() << page.text("body");
    EXPECT_TRUE(clipboard_is_back());
}

// The paragraph can be selected but not edited, so the paste has no effect. The program has to
// notice that, show its page again and still hold the mended text.
TEST_F(QuillAtWork, KeepsTheMendedTextWhenAPageTakesNone) {
    // A selection from before the page had the focus is dropped when that comes.
    const auto file = file_with("page.html", R"(<p id=text>We recieved it.</p><script>
        const select = () => {
            if (!document.hasFocus()) return requestAnimationFrame(select);
            getSelection().selectAllChildren(text);
            document.title = 'Ready';
        };
        select();
        </script>)");
    const OpenProgram browser(browser_with(folder, "file://" + file), "Ready");
    EXPECT_EQ(capture()["text"], "We recieved it.");
    fix_and_apply();
    page.wait_until("!!document.querySelector('[role=alert]') && !document.hidden");
    EXPECT_THAT(page.text("[role=alert]"), HasSubstr("didn't take the text"));
    EXPECT_EQ(page.text(".cm-content"), "We received it.");
}

// The flat .fodt format is plain XML, so the saved document can be searched like any text file.
TEST_F(QuillAtWork, MendsAParagraphInLibreOfficeWriter) {
    const auto file = file_with("letter.fodt", R"(<?xml version="1.0"?>
        <office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
            xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"
            office:version="1.3" office:mimetype="application/vnd.oasis.opendocument.text">
        <office:body><office:text><text:p>We recieved it.</text:p><text:p>Teh rest stays.</text:p>
        </office:text></office:body></office:document>)");
    const OpenProgram writer(office_with(folder, file), "letter.fodt");
    ASSERT_TRUE(eventually([&] { // it shows its window before it takes keys
        // Ctrl+Home makes each round start from the same place, so repeating it does no harm.
        keys.press({XKB_KEY_Control_L, XKB_KEY_Home});
        keys.press({XKB_KEY_Shift_L, XKB_KEY_End});
        return eventually([&] { return clipboard->selected_in(writer.window()) == "We recieved it."; }, 2s);
    }));
    EXPECT_EQ(capture()["text"], "We recieved it.");
    // Goes to our page, which has had the focus since capture(), and takes the PRIMARY selection
    // away from Writer.
    keys.press({XKB_KEY_Shift_L, XKB_KEY_End});
    fix_and_apply();
    // The angle brackets belong to the tags on both sides: the paragraph holds this text and
    // nothing else.
    ASSERT_TRUE(saves(file, ">We received it.<"));
    EXPECT_THAT(read_file(file).value(),
                testing::AllOf(HasSubstr("Teh rest stays."), Not(HasSubstr("recieved"))));
}

// cat writes down what reaches the terminal. A stray key from the capture would show up in the
// file, and a Ctrl+C would end cat before the user's k arrives.
TEST_F(QuillAtWork, NeverInterruptsATerminal) {
    const auto typed = folder / "typed";
    // sh -c takes the argument after the script as $0, so the path needs no quoting inside the
    // script.
    const OpenProgram terminal({"xterm", "-T", "Shell", "-e", "sh", "-c", "cat > \"$0\"", typed.string()},
                               "Shell");
    EXPECT_THAT(capture()["error"].dump(), HasSubstr("No text found"));
    EXPECT_THAT(page.run("shell.invoke('quill_apply', { text: 'rm x\\n' }).catch(why => why)").dump(),
                HasSubstr("terminal"));
    ASSERT_TRUE(desktop_windows()->activate(terminal.window()));
    page.wait_until("!document.hasFocus()");
    keys.press({XKB_KEY_k});
    keys.press({XKB_KEY_Return});
    EXPECT_TRUE(eventually([&] { return read_file(typed).value_or("") == "k\n"; }))
        << "nothing but the user's keys";
}

// The same for text fields inside our own window, with the keys pressed by xdotool. Here page is
// the dock's page and quill the one that opens over it.
struct QuillInTheDock : testing::Test, OpenDock {
    Json capture() {
        DrivenPage& quill = program.page("quill");
        quill.wait_until("!!document.querySelector('.quill')");
        // Set to null only once the listener is there, which also drops the result of an earlier
        // call.
        quill.run("shell.listen('quill-capture', capture => window.captured = capture)"
                  ".then(() => window.captured = null)");
        EXPECT_TRUE(eventually([&] {
            sh("xdotool key ctrl+alt+g");
            return eventually([&] { return !quill.run("window.captured").is_null(); }, 10s);
        }));
        quill.wait_until("document.hasFocus()");
        // Hides the page again and waits until the dock has the focus back, so that the next keys
        // reach what was in use before.
        quill.run("shell.invoke('quill_hide')");
        page.wait_until("document.hasFocus()");
        return quill.run("window.captured");
    }
};

TEST_F(QuillInTheDock, LeavesItsTerminalRunningAndStillReadsTheMessageField) {
    open();
    open_terminal();
    // The 42 stands only in the output, not in the command as typed, so seeing it means that the
    // shell has run the line.
    enter("echo $((6 * 7)); cat > typed");
    wait_for(".xterm-rows", "42");
    EXPECT_THAT(capture()["error"].dump(), HasSubstr("No text found"));
    sh("xdotool key k Return");
    EXPECT_TRUE(eventually([&] { return read_file(project / "typed").value_or("") == "k\n"; }))
        << page.text(".xterm-rows");

    // The same window is refused while its terminal has the focus and read once the message field
    // has it.
    page.click(".composer textarea");
    page.type("We recieved it.");
    EXPECT_EQ(capture()["text"], "We recieved it.");
}

} // namespace
} // namespace zizo
