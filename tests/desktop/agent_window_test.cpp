/*
 * Drives an AgentWindow over a pretended desktop and checks which window a run's keys and clicks
 * reach, and when the keyboard goes back to the user. Two records have to agree for that: the list
 * of windows, front first, and the history of when each one opened, came forward, or was clicked
 * or typed in. A test writes events into both at offsets from the moment the run acted, lets the
 * run look around or begin to act, then asks for the window in front. The order of these calls is
 * what is tested: the same event before or after a look can lead to another window.
 */
#include "desktop/agent_window.h"
#include "desktop/open_windows.h"
#include "support/eventually.h"
#include "support/pretended_desktop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// A run that works in a letter, and has seen a film behind it. It acted five seconds ago.
class TheWindowOfARun : public testing::Test {
protected:
    // The history gets an empty entry for both windows, so that they count as known without any
    // event. has_acted() comes last because it only stamps the entries that run.windows already
    // has.
    TheWindowOfARun() {
        windows.windows = {letter, film};
        for (const DesktopWindow& each : windows.windows)
            past.windows[each.id];
        window.begin_in(letter.id);
        has_acted();
    }
    // Sets all times of the run back to the same moment in the past. Tests call it again between
    // rounds, so that an offset such as 200ms means the same in each round.
    void has_acted() {
        run.begun = run.acted_from = run.acted_until = run.looked_at = acted;
        for (SeenWindow& seen : run.windows)
            seen.seen_at = acted;
    }
    // What is done to the window in front when keys are sent; else why not.
    std::string title_in_front() {
        // This is no mere query, since come_to_front() changes which window is in front. A refusal
        // is given once: several tests call this twice, get the sentence first and the title next,
        // so adding or removing a call changes what follows.
        const auto came = window.come_to_front();
        return came ? windows.describe(windows.foreground()).title : came.error().sentence;
    }

    // Waits until some window has got the held keys, where 0 stands for none yet. exchange(0)
    // clears the mark as it reads it, so that the next round of a loop can't pass on the result of
    // the last.
    static bool are_handed_to(PretendedKeys& keys, WindowId window) {
        return eventually([&] { return keys.handed_to != 0; }) && keys.handed_to.exchange(0) == window;
    }

    // ---- What happens after the run has acted

    void user_clicks_in(const DesktopWindow& clicked, Milliseconds after) {
        // The time of the press is set before comes_forward(), which stores it beside its own
        // time. A window that is already in front gets the click but no new time of coming
        // forward.
        past.user_pressed = past.windows[clicked.id].clicked_in = acted + after;
        if (clicked.id != windows.foreground()) comes_forward(clicked, after);
    }
    // Moves the window to the head of the list, or adds it if it wasn't there. The argument must
    // not refer into windows.windows, because the erase shifts the elements before the insert
    // reads it.
    void comes_forward(const DesktopWindow& shown, Milliseconds after) {
        past.windows[shown.id].came_forward = {acted + after, past.user_pressed};
        std::erase_if(windows.windows, [&](const DesktopWindow& each) { return each.id == shown.id; });
        windows.windows.insert(windows.windows.begin(), shown);
    }
    // Opening also brings the window forward, both with the same time and the same last press of
    // the user. That pair lets a test say whether he pressed something shortly before.
    void opens(const DesktopWindow& opened, Milliseconds after) {
        past.windows[opened.id].opened = {acted + after, past.user_pressed};
        comes_forward(opened, after);
    }
    // Forgets the window in both places, so a later opens() with the same number starts a new
    // history. For a window that isn't open it does nothing.
    void closes(const DesktopWindow& closed) {
        past.windows.erase(closed.id);
        std::erase_if(windows.windows, [&](const DesktopWindow& each) { return each.id == closed.id; });
    }
    // Changes the title in the list alone and leaves the history as it is. The window must be in
    // the list, since the result of the search is used unchecked.
    void shows(const DesktopWindow& renamed, std::string title) {
        std::ranges::find(windows.windows, renamed.id, &DesktopWindow::id)->title = std::move(title);
    }

    // Five seconds leave room for offsets that lie after the act and still before now. An offset
    // of 6s is about a second ahead of now, and so later than a time that a test takes from the
    // clock.
    const DesktopHistory::Time acted = std::chrono::steady_clock::now() - 5s;
    // The question shares process 70 with the letter and names it as its owner (7), while the film
    // has neither in common with it. Most tests turn on these two links.
    const DesktopWindow letter{.id = 7, .title = "Letter", .program = "writer", .process = 70},
        film{.id = 8, .title = "Film", .program = "player", .process = 80},
        question{.id = 9, .title = "Save changes?", .program = "writer", .process = 70, .owner = 7},
        ours{.id = 1, .title = "Zuze Vuvurar", .process = 10, .ours = true};
    // The order of these members matters: past refers into shared, run points to it, and window is
    // built from windows, run and turn, so window stands last.
    PretendedWindows windows;
    PretendedSharedDesktop shared;
    DesktopHistory& past = shared.past;
    DesktopState run{.shared = &shared};
    CountedTurn turn;
    AgentWindow window{windows, run, turn};
};

