#pragma once

#include "platform/linux/input_method.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace zizo {

// Writes into the text field with the keyboard. Where the program tells of none, no key counts as passed. The
// function returns when all keys pressed so far have had their effect.
std::unique_ptr<TextWriter> field_writer(std::uint32_t process, std::function<void()> wait_for_keys);

} // namespace zizo
