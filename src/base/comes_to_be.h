#pragma once

#include "base/clock.h"

namespace zizo {

// Looks at short intervals whether it is so. False: it hasn't come to be in that time, of which only the
// intervals count, or the stop came.
template<class Holds>
bool comes_to_be(const Holds& holds, Milliseconds limit, Milliseconds between_looks,
                 const std::stop_token& stop = {}) {
    for (auto waited = 0ms; !holds(); waited += between_looks)
        if (waited >= limit || !system_clock().sleep(between_looks, stop)) return false;
    return true;
}

} // namespace zizo
