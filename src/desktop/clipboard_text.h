#pragma once

#include "platform/clipboard.h"

#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The paths of what was copied in a file manager.
std::vector<std::string> copied_files(Clipboard& clipboard);

// What the model is told of the clipboard: its text, as far as it is not too long, or that there is none.
// Fails where nobody can know.
Result<std::string> clipboard_text_for_model(Clipboard& clipboard);

// Returns or fails with the sentence for the model.
Result<std::string> copy_for_model(Clipboard& clipboard, std::string_view text);

} // namespace zizo
