#pragma once

#include "backend/user_session.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>

// The web through the backend's eyes.
namespace zizo {

// An object whose `results` have a title, a url and a snippet.
Result<Json> backend_search(const UserSession& user, const std::string& query, std::stop_token stop,
                            Milliseconds limit = 65s);

struct FetchedPage {
    std::string title; // may be empty
    std::string text;
};
Result<FetchedPage> backend_fetch_page(const UserSession& user, const std::string& url,
                                       std::uint32_t most_characters, std::stop_token stop);

struct VideoQuestion {
    std::string url;
    std::string mode = "notes"; // or "transcript" or "answer"
    std::string question{};
    std::optional<double> start_seconds{}, end_seconds{};
};
Result<std::string> backend_watch_video(const UserSession& user, const VideoQuestion& question,
                                        std::stop_token stop);

} // namespace zizo
