#pragma once

#include "base/result.h"

namespace zizo {

// From here on this process can read files, use half a gigabyte of memory and write to what is open, and
// nothing else: no other program, no network, no change to any file. What the kernel refuses is the failure;
// the rest holds then all the same.
Result<> confine_this_process();

// Becomes this program, which may start others and take the memory that it needs, but like them can do no
// more than read. Returns only when it fails.
std::unexpected<Failure> become_reading_program(char* const arguments[]);

} // namespace zizo
