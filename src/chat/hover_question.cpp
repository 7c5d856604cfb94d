#include "chat/hover_question.h"

#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

std::string prompt_of(const HoverQuestion& asked, std::string_view why_no_picture,
                      const std::optional<FolderContext>& folder) {
    std::string text = fmt::format(
        "[DESKTOP HOVER CONTEXT]\nApplication: {}\nWindow: {}\nCursor position: ({}, {})",
        on_one_line(asked.app_name), on_one_line(asked.window_title), asked.point.x, asked.point.y);
    if (!is_blank(asked.element_text)) text += "\nHovered element: " + on_one_line(asked.element_text);
    if (!why_no_picture.empty()) text += fmt::format("\nThere is no picture of it. {}", why_no_picture);
    if (folder) text += "\n\n" + folder_context_block(*folder);
    if (!is_blank(asked.extra_context)) text += "\n\n[ATTACHED BY THE USER]\n" + asked.extra_context;
    if (!is_blank(asked.question))
        return text + "\n\nThe user is hovering over this on their screen and asks: " + asked.question;
    return text + "\n\nBriefly explain what the user is hovering over in this screenshot. Be concise and "
                  "helpful - a few sentences, no preamble.";
}

} // namespace

Result<ChatReply> ask_about_hover(ScreenContext& screen, HistoryWriter& history, OpenConversation& open,
                                  const OpenConversation::Turn& turn, const HoverQuestion& asked,
                                  std::stop_token stop) {
    std::optional<std::string> image = asked.image_data_url;
    std::string why_no_picture;
    if (image->empty()) {
        // A conversation goes on without its window: one closes the message that it has just explained.
        auto picture = screen.picture_in_sight(asked.window, asked.point);
        if (!picture && !turn.conversation) return std::unexpected(picture.error());
        if (!picture) why_no_picture = picture.error().sentence;
        image = std::move(picture).value_or(std::nullopt);
    }
    const auto folder = screen.folder_in_sight(asked.window, asked.point, stop);
    ChatReply reply = TRY(history.ask_backend(turn,
                                              {.user_text = prompt_of(asked, why_no_picture, folder),
                                               .image_data_url = std::move(image),
                                               .web_search_needed = asked.web_search},
                                              std::move(stop)));
    if (reply.conversation_id) open.end_turn(turn, *reply.conversation_id);
    return reply;
}

} // namespace zizo
