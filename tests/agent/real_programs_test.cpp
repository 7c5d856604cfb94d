/*
 * Uses real programs through the agent's tools on a desktop of their own and judges the outcome
 * mostly by what the programs themselves report. The shops and web pages tell it in their window
 * title, the preferences in a file, and the office programs in the content that is read back from
 * them. A test opens a program, waits with come_to_find until a control is exposed, and then lets
 * the agent act. Since the programs are processes of their own, their reports are polled with
 * eventually instead of being read once. The parameterized fixtures run the same steps for several
 * toolkits.
 */
#include "base/text.h"
#include "support/accessible_desktop.h"
#include "support/agent_on_desktop.h"

#include <gmock/gmock.h>

#include <fstream>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

// A command that fails marks the test as failed, but the assertion returns from this function
// alone and the caller goes on with its next line.
void run(std::vector<std::string> arguments) {
    ASSERT_TRUE(run_process({std::move(arguments)})->succeeded());
}

// The order matters to name_of, which uses the value as an index into its names.
enum class Toolkit { qt, gtk, chromium };

// The programs tests/support/programs/shop.*.
class Shop : public testing::TestWithParam<Toolkit> {
protected:
    // Each toolkit learns the scale in its own way: Qt and GTK from the environment, Chromium from
    // a switch. Waiting for Refund makes sure that the controls are exposed before a test asks for
    // one.
    void open(int scale = 1) {
        const std::string times = std::to_string(scale);
        std::vector<std::string> start{"env", "QT_SCALE_FACTOR=" + times, TEST_SHOP};
        if (GetParam() == Toolkit::gtk)
            start = {"env", "GDK_SCALE=" + times, "/usr/bin/python3", TEST_PROGRAMS "/shop.py"};
        if (GetParam() == Toolkit::chromium) {
            start = browser_with(folder, "file://" TEST_PROGRAMS "/shop.html");
            start.insert(start.end(), {"--force-device-scale-factor=" + times, "--window-size=700,500"});
        }
        shop.emplace(start, "Shop: open");
        ASSERT_TRUE(agent.come_to_find("Refund"));
    }
    // Takes what the tool answered, to show it.
    testing::AssertionResult tells(const std::string& done, const std::string& answer) {
        // The tool has already answered when this runs, but the program may still be busy, so the
        // title is waited for. A right title does not excuse an answer with an error in it.
        if (eventually([&] { return shop->title() == "Shop: " + done; }) && !answer.contains("\"error\""))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << shop->title() << " after " << answer;
    }
    // Moves the window and returns once the agent sees the controls at their new place. With
    // Refund at y = 200 and 60 pixels it waits until y is at least 260. A lookup that fails in
    // between counts as not moved yet, because value_or falls back to the old place.
    void move_down(int pixels) {
        const auto before = agent.elements().locate_element({"Refund"}).value();
        run({"xdotool", "windowmove", "--relative", std::to_string(shop->window()), "0",
             std::to_string(pixels)});
        ASSERT_TRUE(eventually([&] {
            return agent.elements().locate_element({"Refund"}).value_or(before).y >= before.y + pixels;
        }));
    }

    // The order is needed: the desktop has to be there before the agent and the program, and as
    // members go in reverse, the program is given up first and the desktop last.
    AccessibleDesktop desktop;
    TestFolder folder;
    Agent agent;
    std::optional<OpenProgram> shop;
};

TEST_P(Shop, HasControlsThatAreReadFilledToggledSelectedAndExpanded) {
    open();
    EXPECT_THAT(agent.call("read_app_content"), HasSubstr("combobox: Size: Small"));
    EXPECT_TRUE(tells("for Zoë 🚀", agent.fill("Customer", "Zoë 🚀")));
    EXPECT_TRUE(tells("7 copies", agent.fill("Copies", "7")));
    EXPECT_TRUE(tells("express", agent.use("toggle", "Express")));
    EXPECT_TRUE(tells("by ship", agent.use("select", "By ship")));
    EXPECT_TRUE(tells("Pears", agent.use("select", "Pears")));
    EXPECT_TRUE(tells("Remarks", agent.use("select", "Remarks")));
    // A refusal changes no title, so here the answer itself is judged.
    EXPECT_THAT(agent.use("invoke", "Refund"), HasSubstr("invoke failed: the element is disabled"));
    EXPECT_TRUE(tells("far away", agent.use("click", "Far away"))) << "a click would hit what lies over it";

    EXPECT_TRUE(tells("expanded", agent.use("expand", "Fruit")));
    EXPECT_TRUE(agent.come_to_find("Cherry"));
    // Asked for a second time, expand has to leave the branch open. Were it to toggle, Cherry
    // would be gone in the last check.
    EXPECT_TRUE(tells("expanded", agent.use("expand", "Fruit")));
    // The list of Size opens over the window, and Large is one of its entries. Opening it must not
    // close the branch of Fruit.
    EXPECT_THAT(agent.use("expand", "Size"), HasSubstr("Expanded combobox"));
    ASSERT_TRUE(agent.come_to_find("Large"));
    EXPECT_TRUE(agent.come_to_find("Cherry")) << "it stays open";
}

TEST_P(Shop, HasControlsThatAreFoundAgainWhenItMoved) {
    open();
    // The hook runs while the user is being asked for permission, so the window moves between the
    // request and the click. A place that was looked up before the question would be 60 pixels
    // off.
    agent.when_asked = [&] { move_down(60); };
    EXPECT_TRUE(tells("express", agent.use("click", "Express")));
    // The id comes from this listing and the window moves afterwards, so the click has to go to
    // where the control is now and not to where it was listed.
    agent.call("find_elements", {{"query", "delete"}});
    move_down(60);
    EXPECT_TRUE(tells("deleted 3", agent.call("click_element", {{"id", "u3"}})));
}

