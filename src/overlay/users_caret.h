#pragma once

#include "overlay/quill_hands.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// Where the user writes in another program. He goes on there when we have selected all of its text to take or
// to replace it.
struct UsersCaret {
    // None: the program doesn't tell, or something is selected.
    static std::optional<UsersCaret> told_in(const QuillHands& hands);

    void count_in(std::string_view copied);                                 // the whole text
    Result<> put_back(const QuillHands& hands, std::string_view now) const; // in a text that is another one

    std::string text;                     // of his field
    std::size_t place = 0;                // in characters
    std::shared_ptr<FieldText> told_by{}; // null: it was copied
};

struct PlaceInLetter;

// What Quill took out of another program.
struct TakenText {
    std::string text;            // as the program gave it, with its line ends
    bool whole_field = false;    // nothing was selected
    bool has_more = false;       // a picture, a link, a mention: pasting a text over it would remove that
    bool is_formatted = false;   // or has more
    bool is_in_page = false;     // where words can be replaced by themselves
    bool outlasts_paste = false; // what is pasted is added to it
    UsersCaret caret{};          // if nothing was selected
    std::shared_ptr<const PlaceInLetter> in_letter{}; // the same, where Writer tells it
};

} // namespace zizo
