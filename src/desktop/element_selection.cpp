#include "base/text.h"
#include "desktop/elements.h"

#include <algorithm>

namespace zizo {

// Some programs still offer as selected what no longer is. So the field has to say so too.
std::string Elements::users_selection(const DesktopWindow& window, Clipboard& clipboard,
                                      std::stop_token stop) {
    if (!AgentWindow(windows_, run_).is_selection_users(window.id)) return {};
    std::string selected = clipboard.selected_in(window.id);
    if (selected.empty() || keyboard_.types_into_terminal(window, stop)) return {};
    const Accessibility::Question question{
        .types = {ControlType::document, ControlType::edit, ControlType::text},
        .hidden_too = false,
        .limit = 1s};
    const auto fields =
        accessibility_.descendants(window.id, question, stop).value_or(std::vector<AccessibleNode>());
    const bool is_still_selected = std::ranges::any_of(fields, [&](const AccessibleNode& field) {
        return field.has_focus && accessibility_.has_selected_text(field.reference, 1s, stop) == true;
    });
    return is_still_selected ? selected : "";
}

// Whatever is typed there goes behind it, and is run with it.
std::string Elements::users_unsent_line(const DesktopWindow& window, std::stop_token stop) {
    static constexpr std::string_view prompts[] = {"$ ", "# ", "% ", "> ", "❯ ", "➜ ", "» "};
    if (!AgentWindow(windows_, run_).is_selection_users(window.id) ||
        !keyboard_.types_into_terminal(window, stop))
        return {};
    const auto terminals =
        accessibility_
            .descendants(window.id,
                         {.types = {ControlType::document, ControlType::edit, ControlType::text},
                          .hidden_too = false,
                          .limit = 1s},
                         stop)
            .value_or(std::vector<AccessibleNode>());
    const auto terminal = std::ranges::find_if(terminals, &AccessibleNode::has_focus);
    const auto line = terminal == terminals.end()
                          ? std::nullopt
                          : accessibility_.line_before_caret(terminal->reference, 1s, std::move(stop));
    if (!line) return {};
    std::size_t begin = line->size();
    for (const std::string_view prompt : prompts)
        if (const std::size_t at = line->find(prompt); at != line->npos)
            begin = std::min(begin, at + prompt.size());
    return std::string(trim(std::string_view(*line).substr(begin)));
}

} // namespace zizo
