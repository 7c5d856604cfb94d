/*
 * Drives the reading and use of other programs' controls over the AT-SPI bus, against real
 * programs on a desktop of the test's own. The fixture's tests read the controls of an order form
 * into a list, pick one by type and name, and act on it through its reference, then look in the
 * form's own record for the effect. Later tests start programs that embed, hang or sit behind a
 * proxy, and two replace the bus with one that is mute or absent. Three parts need no program:
 * placing boxes on the screen, refusing bad references and cleaning names. What happens in another
 * process comes late, so it is polled for with eventually().
 */
#include "base/descriptor.h"
#include "platform/accessibility.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/placement.h"
#include "support/accessible_desktop.h"
#include "support/test_windows.h"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>

namespace zizo {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// Gives the first match, or null when there is none. The pointer leads into the caller's vector,
// so that vector has to stay alive and unchanged as long as the pointer is used.
const AccessibleNode* named(const std::vector<AccessibleNode>& nodes, ControlType type,
                            std::string_view name) {
    const auto found = std::ranges::find_if(
        nodes, [&](const AccessibleNode& node) { return node.type == type && node.name == name; });
    return found == nodes.end() ? nullptr : &*found;
}

class ControlsOfAProgram : public testing::Test {
protected:
    // Asks again until there is at least one control, since a form that has just started may not
    // answer yet or may answer with an empty list. A failed reading counts as "not yet"; only when
    // eventually() gives up does the test fail, and the list returned is then empty.
    std::vector<AccessibleNode> all() {
        std::vector<AccessibleNode> nodes;
        EXPECT_TRUE(eventually([&] {
            auto read = accessibility_->descendants(form_.window(), {});
            if (read) nodes = std::move(*read);
            return !nodes.empty();
        }));
        return nodes;
    }

