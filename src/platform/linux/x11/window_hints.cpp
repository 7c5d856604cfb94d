// EWMH hints on our own windows, through XCB.
#include "platform/window_hints.h"

#include "platform/linux/x11/x_connection.h"

#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

namespace zizo {

namespace {

// A rounded panel row by row, its straight part as one rectangle.
void add_rows(std::vector<xcb_rectangle_t>& rows, const OwnWindows::Panel& panel) {
    const Rect& box = panel.box;
    if (box.empty()) return;
    const auto add = [&](int inset, int y, int height) {
        rows.push_back({std::int16_t(box.x + inset), std::int16_t(y), std::uint16_t(box.width - 2 * inset),
                        std::uint16_t(height)});
    };
    const double radius = std::clamp(panel.corner_diameter, 0, std::min(box.width, box.height)) / 2.0;
    const int corner_rows = int(radius);
    for (int row = 0; row < corner_rows; ++row) {
        const double height = radius - row - 0.5;
        const int inset = int(std::lround(radius - std::sqrt(radius * radius - height * height)));
        add(inset, box.y + row, 1);
        add(inset, int(box.bottom()) - 1 - row, 1);
    }
    if (box.height > 2 * corner_rows) add(0, box.y + corner_rows, box.height - 2 * corner_rows);
}

class XWindowHints final : public WindowHints {
public:
    void prepare(std::uint64_t window, bool in_taskbar, Workspaces on) override {
        // Qt adds its own part to what it finds there when it shows the window.
        const std::array hidden = {x_.atom("_NET_WM_STATE_SKIP_TASKBAR"),
                                   x_.atom("_NET_WM_STATE_SKIP_PAGER")};
        write(window, "_NET_WM_STATE", XCB_ATOM_ATOM, std::span(hidden).first(in_taskbar ? 0 : 2));
        const std::array all{on_all_workspaces};
        if (on == Workspaces::all)
            write(window, workspace_of_window, XCB_ATOM_CARDINAL, all);
        else
            xcb_delete_property(x_, xcb_window_t(window), x_.atom(workspace_of_window));
        finish();
    }

    void restore(std::uint64_t window, bool in_taskbar, Workspaces on) override {
        xcb_unmap_window(x_, xcb_window_t(window));
        // The window manager may have unmapped it before, and then learns of it by this alone (ICCCM 4.1.4).
        x_.send_to_window_manager(xcb_unmap_notify_event_t{
            .response_type = XCB_UNMAP_NOTIFY, .event = x_.root(), .window = xcb_window_t(window)});
        // Qt keeps the time of the last key or click in a window of its own, where the manager knows that.
        const auto keeps_time = number(window, "_NET_WM_USER_TIME_WINDOW");
        write(keeps_time.value_or(window), "_NET_WM_USER_TIME", XCB_ATOM_CARDINAL,
              std::array{0u}); // no key and no click has asked for it
        begin_as_shown(xcb_window_t(window));
        prepare(window, in_taskbar, on);
        xcb_map_window(x_, xcb_window_t(window));
        finish();
    }

    bool is_mapped(std::uint64_t window) override { return x_.is_shown(window); }

    // Managers with tiles look for the dialog anywhere. For the others the first type that they know counts,
    // and GNOME would list a dialog in its taskbar and announce each time that it is ready.
    void float_over_tiles(std::uint64_t window) override {
        write(window, "_NET_WM_WINDOW_TYPE", XCB_ATOM_ATOM,
              std::array{x_.atom("_KDE_NET_WM_WINDOW_TYPE_OVERRIDE"), x_.atom("_NET_WM_WINDOW_TYPE_NORMAL"),
                         x_.atom("_NET_WM_WINDOW_TYPE_DIALOG")});
        finish();
    }

    void set_in_taskbar(std::uint64_t window, bool in_taskbar) override {
        tell_window_manager(window, "_NET_WM_STATE",
                            {in_taskbar ? 0u : 1u, x_.atom("_NET_WM_STATE_SKIP_TASKBAR"),
                             x_.atom("_NET_WM_STATE_SKIP_PAGER"), by_a_program});
    }