TEST_P(Shop, IsHitOnAMonitorWithSmallPixels) {
    // At scale 2 the units of the program and the pixels of the screen differ: what a toolkit
    // calls 100 may be pixel 200. A click in the wrong unit would miss Express.
    open(2);
    EXPECT_TRUE(tells("express", agent.use("click", "Express")));
    // The pointer still rests where the click went, so the element named under it has to be the
    // one that was clicked. This checks the way back from a place to a control.
    EXPECT_TRUE(
        eventually([&] { return agent.call("get_screen_context").contains(R"("elementName":"Express")"); }));
}

TEST_P(Shop, TakesTextsAndShortcutsUnderALayoutWithoutLatinLetters) {
    // The layout is set before the program starts. It has no Latin letters, while the text below
    // mixes them with Cyrillic ones and the shortcut needs an a.
    run({"setxkbmap", "ru"});
    open();
    // Pasting has to borrow the clipboard, so a text of the user is put there first to see whether
    // it comes back.
    ASSERT_TRUE(agent.clipboard->set_text("the user's"));
    agent.call("click_element", {{"name", "Customer"}, {"role", "edit"}});
    EXPECT_TRUE(tells("for Save фы", agent.call("type_text", {{"text", "Save фы"}})));
    // If the shortcut did not select what is in the field, the pasted text would be added to it
    // and the title would not be "for pasted".
    agent.call("press_key", {{"keys", "ctrl+a"}});
    EXPECT_TRUE(tells("for pasted", agent.call("type_text", {{"text", "pasted"}, {"mode", "paste"}})));
    EXPECT_TRUE(eventually([&] { return agent.clipboard->text() == "the user's"; }));
}

TEST_P(Shop, TakesMoreCharactersThanAKeyboardHasKeysAlsoWhenItIsSlow) {
    open();
    std::string text;
    // These are 300 different characters in a row, more than the 248 key codes that X11 can have,
    // so a key has to stand for more than one of them in the course of the text.
    for (char32_t character = U'一'; character < U'一' + 300; ++character)
        append_character(text, character);
    agent.call("click_element", {{"name", "Customer"}, {"role", "edit"}});
    EXPECT_TRUE(tells("for x", agent.call("type_text", {{"text", "x"}})));
    // The program stands still when the typing begins and goes on a second later from another
    // thread. Keys given a new character too early would then be read as the wrong one. The
    // jthread joins at the end of the test, before the shop is given up.
    shop->hang();
    const std::jthread slow([&] {
        system_clock().sleep(1s);
        shop->go_on();
    });
    // The mode rules out pasting, which would get around the keys. The x typed before stays in
    // front of the text.
    EXPECT_TRUE(tells("for x" + text, agent.call("type_text", {{"text", text}, {"mode", "type"}})));
}

TEST_P(Shop, ThatHangsOrLeavesIsNotTakenForEmpty) {
    open();
    // A button is remembered while the program is well, to be used at the end when the program has
    // left.
    const auto send =
        agent.accessibility->descendants(shop->window(), {.types = {ControlType::button}}).value().back();
    // Lets something happen in the midst of a reading: the filter is called for the nodes that are
    // met, and it calls happens before it accepts the node. The result is "read" or the sentence
    // of the error, so that a reading that was cut short can be told from one that came to its
    // end.
    const auto while_read = [&](const std::function<void()>& happens) {
        const auto wanted = [&](const AccessibleNode&) {
            happens();
            return true;
        };
        const auto read = agent.accessibility->descendants(shop->window(), {.wanted = wanted, .limit = 2s});
        return read ? "read" : read.error().sentence;
    };
    EXPECT_EQ(while_read([&] { shop->hang(); }), "the program does not answer");
    // A program that hung for a while has to be readable again, so the failure must not be
    // remembered against it.
    shop->go_on();
    EXPECT_TRUE(agent.come_to_find("Refund"));
    EXPECT_EQ(while_read([&] { shop->leave(); }), "the program does not answer");
    // The reference has outlived its program, and acting on it has to fail instead of reporting a
    // success.
    EXPECT_FALSE(agent.accessibility->act(send.reference, ElementAction::invoke));
}

// Turns the parameter into the end of the test's name, so qt, which is 0, gives "Qt". GoogleTest
// wants these names to be unique and made of letters, digits and underscores.
std::string name_of(const testing::TestParamInfo<Toolkit>& info) {
    return std::array{"Qt", "Gtk", "Chromium"}[std::size_t(info.param)];
}
INSTANTIATE_TEST_SUITE_P(, Shop, testing::Values(Toolkit::qt, Toolkit::gtk, Toolkit::chromium), name_of);

using ShopWithAMenu = Shop;

TEST_P(ShopWithAMenu, OpensItAndItsDialogs) {
    open();
    // A closed menu shows its own name but not its items, so Archive may be listed only after
    // Order was expanded.
    EXPECT_THAT(agent.call("find_elements"), AllOf(HasSubstr("Order"), Not(HasSubstr("Archive"))));
    EXPECT_THAT(agent.use("expand", "Order"), HasSubstr("Expanded menuitem"));
    ASSERT_TRUE(agent.come_to_find("Archive"));
    EXPECT_TRUE(tells("archived", agent.use("click", "Archive")));
    // The dialog may run inside the call that opens it. The tool has to answer nevertheless and
    // must not wait until somebody closes the dialog.
    EXPECT_THAT(agent.use("invoke", "Ask"), HasSubstr("Invoked menuitem")) << "and the dialog is still open";
    EXPECT_TRUE(eventually([&] { return agent.call("list_windows").contains("Question"); }));
    EXPECT_THAT(agent.call("list_windows"), Not(HasSubstr("python"))) << "every script would be one program";
}

