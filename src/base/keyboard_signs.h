#pragma once

namespace zizo {

// What stands in letters, as the keyboard has it: quotes, dashes and blanks. Others stay as they are.
char32_t keyboard_sign(char32_t character);

} // namespace zizo