    // The order of these members matters: the desktop has to be there before the form opens on it
    // and before windows_ and accessibility_ are made, and accessibility_ is built on *windows_.
    // They are destroyed the other way round, so the desktop goes last.
    AccessibleDesktop desktop_;
    TestFolder folder_;
    OrderForm form_{folder_};
    std::unique_ptr<DesktopWindows> windows_ = desktop_windows();
    std::unique_ptr<Accessibility> accessibility_ = desktop_accessibility(*windows_);
};

TEST_F(ControlsOfAProgram, tell_what_they_are) {
    const auto nodes = all();
    const auto* send = named(nodes, ControlType::button, "Send order");
    ASSERT_TRUE(send);
    EXPECT_TRUE(send->enabled && send->can_invoke && !send->offscreen && !send->has_value);
    // Boxes are in screen coordinates, like the window's rect: one pixel inside the button's
    // corner has to lie within the window.
    EXPECT_TRUE(windows_->rect(form_.window())->contains({send->box.x + 1, send->box.y + 1}));

    const auto* cancel = named(nodes, ControlType::button, "Cancel order");
    ASSERT_TRUE(cancel);
    EXPECT_FALSE(cancel->enabled);

    const auto* number = named(nodes, ControlType::edit, "Number");
    ASSERT_TRUE(number);
    EXPECT_EQ(number->value, "A-17");
    EXPECT_TRUE(number->read_only);

    const auto* password = named(nodes, ControlType::edit, "Password");
    ASSERT_TRUE(password);
    EXPECT_EQ(password->value, "");

    const auto* express = named(nodes, ControlType::check_box, "Express delivery");
    ASSERT_TRUE(express);
    // A check box is toggled, not invoked, so a caller has to choose its action by these flags.
    EXPECT_TRUE(express->can_toggle && !express->can_invoke);
}

TEST_F(ControlsOfAProgram, can_be_used) {
    const auto nodes = all();
    const auto* send = named(nodes, ControlType::button, "Send order");
    const auto* express = named(nodes, ControlType::check_box, "Express delivery");
    const auto* customer = named(nodes, ControlType::edit, "Customer");
    const auto* amount = named(nodes, ControlType::slider, "Amount");
    const auto* pears = named(nodes, ControlType::list_item, "Pears");
    // Checked together and fatally, because the lines below follow these pointers without asking
    // again.
    ASSERT_TRUE(send && express && customer && amount && pears);

    // That act() succeeds says only that the request was taken. The form's content shows whether
    // its program has really noticed, and that may take a moment, so each effect is waited for
    // before the next action.
    EXPECT_TRUE(accessibility_->act(send->reference, ElementAction::invoke));
    EXPECT_TRUE(form_.comes_to_hold("orders=1")) << form_.content();
    EXPECT_TRUE(accessibility_->act(express->reference, ElementAction::toggle));
    EXPECT_TRUE(form_.comes_to_hold("express=1")) << form_.content();
    EXPECT_TRUE(accessibility_->act(pears->reference, ElementAction::select));
    EXPECT_TRUE(form_.comes_to_hold("goods=Pears")) << form_.content();
    // Qt shows a text that was set so, and its program never hears of it: keys have to bring it.
    EXPECT_FALSE(accessibility_->set_value(customer->reference, "Ann Öst 🚀"));
    EXPECT_TRUE(accessibility_->set_value(amount->reference, "42"));
    EXPECT_TRUE(form_.comes_to_hold("amount=42")) << form_.content();
    // A button has no value, so setting one has to be reported as failed rather than silently
    // accepted.
    EXPECT_FALSE(accessibility_->set_value(send->reference, "text"));
}

TEST_F(ControlsOfAProgram, are_found_under_a_point) {
    const auto nodes = all();
    const auto* send = named(nodes, ControlType::button, "Send order");
    ASSERT_TRUE(send);
    // The first point is the middle of the button, the second one lies where no control is
    // expected.
    const Point points[] = {{send->box.x + send->box.width / 2, send->box.y + send->box.height / 2},
                            {1900, 1000}};
    // There is one answer for each point, in the order of the points. A point without a control
    // keeps its place with an empty name, so answers can be matched to points by index.
    const auto elements = accessibility_->elements_in(0, points, 2s, {});
    ASSERT_EQ(elements.size(), 2u);
    EXPECT_EQ(elements[0].name, "Send order");
    EXPECT_NE(elements[0].role, "");
    EXPECT_EQ(elements[1].name, "");
}

TEST_F(ControlsOfAProgram, are_read_only_as_far_as_asked) {
    // Called for its waiting alone: the reading below is made once, and without this it could come
    // before the form answers.
    all();
    // "Send order" and "Cancel order" both pass the type and the name test, so a single result
    // shows that the search ends at `enough`.
    const auto read = accessibility_->descendants(
        form_.window(), {.types = {ControlType::button},
                         .wanted = [](const AccessibleNode& node) { return node.name.contains("order"); },
                         .enough = 1});
    ASSERT_TRUE(read);
    ASSERT_EQ(read->size(), 1u);
    EXPECT_EQ(read->front().type, ControlType::button);
}

TEST_F(ControlsOfAProgram, leave_a_trace_of_why_they_are_left_out_but_no_texts) {
    all();
    // The trace goes to stderr and is switched on by the environment for just this one reading.
    // The variable is removed again before returning, so that later readings stay quiet.
    const auto traced = [&](const Accessibility::Question& question) {
        setenv("ZIZO_TRACE", "1", 1);
        testing::internal::CaptureStderr();
        EXPECT_TRUE(accessibility_->descendants(form_.window(), question));
        unsetenv("ZIZO_TRACE");
        return testing::internal::GetCapturedStderr();
    };
    // The inner lambda holds a view, not a copy of the name. That works because the names passed
    // below are literals, which outlive the reading.
    const auto called = [](std::string_view name) {
        return [name](const AccessibleNode& node) { return node.name == name; };
    };
    // The first question turns down the buttons for their name, the second meets a closed list
    // that it is told not to enter. Each has to leave its own reason in the trace, with roles
    // given as numbers: two buttons not called "Buy" become "2 with another name: role 43".
    const std::string misnamed = traced({.types = {ControlType::button}, .wanted = called("Buy")}),
                      in_closed_list = traced({.wanted = called("Large"), .hidden_too = false});
    EXPECT_THAT(misnamed, HasSubstr("2 with another name: role 43\n"));
    EXPECT_THAT(in_closed_list, ContainsRegex("role 11.* children not entered \\(closed\\)"));
    // Neither what the form shows nor the names that were asked for may turn up, in either trace.
    for (const char* text : {"order", "Customer", "A-17", "sesame", "Large", "Buy"})
        EXPECT_THAT(misnamed + in_closed_list, Not(HasSubstr(text)));
}

TEST_F(ControlsOfAProgram, that_hangs_cost_no_more_than_the_limit) {
    const auto nodes = all();
    // The controls have to be read before this, as act() below needs a reference and a form that
    // hangs no longer gives one.
    form_.hang();
    const auto read = accessibility_->descendants(form_.window(), {.limit = 200ms});
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().kind, FailureKind::timed_out);
    // elements_in() has no error to return, so a point whose program does not answer in time looks
    // like a point with nothing under it.
    EXPECT_EQ(accessibility_->elements_in(0, std::vector{Point{700, 500}}, 200ms, {}).front().name, "");
    EXPECT_FALSE(accessibility_->act(nodes.front().reference, ElementAction::focus, 200ms));
    // The same Accessibility has to work again once the program answers: a call that timed out
    // must not spoil later ones.
    form_.go_on();
    EXPECT_FALSE(all().empty());
}