TEST_P(ShopWithAMenu, HasNoControlsOnATabThatIsBehind) {
    open();
    // Pears has to be seen first, or its absence later on could just mean that the window was not
    // ready.
    ASSERT_TRUE(agent.come_to_find("Pears"));
    EXPECT_TRUE(tells("Remarks", agent.use("select", "Remarks")));
    EXPECT_TRUE(eventually([&] { return agent.use("focus", "Pears").contains("no element named"); }));
}

// The alias has the fixture of Shop, but GoogleTest goes by the name given to TEST_P and takes it
// for a suite of its own. So these tests run for two toolkits while those above run for three.
INSTANTIATE_TEST_SUITE_P(, ShopWithAMenu, testing::Values(Toolkit::qt, Toolkit::gtk), name_of);

using ShopInQt = Shop;

TEST_P(ShopInQt, HasButtonsWhoseMenusAreOpened) {
    open();
    for (const auto& [button, choice] : {std::pair("Pay", "With a receipt"), {"Wrapping", "As a gift"}}) {
        EXPECT_THAT(agent.use("expand", button), HasSubstr("Expanded button"));
        // An item can be exposed before its menu has been laid out, so being found is not enough
        // and it has to be clickable too.
        ASSERT_TRUE(eventually([&] {
            const auto item = agent.elements().locate_element({choice});
            return item && item->clickable();
        })) << button;
        EXPECT_TRUE(tells(choice, agent.use("click", choice))) << "and the button did nothing else";
    }
    // With its menu closed, a click on the same button pays. Expanding it above must not have done
    // that.
    EXPECT_TRUE(tells("paid", agent.use("click", "Pay")));
}

INSTANTIATE_TEST_SUITE_P(, ShopInQt, testing::Values(Toolkit::qt), name_of);

// tests/support/programs/popovers.py
class ShopInGtk4 : public Shop {
protected:
    // Hides the open of Shop, which asks for the test parameter. The tests of this class are
    // written with TEST_F and have none.
    void open(const char* scale) {
        // The Cairo renderer draws without a graphics card, which a virtual display may not offer.
        shop.emplace(std::vector<std::string>{"env", "GSK_RENDERER=cairo", fmt::format("GDK_SCALE={}", scale),
                                              "/usr/bin/python3", TEST_PROGRAMS "/popovers.py"},
                     "Shop: open");
        ASSERT_TRUE(agent.come_to_find("Invoice"));
        // The one that was open before may have had the same number, but the run had that one alone.
        AgentWindow(*agent.windows, agent.seen_by_run()).begin_in(shop->window());
    }
    // A name that does not turn up is noted as a failure, but the click is tried all the same, so
    // its answer is there to be compared.
    std::string click_when_shown(const char* name) {
        EXPECT_TRUE(agent.come_to_find(name)) << name;
        return agent.use("click", name);
    }
};

TEST_F(ShopInGtk4, HasMenusAndPopoversThatAreHitWhereTheyAre) {
    // Menus and popovers have surfaces of their own, so their place has to be added to that of the
    // window, and at scale 2 in the right unit. Each round replaces the program of the one before.
    for (const char* scale : {"1", "2"}) {
        open(scale);
        EXPECT_THAT(click_when_shown("Invoice"), HasSubstr(R"(button \"Invoice\")"));
        EXPECT_TRUE(tells("Properties", click_when_shown("Properties")));
        // A popover that is still open would take the next click as a sign to close, and Delivery
        // would not get it.
        ASSERT_TRUE(eventually([&] { return !agent.elements().locate_element({"Properties"}); }));
        click_when_shown("Delivery");
        // The answer is kept because it is judged twice, and a second click would find the popover
        // changed.
        const std::string answer = click_when_shown("Express");
        EXPECT_TRUE(tells("express", answer));
        EXPECT_THAT(answer, HasSubstr("Clicked"));
    }
}

TEST_F(ShopInGtk4, HasAListFromWhichIsChosenByName) {
    open("1");
    // Size is a list and not a text field, so setting its value means choosing the entry with this
    // text.
    EXPECT_TRUE(tells("Large", agent.call("set_value", {{"name", "Size"}, {"text", "Large"}})));
}

TEST_F(ShopInGtk4, HasListsThatBearTheirNamesThemselves) {
    open("1");
    // The name and the chosen entry have to arrive as two things: a list that gave "5 minutes" as
    // its name could not be found by what it is for.
    EXPECT_THAT(agent.call("find_elements", {{"role", "combobox"}}),
                AllOf(HasSubstr(R"("name":"Ring time")"), HasSubstr(R"("value":"5 minutes")")));
}

TEST_F(ShopInGtk4, HasNoControlsOnATabThatWasLeft) {
    open("1");
    // Seen first, so that the refusal below is due to the tab that was left and not to a slow
    // start.
    ASSERT_TRUE(agent.come_to_find("Send order"));
    click_when_shown("Remarks");
    ASSERT_TRUE(agent.come_to_find("Clear"));
    EXPECT_THAT(agent.use("click", "Send order"), HasSubstr("no element named")) << "it would hit Clear";
    EXPECT_TRUE(tells("cleared", agent.use("click", "Clear"))) << "which has a margin";
}

