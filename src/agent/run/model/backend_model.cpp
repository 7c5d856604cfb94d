/*
 * Sends one step of a run to the server and notes how the connection to it has fared. The step is
 * turned into a request, the request is made once and timed, and the reply or the failure goes
 * back as it came. Whether to ask again is left to the loop behind agent_step_with_retry, so each
 * further attempt comes through here anew.
 */
#include "agent/run/model/backend_model.h"

#include "backend/agent_model.h"

#include <array>

namespace zizo {

namespace {

constexpr std::uint32_t deeper_thinking = 1024;
// A model on this machine may read a long conversation for minutes, and would begin anew if it were asked
// again.
constexpr auto patience_with_this_machine = 30min;

// What this program can do, for the server, which adds its own instructions to ours.
constexpr std::array<std::string_view, 13> capabilities = {"structured_run_command",
                                                           "type_text_modes",
                                                           "checkpoint_resume",
                                                           "element_tools",
                                                           "background_jobs",
                                                           "sub_agents",
                                                           "edit_diagnostics",
                                                           "output_spill",
                                                           "guard",
                                                           "goal_mode",
                                                           "workspace_tools",
                                                           "research_model",
                                                           "batched_actions"};

AgentStepRequest request_for(const ModelStep& step, std::string_view version) {
    AgentStepRequest request{.system = std::string(step.system_instruction),
                             .contents = step.contents,
                             .tools = step.tools,
                             .profile = "desktop"};
    request.prompt_context = {{"autonomous", step.autonomous},
                              {"toolNames", step.tool_names},
                              {"capabilities", capabilities},
                              {"environment", step.environment},
                              {"clientVersion", version}};
    // A usual step sets no budget, and the request keeps its default.
    if (step.thinking == Thinking::deeper) request.thinking_budget = deeper_thinking;
    return request;
}

} // namespace

Result<Json> BackendModel::take_step(const ModelStep& step, std::stop_token stop) {
    // Taken before the request is built, so the recorded time covers that too.
    const auto start = clock_.steady_now();
    AgentStepRequest request = request_for(step, version_);
    // For a server elsewhere the request keeps its own limit.
    if (backend_.is_on_this_machine()) request.limit = patience_with_this_machine;
    auto reply = backend_agent_step(step.user, request, std::move(stop));
    if (reply) {
        const auto taken = std::chrono::duration_cast<Milliseconds>(clock_.steady_now() - start);
        connection_.record_success(backend_.base_url(), taken, text_member(*reply, "promptVersion"));
    } else if (reply.error().kind != FailureKind::stopped &&
               (reply.error().kind != FailureKind::http_status || reply.error().status >= 500)) {
        // Below 500 the server was reached and has refused, which says nothing against the
        // connection: 429 is noted neither as success nor as failure, while 503 or no answer at
        // all is a failure. A stopped request is no sign of trouble either.
        connection_.record_failure(backend_.base_url(), reply.error().sentence);
    }
    return reply;
}

} // namespace zizo
