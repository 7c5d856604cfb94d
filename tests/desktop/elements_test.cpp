/*
 * Drives Elements on two kinds of desktop. The ElementsTest cases fill controls_.nodes by hand,
 * let Elements search, click or fill, and read from input_.done what was pressed, while a callback
 * in input_.pressed plays the program that answers. What one call leaves for the next lies in run_
 * (ids, picture, told values) and shared_.past (the user's clicks), so the order of steps within a
 * test matters. The TextEditor cases and those after them start real programs and check what these
 * answer, show or write to a file.
 */
#include "desktop/elements.h"
#include "support/accessible_desktop.h"
#include "support/chinese_input.h"
#include "support/hands.h"
#include "support/pretended_desktop.h"
#include "support/pretended_focus.h"

#include <fstream>

namespace zizo {
namespace {

// The path is made of the name and the top edge, so a button "Delete" at y 30 gets "Delete@30".
// Controls with the same name and y share a reference, which is why tests with several nameless
// controls in a row set the path themselves. The name is read for the path before it is moved into
// the node. Buttons alone can be invoked here and edits alone have a value; a test that needs more
// sets it afterwards.
AccessibleNode control(ControlType type, std::string name, Rect box = {10, 10, 20, 20}) {
    AccessibleNode node;
    node.reference = {"program", name + "@" + std::to_string(box.y)};
    node.type = type;
    node.name = std::move(name);
    node.box = box;
    node.can_invoke = type == ControlType::button;
    node.has_value = type == ControlType::edit;
    return node;
}

// Gives the same popups whichever window is asked about, so a test opens or closes a list by
// filling or emptying open_lists.
struct WindowsWithLists : PretendedWindows {
    std::vector<Rect> open_lists;
    std::vector<Rect> popups_of(WindowId) override { return open_lists; }
};

class ElementsTest : public testing::Test {
protected:
    // Window 7 is the one in front. A test that wants another there inserts it at the beginning of
    // the list, which makes it the foreground window.
    ElementsTest() {
        windows_.windows = {{.id = 7, .title = "Mail", .program = "thunderbird"}};
        input_.windows = &windows_;
    }

    // A failed search fails the test but goes on with an empty list, so the comparison in the
    // caller still prints something. The search also gives the elements ids in run_, and tests
    // resolve these later.
    std::vector<std::string> names(const ElementQuery& query) {
        std::vector<std::string> names;
        const auto found = elements().find_elements(query);
        EXPECT_TRUE(found);
        for (const auto& element : found.value_or(std::vector<ElementRecord>()))
            names.push_back(element.name);
        return names;
    }

    // Makes a new Elements for each call and chooses the window anew, so nothing is remembered but
    // what the members hold. When no window may be read, window 0 is described instead.
    Elements elements(std::stop_token stop = {}) {
        const WindowId window = AgentWindow(windows_, run_).window_to_read().value_or(0);
        return {windows_, controls_, keyboard_, input_, run_, windows_.describe(window), stop, turn_};
    }

