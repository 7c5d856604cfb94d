#pragma once

namespace zizo {

// From here on this process can read files, use half a gigabyte of memory and write to what is open, and
// nothing else: no other program, no network, no change to any file.
void confine_this_process();

} // namespace zizo