TEST_F(ControlsOfAProgram, that_hangs_do_not_hold_up_a_stop) {
    const auto field = all().front().reference;
    form_.hang();
    // The stop comes from a second thread after 50 ms, while `ask` is waiting in this one. With a
    // limit of an hour, an early return can only be due to the stop, and the kind of failure has
    // to say so, or callers would take it for a timeout. The thread is declared after the stop
    // source and so is joined before the source is gone.
    const auto is_stopped = [](const auto& ask) {
        std::stop_source stop;
        const std::jthread user([&] {
            system_clock().sleep(50ms);
            stop.request_stop();
        });
        const auto answer = ask(stop.get_token());
        return !answer && answer.error().kind == FailureKind::stopped;
    };
    EXPECT_TRUE(is_stopped(
        [&](auto stop) { return accessibility_->descendants(form_.window(), {.limit = 1h}, stop); }));
    EXPECT_TRUE(
        is_stopped([&](auto stop) { return accessibility_->act(field, ElementAction::focus, 1h, stop); }));
    EXPECT_TRUE(is_stopped([&](auto stop) { return accessibility_->set_value(field, "text", 1h, stop); }));
}

TEST(Accessibility, reaches_what_another_program_draws_in_a_window) {
    AccessibleDesktop desktop;
    const OpenProgram mail({"/usr/bin/python3", TEST_PROGRAMS "/embedding.py"}, "Mail");
    const auto windows = desktop_windows();
    const auto accessibility = desktop_accessibility(*windows);
    // The whole round is repeated, not just the last step: a box read before the window moved
    // would give a point that is no longer on the button. A failed reading counts as an empty
    // list, so it leads to another try too.
    EXPECT_TRUE(eventually([&] { // its window may still be moved
        const auto nodes =
            accessibility->descendants(mail.window(), {}).value_or(std::vector<AccessibleNode>());
        const auto* reply = named(nodes, ControlType::button, "Reply");
        if (!reply) return false;
        const Point middle{reply->box.x + reply->box.width / 2, reply->box.y + reply->box.height / 2};
        return accessibility->elements_in(0, {&middle, 1}, 2s, {}).front().name == "Reply";
    }));
}

TEST(Accessibility, tells_a_dialog_from_the_window_under_whose_title_it_is_shown) {
    AccessibleDesktop desktop;
    const OpenProgram program({"/usr/bin/python3", TEST_PROGRAMS "/untitled_dialog.py"}, "Characters");
    const auto windows = desktop_windows();
    const auto accessibility = desktop_accessibility(*windows);
    // Asks for the foreground window anew each time, since the dialog may come up only after the
    // program's first window. A failed reading also gives false, so the missing "Search" means
    // something only once "Copy" has been found.
    const auto has = [&](std::string_view button) {
        const auto nodes = accessibility->descendants(windows->foreground(), {});
        return nodes && named(*nodes, ControlType::button, button);
    };
    EXPECT_TRUE(eventually([&] { return has("Copy"); }));
    EXPECT_FALSE(has("Search"));
}

TEST(Accessibility, does_not_wait_for_good_for_a_page_that_never_comes) {
    AccessibleDesktop desktop;
    const OpenProgram news({"/usr/bin/python3", TEST_PROGRAMS "/empty_page.py"}, "News");
    const auto windows = desktop_windows();
    const auto accessibility = desktop_accessibility(*windows);
    constexpr Milliseconds limit = 6s; // half of it is for a page
    // With 6 s allowed, a reading has to find "Fetch" in under 3 s. The first ones may be slower
    // or come before the window is ready; it is enough that one of them makes it.
    EXPECT_TRUE(eventually([&] {
        const auto start = std::chrono::steady_clock::now();
        const auto nodes = accessibility->descendants(news.window(), {.limit = limit});
        return nodes && named(*nodes, ControlType::button, "Fetch") &&
               std::chrono::steady_clock::now() - start < limit / 2;
    }));
}

