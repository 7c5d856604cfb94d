#pragma once

#include "base/clock.h"
#include "base/result.h"

#include <sys/types.h>

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// A failure's sentence here is the system's reason alone ("No such file or directory").
namespace zizo {

using Environment = std::map<std::string, std::string>;
Environment our_environment();

// Our children inherit no descriptor, have a session of their own and are always reaped.
struct ProcessSpec {
    std::vector<std::string> arguments =
        {};                            // the program first: a path, or a name looked up in the child's PATH
    std::filesystem::path folder = {}; // empty: ours
    Environment environment = {};      // added to ours, or to `whole_environment`
    std::optional<Environment> whole_environment = {};
    std::filesystem::path noted_in = {}; // a folder for end_abandoned_trees(), should we be killed
};

// What a stream said. The middle of a long one is left out, its head and its newest part stay.
struct BoundedOutput {
    std::string head, tail;
    std::uint64_t total_bytes = 0;
    bool truncated() const { return total_bytes > head.size() + tail.size(); }
    std::string text() const { return head + tail; }
};

struct FinishedProcess {
    enum class End { exited, timed_out, stopped, left_running };
    End end = End::exited;
    int exit_code = 0; // a death by signal is 128 and its number, never 0
    BoundedOutput output, error;
    // A process that it left behind still holds the pipe; we did not wait for it.
    bool output_held_open = false;
    bool succeeded() const { return end == End::exited && exit_code == 0; }
};

struct RunLimits {
    Milliseconds limit = 30s;    // for everything: input, output, end
    std::string_view input = {}; // written while the output is read
    std::size_t keep_head = 16 * 1024, keep_tail = 240 * 1024;
    // What the program left behind may hold its streams open for ever. They get this long after its end.
    Milliseconds output_grace = 3s, error_grace = 500ms;
    // On time-out and stop it is asked to end first, and gets so long to tidy up: git leaves its locks else.
    Milliseconds patience = Milliseconds::zero();
    // Asked now and then, and at the end, with the program's number: whether it lives on without us.
    std::function<bool(pid_t)> goes_on = {};
};

// Runs a program to its end. On time-out and stop it ends with everything that it started.
Result<FinishedProcess> run_process(const ProcessSpec& spec, const RunLimits& limits = {},
                                    std::stop_token stop = {});

// A program that we talk to while it runs. One thread may read and one write while others wait for its end or
// bring it about. What it leaves behind can go on writing to its streams, also when we are gone.
class ChildProcess {
public:
    enum class Stream {
        pipe,
        nothing,
        same_as_output,
        file,     // Streams::path, which is appended to
        terminal, // Streams::path is the child's side of one, and becomes its controlling terminal
    };
    struct Streams {
        Stream input = Stream::pipe, output = Stream::pipe, error = Stream::pipe;
        std::filesystem::path path = {};
    };
    static Result<ChildProcess> start(const ProcessSpec& spec, const Streams& streams);
    static Result<ChildProcess> start(const ProcessSpec& spec) { return start(spec, Streams{}); }

    ChildProcess(ChildProcess&&) noexcept;
    ChildProcess& operator=(ChildProcess&&) noexcept;
    ~ChildProcess(); // ends the tree if it still runs

    pid_t id() const;
    std::optional<int> exit_code() const;                                   // none while it runs
    std::optional<int> wait(Milliseconds limit, std::stop_token stop = {}); // none: still runs
    Result<> write(std::string_view bytes, Milliseconds limit, std::stop_token stop = {}); // all or a failure
    void close_input();
    // The next piece; empty at the end of the stream. Fails on time-out and stop, and can then go on.
    Result<std::string> read(Milliseconds limit, std::stop_token stop = {});
    Result<std::string> read_error(Milliseconds limit, std::stop_token stop = {});
    // With all descendants, also those with sessions of their own and those that it left behind when it
    // ended. Returns when they are dead. With patience they are asked first, and get so long to save what
    // they have.
    void end_tree(Milliseconds patience = Milliseconds::zero());
    bool listens() const; // on a port, itself or something that it has started
    void let_go();        // it lives on without us, and is still reaped

private:
    struct State;
    explicit ChildProcess(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;

    friend Result<FinishedProcess> run_process(const ProcessSpec&, const RunLimits&, std::stop_token);
};

// Starts a program that lives on without us (an editor, a browser).
Result<> start_detached(const ProcessSpec& spec);

std::optional<std::filesystem::path> find_program(std::string_view name); // in PATH
std::optional<std::filesystem::path> find_program(std::string_view name, std::string_view search_path);

} // namespace zizo
