/*
 * Starts programs in sessions of their own and exchanges input and output with them through pipes
 * that never block us. ChildProcess::start() plans the streams, marks the environment so that the
 * whole process tree can be found again, spawns, and opens a descriptor that becomes readable when
 * the child ends. run_process() builds on it with one poll loop over that descriptor, the pipes
 * and a stop. An exit lock shared by reaping and ending keeps a process number from being used
 * after it is free. Children that nobody waits for are reaped by a detached thread.
 */
#include "base/process.h"

#include "base/descriptor.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process_tree.h"
#include "base/waiting.h"

#include <fmt/format.h>
#include <sys/wait.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <thread>

namespace zizo {

namespace {

using TimePoint = std::chrono::steady_clock::time_point;

// The cap of a year keeps a huge limit from overflowing when it is added to the present time.
TimePoint time_after(Milliseconds limit) {
    constexpr Milliseconds longest = std::chrono::years(1);
    return std::chrono::steady_clock::now() + std::min(limit, longest);
}

// What poll() takes: rounded up, so that nobody wakes too early and waits again; in pieces when it is very
// long.
int milliseconds_until(TimePoint deadline) {
    // With 0.4 ms left this gives 1, where 0 would make the callers spin. A deadline gone by gives
    // 0, so poll() still looks once without sleeping.
    const auto left = std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now()).count();
    return std::clamp<std::int64_t>(left, 0, 1'000'000);
}

// Success when the descriptor is ready.
Result<> wait_for(int descriptor, short event, TimePoint deadline, const StopDescriptor& stopped) {
    while (true) {
        std::array<pollfd, 2> waits{{{descriptor, event, 0}, {stopped.get(), POLLIN, 0}}};
        const int timeout = milliseconds_until(deadline);
        const int ready = ::poll(waits.data(), waits.size(), timeout);
        if (ready < 0 && errno != EINTR) return system_failure();
        // A stop goes first when both descriptors are ready.
        if (ready > 0 && waits[1].revents) return fail("Stopped", FailureKind::stopped);
        // A hang-up or an error counts as ready too; the caller's next read or write finds out
        // which it is.
        if (ready > 0) return {};
        // The timeout may have been only a piece of a long wait, so the clock decides. An
        // interrupted poll() goes round again as well.
        if (ready == 0 && std::chrono::steady_clock::now() >= deadline)
            return fail(system_error_text(ETIMEDOUT), FailureKind::timed_out);
    }
}

// A whole environment takes the place of ours, and the single variables override either.
Environment environment_of(const ProcessSpec& spec) {
    Environment environment = spec.whole_environment ? *spec.whole_environment : our_environment();
    for (const auto& [name, value] : spec.environment)
        environment.insert_or_assign(name, value);
    return environment;
}

// A null-terminated list, as the system calls want it. The texts must stay.
std::vector<char*> pointers_to(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    // The cast is needed for the signature only: posix_spawn() does not change the texts.
    for (const std::string& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// What becomes of the child's descriptors, and the ends of the pipes that stay with us.
class StreamPlan {
public:
    StreamPlan() { ::posix_spawn_file_actions_init(&actions_); }
    ~StreamPlan() { ::posix_spawn_file_actions_destroy(&actions_); }
    StreamPlan(const StreamPlan&) = delete;

    // Adds what the child does for one of its stream numbers; only a pipe fills our_end. The child
    // carries the actions out in the order they were added, so same_as_output for the error stream
    // needs the output connected before it.
    Result<> connect(int number, ChildProcess::Stream stream, const fs::path& path, Descriptor& our_end) {
        using enum ChildProcess::Stream;
        const bool is_input = number == STDIN_FILENO;
        switch (stream) {
        case pipe: {
            int ends[2];
            // Without O_CLOEXEC another child started meanwhile would inherit these ends, and a
            // reader might never see the end of the stream. The copy that dup2 makes in the child
            // does not carry the flag.
            if (::pipe2(ends, O_CLOEXEC) != 0) return system_failure();
            our_end = Descriptor(ends[is_input ? 1 : 0]);
            give(number, Descriptor(ends[is_input ? 0 : 1]));
            // Only ours never waits: programs do not expect that of their streams.
            if (::fcntl(our_end.get(), F_SETFL, O_NONBLOCK) != 0) return system_failure();
            break;
        }
        case nothing:
            ::posix_spawn_file_actions_addopen(&actions_, number, "/dev/null", O_RDWR, 0);
            break;
        case same_as_output:
            ::posix_spawn_file_actions_adddup2(&actions_, STDOUT_FILENO, number);
            break;
        case file: {
            // Appending keeps what the file has, and lets output and error share one path without
            // writing over each other.
            const int flags = is_input ? O_RDONLY : O_WRONLY | O_CREAT | O_APPEND;
            ::posix_spawn_file_actions_addopen(&actions_, number, path.c_str(), flags, 0600);
            break;
        }
        case terminal:
            ::posix_spawn_file_actions_addopen(&actions_, number, path.c_str(), O_RDWR, 0);
            break;
        }
        return {};
    }

    // The descriptor is copied only when the child starts, so it must stay open until then. It
    // closes with the plan; if we kept it, our end of the pipe would never report that the last
    // writer has gone.
    void give(int number, Descriptor theirs) {
        ::posix_spawn_file_actions_adddup2(&actions_, their_ends_.emplace_back(std::move(theirs)).get(),
                                           number);
    }

    // Last: the child keeps its three streams, whatever a library of ours may have left open.
    const posix_spawn_file_actions_t* finish(const fs::path& folder) {
        ::posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1);
        // The folder changes after the streams are opened, so relative stream paths count from our
        // folder, but a relative program path counts from the new one.
        if (!folder.empty()) ::posix_spawn_file_actions_addchdir_np(&actions_, folder.c_str());
        return &actions_;
    }

private:
    posix_spawn_file_actions_t actions_;
    std::vector<Descriptor> their_ends_;
};

// The child shares our memory until it runs its program, so a start costs the same however large we are.
Result<pid_t> spawn(const ProcessSpec& spec, Environment environment, StreamPlan& streams) {
    if (spec.arguments.empty()) return system_failure(EINVAL);
    const std::string& name = spec.arguments.front();
    // The program is looked up in the PATH the child will get, and in ours only if the child has
    // none.
    const auto search_path = environment.find("PATH");
    const auto program =
        search_path == environment.end() ? find_program(name) : find_program(name, search_path->second);
    if (!program) return system_failure(ENOENT);

    std::vector<std::string> variables;
    for (const auto& [variable, value] : environment)
        variables.push_back(variable + "=" + value);

    // Ignored and blocked signals are inherited through a program start. As we ignore SIGPIPE, the
    // child gets every signal back to its default and none blocked.
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_t attributes;
    ::posix_spawnattr_init(&attributes);
    ::posix_spawnattr_setflags(&attributes,
                               POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    ::posix_spawnattr_setsigdefault(&attributes, &all);
    ::posix_spawnattr_setsigmask(&attributes, &none);

    pid_t id = 0;
    // The temporary pointer lists live until the call returns. posix_spawn() returns its error and
    // need not set errno.
    const int error = ::posix_spawn(&id, program->c_str(), streams.finish(spec.folder), &attributes,
                                    pointers_to(spec.arguments).data(), pointers_to(variables).data());
    ::posix_spawnattr_destroy(&attributes);
    if (error != 0) return system_failure(error);
    return id;
}

// Writing to a child that has ended must be a failure, not our death.
void ignore_broken_pipes() {
    // The static makes this happen once, however many threads start children.
    static const auto before = ::signal(SIGPIPE, SIG_IGN);
    (void)before;
}

// A thread that sleeps costs next to nothing, and needs no list of children that somebody has to look after.
void reap_later(pid_t id) {
    const auto reap = [id] {
        siginfo_t ignored;
        while (::waitid(P_PID, id, &ignored, WEXITED) != 0 && errno == EINTR) {
        }
    };
    // Starting a thread can fail for want of resources. The child then stays a zombie until we
    // end, which is no reason to fail its caller.
    try {
        std::thread(reap).detach();
    } catch (const std::system_error& error) {
        log("process", fmt::format("Nobody will reap process {}: {}", id, error.what()));
    }
}

// A server that a program left behind would die of its next line if nobody read it any more. So a program
// that outlives us takes our place.
void leave_a_reader(Descriptor stream) {
    // With no events asked for, poll() reports only a hang-up or an error. So 0 means that
    // somebody still holds the writing end.
    pollfd writers{stream.get(), 0, 0};
    if (!stream || ::poll(&writers, 1, 0) != 0) return; // nobody writes any more
    ::fcntl(stream.get(), F_SETFL, 0);
    StreamPlan streams;
    Descriptor no_pipe;
    streams.give(STDIN_FILENO, std::move(stream));
    for (const int number : {STDOUT_FILENO, STDERR_FILENO})
        if (!streams.connect(number, ChildProcess::Stream::nothing, {}, no_pipe)) return;
    // It copies the rest to /dev/null until the last writer closes. The stream was made blocking
    // before, as cat would take EAGAIN for a failure.
    if (const auto reader = spawn({.arguments = {"cat"}}, our_environment(), streams)) reap_later(*reader);
}

} // namespace

Environment our_environment() {
    Environment environment;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        const auto equals = text.find('=');
        // Entries without the sign are skipped, and of a name given twice the first stays.
        if (equals != std::string_view::npos)
            environment.emplace(text.substr(0, equals), text.substr(equals + 1));
    }
    return environment;
}

// Stands behind a pointer because locks cannot move, while a ChildProcess can.
struct ChildProcess::State {
    pid_t id = 0;
    std::string tree_mark;
    std::optional<TreeNote> note;
    Descriptor process; // can be read from once it has ended
    Descriptor input, output, error;
    // Keeps write() and close_input() apart, so that the descriptor is not closed in the middle of
    // a write.
    std::mutex input_lock;