// Reading and writing differ here: window_to_read() names the letter while the other window stays
// in front, and only come_to_front() moves it.
TEST_F(TheWindowOfARun, ComesBackBeforeItsNextKey) {
    for (const DesktopWindow& other : {film, ours}) {
        windows.windows = {other, letter};
        EXPECT_EQ(window.window_to_read(), letter.id);
        EXPECT_EQ(windows.foreground(), other.id) << "who only reads leaves all windows where they are";
        EXPECT_EQ(title_in_front(), "Letter");
    }
}

// A new dialog can be read at once, but gets keys only after the run has seen it, by look_around()
// or by a picture that shows it. When it closes, the next key is refused once before the letter
// gets one.
TEST_F(TheWindowOfARun, IsFollowedWhereItLeads) {
    opens(question, 200ms);
    EXPECT_EQ(window.window_to_read(), question.id);
    EXPECT_THAT(title_in_front(), HasSubstr("\"Save changes?\" has opened since you last looked"))
        << "a key that was meant for the letter would answer it";
    window.look_around();
    EXPECT_EQ(title_in_front(), "Save changes?");
    closes(question);
    // Taken while the dialog is closed and dated 1s, so before it opens again at 1200ms. Noting
    // this picture therefore doesn't count as having seen it; the one dated 2s does.
    const Screenshot earlier{.windows = windows_in_sight(windows), .taken = acted + 1s};
    EXPECT_THAT(title_in_front(), HasSubstr("\"Save changes?\" that you worked in has closed"))
        << "a second Enter was meant for it";
    EXPECT_EQ(title_in_front(), "Letter");

    opens(question, 1200ms);
    window.note_picture(earlier);
    EXPECT_THAT(title_in_front(), HasSubstr("has opened since you last looked")) << "the picture lacks it";
    window.note_picture({.windows = windows_in_sight(windows), .taken = acted + 2s});
    EXPECT_EQ(title_in_front(), "Save changes?");
}

// Number 7 comes back with process 150 and another program. The run must not take the diary for
// its letter, though the number is the same, and is left with no window of its own.
TEST_F(TheWindowOfARun, IsNoOtherProgramsThatHasGotItsNumber) {
    closes(letter);
    opens({.id = letter.id, .title = "Diary", .program = "diary", .process = 150}, 100ms);
    user_clicks_in(windows.windows.front(), 200ms);
    EXPECT_THAT(title_in_front(), HasSubstr("\"Letter\" that you worked in has closed"));
    EXPECT_TRUE(run.own.empty());
}

TEST_F(TheWindowOfARun, IsAgainTheOneThatItsDialogHasComeOf) {
    DesktopWindow dialog = question;
    // Without an owner, only the program and its process still tie the dialog to the letter.
    dialog.owner = 0;
    opens(dialog, 200ms);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Save changes?");
    closes(dialog);
    // Ours is put in front so that the letter is found by its tie to the dialog and not by its
    // place in the list.
    windows.windows = {ours, letter, film};
    EXPECT_EQ(window.window_to_read(), letter.id);

    // The second round starts from a fresh look and act. The user's click at 300ms comes after the
    // dialog's opening at 200ms, so it doesn't make the dialog his.
    window.look_around();
    has_acted();
    opens(dialog, 200ms);
    user_clicks_in(film, 300ms);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Save changes?") << "he has the keyboard again";
    closes(dialog);
    EXPECT_EQ(window.window_to_read(), letter.id);
}

// The first window of process 90 closes before the second opens, so for a while the run has none
// there. The second one is still followed at 300ms, unless the user has clicked at 100ms, as then
// it may come from him.
TEST_F(TheWindowOfARun, IsTheNextOneOfAProgramThatHasAskedFirst) {
    const DesktopWindow asking{.id = 11, .title = "Go on?", .program = "sums", .process = 90},
        sums{.id = 13, .title = "Sums", .program = "sums", .process = 90};
    for (const bool user_has_clicked : {false, true}) {
        windows.windows = {asking, letter};
        window.set_agent_target_window(asking.id);
        window.look_around();
        has_acted();
        closes(asking);
        window.look_around();
        if (user_has_clicked) user_clicks_in(letter, 100ms);
        opens(sums, 300ms);
        window.look_around();
        EXPECT_EQ(title_in_front() == "Sums", !user_has_clicked);
        closes(sums);
    }
}

