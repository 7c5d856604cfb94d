#pragma once

#include "agent/run/run.h"

#include <optional>
#include <string>
#include <string_view>

// The ways in which a run ends. Each tells those who watch it, leaves the checkpoint as it has to be, and
// gives the answer.
namespace zizo {

// The model's answer in plain words. None: the run goes on, because something speaks against the answer or
// the user has just said something more.
std::optional<RunEnd> consider_answer(Run& run, const std::string& answer);

enum class LaterSteps { none, skipped };
RunEnd stopped_by_user(Run& run, LaterSteps later_steps = LaterSteps::none);

// Stopped for a reason of ours: the model still gets to say how far it came.
RunEnd wrap_up(Run& run, const std::string& reason);

// The model cannot be had any more.
RunEnd model_failed(Run& run, const Failure& failure);
RunEnd model_fell_silent(Run& run);

} // namespace zizo
