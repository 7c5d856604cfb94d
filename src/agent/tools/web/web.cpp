/*
 * Gives the agent web search, page reading and video questions, all answered through the backend.
 * The single search and fetch run under tried_twice, which repeats a request once if its failure
 * looks passing. The "many" tools send up to six requests at once through ask_all and report
 * failed ones beside the good ones instead of repeating them. Searches are merged by a normalised
 * address and ranked by how many queries found a page. Long texts are cut to an excerpt, with the
 * whole in a file that the model can read.
 */
#include "agent/tools/web/web.h"

#include "agent/progress.h"
#include "agent/safety/guard_rules.h"
#include "agent/tools/output_spill.h"
#include "backend/web.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <future>

namespace zizo {

namespace {

constexpr std::uint32_t longest_page =
    200'000; // of which the model gets the beginning, and the rest in a file
constexpr std::size_t kept_inline = 6'000, excerpt_characters = 2'500, error_characters = 160;
constexpr std::size_t most_at_once = 6, most_results = 25;

// The result refers into `reply`, or to the static empty array, so the reply must live as long as
// it is used.
const Json& results_of(const Json& reply) {
    static const Json none = Json::array();
    const Json* results = member(reply, "results");
    return results ? *results : none;
}

// ---- One search, one page

Result<ToolOutcome> web_search(const GuardConfig& config, const ToolCallContext& context,
                               const std::string& query) {
    const Json reply = TRY(backend_search(context.user, query, context.stop));
    const Json& results = results_of(reply);
    Json data = {{"results", results}};
    // A "results" that is no array counts as none, though it is still passed on in the data.
    const std::size_t count = results.is_array() ? results.size() : 0;
    // The model reads the first one next anyway.
    const auto url = count > 0 ? text_member(results[0], "url") : std::nullopt;
    // This fetch was not asked for by the model, so it is held to the user's rules for web_fetch
    // here. If it is denied or fails, the search still succeeds, only without an excerpt.
    if (url && !is_address_denied(config, "web_fetch", *url))
        if (const auto page = backend_fetch_page(context.user, *url, longest_page, context.stop)) {
            data["top_result_url"] = *url;
            data["top_result_excerpt"] = truncate_chars_note(page->text, excerpt_characters);
        }
    return ToolOutcome{.text = fmt::format("{} results for \"{}\"", count, query),
                       .data = std::move(data),
                       .amount = counted(count, "result")};
}

void note_if_longer(Json& data, std::size_t characters) {
    // The backend is asked for at most longest_page characters, so a page that reaches this length
    // is taken as cut, even one of exactly 200'000.
    if (characters >= longest_page)
        data["goes_on"] = fmt::format("Only the first {} characters of this page were read.", characters);
}

Result<ToolOutcome> web_fetch(const ToolCallContext& context, const std::string& url) {
    const std::string page = TRY(backend_fetch_page(context.user, url, longest_page, context.stop)).text;
    // Counted on the whole page, before the line below cuts it to 6'000 characters, so the
    // reported size is that of what was read.
    const std::size_t characters = count_characters(page);
    Json data = {{"text", spill_large_output("fetch", page, kept_inline)}};
    note_if_longer(data, characters);
    return ToolOutcome{.text = fmt::format("fetched {} ({} chars)", url, characters),
                       .data = std::move(data)};
}

// Decides by the kind of failure where that is enough, and otherwise by the words of its sentence.
// A stop is never repeated; a timeout or an unreachable host always may be.
bool may_pass_by_itself(const Failure& failure) {
    static constexpr int passing[] = {429, 500, 502, 503, 504};
    switch (failure.kind) {
    case FailureKind::stopped:
        return false;
    case FailureKind::timed_out:
    case FailureKind::unreachable:
        return true;
    case FailureKind::http_status:
        // Another status, such as 404, is not settled here: it falls through to the search for
        // phrases below.
        if (std::ranges::find(passing, failure.status) != std::end(passing)) return true;
        [[fallthrough]];
    case FailureKind::declined:
    case FailureKind::answered:
    case FailureKind::refused:
    case FailureKind::told_apart:
    case FailureKind::other:
        break;
    }
    // What went wrong between the backend and a page, it tells in words alone.
    static constexpr std::string_view lasting[] = {"not signed in", "session expired", "nothing readable",
                                                   "(401)",         "(403)",           "(404)"};
    static constexpr std::string_view transient[] = {
        "could not reach",   "can't reach", "cannot reach", "network error", "timed out", "timeout",
        "connection",        "(500)",       "(502)",        "(503)",         "(504)",     "(429)",
        "too many requests", "temporarily"};
    // The phrases are in lower case, so the sentence has to be as well.
    const std::string sentence = lower_case(failure.sentence);
    const auto is_said = [&](std::string_view phrase) { return sentence.contains(phrase); };
    // A lasting phrase outweighs a transient one: "Could not reach the page (403)" contains both
    // and is not tried again.
    return std::ranges::none_of(lasting, is_said) && std::ranges::any_of(transient, is_said);
}

using Request = std::function<Result<ToolOutcome>(const ToolCallContext&, const std::string& what)>;

// Once more, a moment later, when that may help.
ToolExecutor tried_twice(Request request, std::string argument, Clock& clock) {
    constexpr auto pause = 1200ms;
    return [=, &clock](const ToolCallContext& context, const ToolArguments& arguments) {
        const std::string what = arguments.text(argument);
        if (what.empty()) return tool_error(fmt::format("no {} provided", argument));
        auto outcome = request(context, what);
        // The sleep comes last in the condition, so it only happens before a second try. It gives
        // false when the run is stopped, and then the first failure is reported.
        if (!outcome && may_pass_by_itself(outcome.error()) && clock.sleep(pause, context.stop))
            outcome = request(context, what);
        return outcome ? std::move(*outcome) : tool_error(outcome.error().sentence);
    };
}

// ---- Several at once

std::vector<std::string> some_texts(const ToolArguments& arguments, std::string_view key) {
    // Skips items that are no text, blank ones and repeats, ignoring ASCII case: ["A", " a ", "",
    // "B"] gives A and B. An argument that is no list gives nothing, which the callers answer with
    // an error.
    std::vector<std::string> texts;
    const Json* list = arguments.value(key);
    if (!list || !list->is_array()) return texts;
    for (const Json& item : *list) {
        // The limit counts what was taken, so repeats and blanks do not use up one of the six
        // places.
        if (!item.is_string() || texts.size() == most_at_once) continue;
        const std::string_view text = trim(item.get_ref<const std::string&>());
        const auto is_same = [&](const std::string& taken) { return equal_ignoring_ascii_case(taken, text); };
        if (!text.empty() && std::ranges::none_of(texts, is_same)) texts.emplace_back(text);
    }
    return texts;
}

// In the order of the questions, whatever the order of the answers. Gives what has failed.
template<class Ask, class Take>
Json ask_all(const char* key, const std::vector<std::string>& questions, const Ask& ask, const Take& take) {
    // questions[0] is only named for its type inside decltype and never evaluated, so an empty
    // list does no harm here.
    std::vector<std::future<decltype(ask(questions[0]))>> answers;
    for (const std::string& question : questions)
        answers.push_back(std::async(std::launch::async, [&question, ask] { return ask(question); }));
    Json failed = Json::array();
    // `take` runs on the calling thread, one answer after another, so the callers can fill their
    // lists without a lock. get() waits, so a slow early answer holds back those after it.
    for (std::size_t at = 0; at < questions.size(); ++at)
        if (const auto answer = answers[at].get())
            take(at, *answer);
        else
            failed.push_back({{key, questions[at]},
                              {"error", truncate_ellipsis(answer.error().sentence, error_characters)}});
    return failed;
}

bool is_for_tracking(std::string_view parameter) {
    static constexpr std::string_view names[] = {"ref", "gclid", "fbclid", "source", "mc_cid", "mc_eid"};
    // Without a "=", find gives npos and the whole parameter is the name.
    const std::string_view name = parameter.substr(0, parameter.find('='));
    return name.starts_with("utm_") || std::ranges::find(names, name) != std::end(names);
}

// Addresses of the same page have the same key.
std::string result_url_key(std::string_view url) {
    // The key is only for comparing and is never fetched, so it may lose its case. An address
    // ending in Docs/?utm_source=x&id=7#top gets a key ending in docs?id=7.
    const std::string lower = lower_case(trim(url));
    std::string_view key = lower;
    for (const std::string_view beginning : {"https://", "http://", "www."})
        if (key.starts_with(beginning)) key.remove_prefix(beginning.size());
    // The fragment goes first, so that a question mark inside it is not taken for the start of the
    // parameters.
    key = key.substr(0, key.find('#'));

    const auto without_last_slashes = [](std::string_view text) {
        // If there are only slashes, find_last_not_of gives npos, and npos + 1 is 0, which leaves
        // an empty text.
        return text.substr(0, text.find_last_not_of('/') + 1);
    };
    const std::size_t mark = key.find('?');
    if (mark == std::string_view::npos) return std::string(without_last_slashes(key));
    std::vector<std::string> parameters;
    for (const std::string_view parameter : split(key.substr(mark + 1), "&"))
        if (!is_for_tracking(parameter)) parameters.emplace_back(parameter);
    std::string base(without_last_slashes(key.substr(0, mark)));
    // The remaining parameters keep their order, so a=1&b=2 and b=2&a=1 are different pages here.
    if (!parameters.empty()) base += "?" + join(parameters, "&");
    return std::string(without_last_slashes(base));
}

// One page, as the first query that found it gave it.
struct MergedResult {
    std::string key;
    Json item;
    // last_query is the position of the query that was counted last, so a query that lists the
    // same page twice counts once.
    std::size_t found_by = 1, last_query = 0;
};

void merge(std::vector<MergedResult>& merged, const Json& results, std::size_t query) {
    if (!results.is_array()) return;
    for (const Json& item : results) {
        // Without an address it is a remark, such as that web search isn't connected.
        const auto url = text_member(item, "url");
        // The remark's own JSON serves as its key, so the same remark from several queries appears
        // only once.
        const std::string key = url ? result_url_key(*url) : write_json(item);
        const auto known = std::ranges::find(merged, key, &MergedResult::key);
        if (known == merged.end()) {
            merged.push_back({key, item, 1, query});
        } else if (known->last_query != query) {
            ++known->found_by;
            known->last_query = query;
        }
    }
}

Json ranked(std::vector<MergedResult> merged) {
    // The stable sort keeps pages with the same count in the order they came: by query, then by
    // place in its results. It has to come before the cut to 25, so that the pages found least
    // often are dropped.
    std::ranges::stable_sort(merged, std::greater(), &MergedResult::found_by);
    merged.resize(std::min(merged.size(), most_results));
    Json results = Json::array();
    for (MergedResult& result : merged) {
        result.item["found_by"] = result.found_by;
        results.push_back(std::move(result.item));
    }
    return results;
}

ToolOutcome web_search_many(const ToolCallContext& context, const ToolArguments& arguments) {
    const auto queries = some_texts(arguments, "queries");
    if (queries.empty())
        return tool_error("queries is required: 2-6 different phrasings or sub-questions, e.g. [\"X pricing "
                          "2026\", \"X vs Y comparison\"].");
    std::vector<MergedResult> merged;
    const Json failed = ask_all(
        "query", queries,
        [&](const std::string& query) { return backend_search(context.user, query, context.stop); },
        [&](std::size_t at, const Json& reply) { merge(merged, results_of(reply), at); });
    // Without any failure, an empty list is a valid answer of 0 results and goes on below.
    if (merged.empty() && !failed.empty())
        return tool_error("Every search failed: " + failed[0]["error"].get<std::string>());

    Json results = ranked(std::move(merged));
    // The size is read for the text before `results` is moved into the data, because members are
    // initialised in the order written.
    ToolOutcome outcome{.text =
                            fmt::format("{} unique results from {} searches", results.size(), queries.size()),
                        .data = {{"queries", queries},
                                 {"results", std::move(results)},
                                 {"note", "found_by = how many of your queries returned the page. Read the "
                                          "best ones in one call with web_fetch_many."}}};
    if (!failed.empty()) outcome.data["failed"] = failed;
    return outcome;
}

Json page_entry(const std::string& url, const FetchedPage& page) {
    const std::size_t characters = count_characters(page.text);
    Json entry = {{"url", url},
                  {"title", page.title},
                  {"chars", characters},
                  {"excerpt", truncate_chars_note(page.text, excerpt_characters)}};
    // A file is written only if the excerpt leaves something out. It starts with the title and the
    // address, so its source can be told from the file alone; if it cannot be written, the entry
    // just lacks the field.
    if (characters > excerpt_characters)
        if (const auto file = spill_output("page", fmt::format("{}\n{}\n\n{}", page.title, url, page.text)))
            entry["full_text_file"] = file->string();
    note_if_longer(entry, characters);
    return entry;
}

ToolOutcome web_fetch_many(const ToolCallContext& context, const ToolArguments& arguments) {
    const auto urls = some_texts(arguments, "urls");
    if (urls.empty()) return tool_error("urls is required: 1-6 page URLs (take them from web_search_many).");
    Json pages = Json::array();
    const Json failed = ask_all(
        "url", urls,
        [&](const std::string& url) {
            return backend_fetch_page(context.user, url, longest_page, context.stop);
        },
        [&](std::size_t at, const FetchedPage& page) { pages.push_back(page_entry(urls[at], page)); });
    // There is at least one address, so no pages means that each one failed and failed[0] exists.
    if (pages.empty())
        return tool_error("None of the pages could be read: " + failed[0]["error"].get<std::string>());

    ToolOutcome outcome{.text = fmt::format("read {} of {} pages", pages.size(), urls.size()),
                        .data = {{"pages", std::move(pages)},
                                 {"note", "Excerpts are the start of each page. Where full_text_file is "
                                          "given, read_file it (offset/limit) or search_in_files it for the "
                                          "exact passage before quoting a number or a date."}}};
    if (!failed.empty()) outcome.data["failed"] = failed;
    return outcome;
}

// ---- watch_video

ToolOutcome watch_video(Events& events, const ToolCallContext& context, const ToolArguments& arguments) {
    const auto url = arguments.trimmed("url");
    if (!url) return tool_error("watch_video needs the video's URL.");
    const Json* mode = arguments.value("mode");
    // The mode is checked by type because text() would give an empty mode where "notes" is wanted.
    // The start and end stay unset when absent or not a number.
    const VideoQuestion question{.url = *url,
                                 .mode = mode && mode->is_string() ? mode->get<std::string>() : "notes",
                                 .question = arguments.text("question"),
                                 .start_seconds = arguments.number("start_sec"),
                                 .end_seconds = arguments.number("end_sec")};
    // Sent before the request, which blocks until the backend has answered, so the user sees why
    // the run is silent.
    emit_remark(events, context.run_id,
                fmt::format("Watching the video ({}) - this takes a little while…", question.mode));
    const auto text = backend_watch_video(context.user, question, context.stop);
    if (!text) return tool_error(text.error().sentence);
    return {.text = fmt::format("watched {} ({} chars of {})", *url, count_characters(*text), question.mode),
            .data = {{"url", *url},
                     {"mode", question.mode},
                     {"text", spill_large_output("video", *text, kept_inline)}}};
}

} // namespace

void add_web_tools(ToolSet& tools, const GuardSettings& settings, Events& events, Clock& clock) {
    // The rules are loaded for each request, also for the second try. What is captured are
    // references to the caller's settings and events, which must outlive the ToolSet.
    const auto search = [&](const ToolCallContext& context, const std::string& query) {
        return web_search(settings.load_guard_config(), context, query);
    };
    tools.add("web_search", tried_twice(search, "query", clock));
    tools.add("web_fetch", tried_twice(web_fetch, "url", clock));
    tools.add("web_search_many", web_search_many);
    tools.add("web_fetch_many", web_fetch_many);
    tools.add("watch_video", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return watch_video(events, context, arguments);
    });
}

} // namespace zizo
