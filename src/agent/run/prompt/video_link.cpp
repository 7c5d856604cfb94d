/*
 * Finds a YouTube link and turns it into advice for the model. The task is searched first, and the
 * context only if the task has no link. How firm the advice is depends on whether the task itself
 * speaks of a video. Without a link, the context can still show that one is open in the browser.
 */
#include "agent/run/prompt/video_link.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::string_view link_forms[] = {"youtube.com/watch?v=", "youtu.be/", "youtube.com/shorts/",
                                           "youtube.com/live/"};
constexpr std::string_view video_words[] = {"video", "youtube", "transcript", "transcribe",
                                            "watch", "episode", "tutorial",   "lecture"};

// Commas and full stops are not among these, since a full stop is part of a host name. word_at
// takes them off the end instead.
bool separates(char32_t character) {
    return is_white_space(character) || std::u32string_view(U"\"'<>()[]").contains(character);
}

// The word around a place in the text, as far as the separators on both sides.
std::string word_at(std::string_view text, std::size_t place) {
    const std::u32string before = to_characters(text.substr(0, place)),
                         after = to_characters(text.substr(place));
    const auto start = std::find_if(before.rbegin(), before.rend(), separates).base();
    const auto end = std::ranges::find_if(after, separates);
    std::string word = from_characters({start, before.end()}) + from_characters({after.begin(), end});
    word.erase(word.find_last_not_of(".,") + 1);
    return word;
}

} // namespace

std::optional<std::string> video_url_in_text(std::string_view text) {
    for (const std::string_view form : link_forms) {
        const std::size_t place = text.find(form);
        if (place == std::string_view::npos) continue;
        const std::string word = word_at(text, place);
        if (word.contains(form)) return word.contains("://") ? word : "https://" + word;
    }
    return std::nullopt;
}

std::string video_hint(std::string_view task, std::string_view context) {
    auto url = video_url_in_text(task);
    if (!url) url = video_url_in_text(context);
    const std::string lower_task = lower_case(task);
    // Parts of words count, so "videos" and "watching" match too.
    const bool is_about_video =
        std::ranges::any_of(video_words, [&](std::string_view word) { return lower_task.contains(word); });

    // An open tab may have nothing to do with the task, so here the call is left to the model.
    if (url && !is_about_video)
        return fmt::format("[VIDEO] The browser tab is a YouTube video: {}. If the task needs what the video "
                           "says or shows, call watch_video with this URL.",
                           *url);
    if (url)
        return fmt::format(
            "[VIDEO] This task is about a video: {}\nCall watch_video with this URL FIRST (mode \"notes\" "
            "for a report or summary, \"transcript\" for the words, \"answer\" for a question). One call "
            "returns everything in the video with MM:SS timestamps. Do NOT scrape the page, search for a "
            "transcript, open a transcript panel, write yt-dlp or python scripts, or call any API yourself.",
            *url);
    // There is no link to give, so the model is told where to find it. An empty result means no
    // hint.
    if (is_about_video && (context.contains("Browser tab URL:") || lower_case(context).contains("youtube")))
        return "[VIDEO] The user means the video in their browser. Take its URL from the 'Browser tab URL' "
               "line above (or read_app_content on the browser window) and call watch_video with it FIRST. "
               "Never scrape, download or screenshot the video.";
    return {};
}

} // namespace zizo