// Owner 80'000 is no window in the list, so only process 80 leads on from the dialog. That is the
// film's, which is chosen although the letter lies before it.
TEST_F(TheWindowOfARun, IsAfterItsDialogTheOnlyOneOfThatProgram) {
    const DesktopWindow welcome{
        .id = 9, .title = "Welcome", .program = "player", .process = 80, .owner = 80'000};
    opens(welcome, 200ms);
    window.set_agent_target_window(welcome.id);
    window.look_around();
    closes(welcome);
    windows.windows = {ours, letter, film};
    EXPECT_EQ(window.window_to_read(), film.id);
}

// The owner decides: the dialog belongs to the letter and opened before the user's click, so
// having the film in front doesn't take it from the run.
TEST_F(TheWindowOfARun, IsItsDialogThoughTheUserHasTheKeyboardAgain) {
    opens(question, 100ms);
    user_clicks_in(film, 200ms);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Save changes?");
}

// Owner 70'000 is in no list, so it doesn't tell whether a dialog comes from the letter or the
// diary of process 70. The user's last click does: in the film it leaves the dialog to the run, in
// the diary it makes it his.
TEST_F(TheWindowOfARun, HasTheDialogsOfItsWholeProgramThatItHasOpened) {
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "writer", .process = 70},
        properties{.id = 13, .title = "Properties", .program = "writer", .process = 70, .owner = 70'000};
    // He typed in the diary two seconds before the run acted, which marks it as a window he works
    // in.
    past.windows[diary.id].typed_in = acted - 2s;
    windows.windows.push_back(diary);
    window.look_around();
    // Marks the run's own window as used at the time of the act, so that the program has one
    // window in use by each of the two.
    run.own.front().used = acted;
    has_acted();
    user_clicks_in(film, 100ms);
    opens(properties, 200ms);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Properties");
    has_acted();
    user_clicks_in(film, 100ms);
    // A second dialog, followed by his click in the film at 300ms, shows that the rule holds again
    // after the first has closed, and not just once.
    const DesktopWindow next{.id = 14, .title = "Next", .program = "writer", .process = 70, .owner = 70'000};
    closes(properties);
    opens(next, 200ms);
    user_clicks_in(film, 300ms);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Next");
    closes(next);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Letter");

    has_acted();
    user_clicks_in(diary, 100ms);
    opens(properties, 200ms);
    window.look_around();
    EXPECT_NE(title_in_front(), "Properties") << "he has opened it from his diary";
}

// Each row tells what happens after the act and what the next key then meets. Style names the
// diary (11) as its owner and so goes with it; news has a process of its own.
TEST_F(TheWindowOfARun, IsNoneOfTheUsers) {
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "writer", .process = 70},
        style{.id = 13, .title = "Style", .program = "writer", .process = 70, .owner = 11},
        news{.id = 12, .title = "News", .program = "browser", .process = 120};
    struct Case {
        const char* what;
        std::function<void()> happens;
        const char* comes; // to the front before the next key, or why none is sent
    };
    // The run has seen the diary before it acts, so the diary isn't new to it afterwards. It is
    // added at the back and its history has no event.
    const auto open_diary = [&] {
        past.windows[diary.id];
        windows.windows.push_back(diary);
        window.look_around();
        has_acted();
    };
    // Time and the last press decide together. The diary opening at 800ms is the run's, at 4s it
    // may be the user's, and at 800ms after his click in the letter at 300ms it may be his too. A
    // question owned by the letter stays the run's even at 2s. For titles, "• Letter* (2)" still
    // passes as the letter after his click, "Order" passes as he has pressed nothing, and "Chat"
    // after his click is refused. The comma in a row makes its events happen in the order written.
    const Case cases[] = {
        {"he turns to another letter at once", [&] { open_diary(), user_clicks_in(diary, 200ms); }, "Letter"},
        {"he does so three seconds later", [&] { open_diary(), user_clicks_in(diary, 3s); }, "Letter"},
        {"the run's own keys lead there", [&] { open_diary(), comes_forward(diary, 200ms); }, "Diary"},
        {"its program opens another window", [&] { opens(diary, 800ms); }, "Diary"},
        {"it does so long after", [&] { opens(diary, 4s); }, "may be the user's"},
        {"he opens another letter", [&] { user_clicks_in(letter, 300ms), opens(diary, 800ms); },
         "may be the user's"},
        {"he opens a dialog in another letter",
         [&] { open_diary(), user_clicks_in(diary, 300ms), opens(style, 800ms); }, "Letter"},
        {"it comes when the run acts again",
         [&] { open_diary(), user_clicks_in(diary, -100ms), opens(style, 200ms); }, "Letter"},
        {"he opens another program", [&] { user_clicks_in(film, 300ms), opens(news, 800ms); }, "Letter"},
        {"a link opens another program", [&] { opens(news, 800ms); }, "may be the user's"},
        {"a dialog comes while he writes", [&] { user_clicks_in(film, 300ms), opens(question, 2s); },
         "Save changes?"},
        {"its window closes", [&] { open_diary(), closes(letter); }, "you work in no window now"},
        {"it shows that something isn't saved",
         [&] { user_clicks_in(letter, 1s), shows(letter, "• Letter* (2)"); }, "• Letter* (2)"},
        {"a page has loaded", [&] { shows(letter, "Order"); }, "Order"},
        {"he turns to another tab", [&] { user_clicks_in(letter, 1s), shows(letter, "Chat"); },
         "shows \"Chat\" now in place of \"Letter\""},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        windows.windows = {letter, film};
        // History and run are reset by assigning to them in place, because window keeps working on
        // the same objects. begin_in() must follow, as the new run has no window yet.
        past = {};
        for (const DesktopWindow& known : windows.windows)
            past.windows[known.id];
        run = {.shared = &shared};
        window.begin_in(letter.id);
        has_acted();
        each.happens();
        window.look_around();
        // Compares a part only, since the expected words are either a title or a piece of the
        // refusal.
        EXPECT_THAT(title_in_front(), HasSubstr(each.comes));
    }
}

// Here the dialog was open before the run began, and his click at 1s finds it in front already. So
// it isn't the run's, though the letter owns it, and it gets the keyboard back at the end of the
// reply.
TEST_F(TheWindowOfARun, LeavesADialogToTheUserWhoIsStillWritingThere) {
    windows.windows = {question, letter, film};
    past.windows[question.id];
    run = {.shared = &shared};
    window.begin_in(letter.id);
    has_acted();
    user_clicks_in(question, 1s);
    window.begin_to_act();
    EXPECT_FALSE(window.is_own(question));
    EXPECT_EQ(title_in_front(), "Letter");
    window.end_reply();
    EXPECT_EQ(windows.foreground(), question.id);
}

// His click in the letter at 300ms makes the dialog of 800ms his. Once the run has used the letter
// after that, a dialog that opens there at 2s is the run's.
TEST_F(TheWindowOfARun, LeavesTheUserTheDialogThatHeOpensInTheOneItWasGiven) {
    user_clicks_in(letter, 300ms);
    opens(question, 800ms);
    window.begin_to_act();
    EXPECT_FALSE(window.is_own(question));

    closes(question);
    window.note_use(letter.id);
    opens(question, 2s);
    window.begin_to_act();
    EXPECT_TRUE(window.is_own(question)) << "it may be the answer to what the run has done there";
}

// He has opened it before the run acted, and it took its time.
TEST_F(TheWindowOfARun, IsHisAsSoonAsHeWritesInWhatHasOnlyComeUp) {
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "writer", .process = 70};
    for (const bool run_has_used_it : {false, true}) {
        SCOPED_TRACE(run_has_used_it);
        // The last round left a press dated now, which opens() would store with the diary.
        // Cleared, the diary comes 800ms after the act with no press of his, and so falls to the
        // run.
        past.user_pressed = {};
        opens(diary, 800ms);
        window.look_around();
        EXPECT_EQ(title_in_front(), "Diary");
        if (run_has_used_it) window.note_use(diary.id);
        // Later than all the offsets used here, so his typing is the newest event. It takes the
        // diary from the run only if the run hasn't used it.
        past.user_pressed = past.windows[diary.id].typed_in = std::chrono::steady_clock::now();
        if (run_has_used_it) {
            EXPECT_TRUE(window.is_own(diary));
        } else {
            EXPECT_THAT(title_in_front(), HasSubstr("\"Diary\" that you worked in is the user's"));
            EXPECT_EQ(title_in_front(), "Letter");
        }
        closes(diary);
        window.look_around();
        has_acted();
    }
}

