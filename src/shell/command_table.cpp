/*
 * Takes a page's call by command name, reads its JSON arguments and sees that one answer goes
 * back. Rows are stored first; a call then finds its row, is wrapped in a shared PendingCall, does
 * whatever belongs to the moment of arrival, and is handed to the thread or queue the row names.
 * There Arguments reads the parameters in order and stops at the first bad one. Queued closures
 * share the PendingCall, so one destroyed unrun still answers from its destructor. A PendingCall
 * refers to its row's command, so the table has to outlive the calls it started.
 */
#include "shell/command_table.h"

#include "base/log.h"

#include <fmt/format.h>

#include <exception>
#include <stdexcept>
#include <utility>

namespace zizo {

namespace command_row {

// "... [with T = zizo::WindowPrefs; ...]" is "WindowPrefs".
std::string without_namespace(std::string_view pretty_function) {
    constexpr std::string_view before = "T = ";
    pretty_function.remove_prefix(pretty_function.find(before) + before.size());
    pretty_function = pretty_function.substr(0, pretty_function.find_first_of(";]"));
    // A type outside any namespace has no colon: rfind gives npos, npos + 1 wraps to 0, and the
    // whole name is kept.
    return std::string(pretty_function.substr(pretty_function.rfind(':') + 1));
}

// Arguments::take indexes the keys by position without a bounds check, so the counts have to
// agree; a mismatch throws.
void check_keys(std::string_view command, std::size_t keys, std::size_t parameters) {
    if (keys != parameters)
        throw std::logic_error(fmt::format("{} has {} keys for {} parameters", command, keys, parameters));
}

} // namespace command_row

Arguments::Arguments(const Command& command, const CallingWindow& window, std::string_view text,
                     std::stop_token stop)
    : command_(command), window_(window), stop_(std::move(stop)), given_(Json::object()) {
    // given_ stays an empty object here, so required keys are refused as missing and optional ones
    // pass.
    if (command.parameters.empty() || text.empty()) return;
    auto given = parse_json(text);
    if (given && given->is_object())
        given_ = std::move(*given);
    else
        refusal_ = fail(fmt::format("The arguments of {} are no JSON object.", command.name)).error();
}

// Leaves next_ alone, so a window or stop token among the parameters does not shift the keys.
bool Arguments::take(CallingWindow& window) {
    window = window_;
    return !refusal_;
}

bool Arguments::take(std::stop_token& stop) {
    stop = stop_;
    return !refusal_;
}

bool Arguments::take(json_records::ReadFunction read, void* value) {
    if (refusal_) return false;
    const std::string_view parameter = command_.parameters[next_++];
    // For "radius?: number" end is 6, the key is "radius", and the '?' at 6 lets it be absent,
    // with value left untouched. For "from: string" end is 4, and the ':' there makes it required.
    const std::size_t end = parameter.find_first_of("?:");
    const std::string_view key = parameter.substr(0, end);
    const Json* given = member(given_, key);
    if (!given) return parameter[end] == '?' || refuse(key, "it is missing");
    const auto done = json_records::read_whole(*given, read, value);
    return done || refuse(key, done.error().sentence);
}

bool Arguments::refuse(std::string_view key, std::string_view reason) {
    if (reason.ends_with('.')) reason.remove_suffix(1);
    refusal_ = fail(fmt::format("The argument \"{}\" of {} cannot be used: {}.", key, command_.name, reason))
                   .error();
    return false;
}

namespace {

// The sentence alone, but where a page may offer another way.
std::string for_page(const Failure& failure) {
    if (failure.kind != FailureKind::refused) return write_json(failure.sentence);
    return write_json(Json{{"message", failure.sentence}, {"kind", "refused"}});
}

} // namespace

// A call on its way. It is answered once, also when its function throws, or is dropped because the program
// ends.
class PendingCall {
public:
    PendingCall(const Command& command, Invocation invocation)
        : command_(command), window_{std::move(invocation.window)},
          arguments_(std::move(invocation.arguments)), answer_(std::move(invocation.answer)) {}
    PendingCall(const PendingCall&) = delete;
    PendingCall& operator=(const PendingCall&) = delete;
    ~PendingCall() {
        if (answer_) answer(fail("Zuze Vuvurar is closing."));
    }

