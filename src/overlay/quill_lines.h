#pragma once

#include "overlay/users_caret.h"

#include <functional>
#include <span>

namespace zizo {

// The lines of a page's text, which is selected there. Each page makes something else of a pasted line end: a
// paragraph, an empty one too, a torn one, or new blocks beside the old ones. So what stands between them
// stays, and each line that changes is replaced by itself. Where the page tells its lines to screen readers
// it is found there, and else by going there, letter by letter.
class QuillLines {
public:
    QuillLines(const QuillHands& hands, const TakenText& taken) : hands_(hands), taken_(taken) {}

    // What has several lines is replaced as a whole, and the new ones are typed.
    Result<> replace(std::span<const MendedPart> parts);

private:
    struct Found {
        std::string_view text; // as it is there
        std::size_t keys = 0;  // that select it; 0: it isn't there
    };
    struct Spot {
        std::size_t line = 0, letter = 0;
        std::string_view text{};    // that is there
        std::size_t more_lines = 0; // that the text has behind its first
        std::size_t end = 0;        // of the text, in the last of them
    };
    void find_in_field(std::span<const MendedPart> parts);
    void go_behind_text();
    Result<> mend(std::string_view line, std::string_view mended);
    Result<> mend_by_keys(std::string_view mended, const std::function<Result<>()>& work);
    Result<> mend_words(std::string_view line, std::span<const MendedPart> parts);
    Result<> put_in(std::size_t keys, std::string_view wanted, std::string_view text,
                    bool is_in_line = false);
    Result<> look_again(std::string_view mended);
    Result<> has_gone_undisturbed() const;

    Result<Found> find_next_line(std::string_view line);
    Result<Found> line_at_caret(std::string_view line);
    Result<std::size_t> keys_over(std::string_view line);
    Result<std::string> copy_ahead(std::size_t letters, Milliseconds to_hear);
    Result<> select_ahead(std::size_t letters, const std::vector<std::vector<Key>>& then = {});
    Result<> pass(std::size_t letters);

    const QuillHands& hands_;
    const TakenText& taken_;
    ClipboardContent users_copy_;
    DesktopHistory::Time begun_;

    std::shared_ptr<FieldText> field_; // null: it doesn't tell
    std::vector<FieldText::Line> known_;
    bool selects_told_ = false; // what was selected there is what the page has copied
    std::vector<Spot> spots_;   // of each part
    Spot spot_, end_;

    std::size_t breaks_ = 0;      // since the last line; several may be passed by one key
    Milliseconds to_hear_{};      // what is selected, for the page
    bool is_prompt_ = false;      // it has heard at once before
    bool is_late_ = false;        // or it hasn't
    bool has_left_words_ = false; // that a plain text can't take the place of
};

} // namespace zizo
