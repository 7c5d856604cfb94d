#pragma once

#include <memory>

namespace zizo {

// An input method makes words of the keys that a program gets, also of ours. As long as this is held they
// come through as they are. What the user was composing is written first. Null: no input method is at work.
std::shared_ptr<void> put_input_method_aside();

} // namespace zizo