// tests/support/programs/rows.py. None of its fields ever says that it has the keyboard.
TEST_F(ShopInGtk4, HasRowsThatAreFilledAndAButtonThatIsCalledByItsTip) {
    // Another program takes the place of the shop. Its title begins in the same way, so tells
    // works for it as well.
    shop.emplace(
        std::vector<std::string>{"env", "GSK_RENDERER=cairo", "/usr/bin/python3", TEST_PROGRAMS "/rows.py"},
        "Shop: open");
    ASSERT_TRUE(agent.come_to_find("Snooze"));
    EXPECT_TRUE(tells("for Zoë", agent.fill("Name", "Zoë")));
    EXPECT_TRUE(tells("10 minutes", agent.fill("Snooze", "10 minutes")));
    EXPECT_TRUE(tells("added", agent.use("click", "Add alarm")));
}

// The programs tests/support/programs/preferences.*, judged by what they hold.
class Preferences : public testing::TestWithParam<Toolkit> {
protected:
    // The program gets a path as its last argument and keeps what it holds in that file, which
    // holds() reads. Opening it here means that a test body starts with the controls exposed.
    Preferences() {
        std::vector<std::string> start{TEST_PREFERENCES};
        if (GetParam() == Toolkit::gtk) start = {"/usr/bin/python3", TEST_PROGRAMS "/preferences.py"};
        start.push_back(folder / "held");
        program.emplace(start, "Preferences");
        EXPECT_TRUE(agent.come_to_find("File"));
    }
    // Looks for a whole line. The line break put before the content lets the first line match too,
    // and the one behind the wanted line keeps "limit=50" from being found in "limit=500". A file
    // that is not there yet reads as empty, so the wait goes on.
    testing::AssertionResult holds(const std::string& line, const std::string& answer) {
        const auto held = [&] { return "\n" + read_file(folder / "held").value_or(""); };
        if (eventually([&] { return held().contains("\n" + line + "\n"); }) && !answer.contains("\"error\""))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << held() << " after " << answer;
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    Agent agent;
    std::optional<OpenProgram> program;
};

TEST_P(Preferences, AreFilledByTheTextsBesideTheirFields) {
    const std::string found = agent.call("find_elements");
    EXPECT_THAT(found, HasSubstr(R"("name":"Database Name:")")) << "though it is empty and has no name";
    EXPECT_THAT(found, HasSubstr(R"("checked":true)"));
    EXPECT_TRUE(holds("database=Letters", agent.fill("Database Name", "Letters")));
    // The text Most connections belongs to a check box with the number field beside it. Filling
    // has to reach the field and leave the box as it was.
    EXPECT_TRUE(holds("limit=500", agent.fill("Most connections", "500")));
    EXPECT_FALSE(read_file(folder / "held")->contains("limited")) << "the check box is not the field";
    EXPECT_TRUE(holds("size=Large", agent.fill("Paper size", "Large")));
    // Paper size takes nothing but its entries, so an unknown one is refused. Owner below also
    // accepts a text that is not in its list.
    EXPECT_THAT(agent.fill("Paper size", "Huge"), HasSubstr("has no entry"));
    EXPECT_TRUE(holds("owner=Ann", agent.fill("Owner", "Ann"))) << "who isn't in the list";
}

TEST_P(Preferences, StayCheckedWhenTheyAre) {
    // Check and uncheck name the state that is wanted, so checking a checked box does nothing. A
    // click turns the box over whatever its state, which is why the last line brings it back to
    // True.
    EXPECT_THAT(agent.use("check", "Most connections"), HasSubstr("Already checked"));
    EXPECT_TRUE(holds("limited=False", agent.use("uncheck", "Most connections")));
    EXPECT_TRUE(holds("limited=True", agent.use("click", "Most connections")));
}

// Some are stuck for good when a key is pressed while their dialog runs inside of the call that opened it.
TEST_P(Preferences, HaveMenusWhoseDialogsTakeKeys) {
    agent.use("invoke", "Save As...");
    ASSERT_TRUE(agent.come_to_find("Save", "button"));
    // The name is written in two steps that have to join: "letter" is filled in, the end key puts
    // the cursor behind it, and "s.txt" makes it letters.txt.
    agent.fill("File name", "letter");
    agent.call("press_key", {{"keys", "end"}});
    agent.call("type_text", {{"text", "s.txt"}});
    const auto suggests = [&] { return agent.windows->has_suggestions(agent.windows->foreground()); };
    // For GTK the list of suggestions has to be open before Save is clicked, as this is the case
    // under test. For Qt the first condition is true and nothing is waited for.
    ASSERT_TRUE(GetParam() == Toolkit::qt || eventually(suggests)) << "a click beside them only closes them";
    EXPECT_TRUE(holds("saved as=letters.txt", agent.use("click", "Save")));
    // The main window has to be back before it is filled, which also shows that the dialog has let
    // go of it.
    ASSERT_TRUE(agent.come_to_find("Most connections"));
    EXPECT_TRUE(holds("limit=7", agent.fill("Most connections", "7"))) << "it is still at work";
}

TEST_P(Preferences, HaveRowsThatAreChosenOutOfSight) {
    // Neither row is in sight when it is asked for, so the list has to be brought to it. The
    // second choice starts from where the first one left the list.
    EXPECT_TRUE(holds("row=Row 150", agent.use("click", "Row 150")));
    EXPECT_TRUE(holds("row=Row 30", agent.use("select", "Row 30")));
}

TEST_P(Preferences, HaveContextMenusThatAreMeantBeforeTheMenuBar) {
    // The name Remove stands for two items: the one in the context menu removes a row and the one
    // in the menu bar removes all. The right click goes to wherever the pointer is, so the pointer
    // is moved to the row first.
    ASSERT_TRUE(agent.input->move_pointer(agent.elements().locate_element({"Row 3"}).value().center()));
    ASSERT_TRUE(agent.input->click(MouseButton::right));
    ASSERT_TRUE(agent.come_to_find("Rename"));
    EXPECT_TRUE(holds("removed=row", agent.use("click", "Remove")));
    // Once the context menu has closed, the same name has to mean the item in the menu bar.
    // Without this wait the lookup could still meet the closing menu.
    EXPECT_TRUE(eventually([&] { return !agent.elements().locate_element({"Rename"}); }));
    EXPECT_TRUE(holds("removed=all", agent.use("click", "Remove")));

    // Opening the menu at another row puts its items elsewhere, so a place remembered from the
    // first time would be wrong.
    ASSERT_TRUE(agent.input->move_pointer(agent.elements().locate_element({"Row 1"}).value().center()));
    ASSERT_TRUE(agent.input->click(MouseButton::right));
    ASSERT_TRUE(agent.come_to_find("Rename"));
    const std::string answer = agent.use("click", "Remove");
    EXPECT_TRUE(holds("removed=row", answer)) << "it is at another place now";
    EXPECT_THAT(answer, HasSubstr("Clicked"));
}

TEST_P(Preferences, HaveAListWhoseEndIsOutOfSight) {
    EXPECT_TRUE(holds("size=US Letter", agent.fill("Paper size", "US Letter")));
    EXPECT_THAT(agent.fill("Paper size", "US Legal"), HasSubstr(R"(it offers)"));
    // The empty answer leaves just the file to be judged: the entry that was refused must not have
    // changed the size.
    EXPECT_TRUE(holds("size=US Letter", "")) << "it was closed again";
}

TEST_P(Preferences, AreReachedUnderOtherWindows) {
    // The controls are listed while the window is still free, and then another one is laid over
    // it. The run is begun again in the covered window, since the cover opened last.
    agent.call("find_elements");
    const OpenProgram cover({TEST_SHOP, "-qwindowgeometry", "1900x1000+0+0"}, "Shop");
    AgentWindow(*agent.windows, agent.seen_by_run()).begin_in(program->window());
    EXPECT_TRUE(holds("limited=False", agent.use("click", "Most connections")));
    // The cover would have changed its title if the click had hit one of its controls.
    EXPECT_EQ(cover.title(), "Shop: open");
}

INSTANTIATE_TEST_SUITE_P(, Preferences, testing::Values(Toolkit::qt, Toolkit::gtk), name_of);

using PreferencesInQt = Preferences;

TEST_P(PreferencesInQt, GetNoKeyBeforeTheyHaveAnswered) {
    // The item is taken from the listing and invoked without the agent's tool, so that the dialog
    // is open while the program may still owe the answer to that call.
    agent.call("find_elements", {{"query", "Save As..."}});
    const ElementReference item = agent.seen_by_run().found.at(0).node.reference;
    ASSERT_TRUE(agent.accessibility->act(item, ElementAction::invoke));
    ASSERT_TRUE(agent.come_to_find("Save", "button"));
    // A key pressed now could leave the program stuck, so the tool has to refuse it. The click on
    // Save is still allowed and ends the dialog, after which the field can be filled again.
    EXPECT_THAT(agent.call("press_key", {{"keys", "a"}}), HasSubstr("has not answered yet"));
    EXPECT_TRUE(holds("saved as=", agent.use("click", "Save")));
    ASSERT_TRUE(agent.come_to_find("Most connections"));
    EXPECT_TRUE(holds("limit=7", agent.fill("Most connections", "7")));
}

TEST_P(PreferencesInQt, HaveButtonsInABarThatStayDown) {
    ASSERT_TRUE(agent.come_to_find("Grid", "button"));
    // The click leaves the button down, so asking for it to be checked afterwards finds nothing to
    // do.
    EXPECT_TRUE(holds("grid=shown", agent.use("click", "Grid")));
    EXPECT_THAT(agent.use("check", "Grid"), HasSubstr("Already checked"));
}

TEST_P(PreferencesInQt, HaveItemsInSeveralMenus) {
    ASSERT_TRUE(agent.input->move_pointer(agent.elements().locate_element({"Row 3"}).value().center()));
    ASSERT_TRUE(agent.input->click(MouseButton::right));
    ASSERT_TRUE(agent.come_to_find("Rename"));
    // The context menu has been open once and is closed again. Its items may still be exposed,
    // under the same names as those of the menu opened next.
    agent.call("press_key", {{"keys", "escape"}});
    agent.use("click", "Selected");
    ASSERT_TRUE(agent.come_to_find("Rename"));
    const std::string answer = agent.use("click", "Remove");
    EXPECT_TRUE(holds("removed=row", answer)) << "it is the one in the open menu";
}

INSTANTIATE_TEST_SUITE_P(, PreferencesInQt, testing::Values(Toolkit::qt), name_of);

// Both pages have a button of the same name, so the title is what tells which tab was hit. The
// tall paragraph puts the button out of sight, so it has to be scrolled to before it can be
// clicked.
TEST(Firefox, HasOnlyTheControlsOfTheTabInFront) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    Agent agent;
    std::vector<std::string> start = firefox_with(folder, {});
    for (const std::string name : {"First", "Second"}) {
        ASSERT_TRUE(create_file(folder / (name + ".html"),
                                fmt::format(R"(<title>{0}</title><input aria-label="{0} field">
            <p style="height: 3000px"></p><button onclick="document.title = '{0} sent'">Send order</button>)",
                                            name)));
        start.push_back(folder / (name + ".html"));
    }
    const OpenProgram browser(start, "First");
    std::vector<ElementRecord> fields;
    ASSERT_TRUE(eventually([&] {
        // A failed search keeps the list as it was, which is empty until the first hit, and so
        // leads to another try.
        fields = agent.elements().find_elements({"First field"}).value_or(fields);
        return !fields.empty();
    }));
    EXPECT_TRUE(fields.front().clickable()) << "as soon as it is found";

    ASSERT_TRUE(agent.come_to_find("Second", "tab"));
    agent.call("click_element", {{"name", "Second"}, {"role", "tab"}});
    ASSERT_TRUE(agent.come_to_find("Second field"));
    EXPECT_THAT(agent.call("find_elements", {{"query", "field"}}), Not(HasSubstr("First field")));
    // Trying again does no harm, because the button sets the same title each time.
    ASSERT_TRUE(eventually([&] { return agent.use("click", "Send order").contains("Clicked"); }));
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Second sent"); })) << browser.title();
}

