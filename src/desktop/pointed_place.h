#pragma once

#include "platform/geometry.h"
#include "platform/pixels.h"

namespace zizo {

// Whether what a picture shows at a place lies there now too, in whatever colours: a click marks a row, and
// lets buttons be pressed that were grey before.
bool still_lies_there(const Pixels& seen, const Pixels& now, Point place);

// Whether there is more to see than other colours, as those of a button that was pressed.
bool shows_other_shapes(const Pixels& before, const Pixels& after);

} // namespace zizo
