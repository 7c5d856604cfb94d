#pragma once

#include "overlay/users_caret.h"

namespace zizo {

// A letter in LibreOffice Writer, which tells only the paragraph with the caret, and leaves out the last line
// end of what it copies and pastes.

// Has more where a plain text can't replace it.
Result<TakenText> take_whole_letter(const QuillHands& hands);
// Of what is selected. A paste over them would join the next line to this one.
Result<std::string> leave_out_last_line_ends(std::string selected, const QuillHands& hands);

std::string to_paste_into_letter(std::string_view text);
// None: nothing was pasted over the whole letter.
Result<> put_caret_back(const TakenText& letter, std::optional<std::string_view> pasted,
                        const QuillHands& hands);

// Its text may have the next item's sign behind the line end.
bool ends_with_line_end(const ClipboardContent& copied_letter);

} // namespace zizo
