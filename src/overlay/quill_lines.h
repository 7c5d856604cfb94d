#pragma once

#include "overlay/users_caret.h"

#include <span>

namespace zizo {

// The lines of a page's text, which is selected there. Each page makes something else of a pasted line end: a
// paragraph, an empty one too, a torn one, or new blocks beside the old ones. So what stands between them
// stays, and each line that changes is replaced by itself. What has several lines is replaced as a whole, and
// the new ones are typed.
Result<> replace_lines(const QuillHands& hands, const TakenText& taken, std::span<const MendedPart> parts);

} // namespace zizo
