#include "overlay/pilot_insertion.h"
#include "support/accessible_desktop.h"
#include "support/hands.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

struct PilotInsertionAtWork : testing::Test {
    Result<> insert(const std::string& text, const std::string& mode) {
        const auto inserted = insertion.copilot_insert(text, mode, {});
        if (!inserted) return std::unexpected(inserted.error());
        return inserted->completed ? Result<>() : fail("stopped");
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    Hands hands;
    ApplicationWindow application{*hands.windows};
    PilotInsertion insertion{application, *hands.windows, hands.keyboard};
};

TEST_F(PilotInsertionAtWork, TypesIntoAFormWithoutUsingItsButtonsAndWhileTheUserScrolls) {
    const OrderForm form(folder);
    const std::jthread user([&] {
        eventually([&] { return hands.activity->since_own_input() != Milliseconds::max(); });
        (void)run_process({{"xdotool", "click", "--repeat", "20", "--delay", "20", "5"}});
    });
    ASSERT_TRUE(insert("if (late)\n\tsend();", "type"));
    EXPECT_TRUE(form.comes_to_hold("notes=if (late)\n    send();")) << form.content();
    EXPECT_THAT(form.content(), testing::HasSubstr("orders=0"));
}

TEST_F(PilotInsertionAtWork, NeverRunsWhatItPastesIntoATerminal) {
    const OpenProgram terminal(
        {"xterm", "-title", "Shell", "-e", "cd '" + folder.path().string() + "'; PS1= exec bash --norc"},
        "Shell");
    ASSERT_TRUE(eventually([&] { // the shell reads its keys
        EXPECT_TRUE(hands.input->type_text("touch ready\n"));
        return eventually([&] { return fs::exists(folder / "ready"); }, 1s);
    }));
    EXPECT_FALSE(insert("touch one\ntouch two\n", "type"));
    ASSERT_TRUE(insert("touch one\ntouch two\n", "paste"));
    ASSERT_TRUE(hands.keyboard.press_key_combo("ctrl+c"));
    ASSERT_TRUE(hands.input->type_text("touch end\n"));
    ASSERT_TRUE(eventually([&] { return fs::exists(folder / "end"); }));
    EXPECT_FALSE(fs::exists(folder / "one"));
}

} // namespace
} // namespace zizo