TEST(Accessibility, reaches_a_program_in_a_sandbox) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    const auto windows = desktop_windows();
    const auto accessibility = desktop_accessibility(*windows);
    // The script asks the session bus for the address of the accessibility bus and puts a proxy
    // before it, with its socket in the test's folder. The loop waits for that socket, or the
    // editor could start before there is anything to connect to. "$1" is the folder, because the
    // "sh" after the script becomes $0.
    const std::string behind_go_between = R"sh(
        bus=$(dbus-send --print-reply=literal --dest=org.a11y.Bus /org/a11y/bus org.a11y.Bus.GetAddress)
        xdg-dbus-proxy $bus "$1/bus" &
        until [ -S "$1/bus" ]; do sleep 0.01; done
        AT_SPI_BUS_ADDRESS="unix:path=$1/bus" exec mousepad --disable-server)sh";
    const OpenProgram editor({"sh", "-c", behind_go_between, "sh", folder.path()}, "Mousepad");
    EXPECT_TRUE(eventually([&] {
        const auto read = accessibility->descendants(editor.window(), {});
        return read && named(*read, ControlType::menu_item, "File");
    }));
}

TEST(Accessibility, knows_where_on_the_screen_a_program_means) {
    struct Case {
        const char* program;
        Rect told_of_window;
        std::vector<Rect> outlines;
        Point corner; // of what it tells to be 10 further right and down
    };
    // `framed` is `own` with a frame around it, 20 pixels at the top, 5 at the bottom and 1 on
    // either side. `in_shadow` is `own` less 20 pixels on every side.
    const Rect own{100, 200, 800, 600}, framed{99, 180, 802, 625}, in_shadow{120, 220, 760, 560};
    // Some cases by their numbers: 400x300 at 50,100 is `own` halved, so 60,110 doubles to
    // 120,220. 640x480 is `own` divided by 1.25, but its corner is not, so only the distance is
    // scaled: 100 + 12.5 gives 113. 784x588 would fit a scale of 1.02, yet is read as borders of 8
    // and 6 pixels: 100 + 8 + 10 = 118 and 200 + 6 + 10 = 216. A size that fits no outline, as in
    // the last case, leaves the told place as it is.
    const Case cases[] = {
        {"plain", own, {own, own, framed}, {110, 210}},
        {"with the frame", framed, {own, own, framed}, {109, 190}},
        {"scaled, with its shadow", {50, 100, 400, 300}, {in_shadow, own, own}, {120, 220}},
        {"scaled by 100 dpi, at the corner", {0, 0, 1001, 640}, {{0, 0, 1043, 666}}, {10, 10}},
        {"scaled by 100 dpi, and nearly square", {96, 192, 768, 749}, {{100, 200, 800, 780}}, {110, 210}},
        {"scaled from its monitor's corner", {90, 150, 640, 480}, {own, own, framed}, {113, 213}},
        {"from its corner", {0, 0, 760, 560}, {in_shadow, own, own}, {130, 230}},
        {"from its corner, within a border", {0, 0, 790, 590}, {own, own, own}, {115, 215}},
        {"from its corner, before a border", {-5, -5, 790, 590}, {own, own, own}, {115, 215}},
        {"with a border that could be a scale", {0, 0, 784, 588}, {own, own, own}, {118, 216}},
        {"just made smaller", {100, 200, 900, 500}, {own, own, framed}, {110, 210}},
    };
    for (const auto& [program, told, outlines, corner] : cases) {
        // The box lies 10 pixels from the told corner in the program's own units, so a scale shows
        // in the result as well as a shift.
        const Rect box = placement_of_window(told, outlines).on_screen({told.x + 10, told.y + 10, 5, 5});
        EXPECT_EQ((Point{box.x, box.y}), corner) << program << ": " << box.x << ", " << box.y;
    }
}

