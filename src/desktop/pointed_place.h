#pragma once

#include "platform/geometry.h"
#include "platform/pixels.h"

namespace zizo {

// Whether what a picture shows at a place lies there now too, in whatever colours: a click marks a row, and
// lets buttons be pressed that were grey before.
bool still_lies_there(const Pixels& seen, const Pixels& now, Point place);

} // namespace zizo
