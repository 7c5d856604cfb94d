#include "desktop/agent_window.h"
#include "support/pretended_desktop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;

// A run that works in a letter, and has seen a film behind it.
class TheWindowOfARun : public testing::Test {
protected:
    TheWindowOfARun() {
        windows.windows = {letter, film};
        window.look_around();
    }
    // What is done to the window in front when keys are sent; else why not.
    std::string title_in_front() {
        const auto came = window.come_to_front();
        return came ? windows.describe(windows.foreground()).title : came.error().sentence;
    }

    const DesktopWindow letter{.id = 7, .title = "Letter", .program = "writer", .process = 70},
        film{.id = 8, .title = "Film", .program = "player", .process = 80},
        question{.id = 9, .title = "Save changes?", .program = "writer", .process = 70},
        ours{.id = 1, .title = "Zuze Vuvurar", .process = 10, .ours = true};
    PretendedWindows windows;
    DesktopState run;
    AgentWindow window{windows, run};
};

TEST_F(TheWindowOfARun, ComesBackBeforeItsNextKey) {
    for (const DesktopWindow& other : {film, ours}) {
        windows.windows = {other, letter};
        EXPECT_EQ(window.window_to_read(), letter.id);
        EXPECT_EQ(windows.foreground(), other.id) << "who only reads leaves all windows where they are";
        EXPECT_EQ(title_in_front(), "Letter");
    }
    run.others_acted = true;
    windows.windows = {question, letter};
    EXPECT_EQ(title_in_front(), "Letter") << "another run has opened that one";
}

TEST_F(TheWindowOfARun, IsFollowedWhereItLeads) {
    windows.windows = {question, letter, film};
    EXPECT_EQ(window.window_to_read(), question.id);
    EXPECT_THAT(title_in_front(), HasSubstr("\"Save changes?\" has opened since you last looked"))
        << "a key that was meant for the letter would answer it";
    window.look_around();
    EXPECT_EQ(title_in_front(), "Save changes?");
    windows.windows = {letter, film};
    EXPECT_EQ(title_in_front(), "Letter") << "the question was answered";

    window.look_around();
    windows.windows = {question, letter};
    window.look_around();
    windows.windows = {ours, film, letter};
    EXPECT_EQ(title_in_front(), "Letter") << "though the user has answered in our window meanwhile";

    window.look_around();
    windows.windows = {film};
    EXPECT_THAT(title_in_front(), HasSubstr("can't be brought back")) << "the film is not meant";
}

TEST_F(TheWindowOfARun, IsNoneThatTheUserHasOpenedMeanwhile) {
    const DesktopWindow diary{.id = 11, .title = "Diary", .program = "editor", .process = 110};
    run.user_acted = true;
    windows.windows = {diary, letter};
    EXPECT_EQ(title_in_front(), "Letter");

    windows.windows = {diary, letter};
    window.look_around();
    EXPECT_THAT(title_in_front(), HasSubstr("\"Diary\" has opened while the user was working"))
        << "the run may also have opened it and seen it on its picture";
    window.set_agent_target_window(letter.id, letter.title);
    EXPECT_EQ(title_in_front(), "Letter");

    windows.windows = {question, diary, letter};
    window.look_around();
    EXPECT_EQ(title_in_front(), "Save changes?") << "which belongs to its program";
}

TEST_F(TheWindowOfARun, IsClickedOnlyWhereThePictureShowsIt) {
    run.pictured_windows = run.windows;
    EXPECT_TRUE(window.way_to_pictured({10, 10}));
    windows.windows = {film, letter};
    EXPECT_TRUE(window.way_to_pictured({10, 10}));
    EXPECT_EQ(windows.foreground(), letter.id);

    windows.windows = {question, letter};
    windows.refuses_focus = true;
    EXPECT_THAT(window.way_to_pictured({10, 10}).error().sentence, HasSubstr("\"Save changes?\" lies over"));
    windows.windows = {film};
    EXPECT_THAT(window.way_to_pictured({10, 10}).error().sentence, HasSubstr("moved or closed"));
}

// One of ours that is just being shown takes part a moment later than it takes clicks.
class WindowsUnderOurs : public PretendedWindows {
public:
    WindowId at(Point) override {
        return std::ranges::find_if(windows,
                                    [&](const DesktopWindow& each) { return !each.ours || !lets_through_; })
            ->id;
    }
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
        const auto way = AgentWindow(under, run).way_to({10, 10}, letter.id);
        ASSERT_TRUE(way) << way.error().sentence;
        EXPECT_EQ(under.at({10, 10}), letter.id);
    }
    EXPECT_EQ(under.at({10, 10}), ours.id) << "it takes clicks again";
}

} // namespace
} // namespace zizo