    std::mutex exit_lock; // from the look whether it has ended to the note that its number is free
    std::optional<int> exit_code;
    std::atomic<bool> let_go = false;

    // Never waits. The zeroed si_pid tells a child that still runs from one that has ended. A
    // death by signal becomes 128 plus its number, so signal 9 gives 137. The code is kept, since
    // a child can be reaped only once.
    std::optional<int> reap_if_ended() {
        const std::lock_guard held(exit_lock);
        siginfo_t end{};
        if (exit_code || ::waitid(P_PID, id, &end, WEXITED | WNOHANG) != 0 || end.si_pid == 0)
            return exit_code;
        exit_code = end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status;
        return exit_code;
    }

    // Returns as soon as there is anything, at most 64 KiB, and waits only while the pipe is
    // empty. An empty text means the end of the stream, or that there is no pipe.
    Result<std::string> read(Descriptor& stream, Milliseconds limit, std::stop_token stop) {
        if (!stream) return std::string();
        const TimePoint deadline = time_after(limit);
        std::string piece;
        ssize_t count = 0;
        // The string must not be given a negative length, so a failure is passed on through count.
        const auto read_into = [&](char* place, std::size_t size) {
            count = ::read(stream.get(), place, size);
            return std::max<ssize_t>(count, 0);
        };
        while (true) {
            piece.resize_and_overwrite(64 * 1024, read_into);
            if (count >= 0) return piece;
            if (errno == EAGAIN)
                TRY(wait_for(stream.get(), POLLIN, deadline, StopDescriptor(stop)));
            else if (errno != EINTR)
                return system_failure();
        }
    }
};

ChildProcess::ChildProcess(std::unique_ptr<State> state) : state_(std::move(state)) {}
ChildProcess::ChildProcess(ChildProcess&&) noexcept = default;
// The swap hands our old child to the other object, whose destructor then deals with it.
ChildProcess& ChildProcess::operator=(ChildProcess&& other) noexcept {
    std::swap(state_, other.state_);
    return *this;
}

// A child still running and not let go is ended with its whole tree. If it has ended by itself,
// its descendants are left alone, and those that still write get a reader. An object that was
// moved from has no state and does nothing.
ChildProcess::~ChildProcess() {
    if (!state_) return;
    if (!state_->let_go && !state_->reap_if_ended()) end_tree();
    leave_a_reader(std::move(state_->output));
    leave_a_reader(std::move(state_->error));
}

Result<ChildProcess> ChildProcess::start(const ProcessSpec& spec, const Streams& streams) {
    ignore_broken_pipes();
    auto state = std::make_unique<State>();
    StreamPlan plan;
    // Output comes before error, as same_as_output copies what standard output is by then.
    TRY(plan.connect(STDIN_FILENO, streams.input, streams.path, state->input));
    TRY(plan.connect(STDOUT_FILENO, streams.output, streams.path, state->output));
    TRY(plan.connect(STDERR_FILENO, streams.error, streams.path, state->error));

    state->tree_mark = new_tree_mark();
    Environment environment = environment_of(spec);
    environment.insert_or_assign(tree_variable, state->tree_mark);
    if (!spec.noted_in.empty()) state->note.emplace(spec.noted_in, state->tree_mark);
    state->id = TRY(spawn(spec, std::move(environment), plan));
    if (state->note) state->note->name_root(state->id);
    state->process = Descriptor(::pidfd_open(state->id, 0));
    // Saved at once, before other calls can change errno. The object is made before the check so
    // that, on a failure, its destructor ends the child that is already running.
    const int error = errno;
    ChildProcess child(std::move(state));
    if (!child.state_->process) return system_failure(error);
    return child;
}

pid_t ChildProcess::id() const { return state_->id; }
std::optional<int> ChildProcess::exit_code() const { return state_->reap_if_ended(); }

std::optional<int> ChildProcess::wait(Milliseconds limit, std::stop_token stop) {
    const StopDescriptor stopped(std::move(stop));
    // Whatever ended the wait, the process itself knows best.
    [[maybe_unused]] const auto ended = wait_for(state_->process.get(), POLLIN, time_after(limit), stopped);
    return state_->reap_if_ended();
}

// Holds the input lock to the end, so texts of several threads do not mix. On a failure or timeout
// a part may already have gone out.
Result<> ChildProcess::write(std::string_view bytes, Milliseconds limit, std::stop_token stop) {
    const std::lock_guard held(state_->input_lock);
    if (!state_->input) return system_failure(EPIPE);
    const TimePoint deadline = time_after(limit);
    const StopDescriptor stopped(std::move(stop));
    while (!bytes.empty()) {
        const auto count = ::write(state_->input.get(), bytes.data(), bytes.size());
        if (count >= 0)
            bytes.remove_prefix(count);
        else if (errno == EAGAIN)
            TRY(wait_for(state_->input.get(), POLLOUT, deadline, stopped));
        else if (errno != EINTR)
            return system_failure();
    }
    return {};
}

// Waits for a write() under way, which may take as long as that write's limit.
void ChildProcess::close_input() {
    const std::lock_guard held(state_->input_lock);
    state_->input.close();
}

Result<std::string> ChildProcess::read(Milliseconds limit, std::stop_token stop) {
    return state_->read(state_->output, limit, std::move(stop));
}

Result<std::string> ChildProcess::read_error(Milliseconds limit, std::stop_token stop) {
    return state_->read(state_->error, limit, std::move(stop));
}

// With patience, the tree is first asked to end and given that long; what is left is then ended
// without asking. Without patience the first step falls away.
void ChildProcess::end_tree(Milliseconds patience) {
    if (patience > Milliseconds::zero()) {
        std::unique_lock held(state_->exit_lock);
        // Once reaped, the number may belong to a stranger, so 0 is passed and only the mark
        // identifies the tree.
        const auto asked = ask_process_tree_to_end(state_->exit_code ? 0 : state_->id, state_->tree_mark);
        // The wait goes on without the lock, so that exit_code() and others need not wait for it.
        held.unlock();
        wait_for_ends(asked, time_after(patience));
    }
    {
        // While it is not reaped its number stays its own.
        const std::lock_guard held(state_->exit_lock);
        end_process_tree(state_->exit_code ? 0 : state_->id, state_->tree_mark);
    }
    constexpr auto last_threads_gone = 1s;
    // The optional is tested, not its value, so an exit code of 0 counts as ended. A child that
    // takes longer goes to a reaping thread.
    if (!wait(last_threads_gone)) let_go();
}

bool ChildProcess::listens() const {
    const std::lock_guard held(state_->exit_lock);
    return process_tree_listens(state_->exit_code ? 0 : state_->id, state_->tree_mark);
}

// Gives the child up without ending it: the note goes, and the destructor will leave the tree
// alone. The exchange sees to it that at most one reaping thread is started.
void ChildProcess::let_go() {
    {
        const std::lock_guard held(state_->exit_lock);
        state_->note.reset();
    }
    if (state_->reap_if_ended() || state_->let_go.exchange(true)) return;
    reap_later(state_->id);
}

namespace {

// The newest bytes are kept in a buffer that may grow to twice their number, so that it is seldom moved.
class BoundedStream {
public:
    BoundedStream(Descriptor& stream, const RunLimits& limits)
        : stream_(stream), keep_head_(limits.keep_head), keep_tail_(limits.keep_tail) {}

