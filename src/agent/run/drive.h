#pragma once

#include "agent/mandate.h"
#include "agent/run/prompt/conversation.h"
#include "agent/run/run_services.h"
#include "agent/state/ledger.h"
#include "desktop/desktop_state.h"

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What the model is told with every step.
struct RunPromptContext {
    std::string system_instruction; // base_system_instruction(), agent/run/prompt/instructions.h
    std::string environment;        // environment_block(), ibid.
    Json tools = Json::array();     // their declarations
    bool autonomous = true;
};

struct DriveRunInput {
    std::string id;
    UserSession user; // whose run it is
    std::string task;
    Conversation history;
    std::vector<std::string> earlier_answers{}; // that its first turn tells, the newest first
    RunPromptContext prompt;
    ToolSet own_tools{}; // beside those that all runs have; they are offered without being in `prompt`
    RunLedger ledger{};
    std::shared_ptr<Mandate> mandate = std::make_shared<Mandate>();
    bool needs_a_yes = false; // see tool.h
    DesktopState desktop{};
    std::stop_token stop; // ends the run: what register_active_run() gave, and whatever else ends it
};

struct RunEnd {
    enum class Kind {
        done,       // the model's final answer
        cancelled,  // on request
        incomplete, // a limit was reached, or the model was lost; the run can be continued
        failed,     // before anything was done
    };
    Kind kind;
    std::string text; // for the user
    // Why it is no success all the same. This is the one verdict on a run: all who have asked for one go by
    // it.
    std::optional<std::string> shortfall{};
    std::string mandate{}; // its id
    RunLedger ledger{};    // what was done
    RunWindows windows{};  // and where

    bool is_success() const { return kind == Kind::done && !shortfall; }
};
std::string_view name_of(RunEnd::Kind kind); // as its record keeps it

// Carries a prepared run from its first step to its end, in the calling thread. Sub-agents come here
// directly, everybody else through run_agent_task() (agent/run/entry.h).
RunEnd drive_run(const RunServices& services, DriveRunInput input);

} // namespace zizo