    void arrive() {
        if (!command_.begin_at_once) return;
        guard([&] {
            // The empty stop token never asks to stop; the real one reaches rest_ in run().
            Arguments arguments(command_, window_, arguments_, {});
            rest_ = command_.begin_at_once(arguments);
        });
    }

    // Needs a command with at least one parameter. Calls whose text does not parse get an empty
    // string and so share one queue per feature.
    std::string first_argument() const {
        const std::string_view parameter = command_.parameters.front();
        const Json given = parse_json(arguments_).value_or(Json());
        return text_member(given, parameter.substr(0, parameter.find(':'))).value_or("");
    }

    void run(std::stop_token stop) {
        if (!answer_) return;
        guard([&] {
            if (rest_) return answer(rest_(std::move(stop)));
            Arguments arguments(command_, window_, arguments_, std::move(stop));
            answer(command_.run(arguments));
        });
    }

private:
    void answer(const Result<std::string>& result) {
        // Emptied before the callback runs: should that throw, guard() and the destructor find
        // nothing left to answer.
        auto answer = std::exchange(answer_, nullptr);
        if (result)
            answer(true, *result);
        else
            answer(false, for_page(result.error()));
    }

    template<class Step>
    void guard(Step step) {
        try {
            return step();
        } catch (const std::exception& error) {
            log("commands", fmt::format("{} failed: {}", command_.name, error.what()));
        } catch (...) {
            log("commands", fmt::format("{} failed with an unknown exception", command_.name));
        }
        // Reached only after a catch, since a step that succeeds has returned.
        if (answer_) answer(fail("Something went wrong inside Zuze Vuvurar."));
    }

    const Command& command_;
    CallingWindow window_;
    std::string arguments_;
    decltype(Invocation::answer) answer_;
    Later<std::string> rest_;
};

CommandTable::CommandTable(Workers& workers, std::function<void(std::function<void()>)> on_window_thread)
    : workers_(workers), on_window_thread_(std::move(on_window_thread)) {}

void CommandTable::add(std::string_view feature, std::vector<Command> commands) {
    auto& queue = queues_[std::string(feature)];
    if (!queue) queue = std::make_unique<WorkQueue>(workers_);
    for (Command& command : commands) {
        std::string name = command.name;
        if (!rows_.emplace(name, Row{std::move(command), std::string(feature), queue.get()}).second)
            throw std::logic_error(name + " stands in the table twice");
    }
}

std::vector<const Command*> CommandTable::commands() const {
    std::vector<const Command*> commands;
    for (const auto& [name, row] : rows_)
        commands.push_back(&row.command);
    return commands;
}

void CommandTable::invoke(Invocation invocation) const {
    const auto found = rows_.find(invocation.command);
    if (found == rows_.end()) {
        const std::string sentence = fmt::format("There is no command \"{}\".", invocation.command);
        return invocation.answer(false, write_json(sentence));
    }
    const Row& row = found->second;
    const auto call = std::make_shared<PendingCall>(row.command, std::move(invocation));
    // Done before any queueing, so what it takes reflects the moment of the call even when run()
    // waits behind others.
    call->arrive();

    switch (row.command.runs) {
    case Runs::at_once:
        return call->run({});
    case Runs::on_the_window:
        return on_window_thread_([call] { call->run({}); });
    case Runs::in_order:
        row.queue->add([call](std::stop_token stop) { call->run(std::move(stop)); });
        return;
    case Runs::in_order_of_first:
        // A queue is built only for a new key: feature "terminal" with first argument "7" gives
        // "terminal 7". The map is changed without a lock, so invoke() has to stay in the window
        // thread.
        queues_of_first_.try_emplace(row.feature + " " + call->first_argument(), workers_)
            .first->second.add([call](std::stop_token stop) { call->run(std::move(stop)); });
        return;
    case Runs::on_workers:
        workers_.run([call](std::stop_token stop) { call->run(std::move(stop)); });
        return;
    }
}

} // namespace zizo