// The key is dated 100ms and the dialog 300ms. After a look that showed nothing, the dialog may
// get the next key at once; after a full look the same dialog has to be seen first.
TEST_F(TheWindowOfARun, IsTheDialogThatItsLastKeyHasOpenedInTheSameReply) {
    run.last_use.keyed = acted + 100ms;
    window.look_around(AgentWindow::Shown::nothing);
    opens(question, 300ms);
    EXPECT_EQ(title_in_front(), "Save changes?") << "as after Ctrl+S";
    closes(question);
    window.look_around();
    opens(question, 300ms);
    EXPECT_THAT(title_in_front(), HasSubstr("has opened since you last looked")) << "the next reply";
}

TEST_F(TheWindowOfARun, IsTheOneOfTheProgramThatItHasStarted) {
    const DesktopWindow slow{.id = 13, .title = "Sheet", .program = "calc", .process = 130},
        notes{.id = 14, .title = "Notes", .program = "notes", .process = 140};
    // The run's start spans 0 to 100ms after the act. Notes begins at 1100ms, outside of it, and
    // is passed over though its window comes first. Sheet begins at 50ms, within it, and is taken
    // though its window opens only at 4s.
    run.openings = {{acted, acted + 100ms}};
    window.await_window();
    EXPECT_THAT(title_in_front(), HasSubstr("you work in no window now"));
    user_clicks_in(film, 1s);
    windows.starts[notes.process] = {acted + 1100ms, false};
    opens(notes, 2s);
    window.look_around();
    EXPECT_THAT(title_in_front(), HasSubstr("you work in no window now")) << "he has opened that one";
    windows.starts[slow.process] = {acted + 50ms, true};
    opens(slow, 4s);
    window.look_around();
    EXPECT_EQ(title_in_front(), "Sheet");
}

// Walks through one exchange of the keyboard after another, so each step relies on the state left
// by the one before. An open menu of the run delays the return to the film; a menu that came up
// through his own typing doesn't.
TEST_F(TheWindowOfARun, GivesTheKeyboardBackToHimWhoWrites) {
    user_clicks_in(film, 1s);
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.look_around();
    windows.shows_menu = true;
    window.end_reply();
    EXPECT_EQ(windows.foreground(), letter.id) << "its menu would close";
    windows.shows_menu = false;
    window.end_reply();
    EXPECT_EQ(windows.foreground(), film.id);
    window.look_around();
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");

    // He typed in the letter while it was in front for the run, so got_users_keys() reports keys
    // that landed in the wrong place.
    past.windows[letter.id].typed_in = std::chrono::steady_clock::now();
    EXPECT_TRUE(window.got_users_keys());
    windows.shows_menu = true; // by what he has typed
    window.end_reply();
    EXPECT_EQ(windows.foreground(), film.id) << "he writes on, and has not seen yet that it is gone";
    window.look_around();
    EXPECT_EQ(title_in_front(), "Letter");

    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "notes", .process = 110};
    opens(diary, 6s);
    past.windows[diary.id].typed_in = std::chrono::steady_clock::now();
    EXPECT_FALSE(window.got_users_keys()) << "he has turned to another of his own";
    closes(diary);

    // Dated 6s, his click is later than the keys he typed in the letter above. They no longer
    // count as gone astray, and the letter stays in front.
    user_clicks_in(letter, 6s);
    EXPECT_FALSE(window.got_users_keys());
    window.end_reply();
    EXPECT_EQ(windows.foreground(), letter.id) << "he has turned to it himself";
}

