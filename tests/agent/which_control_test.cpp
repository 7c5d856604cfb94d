/*
 * Drives one basket program, made with three toolkits, through the agent's tools and checks that a
 * call reaches the control that is meant or none at all. The program tells what was done to it in
 * its window title: tells() waits for a title, while leaves_all_as_it_was() wants an answer with
 * an error and a title equal to title_before. A test that has changed the title must therefore
 * store the new one before it expects a refusal. The tests of Basket run with each toolkit, those
 * of the aliases below it with one.
 */
#include "support/accessible_desktop.h"
#include "support/agent_on_desktop.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

enum class Toolkit { qt, gtk, chromium };

// The programs tests/support/programs/basket.*, in which many controls are easily taken for others.
class Basket : public testing::TestWithParam<Toolkit> {
protected:
    // Starts with the command for Qt and replaces it for the other two. The search for "Sort"
    // waits until the program's controls can be found, so that no test begins too early. It is an
    // EXPECT because the ASSERT macros return from the function, which a constructor does not
    // allow.
    Basket() {
        std::vector<std::string> start{TEST_BASKET};
        if (GetParam() == Toolkit::gtk) start = {"/usr/bin/python3", TEST_PROGRAMS "/basket.py"};
        if (GetParam() == Toolkit::chromium) {
            start = browser_with(folder, "file://" TEST_PROGRAMS "/basket.html");
            start.push_back("--window-size=700,600");
        }
        program.emplace(start, "Basket: open");
        EXPECT_TRUE(agent.come_to_find("Sort", "button"));
    }

