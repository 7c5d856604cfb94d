#include "agent/run/calls/arrival_watch.h"

#include "agent/run/calls/perform_call.h"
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

} // namespace

ArrivalWatch::ArrivalWatch(const ToolCallContext& context, const ToolCall& call)
    : context_(context), call_(call), goes_on_(goes_on(call)),
      names_(goes_on_ ? names_to_come(call) : std::vector<std::string>()), arrival_(arrival()) {}

std::optional<Arrival> ArrivalWatch::arrival() const {
    const Origins& origins = context_.mandate->origins;
    if (call_.tool->is_outside || call_.tool->effect == Effect::unknown)
        return Arrival{.source = place_read_by(context_, call_)};
    if (runs_commands(call_)) {
        know_by_number();
        return arrival_by_command(line_of(call_).runs(), origins);
    }
    const bool is_written_anew = !call_.tool->rewrites.empty() && bool_member(call_.args, "append") != true;
    if (!is_written_anew)
        for (const std::string& path : call_.paths())
            if (auto found = origins.of(resolve_agent_path(path))) return found;
    return std::nullopt;
}

// What was known by its name or its place may get another one now.
void ArrivalWatch::know_by_number() const {
    Origins& origins = context_.mandate->origins;
    if (!origins.are_known()) return;
    const std::string line = call_.subject();
    for (const std::string_view word : split_words(line)) {
        const fs::path file = path_in(call_folder(call_), word);
        if (const auto known = origins.of(file); known && !known->names.empty())
            origins.arrived_as(*known, file);
    }
}

void ArrivalWatch::call_ended() const {
    Origins& origins = context_.mandate->origins;
    if (uses_browser(call_))
        if (const auto downloads = user_folder(UserFolder::downloads))
            origins.arrived({.source = place_read_by(context_, call_),
                             .begin = begin_,
                             .end = std::numeric_limits<std::int64_t>::max(),
                             .names = {*downloads / ""}});
    if (arrival_ && !is_secret(arrival_->source)) origins.has_read(arrival_->source);
    if (!call_.tool->rewrites.empty() || !call_.tool->changes.empty()) return note_files(call_.paths());
    const bool leaves_files = runs_commands(call_) ? does_more_than_look(call_)
                                                   : call_.tool->is_outside && !call_.tool->needs_windows;
    if (runs_commands(call_) && leaves_files) note_secrets();
    if (!arrival_ || !leaves_files) return;
    Arrival arrival = *arrival_;
    arrival.begin = begin_;
    arrival.end = goes_on_ ? std::numeric_limits<std::int64_t>::max() : end_of_arrivals();
    arrival.number = 0;
    arrival.names = names_;
    if (!goes_on_ || !names_.empty()) origins.arrived(std::move(arrival));
    if (runs_commands(call_))
        for (const fs::path& file : files_written_in(line_of(call_).runs()))
            origins.arrived_as(own, file);
}

// What the call has put into other files may be sent away by a later one, under names that tell nothing.
void ArrivalWatch::note_secrets() const {
    Origins& origins = context_.mandate->origins;
    for (const auto& [file, secret] : files_made_of_secrets(line_of(call_).runs(), origins)) {
        Arrival made{.source = secret, .may_run = true};
        struct stat found {};
        if (::stat(file.c_str(), &found) == 0 &&
            found.st_ctim.tv_sec * 1'000'000'000 + found.st_ctim.tv_nsec >= begin_) {
            origins.arrived_as(std::move(made), file);
        } else if (goes_on_) {
            made.begin = begin_;
            made.end = std::numeric_limits<std::int64_t>::max();
            made.names = {file.filename()};
            origins.arrived(std::move(made));
        }
    }
}

// Of a file that came from outside and was changed, or of the task's own making.
void ArrivalWatch::note_files(const std::vector<std::string>& written) const {
    Origins& origins = context_.mandate->origins;
    if (!arrival_ && !origins.are_known()) return;
    for (const std::string& path : written)
        origins.arrived_as(arrival_.value_or(own), resolve_agent_path(path));
}

} // namespace zizo