    void set_on_top(std::uint64_t window, bool on_top) override {
        tell_window_manager(window, "_NET_WM_STATE",
                            {on_top ? 1u : 0u, x_.atom("_NET_WM_STATE_ABOVE"), 0, by_a_program});
    }

    void raise(std::uint64_t window) override { restack(window, XCB_STACK_MODE_ABOVE); }
    void lower(std::uint64_t window) override { restack(window, XCB_STACK_MODE_BELOW); }

    void bring_to(std::uint64_t window, Workspaces workspaces) override {
        const auto wanted = workspaces == Workspaces::all ? std::optional(on_all_workspaces)
                                                          : number(x_.root(), "_NET_CURRENT_DESKTOP");
        const auto present = number(window, workspace_of_window);
        if (wanted && present != wanted && present != on_all_workspaces)
            tell_window_manager(window, workspace_of_window, {*wanted, by_the_user});
    }

    void activate(std::uint64_t window) override {
        tell_window_manager(window, "_NET_ACTIVE_WINDOW", {by_the_user});
    }

    void set_shape(std::uint64_t window, std::span<const OwnWindows::Panel> panels) override {
        if (!x_.has(xcb_shape_id)) return;
        std::vector<xcb_rectangle_t> rows;
        for (const auto& panel : panels)
            add_rows(rows, panel);
        for (const auto kind : {XCB_SHAPE_SK_BOUNDING, XCB_SHAPE_SK_INPUT}) {
            if (panels.empty())
                xcb_shape_mask(x_, XCB_SHAPE_SO_SET, kind, window, 0, 0, XCB_NONE);
            else
                xcb_shape_rectangles(x_, XCB_SHAPE_SO_SET, kind, XCB_CLIP_ORDERING_UNSORTED, window, 0, 0,
                                     rows.size(), rows.data());
        }
        finish();
    }

private:
    static constexpr std::uint32_t by_a_program = 1, by_the_user = 2; // what the first asks may be refused
    static constexpr std::uint32_t on_all_workspaces = 0xffffffff;
    static constexpr std::string_view workspace_of_window = "_NET_WM_DESKTOP";

    // Qt has noted there that it is minimised, and KWin takes that for how it shall appear (ICCCM 4.1.2.4).
    void begin_as_shown(xcb_window_t window) {
        constexpr std::size_t initial_state = 2;
        constexpr std::uint32_t normal = 1;
        auto hints = x_.numbers(window, "WM_HINTS");
        if (hints.size() <= initial_state) return;
        hints[initial_state] = normal;
        write(window, "WM_HINTS", XCB_ATOM_WM_HINTS, hints);
    }

    void restack(std::uint64_t window, xcb_stack_mode_t mode) {
        constexpr std::uint32_t all_others = 0;
        tell_window_manager(window, "_NET_RESTACK_WINDOW", {by_the_user, all_others, mode});
    }

    std::optional<std::uint32_t> number(xcb_window_t window, std::string_view property) {
        const auto value = x_.numbers(window, property);
        return value.empty() ? std::nullopt : std::optional(value.front());
    }

    void tell_window_manager(std::uint64_t window, std::string_view what, std::array<std::uint32_t, 5> data) {
        x_.ask_window_manager(window, what, data);
        finish();
    }

    void write(std::uint64_t window, std::string_view property, xcb_atom_t type,
               std::span<const std::uint32_t> values) {
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, xcb_window_t(window), x_.atom(property), type, 32,
                            std::uint32_t(values.size()), values.data());
    }

    // Waits until the server has done it, so that what Qt asks next on its own connection comes
    // after.
    void finish() {
        x_.focus();
        x_.discard_events();
    }

    XConnection x_;
};

} // namespace

std::unique_ptr<WindowHints> window_hints() { return std::make_unique<XWindowHints>(); }

} // namespace zizo
