#include "platform/user_activity.h"
#include "support/virtual_desktop.h"

#include <xcb/xtest.h>

namespace zizo {
namespace {

void move_pointer(XConnection& x, std::int16_t to) {
    xcb_test_fake_input(x, XCB_MOTION_NOTIFY, 0, XCB_CURRENT_TIME, x.root(), to, to, 0);
    Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
}

TEST(UserActivity, tells_the_users_input_from_our_own) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto activity = desktop_user_activity();
    XConnection x;
    EXPECT_EQ(activity->since_own_input(), Milliseconds::max());
    ASSERT_TRUE(eventually([&] { return activity->since_user_input() > 400ms; }));

    move_pointer(x, 10);
    activity->note_own_input();
    EXPECT_FALSE(activity->since_user_input());

    // What comes well after our own last event is the user's.
    ASSERT_TRUE(eventually([&] { return activity->since_own_input() > 300ms; }));
    move_pointer(x, 20);
    const auto since = activity->since_user_input();
    ASSERT_TRUE(since);
    EXPECT_LT(*since, activity->since_own_input());
}

TEST(UserActivity, cannot_be_told_without_a_desktop) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    setenv("DISPLAY", ":59999", 1);
    EXPECT_EQ(desktop_user_activity()->since_user_input(), Milliseconds::max());
}

} // namespace
} // namespace zizo
