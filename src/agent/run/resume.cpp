#include "agent/run/resume.h"

#include "agent/run/prompt/phrases.h"
#include "agent/run/run_services.h"
#include "agent/state/known_files.h"
#include "agent/state/past_tasks.h"
#include "agent/state/project.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <limits>

namespace zizo {

namespace {

constexpr std::string_view wishes_to_continue[] = {
    "continue",        "resume",         "keep going",      "carry on",  "go on",
    "proceed",         "finish it",      "finish the task", "finish up", "pick up where you left off",
    "continue please", "please continue"};

// The next user finds the same places, also after another start of the program.
std::optional<RunCheckpoint> unfinished_run(const Checkpoints& checkpoints, std::string_view run_id,
                                            std::string_view user) {
    constexpr std::string_view unfinished[] = {"incomplete", "cancelled", "running"};
    auto checkpoint = checkpoints.read_run_ledger(run_id);
    if (!checkpoint || !is_one_of(checkpoint->status, unfinished)) return std::nullopt;
    const bool is_his = checkpoint->user.empty() || checkpoint->user == user;
    return is_his ? std::move(checkpoint) : std::nullopt;
}

// After a while the same words mean something new.
bool is_fresh(const RunCheckpoint& checkpoint, const Clock& clock) {
    constexpr Milliseconds at_most = 30min;
    return clock.unix_milliseconds() - std::int64_t(checkpoint.updated_at_ms) <= at_most.count();
}

// "and", "but" or a comma begin what is added. After anything else the phrase was the beginning of a new
// task: "Go on Amazon and find a desk lamp".
bool begins_an_addition(std::string_view rest) {
    constexpr std::string_view joints[] = {"and", "but"};
    const auto words = split_words(rest);
    return rest.starts_with(',') || (!words.empty() && is_one_of(lower_case(words.front()), joints));
}

// What the user says beyond wishing to continue, maybe nothing. None: it is another task.
std::optional<std::string_view> addition(std::string_view words) {
    for (const std::string_view wish : wishes_to_continue) {
        if (!equal_ignoring_ascii_case(words.substr(0, wish.size()), wish)) continue;
        const std::string_view rest = words.substr(wish.size());
        if (text_match_key(rest) == " ") return "";
        const bool ends_the_word = rest.starts_with(' ') || rest.starts_with(',');
        if (ends_the_word && begins_an_addition(trim_start(rest)))
            return trim(rest.substr(rest.find_first_not_of(" ,")));
    }
    return std::nullopt;
}

// What the user has downloaded himself is a stranger's as well. A task of the same conversation knows it.
void know_downloads(Origins& origins) {
    const auto downloads = user_folder(UserFolder::downloads);
    if (!downloads || origins.are_known()) return;
    origins.arrived({.source = to_valid_utf8(downloads->string()),
                     .end = std::numeric_limits<std::int64_t>::max(),
                     .names = {*downloads / ""}});
}

// The program may have been started anew since, and older checkpoints don't name it.
std::shared_ptr<Mandate> mandate_of(const RunCheckpoint& checkpoint, RunRegistries& runs) {
    if (checkpoint.mandate.empty()) return std::make_shared<Mandate>();
    if (auto mandate = runs.take_mandate(checkpoint.mandate)) return mandate;
    return std::make_shared<Mandate>(checkpoint.mandate, checkpoint.answers, checkpoint.origins);
}

// As far as it has come: of one that the end of the program has cut off its checkpoint knows that.
std::optional<PastTask> last_task(const RunServices& services, const TaskPlace& place) {
    auto tasks = services.past_tasks.at(place);
    if (tasks.empty()) return std::nullopt;
    PastTask last = std::move(tasks.front());
    if (last.status != "running") return last;
    auto checkpoint = services.checkpoints.read_run_ledger(last.source);
    if (!checkpoint || checkpoint->mandate != last.id) return last;
    last.ledger = std::move(checkpoint->ledger);
    last.answers = std::move(checkpoint->answers);
    last.origins = std::move(checkpoint->origins);
    return last;
}

std::string record_of_interrupted(const PastTask& task) {
    constexpr std::size_t longest = 8000;
    return shorten_middle(
        fmt::format(
            "[THE TASK BEFORE THIS ONE IN THE SAME CHAT WAS {} BEFORE ITS END - for information. If the "
            "user wants to go on with it, look what there is already, and redo nothing that is done.]\n"
            "{}\n\n{}",
            task.status == "cancelled" ? "STOPPED BY THE USER" : "INTERRUPTED",
            strip_project_folder_tag(task.task), record_with_earlier_task(task.ledger.resumed())),
        longest);
}

} // namespace

bool can_resume(const Checkpoints& checkpoints, std::string_view run_id, std::string_view user) {
    return unfinished_run(checkpoints, run_id, user).has_value();
}

std::optional<ResumedRun> resume_run(const RunServices& services, const TaskPlace& place,
                                     std::string_view task, AskedBy asked_by) {
    const auto checkpoint = unfinished_run(services.checkpoints, place.source, place.user);
    if (!checkpoint) return std::nullopt;
    if (asked_by == AskedBy::words && !is_fresh(*checkpoint, services.clock)) return std::nullopt;
    const bool asks_for_the_same =
        asked_by == AskedBy::button || text_match_key(task) == text_match_key(checkpoint->task);
    const auto added = asks_for_the_same ? "" : addition(trim(strip_project_folder_tag(task)));
    if (!added) return std::nullopt;

    ResumedRun resumed{
        checkpoint->task, checkpoint->ledger.resumed(), mandate_of(*checkpoint, services.runs), {}};
    const std::string more = added->empty() ? "" : fmt::format("\n\n[Added when resuming] {}", *added);
    if (!resumed.task.ends_with(more)) resumed.task += more; // it may have been tried before
    resumed.note =
        fmt::format("\n\n[RESUMING] An earlier attempt at this task was interrupted after {} steps. Its "
                    "record is below. The screen and files may have changed since: re-observe first "
                    "(capture_screen / read_file / list_directory), then continue from where it left off - "
                    "do not redo steps that are already complete.\n\n{}",
                    checkpoint->ledger.steps, record_with_earlier_task(resumed.ledger));
    know_downloads(resumed.mandate->origins);
    return resumed;
}

void go_on_from_earlier_tasks(const RunServices& services, const TaskPlace& place, RunLedger& ledger,
                              Mandate& mandate) {
    if (const auto cut_off = services.checkpoints.read_run_ledger(place.source))
        services.past_tasks.came_back(cut_off->mandate);
    if (auto last = last_task(services, place)) {
        const bool is_at_work = last->source != place.source && services.runs.is_active(last->source);
        if (last->status != "done" && !is_at_work) ledger.earlier_task = record_of_interrupted(*last);
        services.known_files.go_on_from(last->id, mandate.id);
        if (last->status == "done") std::erase_if(last->answers, &UserAnswer::is_to_words);
        mandate.go_on_from(std::move(last->answers));
        mandate.origins.go_on_from(std::move(last->origins));
    }
    know_downloads(mandate.origins);
}

} // namespace zizo