// Its page takes a date and a time in parts, and a list that belongs to another window.
TEST(Firefox, TakesAValueOrSaysThatItDoesNot) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    Agent agent;
    // With each change the form writes its values into the title, joined by blanks, so that one
    // title shows the country, the date and the time together. Browsers add their own name to a
    // title, hence the comparisons with its beginning.
    ASSERT_TRUE(create_file(folder / "journey.html", R"page(<title>Journey</title><form onchange="
            document.title = 'Journey: ' + [...new FormData(this).values()].join(' ')">
        <label>Country <select name="country"><option>Austria<option>Belgium</select></label>
        <label>Departure <input type="date" name="date"></label>
        <label>Time <input type="time" name="time"></label></form>)page"));
    const OpenProgram browser(firefox_with(folder, {folder / "journey.html"}), "Journey");
    ASSERT_TRUE(agent.come_to_find("Departure"));
    EXPECT_THAT(agent.fill("Country", "Belgium"), HasSubstr(R"(chose \"Belgium\")"));
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Journey: Belgium"); }))
        << browser.title();
    // A time does not fit a date field and has to be refused. For the time field the answer names
    // Hours, the part to go on with.
    EXPECT_THAT(agent.fill("Departure", "12:30"), HasSubstr("takes only a date"));
    EXPECT_THAT(agent.fill("Time", "12:30"), HasSubstr(R"(click \"Hours\")"));
    EXPECT_THAT(agent.fill("Departure", "2027-12-24"), HasSubstr(R"(now \"2027-12-24\")"));
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Journey: Belgium 2027-12-24"); }))
        << browser.title();
    // The parts replace the date set above and make up a time: 5, 17 and 2026 give 2026-05-17, and
    // 7, 30 and PM give 19:30.
    for (const auto& [part, value] :
         {std::pair("Month", "5"), std::pair("Day", "17"), std::pair("Year", "2026"), std::pair("Hours", "7"),
          std::pair("Minutes", "30"), std::pair("AM/PM", "PM")})
        EXPECT_THAT(agent.fill(part, value), Not(HasSubstr("error"))) << part;
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Journey: Belgium 2026-05-17 19:30"); }))
        << browser.title();
}

