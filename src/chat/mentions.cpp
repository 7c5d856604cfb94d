#include "chat/mentions.h"

#include "backend/web.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "desktop/clipboard_text.h"
#include "net/readable_page.h"
#include "platform/session.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr std::size_t most_characters = 12000;

std::string truncate_with_note(std::string_view text) {
    const std::string_view kept = first_characters(text, most_characters);
    if (kept.size() == text.size()) return std::string(text);
    return fmt::format("{}\n…[truncated at {} characters]", kept, most_characters);
}

Result<PageText> read_page(const MentionSources& sources, const std::string& url, std::stop_token stop) {
    const auto fetched = backend_fetch_page(sources.user, url, most_characters, stop);
    if (fetched) return PageText{fetched->title, fetched->text};
    auto page = fetch_page_text(sources.http, url, std::move(stop));
    if (!page) page.error().sentence.insert(0, fetched.error().sentence + " / ");
    return page;
}

Result<MentionResult> mention_link(const MentionSources& sources, const std::string& url,
                                   std::stop_token stop) {
    if (!url.starts_with("http://") && !url.starts_with("https://")) return fail("Not a web link.");
    const PageText page = TRY(read_page(sources, url, std::move(stop)));
    const std::string_view address = std::string_view(url).substr(url.find("//") + 2);
    const std::string label(is_blank(page.title) ? first_characters(address, 60)
                                                 : first_characters(trim(page.title), 80));
    return MentionResult{"link", label,
                         framed(fmt::format("[LINK - {} ({})]", label, url), truncate_with_note(page.text))};
}

Result<MentionResult> mention_window(ScreenContext& screen, const Mention& mention, std::stop_token stop) {
    WindowInSight seen = TRY(screen.window_in_sight(mention.window, mention.point, std::move(stop)));
    std::string label = seen.content.window.process_name;
    if (!seen.content.window.window_title.empty()) label += " - " + seen.content.window.window_title;
    std::string lines = app_content_lines(seen.content);
    if (lines.empty())
        lines = "(no readable accessible content; see the screenshot)\n";
    else if (seen.content.is_incomplete)
        lines += "(the program was busy, so more may be shown there)\n";
    return MentionResult{"window", label,
                         framed(fmt::format("[WINDOW - {}]", label), truncate_with_note(lines)),
                         std::move(seen.image_data_url)};
}

std::optional<std::string> picture_type_of(const fs::path& file) {
    static constexpr std::string_view types[] = {".png", ".jpeg", ".gif", ".webp"};
    const std::string extension = lower_case(file.extension().string());
    if (extension == ".jpg") return "jpeg";
    return is_one_of(extension, types) ? std::optional(extension.substr(1)) : std::nullopt;
}

Result<MentionResult> mention_file(const std::string& path) {
    if (is_blank(path)) return fail("No file chosen.");
    const fs::path file(path);
    const std::string name = file.has_filename() ? file.filename().string() : path;
    const auto picture_type = picture_type_of(file);
    const std::size_t megabytes = picture_type ? 6 : 64, most_bytes = megabytes * 1024 * 1024;

    const auto bytes = read_file(file, most_bytes + 1);
    if (!bytes) return fail(fmt::format("Could not read {}: {}", name, bytes.error().sentence));
    if (bytes->size() > most_bytes)
        return fail(fmt::format("{} is too large to attach (max {} MB).", name, megabytes));
    if (picture_type)
        return MentionResult{"file", name, std::nullopt,
                             fmt::format("data:image/{};base64,{}", *picture_type, base64_encode(*bytes))};
    if (!holds_text(*bytes))
        return fail(fmt::format("{} is a binary file; attach text, code or an image.", name));
    constexpr std::size_t longest_character = 4;
    const std::string text =
        text_in_file(std::string_view(*bytes).substr(0, longest_character * (most_characters + 1)));
    return MentionResult{"file", name, framed(fmt::format("[FILE - {}]", path), truncate_with_note(text))};
}

} // namespace

Result<MentionResult> resolve_mention(const MentionSources& sources, const Mention& mention,
                                      std::stop_token stop) {
    const std::string& kind = mention.kind;
    if (kind == "web") return MentionResult{kind, "Web"};
    if (kind == "link") return mention_link(sources, mention.path.value_or(""), std::move(stop));
    if (kind == "file") return mention_file(mention.path.value_or(""));
    if (kind == "clipboard") {
        const std::string text = TRY(clipboard_text_for_model(sources.clipboard));
        return MentionResult{kind, "Clipboard", framed("[CLIPBOARD]", truncate_with_note(text))};
    }
    if (kind != "screen" && kind != "window") return fail("Unknown mention: " + kind);

    TRY(reach_other_windows());
    if (kind == "window") return mention_window(sources.screen_context, mention, std::move(stop));
    std::string picture = TRY(sources.capture.capture_cursor_screen_png());
    return MentionResult{kind, "Screen", std::nullopt, std::move(picture)};
}

} // namespace zizo
