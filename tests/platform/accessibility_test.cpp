#include "platform/accessibility.h"
#include "support/accessible_desktop.h"
#include "support/test_windows.h"

#include <algorithm>

namespace zizo {
namespace {

const AccessibleNode* named(const std::vector<AccessibleNode>& nodes, ControlType type,
                            std::string_view name) {
    const auto found = std::ranges::find_if(
        nodes, [&](const AccessibleNode& node) { return node.type == type && node.name == name; });
    return found == nodes.end() ? nullptr : &*found;
}

class ControlsOfAProgram : public testing::Test {
protected:
    std::vector<AccessibleNode> all() {
        std::vector<AccessibleNode> nodes;
        EXPECT_TRUE(eventually([&] {
            auto read = accessibility_->descendants(form_.window(), {});
            if (read) nodes = std::move(*read);
            return !nodes.empty();
        }));
        return nodes;
    }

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
    EXPECT_TRUE(express->can_toggle && !express->can_invoke);
}

TEST_F(ControlsOfAProgram, can_be_used) {
    const auto nodes = all();
    const auto* send = named(nodes, ControlType::button, "Send order");
    const auto* express = named(nodes, ControlType::check_box, "Express delivery");
    const auto* customer = named(nodes, ControlType::edit, "Customer");
    const auto* amount = named(nodes, ControlType::slider, "Amount");
    const auto* pears = named(nodes, ControlType::list_item, "Pears");
    ASSERT_TRUE(send && express && customer && amount && pears);

    EXPECT_TRUE(accessibility_->act(send->reference, ElementAction::invoke));
    EXPECT_TRUE(form_.comes_to_hold("orders=1")) << form_.content();
    EXPECT_TRUE(accessibility_->act(express->reference, ElementAction::toggle));
    EXPECT_TRUE(form_.comes_to_hold("express=1")) << form_.content();
    EXPECT_TRUE(accessibility_->act(pears->reference, ElementAction::select));
    EXPECT_TRUE(form_.comes_to_hold("goods=Pears")) << form_.content();
    EXPECT_EQ(accessibility_->set_value(customer->reference, "Ann Öst 🚀"), "Ann Öst 🚀");
    EXPECT_TRUE(form_.comes_to_hold("customer=Ann Öst 🚀")) << form_.content();
    EXPECT_TRUE(accessibility_->set_value(amount->reference, "42"));
    EXPECT_TRUE(form_.comes_to_hold("amount=42")) << form_.content();
    EXPECT_FALSE(accessibility_->set_value(send->reference, "text"));
}

TEST_F(ControlsOfAProgram, are_found_under_a_point) {
    const auto nodes = all();
    const auto* send = named(nodes, ControlType::button, "Send order");
    ASSERT_TRUE(send);
    const Point points[] = {{send->box.x + send->box.width / 2, send->box.y + send->box.height / 2},
                            {1900, 1000}};
    const auto elements = accessibility_->elements_at(points);
    ASSERT_EQ(elements.size(), 2u);
    EXPECT_EQ(elements[0].name, "Send order");
    EXPECT_NE(elements[0].role, "");
    EXPECT_EQ(elements[1].name, "");
}

TEST_F(ControlsOfAProgram, are_read_only_as_far_as_asked) {
    all();
    const auto read = accessibility_->descendants(
        form_.window(), {.types = {ControlType::button},
                         .wanted = [](const AccessibleNode& node) { return node.name.contains("order"); },
                         .enough = 1});
    ASSERT_TRUE(read);
    ASSERT_EQ(read->size(), 1u);
    EXPECT_EQ(read->front().type, ControlType::button);
}

TEST_F(ControlsOfAProgram, that_hangs_cost_no_more_than_the_limit) {
    const auto nodes = all();
    form_.hang();
    const auto read = accessibility_->descendants(form_.window(), {.limit = 200ms});
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().kind, FailureKind::timed_out);
    EXPECT_EQ(accessibility_->element_at({700, 500}, 200ms).name, "");
    EXPECT_FALSE(accessibility_->act(nodes.front().reference, ElementAction::focus, 200ms));
    form_.go_on();
    EXPECT_FALSE(all().empty());
}

TEST(Accessibility, finds_nothing_where_there_is_no_service) {
    VirtualDesktop desktop;
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    const OtherProgram program{{.title = "Mute"}};
    auto windows = desktop_windows();
    auto accessibility = desktop_accessibility(*windows);
    const auto read = accessibility->descendants(program.window(), {});
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->empty());
    EXPECT_EQ(accessibility->element_at({200, 200}).name, "");
}

} // namespace
} // namespace zizo
