#pragma once

#include "platform/linux/input_method.h"

#include <cstdint>
#include <memory>

namespace zizo {

// Writes into the text field with the keyboard in a GTK 4 program. Where it tells of none, no key counts as
// passed.
std::unique_ptr<TextWriter> field_writer(std::uint32_t process);

} // namespace zizo
