#pragma once

#include "agent/catalogue.h"
#include "agent/mandate.h"
#include "agent/outcome.h"
#include "base/json.h"
#include "base/process.h"
#include "desktop/input_turn.h"

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

struct DesktopState; // what the run knows of the desktop (desktop/desktop_state.h)

class ToolSet;
class UserSession;  // backend/user_session.h
struct CallReading; // agent/safety/call_reading.h

struct ToolCall {
    std::string name;
    Json args;
    const ToolRecord* tool = &tool_record(name);    // never null
    mutable std::shared_ptr<CallReading> reading{}; // what it does; ask agent/safety/call_reading.h

    std::string label() const; // "Reading /home/ann/a.txt"
    // What it is about, as the user's rules name it: its command, its path, its address. Empty for tools that
    // have no such thing; the tool's name for somebody else's.
    std::string subject() const;
    // The files and folders that its arguments name, as they are written.
    std::vector<std::string> paths() const;
};

// Files that have been written, and those that are going to be.
struct Edits {
    std::vector<std::filesystem::path> done, to_come;
};

// What a call may use of the run that makes it.
struct ToolCallContext {
    const std::string& run_id;
    const UserSession& user; // in whose name it asks the backend
    std::stop_token stop;    // the user's cancel, among others; obeyed within 100 ms
    DesktopState& desktop;
    // What the user has said of it, for all who work at the same; never null.
    std::shared_ptr<Mandate> mandate = std::make_shared<Mandate>();
    std::string_view task{};                   // as he gave it, with all that came along
    std::span<const std::string> user_words{}; // what he has added since it began
    ToolSet* gained = nullptr; // a tool added here is the run's from its next step on; null: it can gain none
    Edits edits{};             // by the other calls of the same reply
    // True after the user's no, until he allows this run something: whatever changes anything is asked about.
    // Null: nobody keeps it.
    bool* needs_a_yes = nullptr;
    Environment environment{};                 // for the programs that the call starts
    std::shared_ptr<CallReading> reading{};    // of the call; null: nobody has judged it
    InputTurn* turn = &InputTurn::of_nobody(); // at mouse and keyboard; never null
};

// Arguments as the model sent them. A value of the wrong type counts as absent: "30" is no number, 2.0 no
// count, and only `true` switches something on.
class ToolArguments {
public:
    explicit ToolArguments(const Json& args) : args_(args) {}

    std::string text(std::string_view key) const;                   // as it is, empty when absent
    std::optional<std::string> trimmed(std::string_view key) const; // none when blank
    bool flag(std::string_view key) const;
    std::optional<std::uint64_t> count(std::string_view key) const; // a non-negative integer
    std::uint64_t count(std::string_view key, std::uint64_t otherwise, std::uint64_t least,
                        std::uint64_t most) const;
    std::optional<std::int64_t> integer(std::string_view key) const;
    std::optional<double> number(std::string_view key) const;
    const Json* value(std::string_view key) const;
    const Json& all() const { return args_; }

private:
    const Json& args_;
};

using ToolExecutor = std::function<ToolOutcome(const ToolCallContext&, const ToolArguments&)>;

struct Tool {
    ToolRecord record;
    ToolExecutor executor;
    std::function<bool()> is_offered{};                               // none: always
    std::map<std::string, std::function<bool()>> arguments_offered{}; // likewise

    // Never throws. It is past the guard: see perform_call().
    ToolOutcome execute_tool(const ToolCallContext& context, const Json& args) const;
};

// Tools that can be carried out. A feature adds its own when the program is built; what nobody added is not
// offered to the model. One that is added again replaces the earlier.
class ToolSet {
public:
    void add(std::string_view name, ToolExecutor executor); // one of the catalogue
    void add(ToolDeclaration declaration, Effect effect, ToolExecutor executor,
             std::vector<std::filesystem::path> folders = {});
    void add(Tool tool);
    void offer_only_while(std::string_view name, std::function<bool()> holds); // asked when a run begins
    void offer_argument_only_while(std::string_view name, std::string argument, std::function<bool()> holds);

    const Tool* find(std::string_view name) const;
    bool has(std::string_view name) const { return find(name) != nullptr; }

    // For a model: those of the catalogue in its order, then the others as they were added.
    Json declarations() const;

private:
    std::list<Tool> tools_; // none moves while it is being carried out
};

// The same, with `update_plan`, which a run answers itself.
Json builtin_tool_declarations(const ToolSet& tools);

} // namespace zizo
