#include "chat/screen_question.h"

#include "base/outside_text.h"

#include <fmt/format.h>

namespace zizo {

ChatMessage screen_question(PointedAt pointed, const std::optional<std::string>& question) {
    const CursorContext& window = pointed.window;
    std::string text =
        fmt::format("[DESKTOP CONTEXT]\nApplication: {}\nWindow: {}\nCursor position: ({}, {})",
                    on_one_line(window.process_name), on_one_line(window.window_title), window.x, window.y);
    if (!pointed.element.empty()) text += "\nElement under cursor: " + on_one_line(pointed.element);
    if (pointed.folder) text += "\n\n" + folder_context_block(*pointed.folder);
    if (question)
        text += "\n\nUser question: " + *question;
    else
        text += "\n\nAnalyze what is shown in this screenshot. Describe what you see and provide helpful "
                "information about it.";
    return {.text = std::move(text), .image_data_url = std::move(pointed.image_data_url), .web_search = true};
}

} // namespace zizo
