#pragma once

#include "base/json.h"
#include "base/result.h"
#include "base/workers.h"
#include "shell/shell.h"

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Where a command runs.
enum class Runs {
    at_once,       // in the window thread, as it arrives: reads or marks memory under a short lock, nothing more
    on_the_window, // changes our own windows
    in_order,      // one after the other with the other commands of its feature
    on_workers,    // everything that waits: a thread of its own
};

// A parameter of this type gets the label of the window whose page called; it is no key of the arguments.
struct CallingWindow {
    std::string label;
};

// What a command returns when part of it belongs to the moment of the call: the outer function runs as the call arrives
// (and takes what the call depends on), the inner one where the row says.
template<class T>
using Later = std::move_only_function<Result<T>(std::stop_token)>;

struct Command {
    std::string name;
    Runs runs;
    std::string feature;                                        // whose order `in_order` keeps
    std::vector<std::pair<std::string, std::string>> parameters; // key and type, as the pages' types name it
    std::function<Later<std::string>(const CallingWindow&, std::string_view arguments)> prepare;
};

// One row: `command("fs_rename", Runs::in_order, {"from", "to"}, [&](std::string from, std::string to) { ... })`.
// The function takes its arguments by type and returns a value, nothing, a Result of either, or a Later. Reading the
// arguments, and refusing bad ones, follows from the parameter types.
template<class Function>
Command command(std::string_view name, Runs runs, std::initializer_list<std::string_view> keys, Function function);

class CommandTable {
public:
    CommandTable(std::vector<Command> commands, Workers& workers, std::function<void(std::function<void()>)> on_window);
    void invoke(Invocation invocation);
    const std::vector<Command>& commands() const;

private:
    struct Table;
    std::shared_ptr<Table> table_;
};

} // namespace zizo
