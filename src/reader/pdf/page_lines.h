#pragma once

#include "reader/pdf/page_layout.h"

class TextPage;
class TextWord;

namespace zizo {

// In the order in which the library would write them.
std::vector<PageLine> lines_of(const TextPage& page);
std::string letters_of(const TextWord& word);

} // namespace zizo
