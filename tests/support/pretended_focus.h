#pragma once

#include "platform/keyboard_focus.h"

#include <functional>

namespace zizo {

class PretendedFocus : public KeyboardFocus {
public:
    FocusedControl control;   // in every window
    std::string before_caret; // in the same line
    std::function<void()> meanwhile = [] {};

    FocusedControl control_in(const DesktopWindow&, std::stop_token) override {
        meanwhile();
        return control;
    }
    std::unique_ptr<FieldText> text_in(const DesktopWindow&, std::stop_token) override {
        struct Text : FieldText {
            std::string before_caret;

            explicit Text(std::string line) : before_caret(std::move(line)) {}
            std::vector<Line> lines(std::stop_token) override { return {}; }
            bool select(const Line&, std::size_t, std::size_t, std::stop_token) override { return false; }
            std::optional<bool> has_selection(std::stop_token) override { return std::nullopt; }
            std::optional<std::string> line_before_caret(std::stop_token) override { return before_caret; }
            Caret caret(std::stop_token) override { return {}; }
            bool put_caret(std::int64_t, std::stop_token) override { return false; }
        };
        return std::make_unique<Text>(before_caret);
    }
};

} // namespace zizo
