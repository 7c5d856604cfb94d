#pragma once

#include "platform/geometry.h"

#include <optional>
#include <span>
#include <string_view>

namespace zizo {

// Our five windows: "main", "overlay", "copilot", "quill" and "shield". From any thread: a change is carried
// out in order by the window thread and nobody waits for it; what is asked comes from the last published
// state. Places are physical pixels, sizes that we set are logical ones.
struct OwnWindow {
    bool visible = false, focused = false;
    bool minimized = false; // or on another workspace
    bool on_top = true;     // of all that isn't
    Rect frame;             // physical
    double scale = 1.0;     // physical pixels in a logical one
    std::uint64_t id = 0;

    bool is_up() const { return visible && !minimized && on_top; }
    // On a monitor with that scale, in physical pixels.
    Size size_at(double other_scale) const {
        return {std::int32_t(frame.width * other_scale / scale),
                std::int32_t(frame.height * other_scale / scale)};
    }
};

class OwnWindows {
public:
    enum class Activate { yes, no };
    virtual ~OwnWindows() = default;

    virtual std::optional<OwnWindow> state(std::string_view label) const = 0;
    virtual double scale_at(Point physical) const = 0; // of a window there: each monitor may have its own

    // These bring it to where the user is, on top of the others.
    virtual void show(std::string_view label, Activate activate = Activate::yes) = 0;
    virtual void focus(std::string_view label) = 0;
    virtual void hide(std::string_view label) = 0;
    virtual void lower(std::string_view label) = 0;     // below the others that are on top
    virtual void step_back(std::string_view label) = 0; // below all others, until it is asked for again
    void bring_up(std::string_view label) {
        show(label);
        focus(label);
    }
    virtual void move(std::string_view label, Point physical) = 0;
    virtual void resize(std::string_view label, double logical_width, double logical_height) = 0;
    virtual void set_in_taskbar(std::string_view label, bool in_taskbar) = 0;
    virtual void set_accepts_focus(std::string_view label, bool accepts) = 0;
    // Only these rectangles (physical, with their corner diameter) belong to the window; none: all of it.
    struct Panel {
        Rect box;
        std::int32_t corner_diameter = 0;
    };
    virtual void set_shape(std::string_view label, std::span<const Panel> panels) = 0;

    // Waits until everything asked so far is carried out. Not from the window thread.
    virtual void settle() = 0;
};

} // namespace zizo
