#pragma once

#include "chat/history_writer.h"
#include "desktop/screen_context.h"

#include <string>

namespace zizo {

// What the Lens asks, with what it has been told of the place. A text that is blank counts as none.
struct HoverQuestion {
    std::string question{}; // none: to explain what is there
    Point point{};
    std::string app_name{}, window_title{}, element_text{};
    bool web_search = false;
    std::string extra_context{};  // the texts of its mentions
    std::string image_data_url{}; // none: the window is pictured
    WindowId window = 0;
};

// One turn with the backend's model. Whoever has gone to another conversation meanwhile stays there.
Result<ChatReply> ask_about_hover(ScreenContext& screen, HistoryWriter& history, OpenConversation& open,
                                  const OpenConversation::Turn& turn, const HoverQuestion& asked,
                                  std::stop_token stop = {});

} // namespace zizo
