/*
 * Allocates a picture's pixels uninitialised; size_ is declared before memory_, so count() can
 * already use it.
 */
#include "platform/pixels.h"

namespace zizo {

Pixels::Pixels(Size size)
    : size_(size), memory_(new std::uint32_t[count()], std::default_delete<std::uint32_t[]>()) {}

} // namespace zizo
