// The Lens under real keys and a real pointer: how soon it is there, and what it costs while it waits.

#include "end-to-end/running_program.h"
#include "measure.h"
#include "platform/screen.h"
#include "processes.h"
#include "support/accessible_desktop.h"
#include "support/test_keyboard.h"

namespace zizo {
namespace {

constexpr int rounds = 9;

void wait_for(const std::function<bool()>& is_so) {
    const Stopwatch watch;
    while (!is_so()) {
        if (watch.milliseconds() > 10000) throw std::runtime_error("The Lens does not come.");
        system_clock().sleep(1ms);
    }
}

class LensInUse {
public:
    LensInUse() {
        program_.page("main").wait_until("document.hasFocus()");
        program_.page("main").run("shell.invoke('plugin:window|hide')");
        page().wait_until("!!document.querySelector('.pill')");
        form_.emplace(folder_);
        place_ = windows_->rect(form_->window()).value();
    }

    // From the keys going down until the page has the keyboard. Typing begins at the bound, whatever is then.
    void measure_shortcut(std::string_view what) {
        page().run("onfocus = () => { window.focused = Date.now() }");
        std::vector<double> times;
        int whole = 0;
        for (int round = 0; round < rounds; ++round) {
            point_at({place_.x + 200, place_.y + 200});
            const std::int64_t pressed = system_clock().unix_milliseconds();
            keys_.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_space});
            system_clock().sleep(150ms);
            for (const xcb_keysym_t key : {XKB_KEY_w, XKB_KEY_h, XKB_KEY_y})
                keys_.press({key});
            system_clock().sleep(700ms);
            times.push_back(page().run("window.focused").get<double>() - double(pressed));
            whole += page().run("document.querySelector('textarea').value") == "why";
            keys_.press({XKB_KEY_Control_L, XKB_KEY_a});
            keys_.press({XKB_KEY_BackSpace});
            keys_.press({XKB_KEY_Escape});
            wait_for([&] { return windows_->foreground() == form_->window(); });
        }
        print_row(what, fmt::format("{:.0f} ms, {} of {} texts whole", median(times), whole, rounds),
                  "150 ms, all whole");
    }

    // Until its eye is drawn on the screen.
    void measure_pill(std::string_view what) {
        page().run("shell.invoke('set_ai_active', { active: true })");
        std::vector<double> times;
        for (int round = 0; round < rounds; ++round) {
            page().run("shell.invoke('hide_overlay')");
            system_clock().sleep(Milliseconds(300 + round * 10)); // at every moment between two looks
            const Point pointer{place_.x + 300 + ++rests_ % 2 * 100, place_.y + 200};
            point_at(pointer);
            times.push_back(milliseconds([&] { wait_for([&] { return is_pill_drawn(pointer); }); }) - 450);
        }
        print_row(what, fmt::format("{:.0f} ms over the dwell", median(times)), "100 ms");
    }

    void measure_processor(bool on) {
        page().run(fmt::format("shell.invoke('set_ai_active', {{ active: {} }})", on));
        program_.let_go_of_pages(); // a listening debugger keeps the engine awake
        system_clock().sleep(10s);
        const auto processes = processes_of(program_.process().id());
        const double before = processor_seconds(processes);
        system_clock().sleep(20s);
        print_row(on ? "processor, Lens on and the pointer still" : "processor, Lens off",
                  fmt::format("{:.2f} %", (processor_seconds(processes) - before) / 20 * 100),
                  on ? "1 % of a core" : "0.5 % of a core");
    }

    const OrderForm& form() const { return *form_; }

private:
    DrivenPage& page() { return program_.page("overlay"); }

    void point_at(Point place) {
        xcb_test_fake_input(x_, XCB_MOTION_NOTIFY, 0, XCB_CURRENT_TIME, x_.root(), place.x, place.y, 0);
        xcb_flush(x_);
    }

    bool is_pill_drawn(Point pointer) {
        const Rect eye_and_nose{pointer.x + 12 + 19, pointer.y + 16 + 22, 7, 1};
        const auto seen = screen_->picture_of(eye_and_nose, Screen::OurWindows::as_seen).value();
        const auto blue = [&](int x) { return seen.pixels.row(0)[x] & 0xff; };
        return blue(0) < 0x40 && blue(6) > 0xf0;
    }

    AccessibleDesktop desktop_;
    TestFolder folder_;
    RunningProgram program_;
    std::optional<OrderForm> form_;
    std::unique_ptr<DesktopWindows> windows_ = desktop_windows();
    std::unique_ptr<Screen> screen_ = desktop_screen();
    XConnection x_;
    TestKeyboard keys_;
    Rect place_;
    int rests_ = 0;
};

} // namespace
} // namespace zizo

int main() {
    zizo::LensInUse lens;
    lens.measure_shortcut("shortcut to an ask box that takes typing");
    lens.measure_pill("pointer at rest to a visible pill");
    lens.form().hang();
    lens.measure_shortcut("the shortcut over a program that hangs");
    lens.measure_pill("the pill over a program that hangs");
    lens.form().go_on();
    lens.measure_processor(true);
    lens.measure_processor(false);
}
