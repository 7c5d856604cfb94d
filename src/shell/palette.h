#pragma once

#include <QPalette>

namespace zizo {

// The colours of the pages (frontend/src/ui/tokens.css), for Qt's own widgets.
QPalette page_palette(bool dark);

} // namespace zizo
