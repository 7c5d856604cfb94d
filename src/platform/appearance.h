#pragma once

#include <functional>
#include <stop_token>

namespace zizo {

// Tells whether the user wants dark colours on this desktop: once when it is known, then at every change. A
// desktop that doesn't say wants light ones. Returns when it is stopped, and costs nothing meanwhile.
void follow_dark_preference(const std::function<void(bool dark)>& tell, std::stop_token stop);

} // namespace zizo