// Suggestions, a list of a page or a title that is edited in place close without the keyboard.
TEST_F(TheWindowOfARun, KeepsItsPlaceBesideAUserWhoOnlyWatches) {
    const DesktopWindow password{.id = 15, .title = "Password", .program = "guard", .process = 150};
    const auto keys = std::make_shared<PretendedKeys>(windows);
    // Lets the run hold what the user types while it has the keyboard. are_typed() then plays his
    // first key, and handed_to tells which window got it.
    shared.holds_keys = [&] { return keys->hold(); };
    for (const bool is_asked : {false, true}) {
        SCOPED_TRACE(is_asked);
        windows.windows = {ours, letter, film};
        past.windows[ours.id].typed_in = acted + 1s; // the task
        window.begin_to_act();
        EXPECT_EQ(title_in_front(), "Letter");
        if (is_asked) opens(password, 5500ms);
        // The reply ends with the letter, or the password window that came up at 5500ms, still in
        // front. Ours gets the keyboard only with his first key.
        window.end_reply();
        EXPECT_EQ(windows.foreground(), is_asked ? password.id : letter.id);
        keys->are_typed();
        EXPECT_TRUE(are_handed_to(*keys, ours.id));
        closes(password);
        has_acted();
    }

    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    // end_reply() hands back a function that returns the keyboard. Until it is called the letter
    // stays in front, so it can be put off until another run needs the desktop.
    const auto give_back = window.end_reply();
    EXPECT_EQ(windows.foreground(), letter.id);
    give_back();
    EXPECT_EQ(windows.foreground(), ours.id) << "another run acts";
}

// What he writes there then is no mistake that the model would have to put right.
TEST_F(TheWindowOfARun, IsHisToWriteInOnceHeHasClickedThere) {
    windows.windows = {ours, letter, film};
    past.windows[ours.id].typed_in = acted + 1s;
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.note_use(letter.id);
    window.look_around();
    // The click comes before begin_to_act() and the typing after it. By then he has chosen the
    // letter himself, so his keys there aren't astray.
    past.windows[letter.id].clicked_in = std::chrono::steady_clock::now();
    window.begin_to_act();
    past.windows[letter.id].typed_in = std::chrono::steady_clock::now();
    EXPECT_FALSE(window.got_users_keys());
}

TEST_F(TheWindowOfARun, LetsHimClickWhatHeSees) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    // What is held counts as a click now, and a click belongs to the window he sees under it, so
    // the letter gets it and not ours.
    keys->are_clicks = true;
    shared.holds_keys = [&] { return keys->hold(); };
    for (const bool has_just_come_up : {false, true}) {
        windows.windows = {ours, letter, film};
        window.begin_to_act();
        EXPECT_EQ(title_in_front(), "Letter");
        window.end_reply();
        if (has_just_come_up) {
            // The letter came forward in the same moment as he clicked, so he was aiming at what
            // was there before, and ours gets the click.
            past.windows[letter.id].came_forward.at = std::chrono::steady_clock::now();
            past.windows[ours.id].clicked_in = std::chrono::steady_clock::now();
        }
        keys->are_typed();
        EXPECT_TRUE(are_handed_to(*keys, has_just_come_up ? ours.id : letter.id));
        has_acted();
    }
}

// A menu and a cell being written in both close when they lose the keyboard, so each keeps it past
// the end of the reply. His first key ends that: Escape closes the menu and the film gets the key.
TEST_F(TheWindowOfARun, KeepsTheKeyboardForWhatIsOpenUntilHisFirstKey) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    shared.holds_keys = [&] { return keys->hold(); };
    shared.presses_escape = [&] { windows.shows_menu = false; };
    for (const bool is_menu : {true, false}) {
        SCOPED_TRACE(is_menu);
        windows.windows = {letter, film};
        user_clicks_in(film, 1s);
        window.begin_to_act();
        EXPECT_EQ(title_in_front(), "Letter");
        windows.shows_menu = is_menu;
        run.writes_in_cell = is_menu ? 0 : letter.id;
        window.end_reply();
        EXPECT_EQ(windows.foreground(), letter.id);
        keys->are_typed();
        EXPECT_TRUE(are_handed_to(*keys, film.id));
        EXPECT_FALSE(windows.shows_menu) << "it would get his keys there too";
        has_acted();
    }
}

// Here it is only possible that a cell is open. That still keeps the letter in front after the
// reply, and give_keyboard_back() ends it without any key of his.
TEST_F(TheWindowOfARun, KeepsTheKeyboardForAnOpenCellUntilTheRunEnds) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    shared.holds_keys = [&] { return keys->hold(); };
    windows.windows = {letter, film};
    user_clicks_in(film, 1s);
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.note_use(letter.id);
    run.last_use.may_open_cell = true;
    window.end_reply();
    EXPECT_EQ(windows.foreground(), letter.id);
    window.give_keyboard_back();
    EXPECT_EQ(windows.foreground(), film.id);
}