    int get() const { return stream_.get(); }
    bool ended() const { return !stream_; }

    void read_piece(std::string& buffer) {
        const auto count = ::read(stream_.get(), buffer.data(), buffer.size());
        if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
        // The end of the stream and a real failure are treated alike: nothing more will come.
        if (count <= 0) return stream_.close();

        std::string_view piece(buffer.data(), count);
        said_.total_bytes += piece.size();
        // With 10 bytes for the head and 4 for the tail, a first piece of 25 puts 10 in the head
        // and 15 in the tail. As 15 is more than twice 4, only the last 4 stay. The total still
        // says 25.
        const auto for_head = std::min(keep_head_ - said_.head.size(), piece.size());
        said_.head += piece.substr(0, for_head);
        said_.tail += piece.substr(for_head);
        if (said_.tail.size() > 2 * keep_tail_) drop_old();
    }

    BoundedOutput take() {
        // The tail may still hold up to twice what was asked for.
        drop_old();
        return std::move(said_);
    }

private:
    void drop_old() {
        if (said_.tail.size() > keep_tail_) said_.tail.erase(0, said_.tail.size() - keep_tail_);
    }

    // Refers to the child's own descriptor, so a stream closed here is closed for the ChildProcess
    // too.
    Descriptor& stream_;
    std::size_t keep_head_, keep_tail_;
    BoundedOutput said_;
};

// Carries input and output between us and a running program.
struct Exchange {
    int process;
    const StopDescriptor& stopped;
    Descriptor& input;
    std::string_view input_left;
    BoundedStream output, error;
    bool has_ended = false, was_stopped = false;
    std::string buffer = std::string(64 * 1024, '\0');

