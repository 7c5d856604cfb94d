/*
 * Asks the model one question in a single agent step and joins the text parts of the reply into
 * one string.
 */
#include "meeting/model_question.h"

#include "backend/agent_model.h"
#include "base/text.h"

namespace zizo {

Result<std::string> ask_in_one_step(const UserSession& user, const ModelQuestion& question,
                                    std::stop_token stop) {
    const std::string contents = write_json(question.contents());
    const AgentStepRequest request{
        .system = question.system, .contents = {contents}, .thinking_budget = question.thinking_budget};
    const Json reply = TRY(backend_agent_step(user, request, std::move(stop)));
    std::string text;
    for (const Json& part : list_member(reply, "parts"))
        if (bool_member(part, "thought") != true) text += text_member(part, "text").value_or("");
    return std::string(trim(text));
}

} // namespace zizo
