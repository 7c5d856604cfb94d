/*
 * Answers questions about the focused control and its text from fields that a test fills in, the
 * same for every window. The text object takes copies when it is made, so later changes to the
 * fields show only in the next one. It can be read but not changed: selecting and placing the
 * caret report failure.
 */
#pragma once

#include "platform/keyboard_focus.h"

#include <functional>

namespace zizo {

class PretendedFocus : public KeyboardFocus {
public:
    FocusedControl control;   // in every window
    std::string before_caret; // in the same line
    std::string first_line;   // of what it holds
    std::function<void()> meanwhile = [] {};

    FocusedControl control_in(const DesktopWindow&, std::stop_token) override {
        // Runs before control is copied, so a test can move the focus while somebody asks for it.
        meanwhile();
        return control;
    }
    std::unique_ptr<FieldText> text_in(const DesktopWindow&, std::stop_token) override {
        struct Text : FieldText {
            std::string before_caret, first_line;

            Text(std::string line, std::string first)
                : before_caret(std::move(line)), first_line(std::move(first)) {}
            std::vector<Line> lines(std::stop_token) override {
                // An empty first_line means no lines at all, not one empty line.
                return std::vector<Line>(first_line.empty() ? 0 : 1, Line{.text = first_line});
            }
            bool select(const Line&, std::size_t, std::size_t, std::stop_token) override { return false; }
            std::optional<bool> has_selection(std::stop_token) override { return std::nullopt; }
            std::optional<std::string> line_before_caret(std::stop_token) override { return before_caret; }
            Caret caret(std::stop_token) override { return {}; }
            bool put_caret(std::int64_t, std::stop_token) override { return false; }
        };
        return std::make_unique<Text>(before_caret, first_line);
    }
};

} // namespace zizo