    // False when the deadline or a stop came first.
    template<class Condition>
    bool carry_on_until(Condition reached, TimePoint deadline) {
        while (!reached()) {
            if (was_stopped || std::chrono::steady_clock::now() >= deadline) return false;
            carry_on(deadline);
        }
        return true;
    }

    void carry_on(TimePoint deadline) {
        // Closing tells the program that its input is complete; many would wait for more
        // otherwise.
        if (input && input_left.empty()) input.close();
        // poll() skips a negative descriptor. An ended process stays readable for good and would
        // turn the loop into a busy one.
        std::array<pollfd, 5> waits{{{has_ended ? -1 : process, POLLIN, 0},
                                     {stopped.get(), POLLIN, 0},
                                     {input.get(), POLLOUT, 0},
                                     {output.get(), POLLIN, 0},
                                     {error.get(), POLLIN, 0}}};
        if (::poll(waits.data(), waits.size(), milliseconds_until(deadline)) <= 0) return;
        if (waits[0].revents) has_ended = true;
        if (waits[1].revents) was_stopped = true;
        if (waits[2].revents) write_piece();
        // A hang-up leads here as well, so what is still in the pipe is read before its end is
        // seen.
        if (waits[3].revents) output.read_piece(buffer);
        if (waits[4].revents) error.read_piece(buffer);
    }

