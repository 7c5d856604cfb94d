#pragma once

#include "agent/state/checkpoint.h"
#include "agent/state/ledger.h"
#include "agent/state/registries.h"

#include <optional>
#include <string>
#include <string_view>

namespace zizo {

struct RunServices;
struct TaskPlace;

// A run that goes on where an interrupted one stopped.
struct ResumedRun {
    std::string task; // of the interrupted run, with what the user has added
    RunLedger ledger;
    std::shared_ptr<Mandate> mandate;
    std::string note; // for the model
};

// When the user asks for the same again soon after, or says something like "continue". A button means it for
// as long as there is a record. None: the task is a new one.
enum class AskedBy { words, button };
std::optional<ResumedRun> resume_run(const RunServices& services, const TaskPlace& place,
                                     std::string_view task, AskedBy asked_by);
bool can_resume(const Checkpoints& checkpoints, std::string_view run_id, std::string_view user);

// What a new task takes over from those before it in the same conversation: what the user has refused, where
// their files are from, and, if the last one was stopped or interrupted, its record: "Mach weiter" can be
// said in any words.
void go_on_from_earlier_tasks(const RunServices& services, const TaskPlace& place, RunLedger& ledger,
                              Mandate& mandate);

} // namespace zizo