// It shows those by another toolkit.
TEST(Chromium, TakesADateAndTellsNothingOfItsDialogsForFiles) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    Agent agent;
    // Both date fields report under their own name, so a value that went to the wrong one shows in
    // the title.
    ASSERT_TRUE(create_file(folder / "journey.html", R"page(<title>Journey</title>
        <label>Departure <input type="date" onchange="document.title = 'Journey: ' + value"></label>
        <label>Day <input type="date" onchange="document.title = 'Day: ' + value"></label>
        <label>Ticket <input type="file"></label>
        <label>Name <input></label>)page"));
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "journey.html").string()),
                              "Journey");
    ASSERT_TRUE(agent.come_to_find("Departure"));
    EXPECT_THAT(agent.fill("Departure", "2027-01-05"), HasSubstr(R"(now \"2027-01-05\")"));
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Journey: 2027-01-05"); }))
        << browser.title();
    // This means the day within the date of Departure, while Day alone is the label of the other
    // field. The part shows 6 for 06, and that has to count as the value that was asked for.
    EXPECT_THAT(agent.fill("Day Departure", "06"), HasSubstr("value set")) << "though it holds 6";
    EXPECT_THAT(agent.fill("Day", "2026-12-20"), HasSubstr(R"(now \"2026-12-20\")"));
    EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Day: 2026-12-20"); }))
        << browser.title();

    agent.use("click", "Ticket: No file chosen");
    // The file dialog exposes no controls. The answer to fill has to say so, as the fields of the
    // page behind it are not what is in front.
    EXPECT_TRUE(eventually([&] { return agent.call("find_elements").contains("No controls exposed"); }))
        << agent.call("find_elements");
    EXPECT_THAT(agent.fill("Name", "ticket.txt"), HasSubstr("tells nothing of the controls"));
}

