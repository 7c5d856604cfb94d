#pragma once

#include "agent/progress.h"
#include "agent/run/calls/phase_summary.h"
#include "agent/run/calls/progress_watch.h"
#include "agent/run/calls/scratch_files.h"
#include "agent/run/calls/standing.h"
#include "agent/run/drive.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The tools that the model is told of: their declarations go with every step, and seldom change.
struct OfferedTools {
    explicit OfferedTools(const Json& declarations);
    bool has(std::string_view tool) const;

    std::vector<std::string> names;
    std::string text; // the declarations as JSON
};

// A run at work, as the parts of its loop share it: drive.cpp tells it, with model_step.h, calls.h and
// ending.h.
struct Run : DriveRunInput {
    Run(const RunServices& services, DriveRunInput input);

    void tell(AgentProgress progress) const; // to whoever watches; the source is filled in
    void remark(std::string message, Remark remark = Remark::status) const;
    // What the user adds while it works; the note tells the model.
    void hear(const std::vector<std::string>& updates, std::string_view note);
    void tell_phase_summary(); // what was done since the last one
    void offer_gained_tools();
    void offer_tools_named_in(std::string_view text);
    // At the end, so that providers know the beginning of the request again.
    void offer_too(const Json& declarations);
    bool has_tool(std::string_view tool) const; // offered or not
    const Tool* find_tool(std::string_view name) const;
    void write_checkpoint(std::string_view status);
    bool is_stopped() const { return stop.stop_requested(); }

    const RunServices& services;
    const std::optional<std::string> project_folder;
    OfferedTools offered;
    ProgressWatch watch;
    PhaseCounters phase;

    std::uint64_t steps_without_screen = 0; // in a row
    std::string half_done;                  // the call that the user's stop has met, if it changes anything
    bool think_next = false;                // the next step needs more thought
    bool writes_calls = false;              // the model only writes them, as far as one knows
    bool asked_for_a_call = false;          // after it has written one, and until it calls
    std::vector<std::string> shown_calls;   // which it has written then
    bool is_cut_off = false;                // its last reply, which had more to say
    Standing standing{ledger.undone};
    ScratchFiles scratch_files;
    bool has_used_own_tool = false; // with Effect::own, which may have been all that was ordered
    int completion_checks = 0, empty_turns = 0;
    struct CheckedAnswer {
        std::string text;
        std::uint64_t tool_calls = 0; // until then
    };
    std::optional<CheckedAnswer> checked_answer;
    std::string said_on_its_way; // in place of an answer, and told with the next call
};

} // namespace zizo
