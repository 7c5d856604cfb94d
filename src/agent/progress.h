#pragma once

#include "base/record.h"
#include "platform/events.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Why a call did not do its work: it went wrong, the user said no, or a rule of the guard did.
enum class CallFailure { failed, declined, refused };
NAMES(CallFailure, failed, declined, refused)

// `answered`: nothing was changed, so there is only the answer. `fell_short`: there is one too, but not all
// of the work is done.
enum class Ending { done, answered, fell_short, stopped, unfinished, failed };
NAMES(Ending, done, answered, fell_short, stopped, unfinished, failed)

// A "thinking" line that is not the model's.
enum class Remark {
    status,         // what the run does or waits for at the moment
    waits_for_user, // to let go of mouse and keyboard
    heard,          // it has taken up what the user told it
    wrapping_up,    // it has to stop; `subject` says why
};
NAMES(Remark, status, waits_for_user, heard, wrapping_up)

struct PlanProgress {
    std::vector<std::string> titles;
    std::uint64_t done = 0;

    FIELDS(PlanProgress, titles, done)
};

// What a stopped task has left running: a server, or a program in a window.
struct RunningJob {
    std::string job_id, name, command;

    FIELDS(RunningJob, job_id, name, command)
};

// One line of the live feed of a run: the event "agent-progress". `message` is a sentence for people and for
// peers, and may hold anything that a model wrote. Our pages learn what happened from the other fields alone.
struct AgentProgress {
    std::string source, kind, message;       // source: the run's id
    std::optional<std::string> request_id{}; // of a question that waits for agent_confirm

    std::optional<std::string> tool{};       // that is called, has answered or is asked about
    std::optional<std::string> subject{};    // all of its command, path or address
    std::optional<std::string> folder{};     // in which a command that is asked about would run
    std::optional<std::string> risk{};       // why it is asked about
    std::optional<std::string> risky_part{}; // of the subject, where that is long
    // What a question about a file would change in it: lines that begin with "+" or "-", and with "@" what is
    // to be known of those below it.
    std::optional<std::string> change{};
    std::optional<std::string> amount{}; // what a call brought: "12 lines"
    std::optional<bool> wrote{};         // it has ended, and may have changed files
    std::optional<CallFailure> failure{};
    std::optional<PlanProgress> plan{};
    std::optional<Remark> remark{};
    std::optional<std::vector<std::string>> helpers{}; // the names of the sub-agents that start now
    std::optional<Ending> end{}; // with a `subject`, the reason: then the answer has only that, and the log
    std::vector<RunningJob> still_running{}; // after a stop

    static constexpr auto fields() {
        using P = AgentProgress;
        return record(field("source", &P::source), field("kind", &P::kind), field("message", &P::message),
                      field("request_id", &P::request_id).left_out(), field("tool", &P::tool).left_out(),
                      field("subject", &P::subject).left_out(), field("folder", &P::folder).left_out(),
                      field("risk", &P::risk).left_out(), field("risky_part", &P::risky_part).left_out(),
                      field("change", &P::change).left_out(), field("amount", &P::amount).left_out(),
                      field("wrote", &P::wrote).left_out(), field("failure", &P::failure).left_out(),
                      field("plan", &P::plan).left_out(), field("remark", &P::remark).left_out(),
                      field("helpers", &P::helpers).left_out(), field("end", &P::end).left_out(),
                      field("still_running", &P::still_running).or_default().left_out());
    }
};

void emit_progress_event(Events& events, const AgentProgress& progress);
// These mask what looks like a credential first.
void emit_agent_progress(Events& events, AgentProgress progress);
void emit_remark(Events& events, std::string_view source, std::string message,
                 Remark remark = Remark::status);
std::string redact_secrets(std::string_view text);

} // namespace zizo
