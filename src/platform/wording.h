#pragma once

#include <string>

namespace zizo {

// The program's texts were written for another desktop. Wherever one would be untrue on this one, a phrase of
// it has a row in the table of wording.cpp; all others come back as they are. For a text with places to fill
// in, ask first and fill in afterwards.
std::string wording(std::string text);

} // namespace zizo