// Before they leave a page they ask within its window.
TEST(Browsers, LoseWhatIsWrittenOnlyWithTheUsersYes) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    const std::string page = folder / "complaint.html";
    // Cancelling beforeunload makes a browser ask before it leaves the page, though only after the
    // user has done something on it. The click on Accept sees to that. The dialog in the page
    // itself is an ordinary one, whose button needs no consent of its own.
    ASSERT_TRUE(create_file(page, R"page(<title>Complaint</title>
        <div role="dialog"><button onclick="document.title = 'Accepted'">Accept</button>
        <button>Reject</button></div>
        <script>addEventListener('beforeunload', event => event.preventDefault())</script>)page"));
    for (const auto& [start, leave] : {std::pair(firefox_with(folder, {page}), "Leave page"),
                                       {browser_with(folder, "file://" + page), "Leave"}}) {
        // A new agent for each browser starts without any permission, so the count begins anew as
        // well.
        Agent agent;
        int questions = 0;
        agent.when_asked = [&] { ++questions; };
        const OpenProgram browser(start, "Complaint");
        ASSERT_TRUE(agent.come_to_find("Accept"));
        agent.use("click", "Accept");
        EXPECT_TRUE(eventually([&] { return browser.title().starts_with("Accepted"); })) << browser.title();
        EXPECT_EQ(questions, 1) << "whether the program may be controlled";
        agent.call("press_key", {{"keys", "ctrl+w"}});
        ASSERT_TRUE(agent.come_to_find(leave));
        agent.use("click", leave);
        // The shortcut and the click on the browser's own question together add exactly one
        // request to the user.
        EXPECT_EQ(questions, 2) << leave;
    }
}

