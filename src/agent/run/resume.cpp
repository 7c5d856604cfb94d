#include "agent/run/resume.h"

#include "agent/run/prompt/phrases.h"
#include "agent/state/project.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr std::string_view wishes_to_continue[] = {
    "continue",        "resume",         "keep going",      "carry on",  "go on",
    "proceed",         "finish it",      "finish the task", "finish up", "pick up where you left off",
    "continue please", "please continue"};

bool can_be_resumed(const RunCheckpoint& checkpoint, const Clock& clock) {
    constexpr Milliseconds at_most = 30min;
    constexpr std::string_view unfinished[] = {"incomplete", "cancelled", "running"};
    const auto age = clock.unix_milliseconds() - static_cast<std::int64_t>(checkpoint.updated_at_ms);
    return age <= at_most.count() && is_one_of(checkpoint.status, unfinished);
}

// What the user says beyond wishing to continue, maybe nothing. None: it is another task.
std::optional<std::string_view> addition(std::string_view words) {
    for (const std::string_view wish : wishes_to_continue) {
        if (!words.starts_with(wish)) continue;
        const std::string_view rest = words.substr(wish.size());
        if (rest.empty() || rest.starts_with(' ')) return trim(rest);
    }
    return std::nullopt;
}

} // namespace

std::optional<ResumedRun> resume_run(const Checkpoints& checkpoints, std::string_view run_id,
                                     std::string_view task, const Clock& clock) {
    const auto checkpoint = checkpoints.read_run_ledger(run_id);
    if (!checkpoint || !can_be_resumed(*checkpoint, clock)) return std::nullopt;
    const bool asks_for_the_same = text_match_key(task) == text_match_key(checkpoint->task);
    const std::string key = text_match_key(strip_project_folder_tag(task));
    const auto added = asks_for_the_same ? std::string_view() : addition(trim(key));
    if (!added) return std::nullopt;

    ResumedRun resumed{checkpoint->task, checkpoint->ledger.resumed(), {}};
    const std::string more = added->empty() ? "" : fmt::format("\n\n[Added when resuming] {}", *added);
    if (!resumed.task.ends_with(more)) resumed.task += more; // it may have been tried before
    resumed.note =
        fmt::format("\n\n[RESUMING] An earlier attempt at this task was interrupted after {} steps. Its "
                    "record is below. The screen and files may have changed since: re-observe first "
                    "(capture_screen / read_file / list_directory), then continue from where it left off - "
                    "do not redo steps that are already complete.\n\n{}",
                    checkpoint->ledger.steps, ledger_progress_summary(resumed.ledger, 30));
    return resumed;
}

} // namespace zizo
