/*
 * Drives the dock beside the chat: its file tree, editor, comparison, previews and terminal. A
 * test fills the project folder with shell commands, opens the dock, works it with real clicks and
 * keys, and then compares the bytes on disk with what the page shows. Because keys go to whatever
 * has the focus, many steps wait for the focus or for a visible sign before the next key. Some
 * tests leave out the click on purpose, to prove where the focus has stayed.
 */
#include "end-to-end/barriers.h"
#include "end-to-end/open_dock.h"

#include <gtest/gtest.h>

#include <csignal>

namespace zizo {
namespace {

struct TheDock : testing::Test, OpenDock {
    void look_at(const std::string& name) {
        EXPECT_EQ(barriers_in(page), "") << name;
        page.picture("dock-" + name);
    }
    // Reads the file again until it holds exactly these bytes. A missing file reads as "(none)",
    // so waiting for "" means a file that exists and is empty.
    bool comes_to_hold(std::string_view name, std::string_view bytes) {
        return eventually([&] { return read_file(project / name).value_or("(none)") == bytes; });
    }
    // An element stays the active one even when its window has lost the keyboard, so both are
    // asked.
    void wait_for_focus(std::string_view selector) {
        page.wait_until(fmt::format("document.hasFocus() && document.activeElement.matches('{}')", selector));
    }
    // A file that ends in a newline has an empty last line, so "two" typed into "one\n" makes
    // "one\ntwo". The wait for "Save" makes sure that the editor counts the text as changed before
    // the test goes on.
    void type_at_the_end(std::string_view editor, std::string_view text) {
        page.click(fmt::format("{} .cm-line:last-child", editor));
        wait_for_focus(".cm-content");
        page.type(text);
        wait_for("[data-section=viewer] header", "Save");
    }
};

TEST_F(TheDock, ShowsChangesAndSavesAFileAsItWas) {
    // Everything a careless save could lose is in this file: a byte order mark, CRLF line ends, a
    // name with an accent and a space, and mode 750. The change from 1 to 2 comes after the
    // commit, so git reports it.
    sh("git init -q; mkdir letters; printf '\\xEF\\xBB\\xBFdef pay():\\r\\n    return 1\\r\\n' > 'letters/é "
       "b.py';"
       "git add -A; git commit -qm all; sed -i s/1/2/ letters/*; chmod 750 letters/*; echo hi > new.txt");
    open();
    click(".tree .item", "letters");
    wait_for(".tree", "é b.py\nchanged");
    click(".changed-files .item", "letters/é b.py");
    wait_for(".diff [data-sign='+']", "return 2");
    look_at("changes");

    click(".diff-head button", "Side by side");
    wait_for(".cm-merge-a .cm-changedLine", "return 1");
    // The right side holds the file as it is now; the left one shows the committed "return 1".
    type_at_the_end(".cm-merge-b", "pay()");
    look_at("comparison");
    keys("ctrl+s");
    // The mark and the line ends are kept, the new line break is CRLF like the others, and no
    // newline is added after the typed text.
    EXPECT_TRUE(comes_to_hold("letters/é b.py", "\uFEFFdef pay():\r\n    return 2\r\npay()"));
    EXPECT_EQ(fs::status(project / "letters/é b.py").permissions(), fs::perms(0750));
}

TEST_F(TheDock, CreatesRenamesAndTrashesAndAsksBeforeATextIsLost) {
    sh("echo other > other.txt");
    open();
    click(".tree .item", "other.txt", "contextmenu");
    click(".menu .item", "New file");
    wait_for_focus(".tree input");
    enter("notes.txt");
    wait_for_focus(".cm-content"); // whoever makes a file goes on writing in it
    page.type("mine");
    wait_for("[data-section=viewer] header", "Save");
    // Choosing another file while notes.txt is unsaved brings up the question; after "Save" the
    // choice is carried out, so other.txt appears.
    click(".tree .item", "other.txt");
    wait_for("dialog[open]", "Save the changes to notes.txt?");
    look_at("unsaved");
    click("dialog[open] button", "Save");
    wait_for(".cm-content", "other");
    EXPECT_TRUE(comes_to_hold("notes.txt", "mine"));

    click(".tree .item", "notes.txt", "contextmenu");
    click(".menu .item", "Rename");
    wait_for_focus(".tree input");
    enter("old notes"); // in place of the name, before its extension
    EXPECT_TRUE(comes_to_hold("old notes.txt", "mine"));
    wait_for(".tree [aria-selected=true]", "old notes.txt");
    keys("Delete");
    click("dialog[open] button", "Move to trash");
    // The project folder lies directly in the home folder, so one step up leads to the user's
    // trash.
    EXPECT_TRUE(comes_to_hold("../.local/share/Trash/files/old notes.txt", "mine"));
}

TEST_F(TheDock, LeavesTheKeyboardInTheListAndNothingOverItWhateverIsDoneThere) {
    sh("touch a.txt b.txt c.txt");
    open();
    page.click(".tree .item");
    page.wait_until("!!document.querySelector('.cm-content')");
    // No click comes between, so F2 arrives only if the list kept the keyboard when the file was
    // opened. Typing replaces "a" and leaves the extension: a.txt becomes new.txt, still empty.
    keys("F2 n e w Return");
    EXPECT_TRUE(comes_to_hold("new.txt", ""));
    // After the renaming the list is b.txt, c.txt, new.txt. Each round deletes the first item,
    // which leaves the names given here.
    for (const char* left : {"c.txt\nnew.txt", "new.txt"}) {
        page.click(".tree .item");
        keys("Delete");
        page.click("dialog[open] .answers button:last-child");
        page.wait_until(
            fmt::format("document.querySelector('.tree').innerText.trim() === {}", write_json(Json(left))));
    }
    page.click(".tree .item");
    wait_for("[data-section=viewer] header", "new.txt");
}

TEST_F(TheDock, LeavesTheKeyboardInTheEditorAfterAQuestion) {
    sh("echo one > a.txt; echo other > other.txt");
    open();
    click(".tree .item", "a.txt");
    type_at_the_end(".editor", "two");
    // The file changes on disk beneath the open editor, so saving has to ask instead of writing
    // over it.
    sh("echo changed > a.txt");
    keys("ctrl+s");
    wait_for("dialog[open]", "a.txt has changed meanwhile");
    // The letters follow Escape without a click, so they land after "two" only if closing the
    // question gives the keyboard back to the editor at the same place.
    keys("Escape f o u r");
    wait_for(".cm-content", "twofour");

    page.click(".tree .item:last-child");
    wait_for("dialog[open]", "Save the changes to a.txt?");
    keys("Escape f i v e Return");
    wait_for(".cm-content", "twofourfive");

    page.click(".tree .item:last-child");
    // The first answer keeps the user in a.txt, as Escape does. The Return typed earlier is why
    // "six" stands on a line of its own.
    page.click("dialog[open] .answers button");
    keys("s i x");
    wait_for(".cm-content", "twofourfive\nsix");
    // None of the letters went astray into the chat's text field.
    EXPECT_EQ(page.run("document.querySelector('.composer textarea').value"), "");
}

TEST_F(TheDock, AsksAboutAnUnsavedTextBeforeTheEndAlsoWhileItIsClosed) {
    sh("echo one > a.txt");
    open();
    click(".tree .item", "a.txt");
    type_at_the_end(".editor", "two");
    page.click(".dock-key");
    page.wait_until("document.querySelector('.dock').hidden");
    // The dock is hidden, yet quitting still has to ask. The last answer saves, and only then does
    // the program end with code 0.
    keys("ctrl+q");
    page.click("dialog[open] .answers button:last-child");
    EXPECT_EQ(program.process().wait(30s), 0);
    EXPECT_TRUE(comes_to_hold("a.txt", "one\ntwo"));
}

// Two docks are opened one after the other on one home, so this test makes them itself instead of
// using the fixture.
TEST(ATextInTheDock, IsThereAfterALogOutWithItsLastLetter) {
    const TestFolder home;
    {
        OpenDock dock(&home);
        dock.sh("echo one > a.txt");
        dock.open();
        dock.click(".tree .item", "a.txt");
        dock.page.click(".editor .cm-line:last-child");
        dock.page.wait_until("document.activeElement.matches('.cm-content')");
        dock.page.type("two");
        ::kill(dock.program.process().id(), SIGTERM);
        EXPECT_EQ(dock.program.process().wait(30s), 0);
    }
    // Nothing is opened or clicked here, so the dock and its file must have come back by
    // themselves. The file on disk still lacks "two" until Save is pressed.
    OpenDock dock(&home);
    dock.wait_for(".cm-content", "two");
    dock.click("[data-section=viewer] header button", "Save");
    EXPECT_TRUE(eventually([&] { return read_file(dock.project / "a.txt") == "one\ntwo"; }));
}

TEST_F(TheDock, PreviewsFilesAndRunsNoneOfTheirScripts) {
    // Each script would create the file "ran" through the program's own commands. Its absence at
    // the end is the proof that none was run.
    const std::string script =
        "top.shell.invoke('fs_create_file', {path: '" + (project / "ran").string() + "'})";
    ASSERT_TRUE(
        create_file(project / "evil.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='80' height='80' "
                                          "onload=\"" +
                                              script + "\"><circle cx='40' cy='40' r='30'/></svg>"));
    // These files hold only a script element, whatever their extension says, so the previews also
    // have to cope with content that does not fit the name.
    for (const char* name : {"evil.html", "evil.pdf", "broken.mp4"})
        ASSERT_TRUE(create_file(project / name, "<script>" + script + "</script>"));
    // TEST_PEERS is joined with its neighbours by the compiler, so it has to be a string literal.
    sh("cp " TEST_PEERS "/../reader/documents/files/{letter.docx,letter.pdf,talk.pptx,mixed.xlsx} .");
    open();

    const std::pair<const char*, const char*> previews[] = {
        {"evil.svg", "document.querySelector('img.preview-media')?.naturalWidth === 80"},
        {"evil.pdf", "!!document.querySelector('.preview-pdf')"},
        {"evil.html", "document.querySelector('.cm-content')?.innerText.includes('<script>')"},
        {"broken.mp4", "document.querySelector('.dock').innerText.includes('cannot be played here')"},
        {"letter.docx", "!!document.querySelector('.docx .docx-table td')"},
        {"talk.pptx", "document.querySelectorAll('.slide').length > 1"},
        {"mixed.xlsx", "!!document.querySelector('.sheet [role=cell]')"},
    };
    for (const auto& [name, shown] : previews) {
        click(".tree .item", name);
        page.wait_until(shown);
        look_at(name);
    }
    // Checked after the last preview was shown, so that each script has had its chance.
    EXPECT_FALSE(is_there(project / "ran"));
}

TEST_F(TheDock, HasATerminalThatGetsEveryKeyAndRunsVim) {
    open();
    open_terminal();
    wait_for_focus(".xterm-helper-textarea");
    page.type("echo kept wrong");
    // In the shell ctrl+w removes the word "wrong". What is left, "echo kept ", is completed by
    // the next line, so the file gets "kept €".
    keys("ctrl+w ctrl+n"); // neither closes the chat nor opens one
    // The shell works out 42, so the later wait for "left 42" cannot be met by the echo of the
    // command line.
    enter("€ > out; vim -u NONE note; echo left $((6 * 7))");
    EXPECT_TRUE(comes_to_hold("out", "kept €\n"));
    EXPECT_EQ(page.run("document.querySelectorAll('.tab').length"), 1);
    wait_for(".xterm-rows", "[New");
    keys("i h i Escape Z Z");
    EXPECT_TRUE(comes_to_hold("note", "hi\n"));
    wait_for(".xterm-rows", "left 42");
    wait_for(".tree", "note\nout");

    // Turns on mouse reports and reads the six bytes of one: escape, "[M" and three more.
    // Characters 1 and 2 are thus "[M". The exclamation mark is written as an escape so that
    // "click!" shows only once the prompt is printed, when mouse reports are on.
    enter("read -rsn6 -p $'\\e[?9hclick\\x21' report; printf '\\e[?9l'; echo \"${report:1:2}\" > out");
    wait_for(".xterm-rows", "click!");
    page.click(".xterm-screen");
    EXPECT_TRUE(comes_to_hold("out", "[M\n"));

    enter("clear; printf '\\e[31mcopy%s\\e[0m\\n' me");
    wait_for(".xterm-rows .xterm-fg-1", "copyme");
    look_at("terminal");
    // A detail of 2 makes this a double click, which selects the word. The small offset puts it
    // inside the first letters rather than on their edge.
    page.run("(word => ['mousedown', 'mouseup'].forEach(type => "
             "document.querySelector('.xterm-screen').dispatchEvent("
             "new MouseEvent(type, { bubbles: true, detail: 2, clientX: word.x + 9, clientY: word.y + 5 }))))"
             "(document.querySelector('.xterm-fg-1').getBoundingClientRect())");
    keys("ctrl+shift+c t o u c h space ctrl+shift+v");
    wait_for(".xterm-rows", "touch copyme");

    // Ends the line "touch copyme" and starts endless output. Once the screen shows nothing but
    // "y", ctrl+c has to get through that flood; the prompt with the folder's name shows that it
    // did.
    enter("; yes");
    page.wait_until("/^(y\\s*)+$/.test(document.querySelector('.xterm-rows').innerText)");
    keys("ctrl+c");
    wait_for(".xterm-rows", "project");
    // What ends a bracketed paste would let the rest run.
    page.run("(data => (data.setData('text/plain', 'echo\\u001b[201~\\rtouch ran\\r'),"
             "document.querySelector('.xterm-helper-textarea').dispatchEvent("
             "new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true }))))"
             "(new DataTransfer())");
    wait_for(".xterm-rows", "touch ran");
    keys("ctrl+c");
    enter("clear; exit 3");
    wait_for(".terminal-ended", "The shell has ended with code 3.");
    // The shell has ended by now, so nothing of the pasted text can still be waiting to run.
    EXPECT_FALSE(is_there(project / "ran"));
    click(".terminal-ended button", "Start again");
    enter("echo again > out");
    EXPECT_TRUE(comes_to_hold("out", "again\n"));
    // The shell gets the ordinary keys, so a combination of its own leads back to the chat.
    keys("ctrl+shift+Tab");
    wait_for_focus(".composer textarea");
}

// On a busy machine it takes a second to be there.
TEST_F(TheDock, LeadsToATerminalWhatIsTypedWhileThatIsMade) {
    ASSERT_TRUE(create_file(project / "notes.txt", "b\na\n"));
    open();
    click(".tree .item", "notes.txt");
    page.click(".cm-content");
    // Holds up the terminal: its fonts count as loaded only when makeTerminal is called, so all
    // keys before that are typed while it is still being made.
    page.run("document.fonts.load = () => new Promise(done => (window.makeTerminal = done))");
    page.click("[aria-label='New terminal']");
    // Makes "sort not", lets Tab complete it to notes.txt and sends the result to "out": "b, a"
    // becomes "a, b". A lost or swapped key would change that.
    keys("s o r t space n o t Tab greater o u t Return");
    look_at("terminal-being-made");
    page.wait_until("!!window.makeTerminal");
    page.run("makeTerminal()");
    EXPECT_TRUE(comes_to_hold("out", "a\nb\n"));
    wait_for_focus(".xterm-helper-textarea");
    // The editor had the focus before the terminal was asked for, and must have received none of
    // these keys.
    EXPECT_EQ(page.run("document.querySelector('.cm-content').innerText.trim()"), "b\na");
}

} // namespace
} // namespace zizo
