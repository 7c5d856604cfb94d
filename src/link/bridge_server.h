#pragma once

#include "link/bridge.h"

#include <cstdint>
#include <span>
#include <stop_token>

namespace zizo {

inline constexpr std::uint16_t bridge_ports[] = {47821, 47822, 47823, 47824, 47825};

// Serves browsers on the first free port, and looks after their silent tasks, until the stop comes. Returns
// at once when no port is free.
void bridge_listen(Bridge& bridge, std::span<const std::uint16_t> ports, std::stop_token stop);

} // namespace zizo
