#pragma once

#include "base/clock.h"
#include "base/result.h"

#include <sys/types.h>

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Our children inherit no descriptor, have a session of their own and are always reaped.
struct ProcessSpec {
    std::vector<std::string> arguments;             // the program first: a path, or a name looked up in PATH
    std::filesystem::path folder;                   // empty: ours
    std::map<std::string, std::string> environment; // added to ours, or to `whole_environment`
    std::optional<std::map<std::string, std::string>> whole_environment;
};

// What a stream said. The middle of a long one is left out, its head and its newest part stay.
struct BoundedOutput {
    std::string head, tail;
    std::uint64_t total_bytes = 0;
    bool truncated() const { return total_bytes > head.size() + tail.size(); }
    std::string text() const; // head and tail
};

struct FinishedProcess {
    enum class End { exited, timed_out, stopped };
    End end = End::exited;
    int exit_code = 0; // a death by signal is 128 and its number, never 0
    BoundedOutput output, error;
    bool output_held_open = false; // a process that it left behind still holds the pipe; we did not wait for it
    bool succeeded() const { return end == End::exited && exit_code == 0; }
};

struct RunLimits {
    Milliseconds limit = 30s; // for everything: input, output, end
    std::string_view input;   // written while the output is read
    std::size_t keep_head = 16 * 1024, keep_tail = 240 * 1024;
};

// Runs a program to its end. On time-out and stop it ends with everything that it started.
Result<FinishedProcess> run_process(const ProcessSpec& spec, const RunLimits& limits = {}, std::stop_token stop = {});

// A program that we talk to while it runs.
class ChildProcess {
public:
    enum class Stream { pipe, nothing, same_as_output };
    struct Streams {
        Stream input = Stream::pipe, output = Stream::pipe, error = Stream::pipe;
    };
    static Result<ChildProcess> start(const ProcessSpec& spec, Streams streams);
    static Result<ChildProcess> start(const ProcessSpec& spec) { return start(spec, Streams{}); }

    ChildProcess(ChildProcess&&) noexcept;
    ChildProcess& operator=(ChildProcess&&) noexcept;
    ~ChildProcess(); // ends the tree if it still runs

    pid_t id() const;
    std::optional<int> exit_code() const;                             // none while it runs
    std::optional<int> wait(Milliseconds limit, std::stop_token stop); // none: still runs
    Result<> write(std::string_view bytes, Milliseconds limit, std::stop_token stop = {}); // all or a failure
    void close_input();
    // The next piece; empty at the end of the stream. Fails on time-out and stop, and can then go on.
    Result<std::string> read(Milliseconds limit, std::stop_token stop = {});
    Result<std::string> read_error(Milliseconds limit, std::stop_token stop = {});
    void end_tree(); // with all descendants, also those with sessions of their own; returns when it is dead
    void let_go();   // it lives on without us, and is still reaped

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State>);
    std::shared_ptr<State> state_;
};

// Starts a program that lives on without us (an editor, a browser).
Result<> start_detached(const ProcessSpec& spec);

std::optional<std::filesystem::path> find_program(std::string_view name); // in PATH
const std::map<std::string, std::string>& login_environment();           // of the user's login shell, read once

} // namespace zizo
