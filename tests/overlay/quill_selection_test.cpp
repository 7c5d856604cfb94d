/*
 * Starts real editors, office documents and web pages with misspelt text in them and checks how
 * the quill mends it there. A test describes the program's window, lets take() read the text and
 * mostly hands that result on to replace() with the mended words. What came of it is read from
 * outside the quill: from a file that the program writes, from the title that a page sets, or from
 * what is selected in the window. Programs need time, so these checks wait with eventually(), and
 * setup steps repeat their keys until the program answers. Where the user types meanwhile, his
 * keys are held before the call, the handle is passed to the quill, and resetting it lets them
 * through.
 */
#include "base/encoding.h"
#include "overlay/quill_selection.h"
#include "platform/field_text.h"
#include "support/chinese_input.h"
#include "support/hands.h"
#include "support/test_keyboard.h"

#include <fmt/format.h>

namespace zizo {
namespace {

// One program to test with one input method. The name becomes the end of the test's name, where
// googletest takes letters, digits and underscores only. The start words are a command line
// without the file, which the test adds at the end.
struct Editor {
    std::string name;
    ChineseInput::Method method;
    std::vector<std::string> start;
};

// Has no members, as the test makes its parts itself: the input method depends on the parameter.
// They are destroyed in reverse order, so the program goes before the input method and the folder
// that it uses.
class QuillInAnEditor : public testing::TestWithParam<Editor> {};

TEST_P(QuillInAnEditor, CorrectsTheTextWhileTheUserWritesChinese) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    const auto& [name, method, start] = GetParam();
    const ChineseInput chinese(method);
    const fs::path file = folder / "letter.txt";
    ASSERT_TRUE(create_file(file, "Thiss is a letter."));
    // The env command sets these variables for the started editor alone. GTK reads from
    // GTK_IM_MODULE which input method it talks to, so this must fit the one that was started
    // above.
    std::vector<std::string> editor{
        "env", method == ChineseInput::Method::ibus ? "GTK_IM_MODULE=ibus" : "GTK_IM_MODULE=fcitx",
        "XDG_DATA_HOME=" + folder.path().string()}; // no old session opens
    std::ranges::copy(start, std::back_inserter(editor));
    editor.push_back(file);
    const OpenProgram program(editor, "letter.txt");