    Workers workers_;
    WindowsWithLists windows_;
    PretendedClipboard clipboard_;
    PretendedControls controls_;
    PretendedFocus focus_;
    NotedInput input_;
    // Stands after the five members it is bound to, as members are built in the order of their
    // declaration and destroyed in reverse; the same holds for run_, which points to shared_.
    Keyboard keyboard_{input_, clipboard_, windows_, focus_, workers_};
    PretendedSharedDesktop shared_;
    DesktopState run_{.shared = &shared_};
    CountedTurn turn_;
};

using Names = std::vector<std::string>;

TEST_F(ElementsTest, are_found_by_text_the_best_first) {
    auto look = control(ControlType::edit, "Search");
    look.value = "Look";
    auto by_id = control(ControlType::button, "Accept");
    by_id.id = "ok-button";
    auto hidden = control(ControlType::button, "OK");
    hidden.offscreen = true;
    hidden.enabled = false;
    controls_.nodes = {look, by_id, hidden, control(ControlType::button, "OK"),
                       control(ControlType::button, "Cancel")};
    // Blanks around the query don't count. Both buttons named "OK" come before the others although
    // they stand later among the nodes. "Search" is found by its value "Look" and "Accept" by its
    // id "ok-button"; "Cancel" has the letters nowhere.
    EXPECT_EQ(names({.query = " ok "}), (Names{"OK", "OK", "Search", "Accept"}));
    // The hidden "OK" comes earlier among the nodes, so it is the ranking that puts the visible
    // one in front.
    EXPECT_FALSE(elements().find_elements({.query = "ok"})->front().offscreen);

    auto closed = control(ControlType::edit, "Name");
    // The exact name "Name" belongs to a field out of sight, so the visible "Name:" is taken,
    // whose colon doesn't count.
    closed.hidden = closed.offscreen = true;
    controls_.nodes = {closed, control(ControlType::edit, "Name:")};
    EXPECT_EQ(elements().locate_element({"name", "edit", {}})->name, "Name:");

    // Dots and blanks at the end are no part of a name but another word is: "Find" means
    // "Find...", though "Find Next" comes first and begins with it as well.
    controls_.nodes = {control(ControlType::menu_item, "Find Next   "),
                       control(ControlType::menu_item, "Find...   ")};
    EXPECT_EQ(elements().locate_element({"Find", "", {}})->name, "Find...   ");
}

TEST_F(ElementsTest, are_listed_when_somebody_can_use_them) {
    controls_.nodes = {
        control(ControlType::text, "Total"),       control(ControlType::button, "Send"),
        control(ControlType::button, ""),          control(ControlType::button, "Flat", {1, 1, 0, 0}),
        control(ControlType::tab_item, "Letters"), control(ControlType::group, "Frame")};
    // Left out are the text and the group, which nobody operates, the button without a name, and
    // "Flat", whose box has no width or height. With include_all the text and the group come in,
    // but the other two still don't.
    EXPECT_EQ(names({}), (Names{"Send", "Letters"}));
    EXPECT_EQ(names({.include_all = true}), (Names{"Send", "Total", "Letters", "Frame"}));
    // Roles go by the names that the model is told, in any case of letters: "label" stands for a
    // text and "tab" for a tab item.
    EXPECT_EQ(names({.role = "LABEL"}), Names{"Total"});
    EXPECT_EQ(names({.role = "tab"}), Names{"Letters"});
    EXPECT_TRUE(names({.role = "spinner"}).empty()) << "as such a control is called in our lists";
    EXPECT_EQ(names({.role = "group"}).size(), 4u); // no filter by that name
    // Whoever asks for "Flat" by name gets it, although the plain list leaves it out for its empty
    // box.
    EXPECT_EQ(names({.query = "flat"}), Names{"Flat"});
    // A limit of 0 is raised to 1 and doesn't give an empty list.
    EXPECT_EQ(names({.limit = 0}).size(), 1u);
}

// What stands in a row, and how many pixels lie behind it.
TEST_F(ElementsTest, without_names_are_called_by_the_texts_of_their_row) {
    // Lays a row out from x 10, with each control 60 wide. From {"Alarm", 6}, {"[1]", 5} the text
    // reaches from 10 to 70, the spinner from 76 to 136, and the next control begins at 141. A
    // text in brackets stands for a control without a name: "[1]" for a spinner, "[list]" for a
    // combo box.
    const auto names_in = [&](std::initializer_list<std::pair<const char*, int>> row) {
        controls_.nodes.clear();
        int x = 10;
        for (const auto& [text, gap] : row) {
            const std::string_view shown = text;
            const ControlType type = shown == "[1]"      ? ControlType::spinner
                                     : shown == "[list]" ? ControlType::combo_box
                                                         : ControlType::text;
            AccessibleNode node = control(type, shown.starts_with('[') ? "" : text, {x, 10, 60, 20});
            // The nameless controls of a row would all have the path "@10", so their x tells them
            // apart.
            node.reference.path = std::to_string(x);
            controls_.nodes.push_back(node);
            x += 60 + gap;
        }
        return names({});
    };
    // Gaps decide to whom a text belongs. "days" is 5 pixels behind the first spinner and 15
    // before the second, so it is the unit of the first. The second then has no text of its own in
    // front and takes "Alarm" from the beginning of the row, with its unit "hours". No unit
    // follows the list at the end, so it is called "Alarm" alone.
    EXPECT_EQ(names_in({{"Alarm", 6},
                        {"[1]", 5},
                        {"days", 15},
                        {"[1]", 5},
                        {"hours", 15},
                        {"[1]", 5},
                        {"mins", 15},
                        {"[list]", 0}}),
              (Names{"Alarm … days", "Alarm … hours", "Alarm … mins", "Alarm"}));
    // All gaps are 6 now, so distance doesn't tell whether "Height" follows the first spinner or
    // names the second. It goes to the second, which has no other text beside it.
    EXPECT_EQ(names_in({{"Width", 6}, {"[1]", 6}, {"Height", 6}, {"[1]", 0}}), (Names{"Width", "Height"}));
    EXPECT_EQ(names_in({{"Copies", 6}, {"[1]", 6}, {"Paper", 6}, {"[list]", 0}}), (Names{"Copies", "Paper"}));
    // Two texts stand between the spinners, so there is one for each: "cm" ends the first name and
    // "Right" begins the second.
    EXPECT_EQ(names_in({{"Left", 6}, {"[1]", 6}, {"cm", 6}, {"Right", 6}, {"[1]", 6}, {"cm", 0}}),
              (Names{"Left … cm", "Right … cm"}));
    EXPECT_EQ(names_in({{"After", 6}, {"[1]", 6}, {"hours", 6}, {"[1]", 6}, {"mins", 0}}),
              (Names{"After … hours", "hours … mins"}))
        << "so that \"hours\" alone means neither";

    // The edit at the right reaches from y 10 to 80 and so lies beside both rows, at 10 and at 50.
    // It could take its name from either, so it is listed with an empty one.
    controls_.nodes = {control(ControlType::text, "Start:", {10, 10, 60, 30}),
                       control(ControlType::spinner, "", {80, 10, 100, 30}),
                       control(ControlType::text, "End:", {10, 50, 60, 30}),
                       control(ControlType::spinner, "", {80, 50, 100, 30}),
                       control(ControlType::edit, "", {190, 10, 300, 70})};
    // Spinner and edit at y 10 would both have the path "@10". The sums of x and y are distinct
    // here: 90 and 200 for these two, 130 for the other spinner.
    for (AccessibleNode& node : controls_.nodes)
        node.reference.path = std::to_string(node.box.x + node.box.y);
    EXPECT_EQ(names({}), (Names{"", "Start:", "End:"})) << "the text beside them is neither";

    controls_.nodes = {control(ControlType::text, "Starts on", {10, 10, 60, 20}),
                       control(ControlType::edit, "", {80, 10, 100, 20}),
                       control(ControlType::edit, "", {10, 40, 400, 200})};
    for (AccessibleNode& node : controls_.nodes)
        node.reference.path = std::to_string(node.box.x + node.box.y);
    EXPECT_EQ(names({}), (Names{"Starts on", ""})) << "the text area below is another one";

    // An edit for which no name is found is still listed, as the two cases above show, but a check
    // box isn't listed at all then.
    controls_.nodes = {control(ControlType::text, "15 letters", {10, 10, 60, 20}),
                       control(ControlType::check_box, "", {80, 10, 22, 20})};
    EXPECT_EQ(names({}), Names()) << "it may be a button with a picture";

    // The combo box has the very name of the label, but it is out of sight. The visible edit,
    // named by the text in its row, has to win.
    auto unseen = control(ControlType::combo_box, "Find:", {0, 0, 1, 1});
    unseen.offscreen = true;
    controls_.nodes = {unseen, control(ControlType::text, "Find:", {10, 10, 60, 20}),
                       control(ControlType::edit, "", {80, 10, 200, 20})};
    EXPECT_EQ(elements().locate_element({"Find"})->role, "edit");

    // The name of this combo box merely repeats its value. Otherwise "Front" would fit the
    // beginning of "Front to back" as well as the label "Front:" in the row below.
    auto type = control(ControlType::combo_box, "Front to back", {80, 10, 200, 20});
    type.value = type.name;
    controls_.nodes = {control(ControlType::text, "Card type:", {10, 10, 60, 20}), type,
                       control(ControlType::text, "Front:", {10, 40, 60, 20}),
                       control(ControlType::edit, "", {80, 40, 200, 20})};
    EXPECT_EQ(elements().locate_element({"Front"})->role, "edit") << "not what the list shows";
}

TEST_F(ElementsTest, have_short_texts) {
    // The name has 203 letters and is cut after 160. The search goes by the cut text, so "end",
    // which begins after the 200th letter, isn't found.
    controls_.nodes = {control(ControlType::button, std::string(200, 'a') + "end")};
    EXPECT_EQ(elements().find_elements({})->front().name, std::string(160, 'a') + "…");
    EXPECT_TRUE(names({.query = "end"}).empty());
}

TEST_F(ElementsTest, keep_their_ids) {
    controls_.nodes = {control(ControlType::button, "Send"), control(ControlType::edit, "To")};
    ASSERT_EQ(names({}).size(), 2u);
    EXPECT_EQ(resolve_element_target(run_, " u2 ", "", "")->seen->record.name, "To");
    // An id that isn't known does no harm when a name comes with it: the target is then looked for
    // by the name.
    EXPECT_EQ(resolve_element_target(run_, "u3", "Send", "button")->name, "Send");
    EXPECT_EQ(resolve_element_target(run_, "u3", "", "").error().sentence,
              "no element \"u3\" in the last find_elements result - call find_elements again (the window "
              "changed) or "
              "pass name");
    // A name of blanks counts as none, and a role alone is too little to point at an element.
    EXPECT_EQ(resolve_element_target(run_, "", " ", "button").error().sentence,
              "pass id (from find_elements) or name");
    // A new search goes on counting and doesn't begin at u1 again: "To" was u2 and is now u3. So
    // u1 from the first search still means "Send".
    EXPECT_EQ(elements().find_elements({.query = "to"})->front().id, "u3");
    EXPECT_EQ(resolve_element_target(run_, "u1", "", "")->seen->record.name, "Send");
}

TEST_F(ElementsTest, act_on_no_selection_that_only_the_user_has_seen) {
    auto file = control(ControlType::menu_item, "File");
    file.can_expand = true;
    controls_.nodes = {control(ControlType::button, "Delete"), control(ControlType::menu_item, "Send"), file,
                       control(ControlType::tab_item, "Inbox")};
    DesktopHistory& past = shared_.past;
    for (const auto& [name, acts_on_it] : {std::pair("Delete", true), std::pair("Send", true),
                                           std::pair("File", false), std::pair("Inbox", false)}) {
        // The picture is taken before the user's click, so clicked_in is later than seen_at when
        // the second click of the round comes. A button or a plain menu entry may act on a
        // selection that the model hasn't seen, so it is refused once. "File" merely opens its
        // menu and "Inbox" shows a page, so these go through. The refusal counts as telling the
        // model, and the third click is let through.
        run_.picture.windows = {{.id = 7, .seen_at = std::chrono::steady_clock::now()}};
        EXPECT_TRUE(elements().click({name, "", {}}));
        past.windows[7].clicked_in = std::chrono::steady_clock::now();
        EXPECT_EQ(elements().click({name, "", {}}).has_value(), !acts_on_it) << name;
        EXPECT_TRUE(elements().click({name, "", {}})) << "the model has been told";
    }
}

// A program may have its list a second time, out of sight.
TEST_F(ElementsTest, are_found_again_when_their_list_is_drawn_anew) {
    // Gives both copies a path with the time in it, so after the second call no reference from
    // before fits any node. The hidden copy differs from the shown one in its path and its hidden
    // flag alone.
    const auto draw = [&](const std::string& time) {
        AccessibleNode shown = control(ControlType::data_item, "Emma");
        shown.reference.path = "shown " + time;
        shown.holders.emplace_back();
        AccessibleNode hidden = shown;
        hidden.reference.path = "hidden " + time;
        hidden.hidden = true;
        controls_.nodes = {shown, hidden};
    };
    draw("before");
    ASSERT_EQ(names({.query = "Emma"}).size(), 2u);
    draw("after");
    // The path behind u1 ends in "before" and the nodes now end in "after", so the control has to
    // be recognised by what else is known of it. The click goes to 20,20, the middle of the box.
    EXPECT_TRUE(elements().click(*resolve_element_target(run_, "u1", "", "")));
    EXPECT_EQ(input_.done, (Names{"move 20,20", "left 1"}));
}

// The holders of a bar are listed from the inside outwards. The inner bar lies in "notes", which
// doesn't hold the button, so turning the wheel there would move something else. The outer bar
// shares "page" with the button and lies in nothing that the button is outside of.
TEST_F(ElementsTest, are_brought_into_sight_by_no_bar_of_what_lies_beside_them) {
    const AccessibleHolder page{{"program", "page"}}, notes{{"program", "notes"}},
        frame{{"program", "frame"}};
    AccessibleNode button = control(ControlType::button, "Add", {10, 900, 60, 20});
    button.offscreen = true;
    button.holders = {page};
    controls_.nodes = {button};
    for (const auto& [name, x, holders] : {std::tuple("inner", 200, std::vector{frame, notes, page}),
                                           std::tuple("outer", 300, std::vector{frame, page})}) {
        // This reference is good until the next emplace_back, which may move the nodes; each round
        // takes a new one.
        AccessibleNode& bar =
            controls_.nodes.emplace_back(control(ControlType::scroll_bar, name, {x, 0, 10, 200}));
        bar.reference.path = name;
        bar.value = "0";
        bar.holders = holders;
    }
    ASSERT_TRUE(elements().click({"Add", "", {}}));
    // The outer bar begins at x 300 and is 10 wide and 200 high, so its middle is 305,100.
    EXPECT_EQ(input_.done.front(), "move 305,100") << "where the wheel moves the outer one";
}

TEST_F(ElementsTest, are_filled_when_new_ones_have_taken_their_places) {
    // Hides what was drawn before and adds a field of the same name at the end, as a program does
    // that builds its form anew. The newest field is therefore the last node, to which the
    // callback writes.
    const auto draw = [&](const char* path, const char* value) {
        for (AccessibleNode& before : controls_.nodes)
            before.hidden = before.offscreen = true;
        AccessibleNode& field = controls_.nodes.emplace_back(control(ControlType::edit, "Front"));
        field.reference.path = path;
        field.value = value;
        field.holders.emplace_back();
        field.has_focus = true;
    };
    draw("first", "");
    ASSERT_TRUE(elements().find_elements({}));
    const auto fill = [&] {
        return elements().set_value(*resolve_element_target(run_, "u1", "", ""), "cat");
    };
    // This field is new, but it is as empty as the one that the model was told of, so u1 may be
    // carried over to it.
    draw("second", "");
    input_.pressed = [&] { controls_.nodes.back().value = "cat"; };
    EXPECT_TRUE(fill());
    // The new field holds a text that the model hasn't been told, so it must not be overwritten.
    // The callback is still set and would write "cat" at the first key, so the unchanged value
    // also shows that none was pressed.
    draw("third", "his own");
    EXPECT_FALSE(fill());
    EXPECT_EQ(controls_.nodes.back().value, "his own");
}

// As a run fills them that goes through a list, row by row.
TEST_F(ElementsTest, show_in_a_field_the_row_that_was_clicked) {
    controls_.nodes = {control(ControlType::edit, "Text", {10, 90, 60, 20}),
                       control(ControlType::list_item, "Hello", {10, 10, 60, 20}),
                       control(ControlType::list_item, "09:30", {70, 10, 60, 20}),
                       control(ControlType::list_item, "Another row", {10, 30, 60, 20})};
    // Good until the push_back further down, which may move the nodes. The callbacks set for the
    // steps after it go through front() and back() for that reason.
    AccessibleNode& field = controls_.nodes[0];
    field.value = "Bye";
    field.has_focus = true;
    DesktopHistory& past = shared_.past;
    AgentWindow(windows_, run_).begin_in(7);
    run_.picture.windows = {{.id = 7, .seen_at = std::chrono::steady_clock::now()}};
    ASSERT_TRUE(elements().find_elements({}));
    // "Hello" and "09:30" stand side by side at y 10, so a click on the row explains either text
    // in the field, and the field may be overwritten. If the user has clicked since, the text may
    // come from his click, and filling is refused.
    for (const char* shown : {"Hello", "09:30"})
        for (const bool user_has_clicked : {false, true}) {
            ASSERT_TRUE(elements().click({"Hello", "", {}}));
            field.value = shown;
            if (user_has_clicked) past.windows[7].clicked_in = std::chrono::steady_clock::now();
            input_.pressed = [&] { field.value = "Good day"; };
            EXPECT_EQ(elements().set_value({"Text", "", {}}, "Good day").has_value(), !user_has_clicked);
        }
    // Neither text is explained by the click: "Another row" stands at y 30, not in the row that
    // was clicked, and "his own" is in no row at all.
    for (const char* shown : {"his own", "Another row"}) {
        field.value = shown;
        EXPECT_FALSE(elements().set_value({"Text", "", {}}, "Good day")) << shown;
    }
    run_.looked_at = run_.picture.taken = std::chrono::steady_clock::now();
    field.value = "In sight";
    AccessibleNode below = control(ControlType::edit, "Below", {10, 130, 60, 20});
    below.value = "As well";
    below.has_focus = true;
    // The model was told "before" but the field holds "As well". Without the picture, that
    // difference would speak against filling it.
    run_.told_values[below.reference] = "before";
    controls_.nodes.push_back(below);
    input_.pressed = [&] { controls_.nodes.front().value = "Good day"; };
    EXPECT_TRUE(elements().set_value({"Text", "", {}}, "Good day")) << "the model has its picture";
    // The last look is now later than the picture, as after a step that brought no new one. The
    // second field of the same form may be filled all the same.
    run_.looked_at = std::chrono::steady_clock::now();
    input_.pressed = [&] { controls_.nodes.back().value = "Good night"; };
    EXPECT_TRUE(elements().set_value({"Below", "", {}}, "Good night")) << "and fills the next field, too";
}

TEST_F(ElementsTest, fill_in_a_file_name_whose_ending_the_program_has_changed) {
    controls_.nodes = {control(ControlType::edit, "File name", {10, 90, 60, 20})};
    AccessibleNode& field = controls_.nodes[0];
    field.has_focus = true;
    input_.pressed = [&] { field.value = "soup.txt"; };
    // Allowed is a new ending on the same name, or an ending where there was none. "Report.pdf"
    // has another name before its ending. In "12.50" and "Dr. Abel" the part before the point
    // stays the same too, but what follows is no file ending, so these changes count as somebody's
    // new text.
    for (const auto& [told, now, may_go] :
         {std::tuple("Lentil soup.html", "Lentil soup.txt", true), std::tuple("Plan", "Plan.pdf", true),
          std::tuple("Plan.pdf", "Report.pdf", false), std::tuple("12.50", "12.75", false),
          std::tuple("Dr. Abel", "Dr. Bell", false)}) {
        field.value = told;
        // The search tells the model the old text; the value is changed after it, so that
        // set_value meets a text that differs from the told one.
        ASSERT_TRUE(elements().find_elements({}));
        field.value = now;
        EXPECT_EQ(elements().set_value({"File name", "", {}}, "soup.txt").has_value(), may_go) << now;
    }
}

TEST_F(ElementsTest, give_way_to_another_file_name_with_their_ending) {
    // The call succeeds also when it leaves the old name alone, so its result doesn't tell the
    // cases apart. What tells is whether any input was noted, and for that the notes of the round
    // before must be cleared first.
    const auto is_selected = [&](WindowId owner, const char* held, const char* typed) {
        windows_.windows = {{.id = 7, .title = "Save As", .program = "gedit", .owner = owner}};
        controls_.nodes = {control(ControlType::edit, "Name")};
        controls_.nodes[0].has_focus = true;
        controls_.nodes[0].value = held;
        input_.done.clear();
        EXPECT_TRUE(elements().select_old_file_name(typed));
        return !input_.done.empty();
    };
    // An owner other than 0 makes the window a dialog of another one. The old name is selected
    // when the typed one brings the same ending, or when it is a path to a folder.
    EXPECT_TRUE(is_selected(3, "draft.txt", "plan.txt"));
    EXPECT_TRUE(is_selected(3, "draft.txt", "/home/ann/Documents/"));
    EXPECT_FALSE(is_selected(3, "draft.txt", "plan")) << "which gets the same ending";
    EXPECT_FALSE(is_selected(3, "/home/ann/Documents/", "plan.txt")) << "it goes on from there";
    EXPECT_FALSE(is_selected(0, "draft.txt", "plan.txt")) << "a text in an editor";
}

TEST_F(ElementsTest, tell_what_the_user_has_begun_in_a_terminal) {
    // The prompt ends at "$ " or "# " and the rest, without blanks at its end, is the user's line.
    // The ">" in "cat a > b" must not be taken for the end of a prompt. "Password:" has no prompt,
    // so nothing is told.
    for (const auto& [line, begun] :
         {std::pair("ann@home:~$ rm -r ~/old ", "rm -r ~/old"), std::pair("ann@home:~$ ", ""),
          std::pair("[root@home /etc]# cat a > b", "cat a > b"), std::pair("Password:", ""),
          std::pair("", "")}) {
        focus_.before_caret = line;
        windows_.windows[0].program = "gnome-terminal";
        EXPECT_EQ(elements().users_unsent_line(), begun) << line;
        // The same text before the caret means nothing in an editor: the program decides whether a
        // line is looked for.
        windows_.windows[0].program = "gedit";
        EXPECT_EQ(elements().users_unsent_line(), "") << line;
    }
}

// Each row of a long list has its own "Delete": the id means one of them.
TEST_F(ElementsTest, of_one_name_are_told_apart_by_their_ids) {
    for (int row = 0; row < 100; ++row)
        controls_.nodes.push_back(control(ControlType::button, "Delete", {10, row * 30, 20, 20}));
    ASSERT_EQ(names({.limit = 100}).size(), 100u);
    // The 78th button has row 77, so it begins at y 77 * 30 = 2310 and its middle is at 2320. All
    // hundred have the same name, so a target that lost its id would be clicked elsewhere or not
    // at all.
    const auto target = resolve_element_target(run_, "u78", "", "");
    ASSERT_TRUE(elements().perform_action(*target, ElementAction::invoke));
    EXPECT_EQ(input_.done, (Names{"move 20,2320", "left 1"}));
}

TEST_F(ElementsTest, are_meant_by_all_of_their_name) {
    const auto meant = [&](const char* name) {
        const auto found = elements().locate_element({name, "", {}});
        return found ? found->name : "none";
    };
    // The boxes lie one below the other and don't overlap, so no control gets a name from a
    // neighbour in its row.
    controls_.nodes = {
        control(ControlType::button, "Delete account", {10, 10, 20, 20}),
        control(ControlType::button, "Inbox (3)", {10, 40, 20, 20}),
        control(ControlType::menu_item, "Save As…   Ctrl+Shift+S", {10, 70, 20, 20}),
        control(ControlType::button, "Copy (2)", {10, 100, 20, 20}),
        control(ControlType::button, "Copy (3)", {10, 130, 20, 20}),
        control(ControlType::edit, "Customer name", {10, 160, 20, 20}),
        control(ControlType::data_item, "Radio\nOne episode", {10, 250, 20, 20}),
        control(ControlType::button, "Don’t\u00A0Keep – Now", {10, 310, 20, 20}),
        control(ControlType::button, "Find Next Find Next", {10, 340, 20, 20}),
        control(ControlType::button, "Bora Bora", {10, 370, 20, 20}),
        control(ControlType::tab_item, "My album (2) - Memory usage - 22.9 MB", {10, 400, 20, 20}),
        control(ControlType::edit, "", {10, 280, 20, 20}),
    };
    // The field without a name holds "label3", and "label" must not lead to it.
    controls_.nodes.back().value = "label3";
    // A button needs its whole name, so "delete" doesn't press "Delete account", while a field may
    // be called by its first words. A number in brackets may have changed, so "Inbox (4)" still
    // means "Inbox (3)"; "copy" fits two buttons and means none, but "Copy (3)" fits one exactly.
    // An ellipsis, a shortcut, further lines and a name said twice may be left out. Curly quotes,
    // long dashes and unbreakable blanks count as their plain forms.
    for (const auto& [name, found] :
         {std::pair("delete", "none"), std::pair("DELETE ACCOUNT", "Delete account"),
          std::pair("inbox", "Inbox (3)"), std::pair("Inbox (4)", "Inbox (3)"),
          std::pair("save as", "Save As…   Ctrl+Shift+S"), std::pair("Save", "none"),
          std::pair("copy", "none"), std::pair("Copy (3)", "Copy (3)"),
          std::pair("customer", "Customer name"), std::pair("radio", "Radio\nOne episode"),
          std::pair("one episode", "none"), std::pair("label", "none"),
          std::pair("Don't Keep - Now", "Don’t\u00A0Keep – Now"),
          std::pair("find next", "Find Next Find Next"), std::pair("Bora Bora", "Bora Bora"),
          std::pair("my album", "My album (2) - Memory usage - 22.9 MB"), std::pair("album", "none")})
        EXPECT_EQ(meant(name), found) << name;
    EXPECT_EQ(elements().find_elements({"don't k"}).value().size(), 1u);
    // A short form holds as long as one control fits it. The second tab takes that from "my
    // album", and the second field below takes it from "customer".
    controls_.nodes.push_back(control(ControlType::tab_item, "My album - Print", {10, 430, 20, 20}));
    EXPECT_EQ(meant("my album"), "none") << "it may be either";
    controls_.nodes.push_back(control(ControlType::edit, "Customer number", {10, 190, 20, 20}));
    EXPECT_EQ(meant("customer"), "none");
}

TEST_F(ElementsTest, are_filled_without_a_key_for_the_window_that_the_user_turns_to) {
    controls_.nodes = {control(ControlType::edit, "Text")};
    controls_.nodes[0].has_focus = true;
    DesktopHistory& past = shared_.past;
    bool has_turned = false;
    // At the first key the user opens window 8, which comes to the front, and the field stays
    // empty. std::exchange gives the old false then and true from the second key on, and by that
    // time window 7 must be in front again.
    input_.pressed = [&] {
        if (std::exchange(has_turned, true)) {
            EXPECT_EQ(windows_.foreground(), 7u);
            controls_.nodes[0].value = "a";
            return;
        }
        windows_.windows.insert(windows_.windows.begin(), {.id = 8, .title = "His letter"});
        past.windows[8].clicked_in = std::chrono::steady_clock::now();
    };
    EXPECT_TRUE(elements().set_value({"Text", "", {}}, "a"));
    // Two presses and one wait: after the user's click the agent waits for its turn before it goes
    // on. A wait before each press would make it 2.
    EXPECT_EQ(turn_.waits, 1);
}

TEST_F(ElementsTest, say_what_they_cannot_do) {
    auto number = control(ControlType::edit, "Number");
    number.read_only = true;
    controls_.nodes = {control(ControlType::button, "Send"), number, control(ControlType::edit, "To")};
    // Success and failure both come with a sentence for the model, and this gives whichever there
    // is, so the checks below read alike.
    const auto message = [](const Result<Elements::Done>& result) {
        return result ? result->message : result.error().sentence;
    };
    EXPECT_EQ(message(elements().perform_action({"Send", "", {}}, ElementAction::toggle)),
              "element has no Toggle pattern");
    EXPECT_EQ(message(elements().perform_action({"Send", "", {}}, ElementAction::focus)), "focused");
    EXPECT_EQ(message(elements().set_value({"Number", "", {}}, "1")), "the field is read-only");
    EXPECT_EQ(message(elements().set_value({"Send", "", {}}, "1")),
              "\"Send\" is a button and takes no text - find_elements lists the fields");
    // By id the control is already known and isn't looked up by name, yet the refusal has to be
    // the same.
    ASSERT_TRUE(elements().find_elements({"send"}));
    EXPECT_EQ(message(elements().set_value(resolve_element_target(run_, "u1", "", "").value(), "1")),
              "\"Send\" is a button and takes no text - find_elements lists the fields");
    controls_.nodes[2].has_focus = true;
    // The answer repeats at most 80 characters of the value, so the 81st is replaced by an
    // ellipsis. That is shorter than the 160 that the list of elements allows.
    input_.pressed = [&] { controls_.nodes[2].value = std::string(81, 'x'); };
    EXPECT_EQ(message(elements().set_value({"To", "edit", {}}, std::string(81, 'x'))),
              "value set (now \"" + std::string(80, 'x') + "…\")");
    EXPECT_EQ(message(elements().set_value({"Gone", "", {}}, "1")),
              "no element named \"Gone\" in the foreground window - if the screenshot shows it, click it "
              "there; else "
              "call find_elements again");
}

TEST_F(ElementsTest, say_nothing_of_a_mark_when_the_click_was_broken_off) {
    controls_.nodes = {control(ControlType::check_box, "Sensitive", {10, 10, 20, 20})};
    std::stop_source users_keys;
    // The stop comes while the click is being made and not before it, so the click is reported as
    // done, but the state of the box isn't read afterwards.
    input_.pressed = [&] { users_keys.request_stop(); };
    const auto done = elements(users_keys.get_token()).click({"Sensitive", "", {}});
    ASSERT_TRUE(done);
    EXPECT_EQ(done->message, "clicked") << "whether it is still unchecked isn't known";
}

TEST_F(ElementsTest, say_whether_a_list_has_taken_the_choice) {
    for (const bool takes_it : {true, false}) {
        controls_.nodes = {control(ControlType::combo_box, "Country")};
        // As long as the box is the one node, its list is closed, and a press opens it with
        // "Belgium" in it. The next press is the click on that entry, which changes the value or
        // doesn't, as the round wants it.
        input_.pressed = [&] {
            if (controls_.nodes.size() == 1)
                controls_.nodes.push_back(control(ControlType::list_item, "Belgium", {10, 40, 20, 20}));
            else if (takes_it)
                controls_.nodes.front().value = "Belgium";
        };
        const auto done = elements().set_value({"Country", "", {}}, "Belgium");
        ASSERT_TRUE(done) << done.error().sentence;
        EXPECT_TRUE(done->message.starts_with(takes_it ? "chose" : "clicked")) << done->message;
        // When the box doesn't show the choice, the result is left open and not called false: the
        // click was made, but nobody knows what came of it.
        EXPECT_EQ(done->changed, takes_it ? std::optional(true) : std::nullopt);
    }
}

TEST_F(ElementsTest, page_through_a_list_that_makes_its_entries_as_they_come_into_sight) {
    controls_.nodes = {control(ControlType::combo_box, "Country")};
    const Names pages{"Austria", "", "Belgium", "Cyprus"}; // the click, "home", and two pages down
    std::size_t presses = 0;
    // Press 0 opens the list with "Austria", press 1 adds nothing, presses 2 and 3 bring "Belgium"
    // and "Cyprus" into being. Press 4, the click on the entry found, sets the value. Were the
    // search given up after the first page without "Belgium" or "Cyprus", the choice would fail.
    input_.pressed = [&] {
        if (presses < pages.size() && !pages[presses].empty())
            controls_.nodes.push_back(control(ControlType::list_item, pages[presses], {10, 40, 20, 20}));
        else if (presses == pages.size())
            controls_.nodes.front().value = "Cyprus";
        ++presses;
    };
    const auto done = elements().set_value({"Country", "", {}}, "Cyprus");
    ASSERT_TRUE(done) << done.error().sentence;
    EXPECT_TRUE(done->message.starts_with("chose")) << done->message;
}

// It would take the user's keys.
TEST_F(ElementsTest, leave_no_list_open_that_does_not_tell_what_it_offers) {
    controls_.nodes = {control(ControlType::combo_box, "Country")};
    // Each press turns the list round: the click opens it and the one key after that closes it. No
    // entry is added to the nodes, so there is nothing to choose from and set_value must fail, yet
    // not before it has cleared the list away.
    input_.pressed = [&] {
        const std::vector<Rect> list{{10, 40, 20, 20}};
        windows_.open_lists = windows_.open_lists.empty() ? list : std::vector<Rect>();
    };
    EXPECT_FALSE(elements().set_value({"Country", "", {}}, "Belgium"));
    EXPECT_EQ(input_.done, (Names{"move 20,20", "left 1", "press 1 keys"}));
    EXPECT_TRUE(windows_.open_lists.empty());
}

TEST_F(ElementsTest, of_our_own_windows_are_out_of_reach) {
    controls_.nodes = {control(ControlType::button, "Allow")};
    windows_.windows.insert(windows_.windows.begin(), {.id = 1, .title = "Zuze Vuvurar", .ours = true});
    const std::string refusal =
        "the foreground window is Zuze Vuvurar itself - focus_window the app you want to inspect first";
    EXPECT_EQ(AgentWindow(windows_, run_).window_to_read().error().sentence, refusal);

    // With a target set, the window to read is 7, although our own window is still in front.
    run_.target = {7, "Mail"};
    EXPECT_TRUE(elements().find_elements({}));
    EXPECT_EQ(windows_.foreground(), 1u) << "who only reads takes the keyboard from nobody";
}

TEST(Elements, are_written_for_the_model) {
    ElementRecord record{
        .id = "u1", .role = "button", .name = "OK", .actions = {"invoke"}, .x = -5, .w = 10, .h = 4};
    // The keys come in alphabetical order and y, which isn't set above, is written as 0. For this
    // record, without a value or an automation id, no such keys appear.
    EXPECT_EQ(
        write_json(elements_to_json({record})),
        R"([{"can":["invoke"],"enabled":true,"h":4,"id":"u1","name":"OK","offscreen":false,"role":"button","w":10,"x":-5,"y":0}])");
    // The é has two bytes in UTF-8, so changing the case of the first byte alone would not do.
    EXPECT_EQ(capitalize_first("été"), "Été");
}

class TextEditor : public testing::TestWithParam<bool> {};

// Runs twice, without and with a Chinese input method, as such a method stands between the keys
// and the editor and may change what arrives.
TEST_P(TextEditor, can_be_found_and_filled) {
    const bool writes_chinese = GetParam();
    AccessibleDesktop desktop;
    // Declared before the editor, so that the input method is there when the program starts and is
    // still there when it ends.
    std::optional<ChineseInput> chinese;
    if (writes_chinese) chinese.emplace(ChineseInput::Method::fcitx5);
    // Also without Chinese the variable is set, to nothing, so that the editor doesn't inherit a
    // value from whoever runs the tests.
    const OpenProgram editor(
        {"env", writes_chinese ? "GTK_IM_MODULE=fcitx" : "GTK_IM_MODULE=", "mousepad", "--disable-server"},
        "Mousepad");
    Hands hands;
    ASSERT_TRUE(hands.come_to_find("", "edit"));
    ASSERT_TRUE(hands.elements().set_value({"", "edit", {}}, "Dear Ann,\nĝis! 🚀"));
    EXPECT_TRUE(hands.come_to_find("dear ann,\nĝis! 🚀"));
    // The editor's field has no name that we know, so it is called by the beginning of the text
    // just written into it.
    ASSERT_TRUE(hands.elements().set_value({"dear ann", "edit", {}}, "Another text"));
    EXPECT_TRUE(hands.come_to_find("another text"));
    // After two fillings the engine must still be the one that the user writes with.
    EXPECT_TRUE(!chinese || chinese->engine() == "pinyin");
    // Selects the whole text, so that what is typed next replaces "Another text". Typing and
    // pasting then have to join without losing or swapping anything at the seam.
    ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+a"));
    ASSERT_TRUE(hands.keyboard.type_unicode_text("hello, my friend: "));
    ASSERT_TRUE(hands.keyboard.paste_text("a pasted text"));
    EXPECT_TRUE(hands.come_to_find("hello, my friend: a pasted text"));
    ASSERT_TRUE(hands.elements().perform_action({"About", "menuitem", {}}, ElementAction::invoke));
    EXPECT_TRUE(eventually(
        [&] { return hands.windows->describe(hands.windows->foreground()).title.contains("About"); }));
}

// testing::Bool() gives false and true. The function names the two runs, and GoogleTest takes
// letters, digits and underscores for that.
INSTANTIATE_TEST_SUITE_P(, TextEditor, testing::Bool(), [](const auto& info) {
    return info.param ? "of_a_user_who_writes_chinese" : "of_any_user";
});

TEST(Elements, are_filled_without_shortcuts_and_chosen_by_their_arrows) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program(
        {"/usr/bin/python3", TEST_PROGRAMS "/preferences.py", (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Database Name"));
    // The second name has to replace the first: the file must say "Bills" and not "LettersBills".
    for (const char* name : {"Letters", "Bills"})
        EXPECT_TRUE(hands.elements().set_value({"Database Name"}, name));
    EXPECT_TRUE(hands.elements().set_value({"Sign"}, "Comma")) << "its field takes no text";
    EXPECT_TRUE(hands.elements().set_value({"Most connections"}, "+7")) << "which a program reads by itself";
    EXPECT_TRUE(hands.elements().set_value({"Unit"}, "Mile")) << "from a list in a window of its own";
    const std::string held = "database=Bills\nsign=Comma\nlimit=7\nunit=Mile\n";
    // The program writes the file in its own time, so it is read again until it holds all four
    // lines.
    EXPECT_TRUE(eventually([&] { return read_file(folder / "held") == held; }))
        << read_file(folder / "held").value_or("");
}

TEST(Elements, tell_and_take_a_number_with_its_unit) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program({TEST_PREFERENCES, (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Pause", "spinner"));
    EXPECT_EQ(hands.elements().locate_element({"Pause"})->value, "0 minutes");
    // The second round sets what is already there. That is a success with the same message, but
    // changed must be false.
    for (const bool changes : {true, false}) {
        const auto done = hands.elements().set_value({"Pause"}, "7 minutes");
        ASSERT_TRUE(done) << done.error().sentence;
        EXPECT_EQ(done->message, "value set (now \"7 minutes\")");
        EXPECT_EQ(done->changed, changes);
    }
    EXPECT_EQ(read_file(folder / "held"), "pause=7\n");
}

TEST(Elements, are_scrolled_into_sight_by_the_bar_beside_them) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program({TEST_PREFERENCES, (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Note 1", "edit"));
    // "Note 20" comes first, so the way leads down and then up again. It also shows that "Note 2"
    // isn't taken for "Note 20". The file has them in another order than they were filled.
    for (const char* name : {"Note 20", "Note 2"}) {
        const auto done = hands.elements().set_value({name}, "a");
        ASSERT_TRUE(done) << done.error().sentence;
    }
    EXPECT_EQ(read_file(folder / "held"), "Note 2=a\nNote 20=a\n");
}

TEST(Elements, are_checked_as_a_group) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program({TEST_PREFERENCES, (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Reminders", "checkbox"));
    const auto done = hands.elements().click({"Reminders"});
    ASSERT_TRUE(done) << done.error().sentence;
    EXPECT_EQ(done->changed, true);
    // One click turns the group off, so the box was checked before; a second click by mistake
    // would leave it on.
    EXPECT_EQ(read_file(folder / "held"), "reminders=False\n");
}

TEST(Elements, take_a_time_as_a_whole) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program({TEST_PREFERENCES, (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Start", "spinner"));
    const auto done = hands.elements().set_value({"Start"}, "14:30");
    ASSERT_TRUE(done) << done.error().sentence;
    EXPECT_EQ(done->message, "value set (now \"14:30\")");
    // The spinner takes no such text. The old time must be left in the field and the file, and the
    // model is told what the field still holds.
    EXPECT_EQ(hands.elements().set_value({"Start"}, "2 p.m.").error().sentence,
              "set value failed: the field still holds \"14:30\"");
    EXPECT_EQ(read_file(folder / "held"), "start=14:30\n");
}

TEST(Elements, without_names_are_switches_of_their_rows) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program(
        {"/usr/bin/python3", TEST_PROGRAMS "/preferences.py", (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Sound", "checkbox"));
    for (const char* name : {"Over-Amplification", "Sound"}) {
        const auto done = hands.elements().click({name});
        ASSERT_TRUE(done) << done.error().sentence;
        EXPECT_EQ(done->changed, true) << name;
    }
    // Each switch must have been turned by its own name: a click on the wrong one would leave a
    // name out or turn the other back.
    EXPECT_EQ(read_file(folder / "held"), "Over-Amplification=True\nSound=True\n");
}

// Their program doesn't call them showing, and tells their places also when they are closed again.
TEST(Elements, in_menus_of_gtk_2_are_found_when_these_open) {
    AccessibleDesktop desktop;
    Hands hands;
    // These modules let a GTK 2 program tell its controls to accessibility tools; GTK 2 doesn't do
    // so by itself.
    const OpenProgram program(
        {"env", "GTK_MODULES=gail:atk-bridge", "/usr/bin/python3", TEST_PROGRAMS "/menus_of_gtk_2.py"},
        "Picture");
    ASSERT_TRUE(hands.come_to_find("Image"));
    for (const char* name : {"Scale", "Undo", "Crop"}) {
        const auto done = hands.elements().click({name});
        ASSERT_TRUE(done) << done.error().sentence;
        EXPECT_TRUE(eventually([&] { return program.title() == "Picture: " + std::string(name); })) << name;
    }
}

// The first click would only close the list.
TEST(Elements, are_clicked_beside_a_list_of_suggestions) {
    AccessibleDesktop desktop;
    Hands hands;
    const OpenProgram program({"/usr/bin/python3", TEST_PROGRAMS "/suggestions.py"}, "Form");
    ASSERT_TRUE(hands.come_to_find("City"));
    ASSERT_TRUE(hands.elements().click({"City", "edit", {}}));
    ASSERT_TRUE(hands.keyboard.type_unicode_text("Ber"));
    // The list has to be open before the click on "Order", or the test would pass without touching
    // the case it is for.
    ASSERT_TRUE(eventually([&] { return hands.windows->has_suggestions(program.window()); }));
    EXPECT_FALSE(hands.windows->has_open_menu(program.window())) << "Escape would be pressed to close it";
    EXPECT_TRUE(hands.elements().click({"Order", "", {}}));
    // The title shows both that the one click reached the button and that the field kept "Ber",
    // not a city from the list.
    EXPECT_TRUE(eventually([&] { return program.title() == "Form: ordered from Ber"; })) << program.title();
}

TEST(Elements, are_clicked_beside_a_list_of_suggestions_of_qt) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    const OpenProgram program({TEST_PREFERENCES, (folder / "held").string()}, "Preferences");
    ASSERT_TRUE(hands.come_to_find("Database Name:"));
    ASSERT_TRUE(hands.elements().click({"Database Name:", "edit", {}}));
    ASSERT_TRUE(hands.keyboard.type_unicode_text("led"));
    // Here the suggestions count as an open menu, unlike in the test above, so the click beside
    // them goes another way.
    ASSERT_TRUE(eventually([&] { return hands.windows->has_open_menu(program.window()); }));
    const auto done = hands.elements().click({"Most connections", "", {}});
    ASSERT_TRUE(done) << done.error().sentence;
    EXPECT_EQ(done->changed, true);
}

TEST(Elements, of_a_page_in_a_browser_can_be_found_and_filled) {
    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    // The stream is a temporary and is closed at the end of this statement, so the page is
    // complete on disk before the browser opens it. The button puts the field's text into the
    // title, where the test can see it from outside.
    std::ofstream(folder / "page.html") << "<title>Letter</title><label for=to>Receiver</label><input id=to>"
                                           "<button onclick='document.title=to.value'>Send it</button>"
                                           "<label>Password <input type=password></label>";
    const OpenProgram browser(browser_with(folder, "file://" + (folder / "page.html").string()), "Letter");
    ASSERT_TRUE(hands.come_to_find("receiver"));
    const auto field = hands.elements().locate_element({"Receiver", "edit", {}});
    ASSERT_TRUE(field && field->clickable());
    // The id attribute of the HTML input comes through as the automation id.
    EXPECT_EQ(field->automation_id, "to");
    EXPECT_EQ(hands.elements().set_value({"Receiver"}, "Zoë")->message, "value set (now \"Zoë\")");
    ASSERT_TRUE(hands.come_to_find("zoë"));
    const auto password = hands.elements().set_value({"Password", "edit", {}}, "open sesame");
    ASSERT_TRUE(password);
    // A password field shows dots and not its text, so the number of characters is all that can be
    // compared: "open sesame" has 4 + 1 + 6 = 11.
    EXPECT_EQ(password->message, "entered the text via keystrokes; the field shows 11 dots");
    EXPECT_EQ(password->changed, true);
    ASSERT_TRUE(hands.elements().perform_action({"Send it", "button", {}}, ElementAction::invoke));
    EXPECT_TRUE(eventually([&] { return hands.windows->describe(browser.window()).title.contains("Zoë"); }));
}

} // namespace
} // namespace zizo
