#pragma once

#include "platform/geometry.h"
#include "platform/linux/atspi/accessible_kind.h"

#include <optional>
#include <span>
#include <string>

namespace zizo {

// From the places that a program tells of its elements to those on the screen. Few programs tell pixels of
// the screen: on a fine monitor most count in larger ones of their own, and some from their window's corner.
struct Placement {
    double scale = 1, right = 0, down = 0;
    std::int32_t forgotten = 0; // what is part of `down` only for this part of the window

    Rect on_screen(Rect told) const;
    Point as_told(Point on_screen) const;
    Rect as_told(Rect on_screen) const;
};

// By where a program says that its window is, and the outlines that it may mean by that, the innermost first.
Placement placement_of_window(Rect told, std::span<const Rect> outlines);

// Some programs are made of parts that count in different ways.
Placement placement_of_child(Placement parent, Rect parent_told, Role role, Rect told);

// A popover of GTK 4 is a window of its own, but may tell its places as if that lay in the corner of the
// control that it belongs to. It is known among the program's popups by its size. None: that is not certain.
std::optional<Placement> placement_of_popover(double scale, Rect told, std::span<const Rect> popups);

std::string text_of(Rect place); // for the trace: "80x30+410+220", its size before its corner

} // namespace zizo
