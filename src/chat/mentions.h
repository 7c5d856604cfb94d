#pragma once

#include "backend/user_session.h"
#include "desktop/screen_context.h"
#include "net/http_client.h"
#include "platform/clipboard.h"

#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

// Something that the user attaches to a question in the Lens.
struct Mention {
    std::string kind;                  // "web", "link", "clipboard", "screen", "window" or "file"
    std::optional<std::string> path{}; // of a file; the address of a link
    Point point{};
    WindowId window = 0; // 0: the one at the point
};

// What goes to the model for it, and what its chip is called.
struct MentionResult {
    std::string kind, label;
    std::optional<std::string> text{}, image_data_url{};

    FIELDS(MentionResult, kind, label, text, image_data_url)
};

struct MentionSources {
    UserSession user;
    HttpClient& http;
    Clipboard& clipboard;
    ScreenCapture& capture;
    ScreenContext& screen_context;
};

Result<MentionResult> resolve_mention(const MentionSources& sources, const Mention& mention,
                                      std::stop_token stop = {});

} // namespace zizo
