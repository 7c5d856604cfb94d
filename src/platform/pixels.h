#pragma once

#include "platform/geometry.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace zizo {

// Rows of pixels, top to bottom, without gaps. The low 24 bits of a pixel are 0xRRGGBB; the high byte means
// nothing. A copy shows the same memory, so passing pictures on costs nothing.
class Pixels {
public:
    Pixels() = default;
    explicit Pixels(Size size); // of undefined content
    Pixels(Size size, std::shared_ptr<std::uint32_t> memory) : size_(size), memory_(std::move(memory)) {}

    Size size() const { return size_; }
    std::size_t count() const { return std::size_t(size_.width) * std::size_t(size_.height); }
    std::uint32_t* row(std::int32_t y) const {
        return memory_.get() + std::size_t(y) * std::size_t(size_.width);
    }

private:
    Size size_;
    std::shared_ptr<std::uint32_t> memory_;
};

} // namespace zizo
