// Quill: its checker on strangers' texts (writing_texts.ts), and the way from the shortcut to a checked text.

#include "end-to-end/running_program.h"
#include "measure.h"
#include "support/accessible_desktop.h"
#include "support/test_keyboard.h"

namespace zizo {
namespace {

// The loop runs once more than this: round 0 is told apart, and the median is over the nine after
// it.
constexpr int rounds = 9;
constexpr double waits = 40; // before Ctrl+C, with a selection

void measure_shortcut() {
    const VirtualDesktop desktop;
    const TestFolder folder;
    RunningProgram program;
    DrivenPage& page = program.page("quill");
    program.page("main").wait_until("document.hasFocus()");
    const OrderForm form(folder);
    const auto windows = desktop_windows();
    TestKeyboard keys;
    std::string text;
    std::vector<double> times;
    for (int round = 0; round <= rounds; ++round) {
        require(bool(windows->activate(form.window())), "The form does not come to the front.");
        // The round before left everything selected, and the next key would replace it. This puts
        // the cursor at the end.
        keys.press({XKB_KEY_Control_L, XKB_KEY_End});
        for (const xcb_keysym_t key : {XKB_KEY_w, XKB_KEY_r, XKB_KEY_l, XKB_KEY_d, XKB_KEY_period})
            keys.press({key});
        // The text grows by one misspelt word a round, and the form has to hold all of it before
        // it is selected.
        require(form.comes_to_hold("notes=" + (text += "wrld.")), "The form takes no keys.");
        keys.press({XKB_KEY_Control_L, XKB_KEY_a});
        // The page itself notes when the marks are there, looking every 2 ms, so the way back to
        // this program is not counted. The script returns at once while look goes on. Setting
        // shown to 0 first keeps wait_until from taking the time of the round before. Round 0
        // waits for one mark, round 9 for ten.
        page.run(fmt::format("(window.shown = 0, (function look() {{"
                             "  if (!document.hidden && document.querySelectorAll('mark').length === {})"
                             "    shown = Date.now(); else setTimeout(look, 2) }})(), true)",
                             round + 1));
        const std::int64_t pressed = system_clock().unix_milliseconds();
        keys.press({XKB_KEY_Control_L, XKB_KEY_Alt_L, XKB_KEY_g});
        page.wait_until("shown");
        // Both times are wall clock milliseconds on one machine. Pressed at 1000 and shown at 1190
        // makes 190, less the 40 of waiting: 150 ms.
        times.push_back(page.run("shown").get<double>() - double(pressed) - waits);
        page.run("shell.invoke('quill_hide')");
        page.wait_until("document.hidden");
    }
    print_row("Quill: shortcut to a checked text, the first time", fmt::format("{:.0f} ms", times.front()),
              "-");
    times.erase(times.begin());
    print_row("Quill: the same from then on, over its waits", fmt::format("{:.0f} ms", median(times)),
              "300 ms");
}

} // namespace
} // namespace zizo

int main() {
    zizo::measure_shortcut();
    // The paths are relative, so this has to start in the folder that holds frontend and bench.
    zizo::require(
        std::system(
            "frontend/node_modules/.bin/vite-node -c frontend/vite.config.ts bench/writing_texts.ts") == 0,
        "The checker could not be measured.");
}
