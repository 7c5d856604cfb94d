#pragma once

#include "platform/linux/x11/shared_memory.h"
#include "platform/pixels.h"

#include <optional>

namespace zizo {

// Reads the pixels of windows and pixmaps, where it can through memory that the X server shares with us.
class PixelReader {
public:
    explicit PixelReader(XConnection& x) : x_(x), memory_(x) {}
    // None when the part does not lie within the drawable, or the drawable has gone.
    std::optional<Pixels> read(xcb_drawable_t drawable, std::uint8_t depth, Rect part);

private:
    std::optional<Pixels> read_shared(xcb_drawable_t drawable, Rect part);
    std::optional<Pixels> read_over_connection(xcb_drawable_t drawable, std::uint8_t depth, Rect part);

    XConnection& x_;
    SharedMemory memory_;
};

} // namespace zizo