    Hands hands;
    QuillSelection quill(*hands.windows, *hands.input, hands.keyboard, *hands.clipboard, *hands.activity);
    const DesktopWindow window = hands.windows->describe(program.window());
    const auto taken = quill.take(window, {});
    // The message after << is evaluated only when the check fails. So error() is asked for only
    // where there is an error, here and in the checks like it below.
    ASSERT_TRUE(taken) << taken.error().sentence;
    EXPECT_EQ(taken->text, "Thiss is a letter.");
    const auto replaced = quill.replace(window, *taken, "This is a letter.", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    // The file is the only view into the editor, so the text has to be saved before it can be
    // compared.
    EXPECT_TRUE(hands.keyboard.press_key_combo("ctrl+s"));
    // An editor may end the saved file with a line end, which trim takes off. While the file can't
    // be read it counts as empty, and the wait below goes on.
    const auto saved = [&] { return std::string(trim(read_file(file).value_or(""))); };
    EXPECT_TRUE(eventually([&] { return saved() == "This is a letter."; })) << saved();
}

// The empty first argument leaves out the prefix, so a test is called
// QuillInAnEditor.CorrectsTheTextWhileTheUserWritesChinese/of_GTK_4_past_ibus. The switches of
// both editors keep the started process from handing its file to an instance that runs already, as
// the window is looked for in this process.
INSTANTIATE_TEST_SUITE_P(
    , QuillInAnEditor,
    testing::Values(
        Editor{"of_GTK_3_past_fcitx5", ChineseInput::Method::fcitx5, {"mousepad", "--disable-server"}},
        Editor{"of_GTK_4_past_ibus", ChineseInput::Method::ibus, {"gnome-text-editor", "--standalone"}}),
    [](const auto& info) { return info.param.name; });

// What the tests below share. The order of the members matters: the quill is made from parts of
// hands, so hands must stand above it, and the desktop is made first and goes last. Googletest
// makes a new object for each test, so each has an empty folder and can call its page or letter
// the same. The aliases are one class under several names, which only group the tests in the
// report.
class QuillInAProgram : public testing::Test {
protected:
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    QuillSelection quill{*hands.windows, *hands.input, hands.keyboard, *hands.clipboard, *hands.activity};
};
using QuillBesideATerminal = QuillInAProgram;
using QuillInAForm = QuillInAProgram;
using QuillInAPage = QuillInAProgram;
using QuillInWriter = QuillInAProgram;

// As an IDE does: Ctrl+C would end what runs there.
TEST_F(QuillBesideATerminal, PressesNothingWhereItsProgramDrawsItByItself) {
    // The program gets this path, and the test reads there which keys have reached it, one on a
    // line.
    const fs::path keys = folder / "keys";
    const OpenProgram program({"/usr/bin/python3", TEST_PROGRAMS "/drawn_terminal.py", "4.0", keys},
                              "Workbench");
    // Presses the key until the program has written a whole line. The inner wait gives one press a
    // second to arrive; the outer one presses again, since a program may show its window before it
    // takes keys.
    const auto gets = [&](std::string_view key) {
        return eventually([&] {
            (void)hands.keyboard.press_key_combo(key);
            return eventually([&] { return read_file(keys).value_or("").ends_with("\n"); }, 1s);
        });
    };
    ASSERT_TRUE(gets("k"));
    // The first call may have pressed k several times. Emptying the file makes the count below
    // exact.
    ASSERT_TRUE(replace_file(keys, ""));
    EXPECT_FALSE(quill.take(hands.windows->describe(program.window()), {}));
    // A file that is still empty right after take() would prove little, as a key could be on its
    // way. Once this later k has arrived, an earlier key would have arrived too, and "k\n" would
    // not be all there is.
    ASSERT_TRUE(gets("k"));
    EXPECT_EQ(read_file(keys), "k\n");
}

TEST_F(QuillInAForm, MendsAFieldOfOneLineWhereNothingIsSelected) {
    const OrderForm form(folder);
    // Three presses go back through the form. The names only tell in a failure message which press
    // it was; that the caret has come to the customer field shows when the typed text arrives
    // there.
    for (const char* field : {"password", "number", "customer"})
        ASSERT_TRUE(hands.keyboard.press_key_combo("shift+tab")) << field;
    ASSERT_TRUE(hands.keyboard.type_unicode_text("Teh owner"));
    // Waits for the whole text, as take() could otherwise read a field that is half written.
    ASSERT_TRUE(form.comes_to_hold("customer=Teh owner")) << form.content();
    const DesktopWindow window = hands.windows->describe(form.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    EXPECT_EQ(taken->text, "Teh owner");
    const auto replaced = quill.replace(window, *taken, "The owner", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(form.comes_to_hold("customer=The owner")) << form.content();
}

// The form's last argument makes this the slow case. A text that is put in late must not be taken
// for a failed replacement, so replace() has to report success and the field has to hold the new
// text.
TEST_F(QuillInAForm, WaitsForAProgramThatPutsTheTextInLate) {
    const fs::path content = folder / "content";
    const OpenProgram program({"/usr/bin/python3", TEST_PROGRAMS "/field.py", "3.0", content, "late"},
                              "Field");
    const auto comes_to_hold = [&](std::string_view text) {
        // A file that can't be read yet compares as unequal, so the wait simply goes on.
        return eventually([&] { return read_file(content) == text; });
    };
    ASSERT_TRUE(hands.keyboard.type_unicode_text("Teh end"));
    ASSERT_TRUE(comes_to_hold("Teh end"));
    const DesktopWindow window = hands.windows->describe(program.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    const auto replaced = quill.replace(window, *taken, "The end", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(comes_to_hold("The end")) << read_file(content).value_or("");
}

// Tk leaves what was selected, and pastes beside it.
TEST_F(QuillInAForm, ReplacesTheWholeTextWhereAPasteWouldBeAddedToIt) {
    const fs::path content = folder / "content";
    // Doubled braces come out of fmt::format as single ones, and the one plain pair takes the
    // path. Tk adds a line end of its own to a text, hence "end - 1 char". The flag is set back to
    // 0 at the end of the handler, since <<Modified>> tells of a change of the flag: left at 1,
    // later edits would not be written.
    ASSERT_TRUE(create_file(folder / "note.tcl", fmt::format(R"(
        wm title . Note
        pack [text .note]
        .note insert end "Teh first line\nTeh end"
        bind .note <<Modified>> {{
            set file [open "{}" w]
            puts -nonewline $file [.note get 1.0 "end - 1 char"]
            close $file
            .note edit modified 0
        }}
        focus -force .note)",
                                                             content.string())));
    const OpenProgram program({"wish", folder / "note.tcl"}, "Note");
    const DesktopWindow window = hands.windows->describe(program.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    EXPECT_EQ(taken->text, "Teh first line\nTeh end");
    const auto replaced = quill.replace(window, *taken, "The first line\nThe end", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    // Compares the whole content. A plain paste would leave the old lines standing with the new
    // ones beside them, and a search for the new words alone would not notice.
    EXPECT_TRUE(eventually([&] { return read_file(content) == "The first line\nThe end"; }))
        << read_file(content).value_or("");
}

// It has selected all when it stops answering, and he goes on typing.
TEST_F(QuillInAForm, LetsGoOfTheTextWhenTheProgramAnswersLate) {
    // Two lengths of silence, so that the quill is tried with a program that comes back sooner and
    // with one that stays away longer.
    for (const int seconds : {4, 8}) {
        SCOPED_TRACE(seconds);
        const fs::path content = folder / fmt::format("content-{}", seconds);
        // Overwrites the script of the round before. In Tcl, "after 4000" without a command blocks
        // the whole program for four seconds, so it handles no keys and answers no requests. It
        // does so only on a copy with something selected. The caret is put at 1.0, the very
        // beginning, which the expected text below relies on.
        ASSERT_TRUE(replace_file(folder / "note.tcl", fmt::format(R"(
            wm title . "Note {0}"
            pack [text .note]
            .note insert end "Teh first line"
            .note mark set insert 1.0
            bind .note <<Copy>> {{ if {{[.note tag ranges sel] ne ""}} {{ after {0}000 }} }}
            bind .note <<Modified>> {{
                set file [open "{1}" w]
                puts -nonewline $file [.note get 1.0 "end - 1 char"]
                close $file
                .note edit modified 0
            }}
            focus -force .note)",
                                                                  seconds, content.string())));
        const OpenProgram program({"wish", folder / "note.tcl"}, fmt::format("Note {}", seconds));
        // From here on the user's keys are kept back until the handle is reset. The handle goes to
        // take() as well, so that it knows of them.
        auto users_keys = hands.input->hold_users_keys();
        ASSERT_TRUE(users_keys);
        // Plays the user's own keyboard, apart from hands.keyboard, through which the quill
        // presses its keys.
        TestKeyboard().press({XKB_KEY_x});
        (void)quill.take(hands.windows->describe(program.window()), {}, users_keys.get());
        users_keys.reset();
        // The x has to land at the caret, before "Teh". Had the text been left selected, the x
        // would have replaced it, and the file would hold "x" alone.
        EXPECT_TRUE(eventually([&] { return read_file(content) == "xTeh first line"; }))
            << read_file(content).value_or("");
    }
}

// Writes a letter as a flat OpenDocument file, one plain XML text, so that the tests can search a
// saved letter for words and tags. The paragraphs go in as they are and must be well-formed XML.
// The default style turns on hyphenation for US English, which the test with the divided words
// needs. A failed ASSERT in here ends only this function, not the test that calls it.
void write_letter(const fs::path& file, std::string_view paragraphs) {
    ASSERT_TRUE(create_file(file, fmt::format(R"(<?xml version="1.0"?>
        <office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
            xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"
            xmlns:table="urn:oasis:names:tc:opendocument:xmlns:table:1.0"
            xmlns:style="urn:oasis:names:tc:opendocument:xmlns:style:1.0"
            xmlns:fo="urn:oasis:names:tc:opendocument:xmlns:xsl-fo-compatible:1.0"
            office:version="1.3" office:mimetype="application/vnd.oasis.opendocument.text">
        <office:styles><style:default-style style:family="paragraph"><style:text-properties
            fo:language="en" fo:country="US" fo:hyphenate="true"/></style:default-style></office:styles>
        <office:body><office:text>{}</office:text></office:body></office:document>)",
                                              paragraphs)));
}

TEST_F(QuillInWriter, TakesAWholeLetterButNothingThatAPlainTextCannotReplace) {
    // The letter is "Teh first.", then above, then "Here", then behind, then "Ann". What above
    // opens, behind has to close: in the case of the cell, "Here" stands inside the table.
    struct Case {
        std::string_view name, above, behind = "";
    };
    for (const auto& [name, above, behind] :
         {Case{"letter", "<text:p>One<text:line-break/>two</text:p><text:p/>"},
          Case{"number", "<text:p><text:page-number/></text:p>"},
          Case{"list", "<text:list><text:list-item><text:p>Tom</text:p></text:list-item></text:list>"},
          Case{"comment",
               "<text:p>It<office:annotation><text:p>Ask</text:p></office:annotation> is</text:p>"},
          // Where the keys to the beginning and the end lead out of the cell.
          Case{"cell", "<table:table><table:table-column/><table:table-row><table:table-cell>",
               "</table:table-cell></table:table-row></table:table>"}}) {
        SCOPED_TRACE(name);
        // Each round has its own folder for the office's settings, so nothing that one round
        // leaves there reaches the next.
        const TestFolder own;
        const fs::path file = own / fmt::format("{}.fodt", name);
        write_letter(file,
                     fmt::format("<text:p>Teh first.</text:p>{}<text:p>Here</text:p>{}<text:p>Ann</text:p>",
                                 above, behind));
        const OpenProgram writer(office_with(own, file), file.filename().string());
        // Tells where the caret is by what it selects: Shift+Home from behind "Here" gives "Here",
        // and from another line or column something else. It leaves that text selected, which the
        // steps after it have to reckon with. Its wait is short, so that a loop around it can
        // press again.
        const auto selects = [&](std::string_view text) { // up to where its line begins
            (void)hands.keyboard.press_key_combo("shift+home");
            return eventually([&] { return hands.clipboard->selected_in(writer.window()) == text; }, 2s);
        };
        ASSERT_TRUE(eventually([&] { // it shows its window before it takes keys
            for (const char* key : {"ctrl+end", "up", "end"})
                (void)hands.keyboard.press_key_combo(key);
            return selects("Here");
        }));
        // Drops the selection that the wait has left and puts the caret behind "Here". The quill
        // is to find nothing selected and so take the whole letter.
        ASSERT_TRUE(hands.keyboard.press_key_combo("end"));
        const DesktopWindow window = hands.windows->describe(writer.window());
        const auto taken = quill.take(window, {});
        EXPECT_TRUE(selects("Here")) << "the caret is where it was";
        // A page number, a list, a comment and a cell would be lost or changed if plain text were
        // put in their place. So these letters have to be refused, but with the caret left where
        // it was, as checked just before.
        if (name != "letter") {
            EXPECT_FALSE(taken) << taken->text;
            continue;
        }
        ASSERT_TRUE(taken) << taken.error().sentence;
        // The line break and the ends of paragraphs each give one line end.
        // "One<text:line-break/>two" becomes "One\ntwo", and the empty paragraph after it makes
        // the empty line before "Here".
        EXPECT_EQ(taken->text, "Teh first.\nOne\ntwo\n\nHere\nAnn");
        // The check above has left "Here" selected. The whole letter is to be replaced all the
        // same, and the caret is to stand behind "Here" again, where it was when the text was
        // taken.
        const auto replaced = quill.replace(window, *taken, "The first.\nOne\ntwo\n\nHere\nAnn", {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
        ASSERT_TRUE(hands.input->type_text(" I am"));
        EXPECT_TRUE(selects("Here I am")) << "and he goes on there";
        ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+s"));
        EXPECT_TRUE(eventually([&] { return read_file(file).value_or("").contains(">The first.<"); }));
        EXPECT_FALSE(read_file(file).value_or("").contains("Teh"));
    }
}

// In one with a last line that is empty, where he writes on.
TEST_F(QuillInWriter, LetsTheUserWriteOnAndTakeBackAllOfAMendedLetterAtOnce) {
    // The thumb with its skin tone is one character to the user but two code points, four UTF-16
    // units and eight bytes. Counting keys or lengths in the wrong unit would miss the place.
    write_letter(folder / "letter.fodt", "<text:p>Teh 👍🏽 end.</text:p><text:p>Ann</text:p><text:p/>");
    // The mark at the beginning belongs to the encoding and must not show up in the text. The note
    // ends with two line ends and the letter with an empty paragraph; Writer shows both alike, so
    // one expected text serves for both.
    ASSERT_TRUE(create_file(folder / "note.txt", "\uFEFFTeh 👍🏽 end.\nAnn\n\n"));
    for (const char* name : {"letter.fodt", "note.txt"}) {
        SCOPED_TRACE(name);
        const TestFolder settings;
        const OpenProgram writer(office_with(settings, folder / name), name);
        const auto selects_all = [&](std::string_view text) {
            (void)hands.keyboard.press_key_combo("ctrl+a");
            return eventually([&] { return hands.clipboard->selected_in(writer.window()) == text; }, 2s);
        };
        ASSERT_TRUE(eventually([&] { return selects_all("Teh 👍🏽 end.\nAnn\n"); }));
        // Drops the selection and puts the caret into the empty last line, where the user is to
        // write on.
        ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+end"));
        const DesktopWindow window = hands.windows->describe(writer.window());
        const auto taken = quill.take(window, {});
        ASSERT_TRUE(taken) << taken.error().sentence;
        const auto replaced = quill.replace(window, *taken, "The 👍🏽 end.\nAnn\n", {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
        ASSERT_TRUE(hands.input->type_text("PS"));
        EXPECT_TRUE(selects_all("The 👍🏽 end.\nAnn\nPS"));
        // The first step takes back "PS", the second has to take back the whole mending. If that
        // were made of several steps, part of the mended text would still be there after two.
        for (const char* key : {"ctrl+z", "ctrl+z"}) // his own words first
            ASSERT_TRUE(hands.keyboard.press_key_combo(key));
        EXPECT_TRUE(selects_all("Teh 👍🏽 end.\nAnn\n"));
    }
}

TEST_F(QuillInWriter, GoesBackBehindWordsThatAreDivided) {
    std::string text = "Teh co­operation:";
    for (int word = 0; word < 20; ++word)
        text += " internationalization";
    const fs::path file = folder / "letter.fodt";
    write_letter(file, fmt::format("<text:p>{} -</text:p>", text));
    const OpenProgram writer(office_with(folder, file), "letter.fodt");
    const auto selects_all = [&](std::string_view wanted) {
        (void)hands.keyboard.press_key_combo("ctrl+a");
        return eventually([&] { return hands.clipboard->selected_in(writer.window()) == wanted; }, 2s);
    };
    ASSERT_TRUE(eventually([&] { return selects_all(text + " -"); }));
    ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+end"));
    const DesktopWindow window = hands.windows->describe(writer.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    // Takes "Teh", three bytes, off the front and puts eleven characters there, so the first line
    // is filled differently and the words may be divided at other places than before.
    const std::string mended = "Some of the" + text.substr(3);
    const auto replaced = quill.replace(window, *taken, mended + " -", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    ASSERT_TRUE(hands.input->type_text("5"));
    // The 5 must come right behind the last hyphen, which shows that the caret has come back to
    // the end of a text that was laid out anew.
    EXPECT_TRUE(selects_all(mended + " -5"));
}

TEST_F(QuillInWriter, LeavesTheLineEndThatIsSelectedWithALine) {
    const fs::path file = folder / "letter.fodt";
    // Five kinds of neighbours: a line, the line to mend, an empty paragraph, a heading and a
    // list. If a selected line end were replaced too, the heading could run into the list or lose
    // its style.
    write_letter(file, "<text:p>Hi,</text:p><text:p>see teh sea.</text:p><text:p/>"
                       "<text:h text:outline-level='1'>Teh trip</text:h><text:list>"
                       "<text:list-item><text:p>teh tent</text:p></text:list-item>"
                       "<text:list-item><text:p>water</text:p></text:list-item></text:list>");
    const OpenProgram writer(office_with(folder, file), "letter.fodt");
    // Presses a whole row of keys and compares only the beginning of what is selected, since
    // Writer copies a list item with its indent and mark before the words.
    const auto selects = [&](const std::vector<std::string>& keys, std::string_view text) {
        (void)hands.keyboard.press_keys(keys);
        return eventually([&] { return hands.clipboard->selected_in(writer.window()).starts_with(text); },
                          2s);
    };
    // Repeats until the letter is open and takes keys; only then is the window described.
    ASSERT_TRUE(eventually([&] { return selects({"ctrl+home", "shift+end"}, "Hi,"); }));
    const DesktopWindow window = hands.windows->describe(writer.window()); // now it is called Writer
    // The keys select a line, selected is how the selection begins as Writer tells it, and taken
    // is what the quill is to make of it: the words without the line ends behind them or a list's
    // mark before them.
    struct Case {
        std::vector<std::string> keys;
        std::string_view selected, taken;
    };
    // The first case selects downwards from "see" to the beginning of the heading, so it holds two
    // line ends, its own and that of the empty paragraph. The other two begin behind the line and
    // select backwards, so the caret stands at the front. In the last one only the blank before
    // the list's mark is compared.
    for (const auto& [keys, selected, taken_text] :
         {Case{{"ctrl+home", "down", "shift+down", "shift+down"}, "see teh sea.\n\n", "see teh sea."},
          Case{{"ctrl+end", "up", "home", "shift+up", "shift+home"}, "Teh trip\n", "Teh trip"},
          Case{{"ctrl+end", "home", "shift+up"}, " ", "teh tent"}}) {
        SCOPED_TRACE(taken_text);
        ASSERT_TRUE(eventually([&] { return selects(keys, selected); }));
        const auto taken = quill.take(window, {});
        ASSERT_TRUE(taken) << taken.error().sentence;
        EXPECT_EQ(taken->text, taken_text);
        const std::string mended = replace_all(replace_all(taken->text, "teh", "the"), "Teh", "The");
        const auto replaced = quill.replace(window, *taken, mended, {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
    }
    (void)hands.keyboard.press_key_combo("ctrl+a");
    // The words of the list are looked for apart from the rest, because its marks stand between
    // them and the heading when everything is selected.
    EXPECT_TRUE(eventually([&] {
        const std::string text = hands.clipboard->selected_in(writer.window());
        return text.starts_with("Hi,\nsee the sea.\n\nThe trip\n") && text.contains("the tent\n");
    })) << hands.clipboard->selected_in(writer.window());
    ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+s"));
    // Looks for the closing tag of a heading. The words alone would also be found if the line had
    // become a plain paragraph.
    EXPECT_TRUE(eventually([&] { return read_file(file).value_or("").contains(">The trip</text:h>"); }));
    EXPECT_TRUE(read_file(file).value_or("").contains(">see the sea.</text:p>"));
}

TEST_F(QuillInAPage, ReplacesTheTextWhereNothingIsSelectedAndThePageCopiesALineAllTheSame) {
    // The text comes to the page behind the # of the address, percent-encoded: %20 is a blank and
    // %0A a line end. The page's title shows a blank as a dot in the middle and a line end as "|".
    const OpenProgram browser(
        browser_with(folder, "file://" TEST_PROGRAMS "/code_editor.html#A%20sentance.%0AThe%20end."),
        "Text: A·sentance.");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    // The page copies the caret's line even with nothing selected. Taking that copy for a
    // selection would give one of the two lines, not both.
    EXPECT_EQ(taken->text, "A sentance.\nThe end.");
    const auto replaced = quill.replace(window, *taken, "A sentence.\nThe end.", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: A·sentence.|The·end."; }))
        << browser.title();

    ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+home"));
    ASSERT_TRUE(hands.keyboard.press_key_combo("shift+down"));
    // The page copies a line in either case, so the copy can't tell whether it is selected. The
    // test goes on only when the field itself tells of a selection, or take() could still read the
    // whole field.
    ASSERT_TRUE(eventually([&] {
        const auto told = hands.keyboard.text_in(window, {});
        return told && told->has_selection({}) == true;
    }));
    const auto line = quill.take(window, {});
    ASSERT_TRUE(line) << line.error().sentence;
    EXPECT_EQ(line->text, "A sentence.\n") << "when it is selected";
    // The same kind of copy as before, but now selected by the user: only this line is his text,
    // and replace() must not take it for the whole field.
    EXPECT_FALSE(line->whole_field);
}

// It copies the line of the caret without its end, as if that were selected.
TEST_F(QuillInAPage, MendsCodeMirrorsTextWhereNothingIsSelected) {
    // Bundles the editor into one script that a plain script tag can load. NODE_PATH lets the
    // bundler find the packages of the frontend, as the script itself lies outside that folder.
    ASSERT_TRUE(run_process({{FRONTEND "/node_modules/.bin/esbuild", TEST_PROGRAMS "/code_mirror.js",
                              "--bundle", "--format=iife", "--outfile=" + (folder / "editor.js").string()},
                             {},
                             {{"NODE_PATH", FRONTEND "/node_modules"}}}));
    ASSERT_TRUE(create_file(folder / "page.html",
                            "<!doctype html><title>Loading</title><body><script src='editor.js'></script>"));
    std::string lines; // it tells only those in sight
    for (int line = 2; line <= 300; ++line)
        lines += fmt::format("\n{}", line);
    // The first line, "Teh one.", has 8 characters. Up to the end of 150 the others have 8 * 2 +
    // 90 * 3 + 51 * 4 = 490, line ends included, so the caret stands at 498.
    const std::size_t behind_150 = 8 + lines.find("\n151");
    // The caret is counted as JavaScript counts, in UTF-16 units. In "Teh 👍🏽 and 🇩🇪." the 17 is 4
    // + 4 + 5 + 4, which is right behind the flag and before the full stop.
    struct Case {
        std::string text;
        std::size_t caret = 0;
        std::string written; // with a "!" where he writes on
    };
    // The caret may stand in the middle of a mended word: in "Teh end." it is behind "Te", and
    // after mending behind "Th". At the end of the text it has to stay at the end, and in the long
    // text it has to come back to a line far below the mended one.
    for (const auto& [text, caret, written] :
         {Case{"Teh one sentance.", 11, "The one sen!tence."},
          Case{"Teh one sentance.", 17, "The one sentence.!"},
          Case{"Teh one.\nTeh end.", 11, "The one.\nTh!e end."},
          Case{"Teh 👍🏽 and 🇩🇪.", 17, "The 👍🏽 and 🇩🇪!."},
          Case{"Teh one." + lines, behind_150, "The one." + replace_all(lines, "150", "150!")}}) {
        SCOPED_TRACE(caret);
        // The page gets a small JSON list of text and caret. Only line ends are escaped here, so a
        // text in the cases must hold no quotation marks or backslashes.
        const std::string shown = fmt::format(R"(["{}",{}])", replace_all(text, "\n", "\\n"), caret);
        const OpenProgram browser(
            browser_with(folder,
                         fmt::format("file://{}#{}", (folder / "page.html").string(), percent_encode(shown))),
            "Text: ");
        for (const char* key : {"left", "right"}) // there it is in sight
            ASSERT_TRUE(hands.keyboard.press_key_combo(key));
        const DesktopWindow window = hands.windows->describe(browser.window());
        // Gives the line with the caret and the caret's place in it as one string, such as
        // "150:3". It is empty while the field can't be read or no line in sight has the caret.
        const auto line_of_caret = [&] {
            const auto field = hands.focus->text_in(window);
            for (const FieldText::Line& line : field ? field->lines() : std::vector<FieldText::Line>())
                if (line.caret) return fmt::format("{}:{}", line.text, *line.caret);
            return std::string();
        };
        std::string there;
        // Keeps the first answer that is not empty, to compare it with the place after take().
        ASSERT_TRUE(eventually([&] { return !(there = line_of_caret()).empty(); }));
        const auto taken = quill.take(window, {});
        ASSERT_TRUE(taken) << taken.error().sentence;
        EXPECT_TRUE(taken->whole_field);
        EXPECT_TRUE(eventually([&] { return line_of_caret() == there; })) << "the caret is where it was";
        // Without its "!" the written text is the mended one. Typing the "!" afterwards puts it
        // back exactly if the caret is right, so one title checks both the text and the caret. No
        // text may hold another "!".
        const auto replaced = quill.replace(window, *taken, replace_all(written, "!", ""), {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
        ASSERT_TRUE(hands.input->type_text("!"));
        const std::string title = "Text: " + replace_all(written, "\n", "|");
        EXPECT_TRUE(eventually([&] { return browser.title() == title; })) << browser.title();
    }
}

// As TeXworks does.
TEST_F(QuillInAPage, TakesTheTextOnceWhereAnArrowLeavesTheCaretAtTheBeginning) {
    // With a text selected, the right arrow usually puts the caret behind it. This page puts it
    // before the text and stops the usual step. Whoever trusts that key to get to the end would
    // work from the wrong side, and could read or write the text twice.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title><textarea>Teh one. The other.
</textarea><script>
            const field = document.querySelector("textarea");
            field.onkeydown = (event) => {
                if (event.key != "ArrowRight" || event.shiftKey || field.selectionStart == field.selectionEnd) return;
                field.selectionEnd = field.selectionStart;
                event.preventDefault();
            };
            field.oninput = () => (document.title = "Text: " + field.value.trim());
            field.onfocus = () => {
                field.setSelectionRange(8, 8);
                document.title = "Ready";
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Ready");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    EXPECT_EQ(taken->text, "Teh one. The other.\n");
    const auto replaced = quill.replace(window, *taken, "The one. The other.\n", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: The one. The other."; }))
        << browser.title();
}

// As a triple click selects it.
TEST_F(QuillInAPage, LeavesTheNextParagraphAloneWhenTheSelectionEndsWhereThatBegins) {
    // The selection runs from the first letter of the first paragraph to place 0 of the second. It
    // holds the paragraph's end but no letter of the next one, so the copy is "Their are
    // three.\n\n".
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Their are three.</p><p>The next one.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerText.trim().replace(/\n+/g, "|"));
            field.oninput = tell;
            field.onfocus = () => {
                const [first, next] = field.children;
                getSelection().setBaseAndExtent(first.firstChild, 0, next, 0);
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    EXPECT_EQ(taken->text, "Their are three.\n\n");
    const auto replaced = quill.replace(window, *taken, "There are three.\n\n", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    // The "|" stands for the boundary between the paragraphs. If the selected line ends were
    // replaced along with the words, the two could become one and the "|" would be gone.
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: There are three.|The next one."; }))
        << browser.title();
}

TEST_F(QuillInAPage, KeepsTheParagraphsAsTheyAre) {
    // The selection begins behind "Dear Ann, ", which is 10 characters, and ends behind "Teh end",
    // which is 7. So both outer paragraphs are selected only in part, and an empty one lies
    // between. The title shows the tags, so a changed structure is seen as well as a changed word.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Dear Ann, their are three.</p><p>Fine.</p><p><br></p><p>Teh end, Tom</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerHTML);
            field.oninput = tell;
            field.onfocus = () => {
                const first = field.firstChild.firstChild, last = field.lastChild.firstChild;
                getSelection().setBaseAndExtent(first, 10, last, 7);
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    // The quill may need the clipboard for its work. What the user had copied has to be back there
    // in the end.
    ASSERT_TRUE(hands.clipboard->set_text("the user's own"));
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    std::string mended = replace_all(taken->text, "their", "there");
    mended = replace_all(mended, "Teh", "The");
    const auto replaced = quill.replace(window, *taken, mended, {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    const auto text = "Text: <p>Dear Ann, there are three.</p><p>Fine.</p><p><br></p><p>The end, Tom</p>";
    EXPECT_TRUE(eventually([&] { return browser.title() == text; })) << browser.title();
    EXPECT_TRUE(eventually([&] { return hands.clipboard->text() == "the user's own"; }));
}

// As mail pages begin a letter.
TEST_F(QuillInAPage, JoinsNothingToALineThatIsNoParagraph) {
    // The first line is bare text in the field with no element of its own, followed by a block and
    // a list. The family is one character to the user but three people and two joiners, 8 UTF-16
    // units.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title><meta charset="utf-8">
        <div contenteditable>Teh 👩‍👩‍👧 first<div>Fine.</div><ul><li>Teh list</li></ul></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerHTML);
            field.oninput = field.onfocus = tell;
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    const auto replaced = quill.replace(window, *taken, replace_all(taken->text, "Teh", "The"), {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(eventually([&] {
        return browser.title() ==
               "Text: The 👩‍👩‍👧 first<div>Fine.</div><ul><li>The list</li></ul>";
    })) << browser.title();
}

// As Trumbowyg does when a key comes up.
TEST_F(QuillInAPage, JoinsNoParagraphsWhereThePagePutsItsSelectionBackALittleTooFar) {
    // When a key of one character comes up while a paragraph is selected from its beginning, the
    // page moves the start of the selection to the end of the paragraph before. With "Teh second."
    // selected, it then starts at place 10, behind "Teh first.". Text put in there would swallow
    // the boundary and join the two. Keys with longer names, such as ArrowLeft, change nothing.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Teh first.</p><p>Teh second.</p><p>Teh third.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerHTML);
            field.oninput = tell;
            field.onkeyup = ({ key }) => {
                const { isCollapsed, focusNode, focusOffset, anchorNode, anchorOffset } = getSelection();
                const before = anchorNode.parentNode.previousSibling;
                if (isCollapsed || key.length > 1 || anchorOffset > 0 || !before) return;
                getSelection().setBaseAndExtent(before.firstChild, before.innerText.length, focusNode, focusOffset);
            };
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    const auto replaced = quill.replace(window, *taken, replace_all(taken->text, "Teh", "The"), {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(eventually([&] {
        return browser.title() == "Text: <p>The first.</p><p>The second.</p><p>The third.</p>";
    })) << browser.title();
}

TEST_F(QuillInAPage, MendsTheWordsAroundAMentionAndALink) {
    // The mention can't be edited, and the link would lose its address if its words were replaced
    // from outside. The words around both can be mended one by one.
    const std::string text =
        "<p>Hi <i contenteditable=\"false\">@Teh Ode</i>, teh <b>secnd</b> plan came.</p>"
        "<p>See <a href=\"x\">teh site</a>, teh end of of it.</p>";
    ASSERT_TRUE(
        create_file(folder / "page.html", "<title>Loading</title><div contenteditable>" + text + R"(</div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerHTML.replaceAll("&nbsp;", " "));
            field.oninput = tell;
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                getSelection().collapseToEnd();
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    // The blank before "teh" leaves the "Teh" of the mention alone but also changes "teh site"
    // inside the link. That is the one change that the quill is expected not to make.
    std::string mended = replace_all(taken->text, " teh", " the");
    mended = replace_all(replace_all(mended, "secnd", "second"), "of of", "of");
    auto users_keys = hands.input->hold_users_keys();
    ASSERT_TRUE(users_keys);
    TestKeyboard().press({XKB_KEY_x});
    const auto replaced = quill.replace(window, *taken, mended, {}, users_keys.get());
    // The outcome is mixed: the other words are mended, but the link keeps its own, so replace()
    // has to report a failure that says so. With the user's x waiting, the kind has to be stopped.
    ASSERT_FALSE(replaced) << "nothing can be said to be in place of the link's words";
    EXPECT_TRUE(replaced.error().sentence.contains("as they were")) << replaced.error().sentence;
    EXPECT_EQ(replaced.error().kind, FailureKind::stopped) << "he is writing on there";
    users_keys.reset();
    // Builds the expected page from the first one. The link's "teh" follows a tag and not ", ", so
    // it stays, and the x that was held comes behind the last word, where the caret was.
    std::string now = replace_all(replace_all(text, ", teh", ", the"), "secnd", "second");
    now = replace_all(now, "of of it.", "of it.x");
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: " + now; })) << browser.title();
}

TEST_F(QuillInAPage, MendsEachWordOfABoldOne) {
    // Bold and italic words are to be mended inside their own elements. Replacing the whole line
    // with plain text would lose the tags, which the title shows. A browser may write a blank
    // beside an edit as &nbsp;, hence the replacement in tell().
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title><meta charset="utf-8">
        <div contenteditable><p>I got <b>teh secnd parcel</b> yesterday, and teh <i>bil</i> too.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerHTML.replaceAll("&nbsp;", " "));
            field.oninput = field.onfocus = tell;
            field.focus();
        </script>)"));
    const std::string page = "file://" + (folder / "page.html").string();
    for (const auto& start : {browser_with(folder, page), firefox_with(folder, {page})}) {
        SCOPED_TRACE(start.front());
        const OpenProgram browser(start, "Text: ");
        const DesktopWindow window = hands.windows->describe(browser.window());
        // Takes and mends once and waits for the page to show it. A failed ASSERT leaves only this
        // lambda. The title is compared by its beginning, since a browser may put its own name
        // behind it.
        const auto mend = [&](std::string_view mended, std::string_view text) {
            const auto taken = quill.take(window, {});
            ASSERT_TRUE(taken) << taken.error().sentence;
            const auto replaced = quill.replace(window, *taken, mended, {});
            EXPECT_TRUE(replaced) << replaced.error().sentence;
            EXPECT_TRUE(eventually([&] { return browser.title().starts_with(text); })) << browser.title();
        };
        mend("I got the second parcel yesterday, and the bill too.",
             "Text: <p>I got <b>the second parcel</b> yesterday, and the <i>bill</i> too.</p>");
        // The first round found only a caret, this one finds everything selected. It also works on
        // text that the quill itself has put in, where "the" before the italic word becomes "a".
        ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+a"));
        mend("I got the second letter yesterday, and a bill too.",
             "Text: <p>I got <b>the second letter</b> yesterday, and a <i>bill</i> too.</p>");
    }
}

TEST_F(QuillInAPage, TearsNothingWhereTheMendedTextHasOtherParagraphs) {
    // The height is that of the field, mended is what comes in place of the selection, and text is
    // the page's HTML after it.
    struct Case {
        std::string_view height, mended, text;
    };
    // The selection "teh one.\n\nTeh" holds one boundary. In the first case the mended text has
    // two: the first keeps the old boundary, the second becomes two line breaks inside the next
    // paragraph. In the second case it has none, so the paragraphs become one. The last differs
    // from the first only in the low field and ends with real paragraphs.
    for (const auto& [height, mended, text] :
         {Case{"200px", "the one.\n\nA new one.\n\nThe",
               "<p>Dear Ann, the one.</p><p>A new one.<br><br>The next.</p><p>Tom</p>"},
          Case{"200px", "the one and the", "<p>Dear Ann, the one and the next.</p><p>Tom</p>"},
          // It may be a chat's, which sends what is there also with Shift: there it is pasted.
          Case{"30px", "the one.\n\nA new one.\n\nThe",
               "<p>Dear Ann, the one.</p><p>A new one.</p><p><br></p><p>The next.</p><p>Tom</p>"}}) {
        // The page itself is a format string here, so the braces of its script are doubled. The
        // selection runs from behind "Dear Ann, " to behind the "Teh" of the next paragraph.
        ASSERT_TRUE(replace_file(folder / "page.html", fmt::format(R"(<title>Loading</title>
            <div contenteditable style="height: {}; overflow: auto"><p>Dear Ann, teh one.</p><p>Teh next.</p><p>Tom</p></div>
            <script>
                const field = document.querySelector("div");
                const tell = () => (document.title = "Text: " + field.innerHTML.replaceAll("&nbsp;", " "));
                field.oninput = tell;
                field.onfocus = () => {{
                    const [first, next] = field.children;
                    getSelection().setBaseAndExtent(first.firstChild, 10, next.firstChild, 3);
                    tell();
                }};
                field.focus();
            </script>)",
                                                                   height)));
        const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()),
                                  "Text: ");
        const DesktopWindow window = hands.windows->describe(browser.window());
        const auto taken = quill.take(window, {});
        ASSERT_TRUE(taken) << taken.error().sentence;
        ASSERT_EQ(taken->text, "teh one.\n\nTeh");
        const auto replaced = quill.replace(window, *taken, mended, {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
        EXPECT_TRUE(eventually([&] { return browser.title() == "Text: " + std::string(text); }))
            << browser.title();
    }
}

TEST_F(QuillInAPage, RefusesParagraphsThatThePageCopiesAsOneLine) {
    // The page's copy says two things: as HTML there are two paragraphs, as plain text one line
    // with a blank between them. Mending from that line would lose the boundary, so take() has to
    // refuse and tell the user what he can do instead.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Their are three.</p><p>The next one.</p></div>
        <script>
            const field = document.querySelector("div");
            field.oncopy = (event) => {
                event.clipboardData.setData("text/html", field.innerHTML);
                event.clipboardData.setData("text/plain", field.innerText.replace(/\n+/g, " "));
                event.preventDefault();
            };
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                document.title = "Ready";
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Ready");
    const auto taken = quill.take(hands.windows->describe(browser.window()), {});
    ASSERT_FALSE(taken) << taken->text;
    EXPECT_TRUE(taken.error().sentence.contains("one paragraph at a time")) << taken.error().sentence;
}

TEST_F(QuillInAPage, LosesNoParagraphToAUserWhoWritesOn) {
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Teh 1st.</p><p>Teh 2nd.</p><p>Teh 3rd.</p><p>Teh 4th.</p><p>Teh 5th.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerText.trim().replace(/\n+/g, "|"));
            field.oninput = tell;
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    // Plays a user whose keys are not held. He waits until the first paragraph is mended, then
    // presses x every 70 ms, so his keys fall into the middle of the work. The thread is declared
    // after the browser, so it is stopped and joined before the browser goes.
    const std::jthread user([&](const std::stop_token& stop) {
        TestKeyboard keys;
        while (!browser.title().contains("The 1st.") && system_clock().sleep(10ms, stop)) {
        }
        while (system_clock().sleep(70ms, stop))
            keys.press({XKB_KEY_x});
    });
    const auto replaced = quill.replace(window, *taken, replace_all(taken->text, "Teh", "The"), {});
    // With strange keys coming in, the quill can't know any more where its own text lands. It has
    // to give up and say that it was stopped.
    ASSERT_FALSE(replaced);
    EXPECT_EQ(replaced.error().kind, FailureKind::stopped) << replaced.error().sentence;
    // How far the mending came and where each x fell depends on timing, so both are evened out:
    // every x is taken away and every "Teh" counts as mended. That also turns "Text" into "Tet".
    // What is left to fail is a paragraph that is lost or joined to another.
    const auto text = [&] { return replace_all(replace_all(browser.title(), "x", ""), "Teh", "The"); };
    EXPECT_TRUE(eventually([&] { return text() == "Tet: The 1st.|The 2nd.|The 3rd.|The 4th.|The 5th."; }))
        << browser.title();
}

TEST_F(QuillInAPage, PutsWhatTheUserTypesMeanwhileBehindTheText) {
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Teh 1st.</p><p>Teh 2nd.</p><p>Teh 3rd.</p><p>Fine.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerText.trim().replace(/\n+/g, "|"));
            field.oninput = tell;
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                getSelection().collapseToEnd();
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    auto users_keys = hands.input->hold_users_keys();
    ASSERT_TRUE(users_keys);
    // Types "tom" as soon as the first paragraph is mended, while the others are still to come.
    // Unlike in the test before, the keys are held, so they must neither stop the quill nor fall
    // between its words.
    const std::jthread user([&](const std::stop_token& stop) {
        while (!browser.title().contains("The 1st.") && system_clock().sleep(10ms, stop)) {
        }
        for (const auto key : {XKB_KEY_t, XKB_KEY_o, XKB_KEY_m})
            TestKeyboard().press({xcb_keysym_t(key)});
    });
    const auto replaced =
        quill.replace(window, *taken, replace_all(taken->text, "Teh", "The"), {}, users_keys.get());
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    // Lets the held keys through. The caret was at the end when the text was taken, so they come
    // behind "Fine.", which itself needed no mending.
    users_keys.reset();
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: The 1st.|The 2nd.|The 3rd.|Fine.tom"; }))
        << browser.title();
}

TEST_F(QuillInAPage, MendsALongLineWithALinkWhileTheUserWritesOn) {
    // The eight words to mend lie apart in one line behind a link, so the work takes a while. None
    // of them is in the link, so here everything can be mended and replace() has to succeed.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>See <a href="x">it</a>: teh 1, teh 2, teh 3, teh 4, teh 5, teh 6, teh 7, teh 8.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerText.trim());
            field.oninput = tell;
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                getSelection().collapseToEnd();
                tell();
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    auto users_keys = hands.input->hold_users_keys();
    ASSERT_TRUE(users_keys);
    // Pressed before the work begins, so the x waits through all eight places and must turn up
    // only at the very end.
    TestKeyboard().press({XKB_KEY_x});
    const auto replaced =
        quill.replace(window, *taken, replace_all(taken->text, "teh", "the"), {}, users_keys.get());
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    users_keys.reset();
    const auto text = "Text: See it: the 1, the 2, the 3, the 4, the 5, the 6, the 7, the 8.x";
    EXPECT_TRUE(eventually([&] { return browser.title() == text; })) << browser.title();
}

// Above a signature with a link and a mail that he answers.
TEST_F(QuillInAPage, LetsTheUserWriteOnWhereHeWas) {
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title><meta charset="utf-8">
        <div contenteditable style="min-height: 200px"><div>Hi Tom,</div><div>I recieved teh parcel.</div><div><br></div>
        <div>Ann, <a href="x">ann.org</a></div><blockquote><div>Did you get it?</div></blockquote></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerText.trim().replace(/\s*\n\s*/g, "|"));
            field.oninput = tell;
            field.onfocus = () => {
                getSelection().collapse(field.children[1].firstChild, 22);
                tell();
            };
            field.focus();
        </script>)"));
    const std::string page = "file://" + (folder / "page.html").string(),
                      below = "|Ann, ann.org|Did you get it?";
    for (const auto& start : {browser_with(folder, page), firefox_with(folder, {page})}) {
        SCOPED_TRACE(start.front());
        const OpenProgram browser(start, "Text: Hi Tom");
        // Looks for the text together with all that stands below it, so each check also proves
        // that the signature and the quoted mail are unchanged.
        const auto shows = [&](std::string_view text) {
            return eventually([&] { return browser.title().contains(std::string(text) + below); });
        };
        const DesktopWindow window = hands.windows->describe(browser.window());
        // Taken once without replacing anything: the words typed next must come behind "parcel.",
        // as if nothing had happened. The text has changed after that, so it is taken again before
        // it is mended.
        ASSERT_TRUE(quill.take(window, {}));
        ASSERT_TRUE(hands.input->type_text(" Thx"));
        ASSERT_TRUE(shows("Text: Hi Tom,|I recieved teh parcel. Thx")) << browser.title();
        const auto taken = quill.take(window, {});
        ASSERT_TRUE(taken) << taken.error().sentence;
        const auto replaced = quill.replace(
            window, *taken,
            replace_all(taken->text, "recieved teh parcel. Thx", "received the parcel. Thx\nIt is fine."),
            {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
        ASSERT_TRUE(hands.input->type_text("!"));
        // The mended text has a new line behind the caret's own. The "!" has to come behind "Thx",
        // where the user was, and not behind the line that was added.
        EXPECT_TRUE(shows("Hi Tom,|I received the parcel. Thx!|It is fine.")) << browser.title();
    }
}

TEST_F(QuillInAPage, LetsTheUserWriteOnBehindTheLinesThatHeHasSelected) {
    // The selection ends behind the "Jo" of the fourth line. "Jo Smith" below begins with the same
    // letters and is not selected, so a place found by its words alone could be the wrong one.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><div>Hey Tom</div><div>got it, cheers</div><div>See you teh 5th.</div><div>Jo</div>
        <div><br></div><div>Jo Smith</div></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerText.trim().replace(/\s*\n\s*/g, "|"));
            field.oninput = tell;
            const select = () => {
                getSelection().setBaseAndExtent(field.firstChild.firstChild, 0, field.children[3].firstChild, 2);
                tell();
            };
            field.addEventListener("focus", select, { once: true }); // Firefox tells of it again, maybe late
            field.focus();
        </script>)"));
    const std::string page = "file://" + (folder / "page.html").string();
    for (const auto& start : {browser_with(folder, page), firefox_with(folder, {page})}) {
        SCOPED_TRACE(start.front());
        const OpenProgram browser(start, "Text: Hey Tom");
        const DesktopWindow window = hands.windows->describe(browser.window());
        const auto taken = quill.take(window, {});
        ASSERT_TRUE(taken) << taken.error().sentence;
        // Four selected lines become five, with "When can we meet?" put in between. The end of the
        // text moves down a line, and the "!" typed afterwards has to follow it to the first "Jo".
        const auto replaced = quill.replace(
            window, *taken, "Hello Tom,\nit came today.\nWhen can we meet?\nSee you the 5th.\nJo", {});
        EXPECT_TRUE(replaced) << replaced.error().sentence;
        ASSERT_TRUE(hands.input->type_text("!"));
        const auto text = "Text: Hello Tom,|it came today.|When can we meet?|See you the 5th.|Jo!|Jo Smith";
        EXPECT_TRUE(eventually([&] { return browser.title().starts_with(text); }, 20s)) << browser.title();
    }
}

// As those do that keep a selection of their own.
TEST_F(QuillInAPage, WaitsForAPageThatHearsLateWhatIsSelected) {
    // The page works with a selection of its own, known, which it renews 100 ms after the real one
    // has changed. Copy and paste both use known, so a key pressed too soon acts on what was
    // selected before. The title is set after 200 ms, so the test begins when the first selection
    // is known.
    ASSERT_TRUE(create_file(folder / "page.html", R"(<title>Loading</title>
        <div contenteditable><p>Teh one.</p><p>Teh next.</p></div>
        <script>
            const field = document.querySelector("div");
            const tell = () => (document.title = "Text: " + field.innerHTML);
            let known = null;
            const hear = () => (known = getSelection().getRangeAt(0).cloneRange());
            document.onselectionchange = () => setTimeout(hear, 100);
            const useKnown = () => {
                getSelection().removeAllRanges();
                getSelection().addRange(known);
            };
            field.oncopy = (event) => {
                const now = getSelection().getRangeAt(0).cloneRange();
                useKnown();
                const text = getSelection().toString();
                getSelection().removeAllRanges();
                getSelection().addRange(now);
                event.preventDefault();
                if (text === "") return;
                event.clipboardData.setData("text/plain", text);
                event.clipboardData.setData("text/html", text.replace(/(.+)\n*/g, "<p>$1</p>"));
            };
            field.onpaste = (event) => {
                useKnown();
                event.preventDefault();
                document.execCommand("insertText", false, event.clipboardData.getData("text/plain"));
                tell();
            };
            field.onfocus = () => {
                getSelection().selectAllChildren(field);
                setTimeout(tell, 200);
            };
            field.focus();
        </script>)"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Text: ");
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    const auto replaced = quill.replace(window, *taken, replace_all(taken->text, "Teh", "The"), {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    // Both paragraphs have to be mended and still be two. A paste that came before the page had
    // heard of the new selection would have gone to another place.
    EXPECT_TRUE(eventually([&] { return browser.title() == "Text: <p>The one.</p><p>The next.</p>"; }))
        << browser.title();
}

// Firefox copies an empty text when the caret stands behind the last line end.
TEST_F(QuillInAPage, GivesTheUsersCopyBackAfterATextThatEndsWithALineEnd) {
    // The text ends with a line end, so the caret can stand in an empty line behind it. The page
    // tells its text only when something is put in, which is why the title is "Ready" until then.
    ASSERT_TRUE(create_file(folder / "page.html",
                            "<title>Ready</title><textarea autofocus "
                            "oninput='document.title = value'>A sentance.\n</textarea>"));
    const OpenProgram browser(firefox_with(folder, {"file://" + (folder / "page.html").string()}), "Ready");
    ASSERT_TRUE(hands.clipboard->set_text("the user's own"));
    // Selects everything, so the quill starts from a selection that includes the last line end.
    ASSERT_TRUE(eventually([&] { // it has come to its field
        (void)hands.keyboard.press_key_combo("ctrl+a");
        return hands.clipboard->selected_in(browser.window()) == "A sentance.\n";
    }));
    const DesktopWindow window = hands.windows->describe(browser.window());
    const auto taken = quill.take(window, {});
    ASSERT_TRUE(taken) << taken.error().sentence;
    const auto replaced = quill.replace(window, *taken, "A sentence.\n", {});
    EXPECT_TRUE(replaced) << replaced.error().sentence;
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("A sentence."); })) << browser.title();
    // The user's own copy has to come back although a copy made during the work may have been
    // empty.
    EXPECT_TRUE(eventually([&] { return hands.clipboard->text() == "the user's own"; }));
}

} // namespace
} // namespace zizo
