#pragma once

#include "base/json.h"
#include "base/json_text.h"
#include "base/result.h"
#include "base/workers.h"
#include "shell/shell.h"

#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// How a page's call becomes a call of a plain function. One row a command:
//
//     table.add("files", {
//         command("fs_rename", Runs::in_order, {"from", "to"}, files, &Files::rename),
//         command("fs_home_dir", Runs::at_once, {}, [&] { return files.home(); }),
//     });
//
// The keys name the function's parameters in their order. Reading the arguments, and refusing bad ones,
// follows from the parameter types: texts, numbers, booleans, Json, records, lists and optionals of them. The
// function returns a value, nothing, a Result of either, or a Later.
namespace zizo {

// Where a command runs.
enum class Runs {
    // In the window thread, as it arrives: reads or marks memory under a short lock, nothing more.
    at_once,
    // In the window thread too, when the changes of our windows asked for before it are carried out.
    on_the_window,
    // One after the other with the other commands of its feature.
    in_order,
    // The same, but only with those that have the same first argument, such as a terminal's id.
    in_order_of_first,
    // Everything that waits: a thread of its own.
    on_workers,
};

// Parameters of these two types are no keys of the arguments: the first is the window whose page called, the
// second stops when the program ends.
struct CallingWindow {
    std::string label;
};

// What a command returns, this or a function like it, when part of it belongs to the moment of the call: the
// command runs as the call arrives (and takes what the call depends on), what it returns runs where the row
// says.
template<class T>
using Later = std::move_only_function<Result<T>(std::stop_token)>;

class Arguments; // of one call

struct Command {
    std::string name;
    Runs runs = Runs::at_once;
    std::vector<std::string> parameters; // as the pages' types write them: "radius?: number"

    // One of the two. They give the answer as JSON text.
    std::function<Result<std::string>(Arguments&)> run;          // where the row says
    std::function<Later<std::string>(Arguments&)> begin_at_once; // what it returns runs where the row says
};

using Keys = std::initializer_list<std::string_view>;

template<class Function>
Command command(std::string_view name, Runs runs, Keys keys, Function function);
template<class Object, class Function> // a member function, or a plain one that takes the object first
Command command(std::string_view name, Runs runs, Keys keys, Object& object, Function function);

class CommandTable {
public:
    CommandTable(Workers& workers, std::function<void(std::function<void()>)> on_window_thread);

    // Before the first call. The commands of one feature that run `in_order` wait for each other.
    void add(std::string_view feature, std::vector<Command> commands);
    std::vector<const Command*> commands() const; // by name

    // From the window thread. The call is answered exactly once, whatever the function does.
    void invoke(Invocation invocation) const;

private:
    struct Row {
        Command command;
        std::string feature;
        WorkQueue* queue;
    };
    Workers& workers_;
    std::function<void(std::function<void()>)> on_window_thread_;
    std::map<std::string, std::unique_ptr<WorkQueue>, std::less<>> queues_; // by feature
    mutable std::map<std::string, WorkQueue> queues_of_first_;              // by feature and argument
    std::map<std::string, Row, std::less<>> rows_;
};

} // namespace zizo

#include "shell/command_table.inl"