TEST_F(TheWindowOfARun, HandsHisKeysOnToTheWindowThatHeHasTurnedTo) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    shared.holds_keys = [&] { return keys->hold(); };
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "notes", .process = 110};
    windows.windows = {film, letter, diary};
    past.windows[diary.id];
    user_clicks_in(film, 1s);
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    // Goes past the history on purpose: no click or press is noted, only the front changes. His
    // keys must then go to the diary and not to the film where he was when the run began to act.
    ASSERT_TRUE(windows.activate(diary.id)); // as by the task bar
    window.end_action();
    keys->are_typed();
    EXPECT_TRUE(are_handed_to(*keys, diary.id));
}

// He has come from his diary, and turns to it by Alt+Tab.
TEST_F(TheWindowOfARun, DoesNotComeBetweenThoseThatHeTurnsToByKeys) {
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "notes", .process = 110};
    // Gives the title of the window right behind the film after the keyboard went back, which is
    // where one Alt+Tab leads. With Alt+Tab held the letter must make way for the diary there.
    const auto order_after = [&](bool by_alt_tab, bool minimized) {
        const auto keys = std::make_shared<PretendedKeys>(windows);
        keys->have_alt_tab = by_alt_tab;
        shared.holds_keys = [&] { return keys->hold(); };
        windows.windows = {film, diary, letter};
        windows.windows[1].minimized = minimized;
        user_clicks_in(film, 1s);
        window.begin_to_act();
        EXPECT_EQ(title_in_front(), "Letter");
        window.end_action();
        keys->are_typed();
        EXPECT_TRUE(are_handed_to(*keys, film.id));
        return windows.list()[1].title;
    };
    EXPECT_EQ(order_after(true, false), "Diary");
    EXPECT_EQ(order_after(true, true), "Letter") << "it stays minimized";
    EXPECT_EQ(order_after(false, false), "Letter") << "he writes where he is";
}

// He has typed in the film and not merely clicked there, so the menu doesn't hold the keyboard
// back. It is closed by Escape, and take_lost_menu() remembers this for the run.
TEST_F(TheWindowOfARun, LeavesNoMenuOpenToHimWhoWrites) {
    user_clicks_in(film, 1s);
    past.windows[film.id].typed_in = acted + 2s;
    shared.presses_escape = [&] { windows.shows_menu = false; };
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.end_action();
    windows.shows_menu = true;
    window.look_around();
    window.end_reply();
    EXPECT_TRUE(window.take_lost_menu());
    EXPECT_EQ(windows.foreground(), film.id);
    EXPECT_FALSE(windows.shows_menu);
}

// The menu came up after his click in the letter and the run never acted there, so its closing is
// no loss to report.
TEST_F(TheWindowOfARun, MissesNoMenuThatItHasNotOpened) {
    user_clicks_in(letter, 1s);
    windows.shows_menu = true;
    window.look_around();
    windows.shows_menu = false;
    EXPECT_FALSE(window.take_lost_menu());
}

TEST_F(TheWindowOfARun, SendsNothingToTheWindowBelowAMenuThatHisClickHasClosed) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    shared.holds_keys = [&] { return keys->hold(); };
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "notes", .process = 110};
    windows.windows.push_back(diary);
    user_clicks_in(film, 1s);
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.end_action();
    windows.shows_menu = true;
    window.look_around();
    // The click is noted but the list isn't changed, because the click is still held. The menu is
    // closed by hand in the next step, as the pretended desktop doesn't do it.
    past.user_pressed = past.windows[diary.id].clicked_in = std::chrono::steady_clock::now();
    windows.shows_menu = false;
    keys->are_typed();
    EXPECT_TRUE(are_handed_to(*keys, diary.id)) << "there he has clicked";
    // The run's next key was meant for the menu and would reach the letter instead. It is refused
    // once, and the one after it goes through.
    EXPECT_THAT(title_in_front(), HasSubstr("the menu that you had open has closed"));
    EXPECT_EQ(title_in_front(), "Letter");
}

TEST_F(TheWindowOfARun, GivesTheKeyboardBackToHimWhoOnlyReads) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    shared.holds_keys = [&] { return keys->hold(); };
    // Set before comes_forward(), which stores it with the film. This is the only sign that he
    // brought it up, as he neither clicked nor typed in it.
    past.user_pressed = acted + 1s; // Alt+Tab
    comes_forward(film, 1s);
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    keys->are_typed();
    window.end_reply();
    EXPECT_EQ(keys->handed_to, film.id);
}

// As after "Allow", when the run is just about to take the keyboard.
TEST_F(TheWindowOfARun, WaitsForHimWhoTurnsToOneOfHisOwn) {
    for (const DesktopWindow& his : {film, ours}) {
        SCOPED_TRACE(his.title);
        windows.windows = {ours, letter, film};
        past.windows[ours.id].clicked_in = acted;
        window.begin_to_act();
        past.windows[his.id].clicked_in = std::chrono::steady_clock::now();
        turn.waits = 0;
        EXPECT_EQ(title_in_front(), "Letter");
        EXPECT_EQ(turn.waits, 1);
        EXPECT_TRUE(focus_window_by_title(windows, window, "Letter"));
        EXPECT_EQ(turn.waits, 2);
        window.end_reply();
        EXPECT_EQ(windows.foreground(), his.id);
    }
}

