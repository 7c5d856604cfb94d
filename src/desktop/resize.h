#pragma once

#include "platform/pixels.h"

namespace zizo {

// Every new pixel is the mean of those around its place, weighted by their distance (a triangle filter).
Pixels resize(const Pixels& pixels, Size size);

} // namespace zizo