    std::string click(const std::string& id) { return agent.call("click_element", {{"id", id}}); }
    // Reads the id from what the call has left in the run, not from its answer. Plain text is
    // skipped, as a label may bear the same name as the control beside it. Gives "none" when
    // nothing fits.
    std::string id_of(const std::string& name) {
        agent.call("find_elements", {{"query", name}});
        for (const FoundElement& each : agent.seen_by_run().found)
            if (each.record.name == name && each.record.role != "text") return each.record.id;
        return "none";
    }
    // The title may change some time after the click has been answered, hence the wait. The answer
    // serves only the message of a failure.
    testing::AssertionResult tells(const std::string& done, const std::string& answer) {
        if (eventually([&] { return program->title() == "Basket: " + done; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << program->title() << " after " << answer;
    }
    // Takes what the tool answered.
    testing::AssertionResult leaves_all_as_it_was(const std::string& answer) {
        // Looks for the key in quotes, so a mere mention of an error does not count as a refusal.
        if (!answer.contains("\"error\"")) return testing::AssertionFailure() << answer;
        std::this_thread::sleep_for(300ms); // nothing tells that nothing will happen
        // Read once, so that the title in the message is the one that was compared.
        const std::string title = program->title();
        if (title == title_before) return testing::AssertionSuccess();
        return testing::AssertionFailure() << title << " after " << answer;
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    Agent agent;
    // Declared after the desktop, the folder and the agent, and so closed before they go. It is
    // optional because its command is known only within the constructor.
    std::optional<OpenProgram> program;
    std::string title_before = "Basket: open";
};

TEST_P(Basket, IsEmptiedByIdsThoughItIsDrawnAnew) {
    // Gives the four buttons their ids; u2 belongs to Pears and u3 to Plums. Both are used without
    // another search, so u3 must still mean Plums after the row above it has gone.
    agent.call("find_elements", {{"query", "Remove"}});
    EXPECT_TRUE(tells("without Pears", click("u2")));
    EXPECT_TRUE(tells("without Plums", click("u3")));
    title_before = program->title();
    // The button of u2 no longer exists, and the click must not fall on the row that moved up.
    EXPECT_TRUE(leaves_all_as_it_was(click("u2")));

    agent.call("find_elements", {{"query", "Remove"}});
    agent.use("click", "Sort");
    ASSERT_TRUE(tells("sorted", ""));
    title_before = program->title();
    // u5 was found as the button of Apples. Sorting has put Figs where it stood, so the click is
    // refused and the answer names what is there now.
    const std::string answer = click("u5");
    EXPECT_TRUE(leaves_all_as_it_was(answer));
    EXPECT_THAT(answer, HasSubstr("Figs")) << "which has taken the place of Apples";
}

TEST_P(Basket, HasAButtonThatIsCalledOtherwiseNow) {
    const std::string id = id_of("Start");
    EXPECT_TRUE(tells("Start", click(id)));
    title_before = program->title();
    // Waits until the new name can be seen; before that, "Start" would still be a right answer.
    ASSERT_TRUE(agent.come_to_find("Pause"));
    EXPECT_TRUE(leaves_all_as_it_was(agent.use("click", "Start"))) << "Restart is another one";
}

TEST_P(Basket, RefusesWhatCouldMeanAnother) {
    // Each row has a "Remove", so the name alone does not decide. The answer has to tell how many
    // there are and what they belong to.
    const std::string remove = agent.use("click", "Remove");
    EXPECT_TRUE(leaves_all_as_it_was(remove));
    EXPECT_THAT(remove, AllOf(HasSubstr("4 controls"), HasSubstr("Plums")));
    // "Delete" is only part of the one name that fits. The control is named in the refusal and not
    // clicked, yet it is kept among the found ones, so its id works right after.
    const std::string account = agent.use("click", "Delete");
    EXPECT_TRUE(leaves_all_as_it_was(account));
    EXPECT_THAT(account, HasSubstr("Delete account"));
    EXPECT_TRUE(tells("account deleted", click(agent.seen_by_run().found.back().record.id)));
}

TEST_P(Basket, HidesAButtonThatIsNotPressed) {
    EXPECT_TRUE(leaves_all_as_it_was(agent.use("click", "Forget all")));
    // Invoking must be refused as well as clicking.
    EXPECT_TRUE(leaves_all_as_it_was(agent.use("invoke", "Forget all")));
}

// A page is scrolled further; else there is no way past it.
TEST_P(Basket, HasAButtonUnderAnother) {
    const std::string answer = agent.use("click", "Gift wrap");
    if (GetParam() == Toolkit::chromium) {
        EXPECT_TRUE(tells("wrapped", answer));
    } else {
        EXPECT_TRUE(leaves_all_as_it_was(answer));
        EXPECT_THAT(answer, HasSubstr("Buy now"));
    }
    EXPECT_TRUE(tells("bought", agent.use("click", "Buy now")));
}

TEST_P(Basket, HasAButtonUnderAnOpenList) {
    agent.use("expand", "Size");
    // Without this wait the click could come before the list is open and covers anything.
    ASSERT_TRUE(agent.come_to_find("Large"));
    EXPECT_TRUE(tells("amount", agent.use("click", "Amount")));
}

TEST_P(Basket, KeepsWhatTheUserHasTurnedTo) {
    // Taken on the first page. After the page has turned, the field under this id holds a text
    // that the agent has not seen.
    const std::string notes = id_of("Notes");
    EXPECT_TRUE(tells("next page", agent.use("click", "Next page")));
    title_before = program->title();
    // The same call is made twice. The first is refused and its answer quotes the field's new
    // text; the second goes through because that text has now been told.
    const auto fill = [&] { return agent.call("set_value", {{"id", notes}, {"text", "Friday"}}); };
    const std::string answer = fill();
    EXPECT_TRUE(leaves_all_as_it_was(answer));
    EXPECT_THAT(answer, HasSubstr("Tuesday"));
    EXPECT_TRUE(tells("noted Friday", fill())) << "once it is known";
}

std::string name_of(const testing::TestParamInfo<Toolkit>& info) {
    // The names stand in the order of Toolkit, whose values serve as the index.
    return std::array{"Qt", "Gtk", "Chromium"}[std::size_t(info.param)];
}
// The empty first argument leaves the names of the tests without a prefix.
INSTANTIATE_TEST_SUITE_P(, Basket, testing::Values(Toolkit::qt, Toolkit::gtk, Toolkit::chromium), name_of);

using BasketInQt = Basket;

// The alias gives these tests a suite name of their own with the same fixture, so that they can be
// run with one toolkit.
TEST_P(BasketInQt, HidesATableWhoseCellsAreNotPressed) {
    EXPECT_THAT(agent.use("click", "Old order"), HasSubstr("hides"));
}

INSTANTIATE_TEST_SUITE_P(, BasketInQt, testing::Values(Toolkit::qt), name_of);

using BasketInGtk = Basket;

TEST_P(BasketInGtk, HasAButtonThatIsCalledByItsTip) {
    EXPECT_TRUE(tells("emptied", agent.use("click", "Empty basket")));
}

TEST_P(BasketInGtk, HasAButtonBesideAnOpenPopover) {
    agent.use("click", "Coupons");
    ASSERT_TRUE(agent.come_to_find("Ten percent"));
    EXPECT_TRUE(tells("amount", agent.use("click", "Amount"))) << "the first click would only close it";
    // Opens the coupons afresh, to try a control inside the popover as well as one beside it.
    agent.use("click", "Coupons");
    ASSERT_TRUE(agent.come_to_find("Ten percent"));
    EXPECT_TRUE(tells("cheaper", agent.use("click", "Ten percent")));
}

// It would be stuck for good if its dialog ran within a call of ours.
TEST_P(BasketInGtk, TakesTheUsersKeysWhileADialogIsOpen) {
    agent.use("click", "Give away");
    ASSERT_TRUE(agent.come_to_find("Certainly"));
    // A key pressed while the dialog is open must not stop the program: the dialog has to be found
    // again afterwards and still take a click.
    ASSERT_TRUE(agent.input->press(std::array{*key_named("a")}));
    ASSERT_TRUE(agent.come_to_find("Certainly"));
    EXPECT_TRUE(tells("given away", agent.use("click", "Certainly")));
}

TEST_P(BasketInGtk, HasAFieldWhoseMiddleIsCovered) {
    EXPECT_TRUE(tells("greeted Dear Zoë", agent.fill("Greeting", "Dear Zoë")));
}

TEST_P(BasketInGtk, OpensTheOrderThatIsMeantAndNotTheOneThatIsSelected) {
    EXPECT_TRUE(tells("Order of Friday", agent.use("invoke", "Order of Friday")));
}

INSTANTIATE_TEST_SUITE_P(, BasketInGtk, testing::Values(Toolkit::gtk), name_of);

using BasketAsAPage = Basket;

TEST_P(BasketAsAPage, IsMeantBeforeTheFrameAroundIt) {
    // The window around the page has a "Close" too. The title tells that the page's own was
    // clicked.
    EXPECT_TRUE(tells("closed", agent.use("click", "Close")));
}

TEST_P(BasketAsAPage, SaysWhenACounterStaysAsItWas) {
    // The answer is JSON, so the quotes around the value come with backslashes.
    EXPECT_THAT(agent.fill("Copies", "5"), HasSubstr(R"(still holds \"0\")"));
}

INSTANTIATE_TEST_SUITE_P(, BasketAsAPage, testing::Values(Toolkit::chromium), name_of);

} // namespace
} // namespace zizo