    void write_piece() {
        const auto count = ::write(input.get(), input_left.data(), input_left.size());
        if (count >= 0)
            input_left.remove_prefix(count);
        else if (errno != EAGAIN && errno != EINTR)
            input.close(); // it does not want to hear the rest
    }
};

} // namespace

Result<FinishedProcess> run_process(const ProcessSpec& spec, const RunLimits& limits, std::stop_token stop) {
    using enum ChildProcess::Stream;
    // A stop that came before the start means that no program is run at all.
    if (stop.stop_requested()) return FinishedProcess{.end = FinishedProcess::End::stopped};
    const TimePoint deadline = time_after(limits.limit);
    ChildProcess child = TRY(ChildProcess::start(spec, {limits.input.empty() ? nothing : pipe, pipe, pipe}));
    ChildProcess::State& state = *child.state_;
    const StopDescriptor stopped(std::move(stop));
    Exchange exchange{state.process.get(),  stopped, state.input, limits.input, {state.output, limits},
                      {state.error, limits}};

    constexpr Milliseconds between_looks = 500ms;
    bool is_over = false, is_left = false;
    while (!exchange.has_ended && !is_over && !is_left) {
        // Without goes_on there is nothing to ask in between, so one wait lasts until the
        // deadline. With it the wait is cut every half second.
        exchange.carry_on_until([&] { return exchange.has_ended; },
                                limits.goes_on ? std::min(deadline, time_after(between_looks)) : deadline);
        is_over = exchange.was_stopped || std::chrono::steady_clock::now() >= deadline;
        // A true answer means that the program is to be left running, and this wins even if the
        // deadline has passed in the same round.
        is_left = !exchange.has_ended && limits.goes_on && limits.goes_on(child.id());
    }
    FinishedProcess finished;
    if (exchange.has_ended) {
        // The code must be there: the process descriptor has reported the end, and nobody else
        // reaps this child.
        finished.exit_code = child.exit_code().value();
    } else if (is_left) {
        finished.end = FinishedProcess::End::left_running;
        child.let_go();
    } else {
        finished.end = exchange.was_stopped ? FinishedProcess::End::stopped : FinishedProcess::End::timed_out;
        child.end_tree(limits.patience);
    }
    // Descendants may still read from the same pipe; they get the end of input now.
    state.input.close();
    // Both are read all the while, so only an end of the output leaves the other one something to wait for.
    if (!is_left &&
        exchange.carry_on_until([&] { return exchange.output.ended(); }, time_after(limits.output_grace)))
        exchange.carry_on_until([&] { return exchange.error.ended(); }, time_after(limits.error_grace));
    // True when somebody, such as a server started in the background, still held the output after
    // the grace time.
    finished.output_held_open = !is_left && !exchange.output.ended() && !exchange.was_stopped;
    finished.output = exchange.output.take();
    finished.error = exchange.error.take();
    return finished;
}

// The child gets no mark, no note and no pipes, so nothing here can find or end it later; it is
// only reaped.
Result<> start_detached(const ProcessSpec& spec) {
    using enum ChildProcess::Stream;
    StreamPlan streams;
    Descriptor no_pipe;
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        TRY(streams.connect(number, nothing, {}, no_pipe));
    reap_later(TRY(spawn(spec, environment_of(spec), streams)));
    return {};
}

std::optional<fs::path> find_program(std::string_view name) {
    const char* search_path = ::getenv("PATH");
    return find_program(name, search_path ? search_path : "/usr/local/bin:/usr/bin:/bin");
}

std::optional<fs::path> find_program(std::string_view name, std::string_view search_path) {
    if (name.empty()) return std::nullopt;
    // A name with a slash is taken as it stands, without a look whether it exists.
    if (name.find('/') != std::string_view::npos) return fs::path(name);
    // The comparison includes the size, so an empty last entry is looked at too; like other
    // relative ones, it is passed over.
    for (std::size_t begin = 0; begin <= search_path.size();) {
        const auto end = std::min(search_path.find(':', begin), search_path.size());
        const fs::path program = fs::path(search_path.substr(begin, end - begin)) / name;
        // Given so that a folder we may not look into counts as a miss and does not throw.
        std::error_code missing;
        // An empty or relative entry would run whatever lies in the folder at hand.
        if (program.is_absolute() && fs::is_regular_file(program, missing) &&
            ::access(program.c_str(), X_OK) == 0)
            return program;
        begin = end + 1;
    }
    return std::nullopt;
}

} // namespace zizo