TEST_F(TheWindowOfARun, GivesTheKeyboardToTheWindowInWhichHisClickHasOnlyClosedAMenu) {
    windows.windows = {ours, letter, film};
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    // The click is noted without the film coming forward, so the letter is still in front. The
    // next begin_to_act() has to learn from the history alone that the keyboard is now due to the
    // film.
    past.windows[film.id].clicked_in = std::chrono::steady_clock::now();
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.end_reply();
    EXPECT_EQ(windows.foreground(), film.id);
}

// He has typed his task there, before anybody noted where he types.
TEST_F(TheWindowOfARun, GivesTheKeyboardBackToTheCaretThatHeWritesAt) {
    std::vector<std::string> carets;
    // Stands in for what keeps the place of the caret: it is asked with his window and gives a
    // function that runs the return of the keyboard within it. The title is copied because that
    // function runs later, and then() must be called.
    shared.keeps_caret = [&](const DesktopWindow& users) {
        return [&carets, title = users.title](const std::function<void()>& then) {
            carets.push_back(title);
            then();
        };
    };
    user_clicks_in(film, 1s);
    past.windows[film.id].typed_in = acted + 2s;
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.begin_to_act(); // the next action of the same reply
    EXPECT_THAT(carets, testing::IsEmpty());
    window.end_reply();
    EXPECT_THAT(carets, testing::ElementsAre("Film"));
}

TEST_F(TheWindowOfARun, GetsNoneOfHisKeysInADialogThatOpensMeanwhile) {
    const auto keys = std::make_shared<PretendedKeys>(windows);
    shared.holds_keys = [&] { return keys->hold(); };
    shared.keeps_caret = [&](const DesktopWindow&) {
        return [&](const std::function<void()>& then) {
            // The dialog opens in the middle of the return, just before then() runs. His held key
            // must still reach the film and not the dialog that is in front at that moment.
            opens(question, 3s);
            then();
        };
    };
    user_clicks_in(film, 1s);
    past.windows[film.id].typed_in = acted + 2s;
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    keys->are_typed();
    window.end_reply();
    EXPECT_EQ(keys->handed_to, film.id);
}

// As soon as keys of his have landed in the letter, ours gets the keyboard at the end of the reply
// and not only with his next key. If ours is minimized by then, it isn't brought up again.
TEST_F(TheWindowOfARun, GivesTheKeyboardBackToOurOwn) {
    windows.windows = {ours, letter, film};
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    window.look_around();
    past.windows[letter.id].typed_in = std::chrono::steady_clock::now();
    EXPECT_TRUE(window.got_users_keys()) << "which were meant for us";
    window.end_reply();
    EXPECT_EQ(windows.foreground(), ours.id);

    window.look_around();
    window.begin_to_act();
    EXPECT_EQ(title_in_front(), "Letter");
    std::ranges::find(windows.windows, ours.id, &DesktopWindow::id)->minimized = true;
    window.end_reply();
    EXPECT_EQ(windows.foreground(), letter.id) << "he has put ours away meanwhile";
}

TEST_F(TheWindowOfARun, IsLookedAtAgainWhereTheUserHasMovedTheCaret) {
    // Clicking and typing must have the same effect, so a pointer to the member runs the same
    // checks for both.
    for (const auto pressed : {&DesktopHistory::Window::clicked_in, &DesktopHistory::Window::typed_in}) {
        has_acted();
        // Copied after has_acted() so that the picture carries its times too. The press one second
        // later makes it out of date, for keys and for clicks at a point, and each of these is
        // refused once on its own.
        run.picture.windows = run.windows;
        past.windows[letter.id].*pressed = acted + 1s;
        EXPECT_THAT(title_in_front(), HasSubstr("the user has clicked or typed in this window"));
        EXPECT_EQ(title_in_front(), "Letter") << "the model has seen where it is";
        EXPECT_THAT(window.way_to_pictured({10, 10}).error().sentence, HasSubstr("fresh screenshot"));
        EXPECT_TRUE(window.way_to_pictured({10, 10}));
        past.windows[letter.id] = {};
    }

    user_clicks_in(letter, 6s);
    EXPECT_TRUE(window.come_to_front({}, AgentWindow::Aim::control)) << "a control is found wherever it is";
}

// Both share title, program and process. While one of them is in front, that tells them apart;
// only with the film in front is there a twin.
TEST_F(TheWindowOfARun, HasATwinWhereOnlyTheFrontTellsThemApart) {
    const DesktopWindow twin{.id = 6, .title = "Letter", .program = "writer", .process = 70};
    windows.windows = {letter, twin, film};
    EXPECT_FALSE(window.has_twin(letter.id));
    windows.windows = {twin, letter, film};
    EXPECT_FALSE(window.has_twin(letter.id)) << "the other one is in front";
    windows.windows = {film, twin, letter};
    EXPECT_TRUE(window.has_twin(letter.id));
}

