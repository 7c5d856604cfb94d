#pragma once

#include "base/files.h"

namespace zizo {

// Makes the opened file like the one at the path in all that the system keeps beside the content: access
// list, labels, other programs' notes. False: something could not be kept.
bool carry_attributes(const fs::path& from, int to, Access access);

} // namespace zizo
