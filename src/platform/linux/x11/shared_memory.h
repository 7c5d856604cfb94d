#pragma once

#include "platform/linux/x11/x_connection.h"

#include <xcb/shm.h>

#include <memory>
#include <optional>

namespace zizo {

// Memory that the X server writes pictures into. To get new memory takes ten times as long as to read a
// picture, so what a picture leaves behind is kept for the next one.
class SharedMemory {
public:
    explicit SharedMemory(XConnection& x);
    ~SharedMemory(); // the pictures that are still there keep theirs
    SharedMemory(const SharedMemory&) = delete;

    struct Piece {
        std::shared_ptr<std::uint32_t> pixels;
        xcb_shm_seg_t segment; // as the server knows it
    };
    std::optional<Piece> take(std::size_t bytes); // none when the server can't share any

private:
    struct Mapping;
    struct Spare;
    std::unique_ptr<Mapping> create(std::size_t bytes);

    XConnection& x_;
    bool can_share_ = false;
    std::shared_ptr<Spare> spare_;
};

} // namespace zizo
