#include "meeting/assist/research.h"

#include "backend/web.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "meeting/model_question.h"
#include "meeting/prompts.h"
#include "net/readable_page.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr std::size_t most_links = 8;
constexpr std::uint32_t page_characters = 9000;

std::vector<std::string> accepted_links(const std::vector<std::string>& urls) {
    std::vector<std::string> links;
    for (const std::string& url : urls) {
        const std::string_view link = trim(url);
        if ((link.starts_with("http://") || link.starts_with("https://")) && links.size() < most_links)
            links.emplace_back(link);
    }
    return links;
}

Result<PageText> read_page(const ResearchServices& services, const std::string& link,
                           const std::stop_token& stop) {
    auto fetched = backend_fetch_page(services.user, link, page_characters, stop);
    auto page =
        fetched ? PageText{fetched->title, fetched->text} : fetch_page_text(services.http, link, stop);
    if (!page) return fail(fetched.error().sentence + " / direct: " + page.error().sentence);
    const std::string text = truncate_ellipsis_n(trim(page->text), page_characters);
    const std::string_view first_line = std::string_view(text).substr(0, text.find('\n'));
    return PageText{
        std::string(first_characters(trim(is_blank(page->title) ? first_line : page->title), 120)), text};
}

std::string user_text(const MeetingProfile& profile, std::string_view pages) {
    const auto mark = [](std::string_view field) { return is_blank(field) ? "EMPTY" : "filled"; };
    const auto shown = [](std::string_view field) { return truncate_ellipsis_n(trim(field), 3000); };
    return fmt::format(
        "[FIELDS] about: {} · projects: {} · session: {}\n\n[ABOUT ME]\n{}\n\n[MY PROJECTS]\n{}\n\n"
        "[THIS SESSION]\n{}\n\n[LINKED PAGES]{}",
        mark(profile.about), mark(profile.projects), mark(profile.session_context), shown(profile.about),
        shown(profile.projects), shown(profile.session_context), pages);
}

// Models like to put a sentence or a fence around it.
Json brief_object(std::string_view reply) {
    if (auto whole = parse_json(reply)) return std::move(*whole);
    const std::size_t begin = reply.find('{'), end = reply.rfind('}');
    if (begin == reply.npos || end == reply.npos || end < begin) return {};
    return parse_json(reply.substr(begin, end - begin + 1)).value_or(Json());
}

void merge(MeetingProfile& profile, const MeetingProfile& asked_with, const std::string& reply) {
    const Json brief = brief_object(reply);
    const auto text = [&](std::string_view key) {
        return std::string(trim(text_member(brief, key).value_or("")));
    };
    profile.research = text("brief").empty() ? reply : text("brief");
    const auto fill = [&](std::string MeetingProfile::* field, std::string_view key) {
        if (is_blank(asked_with.*field) && is_blank(profile.*field) && !text(key).empty())
            profile.*field = text(key);
    };
    fill(&MeetingProfile::about, "about");
    fill(&MeetingProfile::projects, "projects");
    fill(&MeetingProfile::session_context, "session");
}

} // namespace

Result<MeetingProfile> meeting_research(const ResearchServices& services,
                                        const std::vector<std::string>& urls, std::stop_token stop) {
    const auto links = accepted_links(urls);
    if (links.empty()) return fail("Add at least one link (http:// or https://).");
    std::vector<SourceNote> notes;
    std::string pages;
    for (const std::string& link : links) {
        services.events.emit("meeting-research-progress", "Reading " + link);
        const auto page = read_page(services, link, stop);
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        const std::int64_t now = services.clock.unix_milliseconds();
        notes.push_back(page ? SourceNote{link, page->title, count_characters(page->text), "", now}
                             : SourceNote{link, "", 0, page.error().sentence, now});
        if (page)
            pages += "\n\n" + framed(fmt::format("=== SOURCE: {} ({}) ===", link, page->title), page->text);
    }
    if (pages.empty()) {
        TRY(services.profile.change(services.user,
                                    [&](MeetingProfile& profile) { profile.sources = notes; }));
        return fail("None of the links could be read.");
    }

    services.events.emit("meeting-research-progress", std::string("Writing the brief"));
    const MeetingProfile asked_with = services.profile.load_meeting_profile(services.user);
    ModelQuestion question{std::string(meeting_prompts::researcher)};
    question.add_text(user_text(asked_with, pages));
    const std::string reply = TRY(ask_in_one_step(services.user, question, stop));
    if (reply.empty()) return fail("The model returned an empty brief - try again in a moment.");
    return services.profile.change(services.user, [&](MeetingProfile& profile) {
        merge(profile, asked_with, reply);
        profile.sources = notes;
    });
}

} // namespace zizo
