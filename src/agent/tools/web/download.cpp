/*
 * Streams a web address into a file, with limits on time and size and a check of the address that
 * redirects lead to. The head is judged before a replacement of the file is begun, the pieces are
 * appended to it, and finish() comes last, after every check has passed. The callbacks only stop
 * the stream; the same conditions are tested again afterwards to give each case its own message.
 * `written` carries the first failure of the file across all these steps.
 */
#include "agent/tools/web/download.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"
#include "base/clock.h"
#include "base/file_identity.h"
#include "base/files.h"
#include "base/waiting.h"

#include <fmt/format.h>

#include <charconv>
#include <thread>

namespace zizo {

namespace {

constexpr std::uint64_t largest_download = 300 * 1024 * 1024;
constexpr auto longest_download = 300s;

std::uint64_t announced_size(const HttpResponse& head) {
    const std::string_view text = head.header("content-length").value_or("");
    std::uint64_t size = 0;
    // A missing, unreadable or too large number leaves 0, which passes the check of the head. The
    // count of received bytes then sets the limit.
    std::from_chars(text.data(), text.data() + text.size(), size);
    return size;
}

// Into the file, once it is whole.
ToolOutcome download(HttpClient& http, const std::string& url, const fs::path& path,
                     const GuardConfig& config, std::stop_token stop) {
    // Taken before the request, to be compared just before finish(): a file that someone changes
    // in the meantime is not overwritten.
    const FileIdentity before = identity_of(path, LastLink::is_followed);
    std::stop_source too_slow;
    // Declared after too_slow, which it uses, and so destroyed before it. Leaving the function
    // stops and joins this thread, whose sleep ends early through `done`; a quick download does
    // not wait out the 300 seconds.
    const std::jthread watch([&](std::stop_token done) {
        if (system_clock().sleep(longest_download, done)) too_slow.request_stop();
    });
    // The stream ends on the user's stop or on the time limit; too_slow alone tells afterwards
    // which of them it was.
    const AnyStop any_stop(stop, too_slow.get_token());

    std::optional<FileReplacement> file;
    std::uint64_t size = 0;
    Result<> written;
    const auto is_denied = [&](const HttpResponse& head) {
        return is_address_denied(config, "download_file", head.final_url);
    };
    const auto on_head = [&](const HttpResponse& head) {
        // Refused before begin(), so a denied address, an error page or a file announced as too
        // large never starts a replacement.
        if (is_denied(head) || !head.succeeded() || announced_size(head) > largest_download) return false;
        auto begun = FileReplacement::begin(path);
        if (begun)
            file = std::move(*begun);
        else
            written = std::unexpected(begun.error());
        return written.has_value();
    };
    const auto on_piece = [&](std::string_view piece) {
        // Counted before writing, so the piece that crosses the limit is not written, while `size`
        // keeps the excess for the check after the stream. This also catches a server that
        // announced no size or a false one.
        size += piece.size();
        if (size <= largest_download) written = file->append(piece);
        return written && size <= largest_download;
    };
    // The body has no limit here because on_piece counts it against largest_download.
    const HttpRequest request{.url = url, .total_limit = longest_download, .largest_body = UINT64_MAX};
    const auto head = http.stream(request, on_head, on_piece, any_stop.token());

    if (!head && too_slow.stop_requested()) return tool_error("download failed: timed out");
    if (!head) return tool_error("download failed: " + head.error().sentence);
    if (is_denied(*head))
        return tool_error(fail(fmt::format("The address leads to {}, which a deny rule of the user's covers.",
                                           head->final_url),
                               "Do not try to get around it - tell the user what you wanted to do.",
                               FailureKind::refused)
                              .error());
    if (!head->succeeded())
        return tool_error(
            fmt::format("download failed: HTTP {} {}", head->status, reason_phrase(head->status)));
    if (announced_size(*head) > largest_download)
        return tool_error("file is larger than 300 MB",
                          "- use run_command (e.g. curl) if you really need it");
    if (size > largest_download) return tool_error("file is larger than 300 MB");
    // Compares what the path holds now with what it held at the start, following a link both
    // times. On a difference the replacement is dropped without finish().
    if (!has_same_text(identity_of(path, LastLink::is_followed), before)) {
        ToolOutcome refusal =
            tool_error(fmt::format("{} was changed during the download, and left alone.", path.string()),
                       "Download the file to another name.");
        refusal.changed = false;
        return refusal;
    }
    // The refused heads have returned by now, so a good `written` means that on_head began the
    // file and `file` has a value.
    if (written) written = file->finish();
    if (!written)
        return tool_error(fmt::format("could not write {}: {}", path.string(), written.error().sentence));
    ToolOutcome outcome = tool_ok(fmt::format("Saved {} ({} KB).", path.string(), size / 1024));
    outcome.changed = true;
    return outcome;
}

ToolOutcome download_file(HttpClient& http, const GuardConfig& config, const ToolCallContext& context,
                          const ToolArguments& arguments) {
    // An absent address becomes empty and fails the same test as one of another scheme.
    const std::string url = arguments.trimmed("url").value_or("");
    const auto written = arguments.trimmed("path");
    if ((!url.starts_with("http://") && !url.starts_with("https://")) || !written)
        return tool_error("download_file needs an http(s) 'url' and a destination 'path'");
    return download(http, url, resolve_agent_path(*written), config, context.stop);
}

} // namespace

void add_download_tool(ToolSet& tools, HttpClient& http, const GuardSettings& settings) {
    // The rules are loaded for each call, so a change of them applies to the next download. The
    // client and the settings are held by reference and must outlive the ToolSet.
    tools.add("download_file", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return download_file(http, settings.load_guard_config(), context, arguments);
    });
}

} // namespace zizo
