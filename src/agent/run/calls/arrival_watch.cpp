#include "agent/run/calls/perform_call.h"
#include "agent/run/calls/watches.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/commands/sent_out.h"
#include "agent/safety/outside_code.h"
#include "agent/state/paths.h"
#include "base/files.h"
#include "base/text.h"
#include "desktop/desktop_state.h"
#include "platform/folders.h"

#include <sys/stat.h>

#include <limits>

namespace zizo {

namespace {

constexpr std::int64_t for_ever = std::numeric_limits<std::int64_t>::max();
const Arrival own = {.may_run = true};

// As a note of the run's may name it later.
std::string place_read_by(const ToolCallContext& context, const ToolCall& call) {
    if (const auto address = ToolArguments(call.args).trimmed("url")) return *address;
    if (call.tool->needs_windows && context.desktop.target && !context.desktop.target->title.empty())
        return context.desktop.target->title;
    return call.tool->effect == Effect::unknown ? call.name : "the web";
}

// What goes on may make files long afterwards, and only their names can tell them from the task's own.
std::vector<std::string> names_to_come(const ToolCall& call) {
    std::vector<std::string> names;
    if (!goes_on(call)) return names;
    const std::string line = call.subject();
    for (std::string_view word : split_words(line)) {
        word = word.substr(0, word.find_last_not_of(";&|)'\"") + 1);
        const fs::path file = call_folder(call) / word.substr(word.find_last_of("/=") + 1);
        if (file.has_filename() && !is_there(file)) names.push_back(file.filename());
    }
    return names;
}

// A browser saves what it downloads when the call that has opened the page has long ended.
bool uses_browser(const ToolCall& call) {
    const ToolArguments arguments(call.args);
    const std::string target = arguments.text(call.name == "open_url" ? "url" : "target");
    const bool opens = call.name == "open_url" || call.name == "open_app";
    return call.name == "delegate_to_browser" || (opens && lower_case(target).contains("http"));
}

// What was known by its name or its place may get another one now.
void know_by_number(const ToolCall& call, Origins& origins) {
    if (!origins.are_known()) return;
    const std::string line = call.subject();
    for (const std::string_view word : split_words(line)) {
        const fs::path file = path_in(call_folder(call), word);
        if (const auto known = origins.of(file); known && !known->names.empty())
            origins.arrived_as(*known, file);
    }
}

std::optional<Arrival> arrival_by(const ToolCallContext& context, const ToolCall& call) {
    Origins& origins = context.mandate->origins;
    if (call.tool->is_outside || call.tool->effect == Effect::unknown)
        return Arrival{.source = place_read_by(context, call)};
    if (runs_commands(call)) {
        know_by_number(call, origins);
        return arrival_by_command(line_of(call).runs(), origins);
    }
    const bool is_written_anew = !call.tool->rewrites.empty() && bool_member(call.args, "append") != true;
    if (!is_written_anew)
        for (const std::string& path : call.paths())
            if (auto found = origins.of(resolve_agent_path(path))) return found;
    return std::nullopt;
}

// What the call has put into other files may be sent away by a later one, under names that tell nothing.
void note_secrets(const ToolCall& call, Origins& origins, std::int64_t begin) {
    for (const auto& [file, secret] : files_made_of_secrets(line_of(call).runs(), origins)) {
        struct stat found{};
        if (::stat(file.c_str(), &found) == 0 &&
            found.st_ctim.tv_sec * 1'000'000'000 + found.st_ctim.tv_nsec >= begin)
            origins.arrived_as({.source = secret, .may_run = true}, file);
        else if (goes_on(call))
            origins.arrived({.source = secret,
                             .begin = begin,
                             .end = for_ever,
                             .names = {file.filename()},
                             .may_run = true});
    }
}

} // namespace

LookAgain watch_arrivals(const ToolCallContext& context, const ToolCall& call) {
    // What it is from may be gone when it has ended.
    return [&, begin = begin_of_arrivals(), names = names_to_come(call),
            arrival = arrival_by(context, call)](ToolOutcome&) {
        Origins& origins = context.mandate->origins;
        if (const auto downloads = uses_browser(call) ? user_folder(UserFolder::downloads) : std::nullopt)
            origins.arrived({.source = place_read_by(context, call),
                             .begin = begin,
                             .end = for_ever,
                             .names = {*downloads / ""}});
        if (arrival && !is_secret(arrival->source)) origins.note_read(arrival->source);
        if (!call.tool->rewrites.empty() || !call.tool->changes.empty()) {
            for (const std::string& path : call.paths())
                origins.arrived_as(arrival.value_or(own), resolve_agent_path(path));
            return;
        }
        const bool leaves_files = runs_commands(call) ? does_more_than_look(call)
                                                      : call.tool->is_outside && !call.tool->needs_windows;
        if (runs_commands(call) && leaves_files) note_secrets(call, origins, begin);
        if (!arrival || !leaves_files) return;
        if (!goes_on(call) || !names.empty())
            origins.arrived({.source = arrival->source,
                             .begin = begin,
                             .end = goes_on(call) ? for_ever : end_of_arrivals(),
                             .names = names,
                             .may_run = arrival->may_run});
        if (runs_commands(call))
            for (const fs::path& file : files_written_in(line_of(call).runs()))
                origins.arrived_as(own, file);
    };
}

} // namespace zizo