// Goes from the strongest match to the weakest: the run's own window among equal titles, a number
// added to the title, a part of the title, then the name of the program. Small and capital letters
// don't matter.
TEST_F(TheWindowOfARun, IsFoundAmongThoseWithItsTitle) {
    const DesktopWindow copy{.id = 11, .title = "Copy of Letter"},
        other{.id = 6, .title = "Letter", .process = 60};
    windows.windows = {copy, other, letter, film};
    EXPECT_EQ(focus_window_by_title(windows, window, "Letter"), "Letter");
    EXPECT_EQ(windows.foreground(), letter.id) << "the run's own";
    EXPECT_THAT(namesakes_of(windows, letter.id).value(),
                AllOf(HasSubstr("2 windows have this title"), HasSubstr("\"Letter (1)\" for the one")));
    EXPECT_EQ(focus_window_by_title(windows, window, "letter (1)"), "Letter");
    EXPECT_EQ(windows.foreground(), other.id);
    EXPECT_EQ(focus_window_by_title(windows, window, "copy"), "Copy of Letter");

    // Both windows named Cards match, and the one of process 90 lies first. His click in the
    // dialog of that process marks it as his place of work, so the one of process 91 is taken.
    const DesktopWindow his{.id = 21, .title = "Cards", .process = 90},
        his_dialog{.id = 22, .title = "Add", .process = 90, .owner = 29}, // which stands for the program
        free{.id = 23, .title = "Cards", .process = 91};
    windows.windows.insert(windows.windows.begin(), {his_dialog, his, free});
    user_clicks_in(his_dialog, 1s);
    EXPECT_EQ(focus_window_by_title(windows, window, "Cards"), "Cards");
    EXPECT_EQ(windows.foreground(), free.id) << "the user is at work in the other one";
    std::erase_if(windows.windows, [](const DesktopWindow& each) { return each.id > 20; });

    // Tools belongs to the same program and lies in front, but has an owner, so the main window is
    // chosen for "paint".
    windows.windows.insert(windows.windows.begin(),
                           {{.id = 12, .title = "Tools", .program = "paint", .owner = 13},
                            {.id = 13, .title = "Paint - Cat", .program = "paint"}});
    for (const char* called : {"paint", "Paint - c"})
        EXPECT_EQ(focus_window_by_title(windows, window, called), "Paint - Cat");
    windows.windows.erase(windows.windows.begin(), windows.windows.begin() + 2);
    EXPECT_EQ(namesakes_of(windows, copy.id), std::nullopt);
}

TEST_F(TheWindowOfARun, IsClickedOnlyWhereThePictureShowsIt) {
    run.picture.windows = run.windows;
    EXPECT_TRUE(window.way_to_pictured({10, 10}));
    // The picture showed the film alone, so the same point now means the film, and it is brought
    // up from behind the letter.
    run.picture.only_one = film.id;
    EXPECT_TRUE(window.way_to_pictured({10, 10}));
    EXPECT_EQ(windows.foreground(), film.id) << "which was covered";
    run.picture.only_one = 0;
    windows.windows = {film, letter};
    EXPECT_TRUE(window.way_to_pictured({10, 10}));
    EXPECT_EQ(windows.foreground(), letter.id);

    // The dialog covers the letter and the letter can't be brought forward, so the click is
    // refused, naming what lies over it. With the letter gone altogether the reason is another.
    windows.windows = {question, letter};
    windows.refuses_focus = true;
    EXPECT_THAT(window.way_to_pictured({10, 10}).error().sentence, HasSubstr("\"Save changes?\" lies over"));
    windows.windows = {film};
    EXPECT_THAT(window.way_to_pictured({10, 10}).error().sentence, HasSubstr("moved or closed"));
}

// One of ours that is just being shown takes part a moment later than it takes clicks.
class WindowsUnderOurs : public PretendedWindows {
public:
    // Ignores the point and gives the first window that takes clicks: the first of all, or the
    // first that isn't ours while clicks are let through. One such window must be in the list, as
    // the result is used unchecked.
    WindowId at(Point) override {
        return std::ranges::find_if(windows,
                                    [&](const DesktopWindow& each) { return !each.ours || !lets_through_; })
            ->id;
    }
    // The first two calls give a handle that changes nothing; from the third on it takes effect,
    // so a caller has to ask again. The handle's deleter doesn't delete the object, it only ends
    // the letting through, and the object must outlive the handle.
    std::shared_ptr<void> let_clicks_through() override {
        if (++asked_ < 3) return std::make_shared<int>();
        lets_through_ = true;
        return {this, [this](void*) { lets_through_ = false; }};
    }

private:
    int asked_ = 0;
    bool lets_through_ = false;
};

TEST_F(TheWindowOfARun, IsClickedThroughOneOfOursThatIsJustComingUp) {
    WindowsUnderOurs under;
    under.windows = {ours, letter};
    {
        // The way holds the handle that lets clicks through, and does so after the temporary
        // AgentWindow is gone. The inner block ends its life, so that the last check can see ours
        // take clicks again.
        const auto way = AgentWindow(under, run).way_to({10, 10}, letter.id);
        ASSERT_TRUE(way) << way.error().sentence;
        EXPECT_EQ(under.at({10, 10}), letter.id);
    }
    EXPECT_EQ(under.at({10, 10}), ours.id) << "it takes clicks again";
}

} // namespace
} // namespace zizo