TEST(Accessibility, asks_nothing_of_what_a_program_names_wrongly) {
    // Builds a reply by hand that holds a pair of strings, bus name and object path, the way
    // AT-SPI refers to an element. No bus is needed for this.
    const auto named = [](const char* program, const char* path) {
        DBusMessage* message = dbus_message_new(DBUS_MESSAGE_TYPE_METHOD_RETURN);
        DBusMessageIter place, pair;
        dbus_message_iter_init_append(message, &place);
        dbus_message_iter_open_container(&place, DBUS_TYPE_STRUCT, nullptr, &pair);
        // For a string libdbus wants the address of the char pointer, not the pointer itself.
        for (const char* text : {program, path})
            dbus_message_iter_append_basic(&pair, DBUS_TYPE_STRING, &text);
        dbus_message_iter_close_container(&place, &pair);
        const auto reference = BusAnswer(message).reference();
        dbus_message_unref(message);
        return reference;
    };
    EXPECT_TRUE(named(":1.5", "/element/7"));
    // A reference needs both a valid bus name and an object path, which has to begin with a slash.
    // The last path is well formed, but AT-SPI uses it to say "no object", so it is refused as
    // well.
    EXPECT_FALSE(named("", "/element/7"));
    EXPECT_FALSE(named("no name", "/element/7"));
    EXPECT_FALSE(named(":1.5", "no path"));
    EXPECT_FALSE(named(":1.5", "/org/a11y/atspi/null"));
}

TEST(Accessibility, does_not_wait_for_a_bus_that_hangs) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    // This socket listens but nobody ever accepts. The kernel still completes connections into the
    // backlog, so a client gets through and then waits for an answer that never comes, which is
    // harder to notice than a refused connection.
    const Descriptor bus(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // The rest of the struct is zero, and one byte less than the room is copied, so the path stays
    // terminated.
    sockaddr_un address{.sun_family = AF_UNIX};
    (folder / "bus").string().copy(address.sun_path, sizeof address.sun_path - 1);
    ASSERT_EQ(bind(bus.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(bus.get(), 10), 0);
    const OtherProgram program{{.title = "Mute"}};
    const auto windows = desktop_windows();
    // First only the session bus is mute, then the accessibility bus's own address leads to the
    // mute socket too. A new Accessibility is made each round, after the address has changed.
    for (const char* which : {"DBUS_SESSION_BUS_ADDRESS", "AT_SPI_BUS_ADDRESS"}) {
        setenv(which, ("unix:path=" + (folder / "bus").string()).c_str(), 1);
        const auto read = desktop_accessibility(*windows)->descendants(program.window(), {.limit = 200ms});
        // An error and an empty list are both fine here; what counts is that the call comes back.
        EXPECT_TRUE(!read || read->empty());
    }
    unsetenv("AT_SPI_BUS_ADDRESS");
}

TEST(Accessibility, finds_nothing_where_there_is_no_service) {
    VirtualDesktop desktop;
    // Nothing listens there, so connecting fails at once. Unlike a program that hangs, this is no
    // error: the reading succeeds and is empty.
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    const OtherProgram program{{.title = "Mute"}};
    auto windows = desktop_windows();
    auto accessibility = desktop_accessibility(*windows);
    const auto read = accessibility->descendants(program.window(), {});
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->empty());
    EXPECT_EQ(accessibility->elements_in(0, std::vector{Point{200, 200}}, 500ms, {}).front().name, "");
}

TEST(TheNameOfAControl, IsToldOnceAndAsItShows) {
    // An access key's underscore can make a name come twice, marked and plain: "_Save Save"
    // becomes "Save". Without the underscore a doubled word is taken as meant ("Go Go"), and where
    // the halves differ, as in "my_file my", nothing is cut.
    for (const auto& [told, shown] :
         {std::pair("_Save Save", "Save"), std::pair("Find _Next Find Next", "Find Next"),
          std::pair("Go Go", "Go Go"), std::pair("my_file my", "my_file my"), std::pair("_", "_")}) {
        DBusMessage* message = dbus_message_new(DBUS_MESSAGE_TYPE_METHOD_RETURN);
        DBusMessageIter place, value;
        dbus_message_iter_init_append(message, &place);
        dbus_message_iter_open_container(&place, DBUS_TYPE_VARIANT, "s", &value);
        dbus_message_iter_append_basic(&value, DBUS_TYPE_STRING, &told);
        dbus_message_iter_close_container(&place, &value);
        EXPECT_EQ(name_in(message), shown);
        dbus_message_unref(message);
    }
}

} // namespace
} // namespace zizo
