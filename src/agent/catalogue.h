#pragma once

#include "base/json.h"
#include "base/record.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// All that is known about a tool, but for how it is carried out. catalogue.json has the records of our own.
namespace zizo {

// What a model is told of a tool.
struct ToolDeclaration {
    std::string name, description;
    Json parameters; // a JSON Schema

    FIELDS(ToolDeclaration, name, description, parameters)
};

// What a call can do to the user's PC. The guard goes by this: read-only mode lets `none` and `own` pass, and
// approve mode asks from `files` on.
enum class Effect {
    none,      // it looks
    own,       // it changes what is the agent's own, such as notes and jobs, or speaks to the user
    hand_over, // it gives something to the clipboard or the browser
    desktop,   // it uses mouse, keys or windows, which one run has at a time
    files,
    process, // it starts or feeds a program that runs on
    command, // whatever its command line does, which may be nothing
    unknown, // somebody else's tool may do anything
};
NAMES(Effect, none, own, hand_over, desktop, files, process, command, unknown)

// In the line that sums up a phase of a run.
enum class CountedAs { editing, exploring, searching, commands, other };
NAMES(CountedAs, editing, exploring, searching, commands, other)

enum class SubAgents { none, workers, all };
NAMES(SubAgents, none, workers, all)

struct ToolRecord {
    ToolDeclaration declaration;
    Effect effect = Effect::unknown;

    // For the feed: "Reading {path}". An argument may be cut ("{query:60}"), be an ":integer", a ":number" or
    // the ":count" of a list, and have a text in its absence ("{path|a file}"). Empty: the tool's name.
    std::string label{};
    std::vector<std::string> subject{}; // the arguments that the user's rules and an approval are about
    std::vector<std::string> paths{};   // the arguments that name files or folders of this machine
    // Of these, whose file gets a whole new text from the model, whose file is changed or replaced in another
    // way, and whose is deleted.
    std::vector<std::string> rewrites{}, changes{}, deletes{};
    std::string ending{};                         // that its file has, whatever the path says: ".docx"
    std::vector<std::filesystem::path> folders{}; // of a tool server, whose relative paths lie there
    bool is_outside = false;  // what it brings are strangers' words or files: a page, a mail
    bool always_asks = false; // the user sees what it would do first, whatever he has set

    bool does_work = false;      // a run without any such call has done nothing
    bool brings_data = false;    // a new result is progress
    bool repeats = false;        // it is meant to be called again and again
    bool keeps_gist = false;     // the run remembers what it brought when the result has grown old
    bool needs_windows = false;  // of other programs, which not every session lets us have
    bool changes_window = false; // another window may be in front afterwards
    bool points = false;         // at a place in the last screenshot
    std::optional<std::uint32_t>
        settle_ms{}; // a screenshot follows it; the screen has so long to come to rest

    CountedAs counted_as = CountedAs::other;
    SubAgents sub_agents = SubAgents::none; // which of them are offered it
    std::vector<std::string> offered_for{}; // words of a task that probably needs it; none: every task
    std::map<std::string, std::vector<std::string>>
        aliases{};                     // what models call an argument; the first there counts
    std::optional<std::string> hint{}; // for the model, when it fails

    static constexpr auto fields() {
        return record(FOR_EACH(FIELD_OF_ITS_NAME, ToolRecord, declaration, effect),
                      FOR_EACH(FIELD_OR_DEFAULT, ToolRecord, label, subject, paths, rewrites, changes,
                               deletes, ending, is_outside, always_asks, does_work, brings_data, repeats,
                               keeps_gist, needs_windows, changes_window, points, settle_ms, counted_as,
                               sub_agents, offered_for, aliases, hint));
    }
};

std::span<const ToolRecord> built_in_tools(); // in the order in which a model is told of them
bool is_built_in_tool(std::string_view name);
// For any other name, a record of which nothing is known, and which therefore may do anything.
const ToolRecord& tool_record(std::string_view name);

} // namespace zizo