class Office : public testing::Test {
protected:
    // The name serves twice: Calc becomes the switch --calc and is also looked for in the title.
    // Then the empty document has to be exposed.
    void open(const std::string& part) {
        office.emplace(office_with(folder, "--" + lower_case(part)), part);
        ASSERT_TRUE(agent.come_to_find("Untitled", "document"));
    }
    bool comes_to_show(std::string_view text) {
        const auto shows = [&] {
            std::this_thread::sleep_for(500ms); // it renews what it shows only while nobody asks it anything
            return agent.call("read_app_content").contains(text);
        };
        return eventually(shows);
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    Agent agent;
    std::optional<OpenProgram> office;
};

TEST_F(Office, HasCellsThatAreFilledReadAndClicked) {
    open("Calc");
    // Filling has to end the entry and read the cell back, since the answer tells what it holds
    // now.
    EXPECT_THAT(agent.fill("B2", "Äpfel"), HasSubstr(R"(now \"Äpfel\")"));
    ASSERT_TRUE(comes_to_show("dataitem: B2: Äpfel"));
    agent.fill("B3", "Äp"); // of which it would like to make the word above
    // The answer gives what the cell shows and not what was typed: 1 + 2 * 4 is 9.
    EXPECT_THAT(agent.fill("C4", "=1+2*4"), HasSubstr(R"(now \"9\")"));
    // In these raw strings \n is a backslash followed by an n, because the answer is JSON, where a
    // line break is written that way.
    EXPECT_TRUE(comes_to_show(R"(dataitem: B2: Äpfel\n- dataitem: B3: Äp\n- dataitem: C4: 9\n)"))
        << agent.call("read_app_content");
    EXPECT_THAT(agent.use("select", "D7"), HasSubstr("Selected"));
    EXPECT_TRUE(comes_to_show("edit: D7"))
        << "in the box that names the cell with the focus: " << agent.call("read_app_content");

    // The cell is found by its content, without regard to case, though its name is B2. The right
    // click below is made without moving the pointer, so it lands on the same cell.
    EXPECT_THAT(agent.use("click", "äpfel"), HasSubstr(R"(Clicked dataitem \"B2\")"));
    EXPECT_THAT(agent.call("get_screen_context"), HasSubstr(R"("elementName":"B2")"));
    ASSERT_TRUE(agent.input->click(MouseButton::right));
    EXPECT_TRUE(agent.come_to_find("Clear Contents", "menuitem"));
}

TEST_F(Office, TakesRowsAsTheyAreTyped) {
    open("Calc");
    // July and August take rows 1 and 2, the 50 blank lines rows 3 to 52, and so Total stands in
    // A53.
    const std::string blank_lines(50, '\n');
    EXPECT_THAT(agent.call("type_text", {{"text", "July\t50\nAugust\t60\n" + blank_lines + "Total\t110\n"}}),
                HasSubstr("via paste"));
    EXPECT_TRUE(comes_to_show(R"(dataitem: A1: July\n- dataitem: B1: 50\n- dataitem: A2: August)"))
        << agent.call("read_app_content");
    agent.use("click", "A3");
    std::string rows;
    // From A3 on, 60 rows would reach A62, and day 51 would replace Total in A53. The tool has to
    // look ahead that far and name the cell.
    for (int day = 1; day <= 60; ++day)
        rows += fmt::format("{}\t30\n", day);
    EXPECT_THAT(agent.call("type_text", {{"text", rows}}), HasSubstr(R"(A53, which holds \"Total\")"));
}

TEST_F(Office, AsksBeforeARowReplacesWhatStandsBesideItsFirstCell) {
    open("Calc");
    agent.fill("C2", "pays late");
    agent.use("click", "B2");
    // Typed at B2, the tab leads to the next column, so "called" would replace the note in C2 even
    // though B2 is empty.
    const std::string row = "4711\tcalled\n";
    EXPECT_THAT(agent.call("type_text", {{"text", row}}), HasSubstr(R"(C2, which holds \"pays late\")"));
    // The same row comes by the clipboard, so the shortcut needs the same look at the cells as
    // typed text.
    ASSERT_TRUE(agent.clipboard->set_text(row));
    EXPECT_THAT(agent.call("press_key", {{"keys", "ctrl+v"}}), HasSubstr(R"(C2, which holds \"pays late\")"));
    // The first half just fills B2 and moves on to C2. The second half then starts on the filled
    // cell itself.
    agent.call("type_text", {{"text", "4711\t"}});
    EXPECT_THAT(agent.call("type_text", {{"text", "called\n"}}),
                HasSubstr(R"(C2, which holds \"pays late\")"))
        << "value by value";
}

TEST_F(Office, TakesALetterAndShowsItsDialogs) {
    open("Writer");
    // The asterisks mark Ann as bold and must not end up in the letter, as the text read back
    // shows.
    agent.call("type_text", {{"text", "Dear **Ann**,\nΩραία"}});
    ASSERT_TRUE(comes_to_show(R"(text: Dear Ann,\n- text: Ωραία)"));
    // The last sign is made of several characters held together by a joiner, which have to arrive
    // as one.
    agent.call("type_text", {{"text", " né🚀 👩‍💻"}});
    EXPECT_TRUE(comes_to_show("Ωραία né🚀 👩‍💻")) << agent.call("read_app_content");
    const auto kind = [&] {
        return agent.keyboard.control_in(agent.windows->describe(office->window()), {}).kind;
    };
    EXPECT_TRUE(eventually([&] { return kind() == FocusedControl::Kind::lines; })) << "as low as it is";

    // These keys go straight to the keyboard, as the user's would, and leave the whole letter
    // selected with an empty line at its end.
    for (const char* key : {"enter", "ctrl+a"}) // so that its last line is empty
        ASSERT_TRUE(agent.keyboard.press_key_combo(key));
    EXPECT_TRUE(eventually([&] {
        return agent.elements().users_selection(*agent.clipboard).starts_with("Dear Ann,");
    })) << "or the agent would write over it";
    agent.call("press_key", {{"keys", "ctrl+h"}});
    ASSERT_TRUE(agent.come_to_find("Replace All", "button"));
    EXPECT_THAT(agent.fill("Find:", "Ann"), HasSubstr(R"(now \"Ann\")")) << "though its arrow is called so";
    agent.use("click", "Close");
    // The dialog has to be gone before the menu is opened. Each step below waits in the same way
    // for what the one before brings up.
    ASSERT_TRUE(agent.come_to_find("Format", "menuitem"));

    agent.use("expand", "Format");
    ASSERT_TRUE(agent.come_to_find("Character", "menuitem"));
    agent.use("click", "Character");
    ASSERT_TRUE(agent.come_to_find("Font Effects", "tab"));
    agent.use("select", "Font Effects");
    ASSERT_TRUE(agent.come_to_find("Shadow", "checkbox"));
    EXPECT_THAT(agent.use("toggle", "Shadow"), HasSubstr("Toggled checkbox"));
}

TEST(BareDesktop, HasProgramsThatAreUsedWithoutAWindowManager) {
    const AccessibleDesktop desktop(VirtualDesktop::Manager::none);
    Agent agent;
    run({"xdotool", "mousemove", "50", "50"}); // the keys go to what is under the pointer
    const OpenProgram shop({TEST_SHOP}, "Shop");
    ASSERT_TRUE(agent.come_to_find("Customer"));
    // The title is matched without regard to case, and the window gets the focus although no
    // window manager is there to give it.
    EXPECT_THAT(agent.call("focus_window", {{"title_contains", "SHOP"}}), HasSubstr("Focused"));
    agent.use("click", "Customer");
    agent.call("type_text", {{"text", "Ωραία"}});
    agent.call("type_text", {{"text", " μέρα"}, {"mode", "paste"}});
    EXPECT_TRUE(eventually([&] { return shop.title() == "Shop: for Ωραία μέρα"; })) << shop.title();
}

TEST(SecondMonitor, IsPicturedAndClickedWhereThePictureShowsIt) {
    const AccessibleDesktop desktop;
    Agent agent;
    // Splits the screen into two monitors: one of 800 by 600 pixels at the origin and one of 1000
    // by 800 pixels whose corner is at (800, 200).
    run({"xrandr", "--setmonitor", "left", "800/200x600/150+0+0", "screen"});
    run({"xrandr", "--setmonitor", "right", "1000/250x800/200+800+200", "none"});
    // Swaps the left and the right button, so a click meant as left has to be sent by the button
    // that counts as left now.
    run({"xmodmap", "-e", "pointer = 3 2 1"}); // of a left-handed user
    const OpenProgram shop({TEST_SHOP, "-qwindowgeometry", "+1000+400"}, "Shop");
    ASSERT_TRUE(agent.come_to_find("Express"));
    const Point box = agent.elements().locate_element({"Express"})->center();
    // Puts the pointer on the second monitor, which reaches from (800, 200) to (1800, 1000), so
    // that this one is pictured.
    run({"xdotool", "mousemove", "1700", "900"});
    agent.call("capture_screen");
    // A place in the picture is counted from the monitor's corner and goes up to 1000 both ways,
    // so the 800 pixels of height are stretched by 1 / 0.8. A box at (1100, 600) is asked for as
    // (300, 500), and the click has to come back to (1100, 600).
    EXPECT_THAT(agent.call("click", {{"x", box.x - 800}, {"y", (box.y - 200) / 0.8}}),
                HasSubstr(fmt::format("Clicked left at ({}, {}).", box.x, box.y)));
    EXPECT_TRUE(eventually([&] { return shop.title() == "Shop: express"; }));
}

} // namespace
} // namespace zizo
