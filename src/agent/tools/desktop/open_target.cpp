#include "agent/tools/desktop/open_target.h"

#include "agent/state/paths.h"
#include "base/files.h"
#include "base/text.h"
#include "desktop/open_windows.h"
#include "platform/session.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

bool is_plain_name(std::string_view text) {
    return !text.empty() && std::ranges::all_of(to_characters(text), [](char32_t letter) {
        return is_letter_or_digit(letter) || std::u32string_view(U"+-._").contains(letter);
    });
}

std::string scheme_of(std::string_view address) { return lower_case(address.substr(0, address.find(':'))); }

bool is_opened(std::string_view scheme) {
    constexpr std::string_view schemes[] = {"http", "https", "file", "mailto"};
    return is_one_of(scheme, schemes);
}

// Whoever answers there learns who the user is.
bool is_on_network(std::string_view target) {
    const std::string lower = replace_all(lower_case(target), "\\", "/");
    if (lower.starts_with("//")) return true;
    return lower.starts_with("file://") && !lower.starts_with("file:///") &&
           !lower.starts_with("file://localhost/");
}

// What an application may get that is no file of this machine. An option could make it run a command.
bool is_web_address(std::string_view text) {
    if (text.starts_with('-') || is_on_network(text)) return false;
    const std::size_t colon = text.find(':');
    const bool has_port = colon + 1 < text.size() && text[colon + 1] >= '0' && text[colon + 1] <= '9';
    return colon == std::string_view::npos || has_port || is_opened(scheme_of(text));
}

// "firefox example.org", "Text Editor"
Result<Opened> open_application(const ProgramOpener& opener, std::string_view target) {
    const std::string application(split_words(target).front());
    const std::string rest(trim(target.substr(application.size())));
    const fs::path file = resolve_agent_path(rest);
    if (rest.empty() || is_there(file))
        TRY(opener.open_with(application, rest.empty() ? "" : file.string()));
    else if (!opener.open_with(std::string(target), "")) {
        if (!is_web_address(rest)) return fail(fmt::format("{} is neither a file nor a web address", rest));
        TRY(opener.open_with(application, rest));
    }
    return Opened::as_meant;
}

Result<std::string> open_target(const ProgramOpener& opener, const ToolArguments& arguments,
                                std::string_view key, const std::stop_token& stop) {
    const std::string target = arguments.trimmed(key).value_or("");
    const auto opened = [](std::string_view name, const Result<Opened>& done) -> Result<std::string> {
        if (!done) return fail(fmt::format("could not open {}: {}", name, done.error().sentence));
        if (*done == Opened::as_meant) return fmt::format("Opened {}.", name);
        return fmt::format(
            "{} is code that would run, and no document. So it was not started, but is shown as text.", name);
    };
    constexpr std::size_t most_bytes = 2048;
    if (target.empty()) return fail("nothing to open");
    if (target.size() > most_bytes || std::ranges::any_of(to_characters(target), is_control))
        return fail("the target contains control characters or is too long",
                    "- pass an exact URL, path or app name");
    if (is_on_network(target))
        return fail("network (UNC) paths are not opened automatically",
                    "- open the folder yourself or use a local path");

    const std::string lower = lower_case(target);
    if (key == "url" || lower.contains("://") || lower.starts_with("mailto:")) {
        if (!is_opened(scheme_of(target)))
            return fail(fmt::format("only http(s), file and mailto URLs can be opened (got \"{}:\").",
                                    scheme_of(target)),
                        "Pass an exact https:// URL.");
        return opened(target, opener.open(target, stop));
    }
    if (const fs::path file = resolve_agent_path(target); is_there(file))
        return opened(file.string(), opener.open(file, stop));
    if (!is_plain_name(split_words(target).front()))
        return fail(fmt::format("\"{}\" is neither an existing path nor a plain app name.", target),
                    "Pass an app name (notepad, code, chrome), an absolute path, or an https:// URL - never "
                    "a shell command.");
    return opened(target, open_application(opener, target));
}

} // namespace

void add_open_tools(ToolSet& tools, ProgramOpener opener, DesktopWindows& windows, Clock& clock) {
    const auto opening = [=, &windows, &clock](std::string_view key) {
        return [=, &windows, &clock](const ToolCallContext& context, const ToolArguments& arguments) {
            const std::string target = arguments.text(key);
            const bool shows_page =
                target.find_first_of("/:.") != target.npos || is_there(resolve_agent_path(target));
            WindowToCome window(windows, context.desktop, shows_page ? "" : target);
            const auto opened = open_target(opener, arguments, key, context.stop);
            ToolOutcome outcome = tool_outcome(opened);
            if (!opened || !reach_other_windows() || window.bring_up(context.stop, clock)) return outcome;
            outcome.data["window"] =
                "No window of it has come up within 3 seconds. Look whether it is there before you type or "
                "click, or focus_window another one.";
            outcome.still_waiting = true;
            return outcome;
        };
    };
    tools.add("open_url", opening("url"));
    tools.add("open_app", opening("target"));
}

} // namespace zizo
