/*
 * Puts one question to the user's own model and returns the answer as JSON data for the agent. A
 * call checks the prompt and the user's permission, has the model started if needed, asks it, and
 * turns the answer into an outcome. The configuration that the start returns is used for the
 * request and for the label in the outcome. Progress lines of the start go to the run's events.
 */
#include "agent/tools/research_model.h"

#include "agent/progress.h"
#include "agent/tools/output_spill.h"
#include "base/text.h"

#include <fmt/format.h>

#include <cmath>

namespace zizo {

namespace {

MyAiRequest request_of(const std::string& prompt, const ToolArguments& arguments,
                       const ResearchConfig& config) {
    // The type is checked here because text() and flag() give "" and false for a wrong type, which
    // would override the user's configuration instead of falling back to it.
    const Json *system = arguments.value("system"), *thinking = arguments.value("thinking");
    const ChatMsg question[] = {{"user", prompt}};
    // max_tokens is 4096 when absent and is held between 64 and 16384, so 100'000 asks for 16384.
    return {.messages = research_chat_messages(
                question, system && system->is_string() ? arguments.text("system") : config.system_prompt),
            .thinking = thinking && thinking->is_boolean() ? arguments.flag("thinking") : config.thinking,
            .max_tokens = std::uint32_t(arguments.count("max_tokens", 4096, 64, 16384))};
}

ToolOutcome outcome_of(const MyAiChatResult& answer, const ResearchConfig& config) {
    // A blank answer is reported as an error with advice, so that the agent does not take silence
    // for a finding.
    if (is_blank(answer.text))
        return tool_error(
            "The model returned an empty answer (it may have spent its whole token budget thinking).",
            "Retry with thinking=false or a larger max_tokens.");
    const auto& tokens = answer.completion_tokens;
    // The text carries only the time and tokens; the answer is in the data, cut at 12'000
    // characters with the whole in a file. Seconds are rounded to one decimal: 3.14 becomes 3.1.
    ToolOutcome outcome{
        .text = fmt::format("answered in {:.1f}s{}", answer.seconds,
                            tokens ? fmt::format(" ({} tokens)", *tokens) : ""),
        .data = {{"answer", spill_large_output("mymodel", answer.text, 12'000)},
                 {"model", my_ai_model_label(config)},
                 {"seconds", std::round(answer.seconds * 10) / 10},
                 {"tokens", to_json_value(tokens)},
                 {"reasoning_chars", answer.reasoning_characters},
                 {"note", "This is the user's own self-hosted model. Treat its answer as input to check "
                          "against real sources and tools, not as ground truth."}}};
    if (answer.is_cut_off)
        outcome.data["cut_off"] =
            "The answer ends where its token budget did. A larger max_tokens gives more.";
    return outcome;
}

ToolOutcome ask_research_model(OwnModel& model, Events& events, const ToolCallContext& context,
                               const ToolArguments& arguments) {
    const auto prompt = arguments.trimmed("prompt");
    if (!prompt)
        return tool_error(
            "prompt is required: the full, self-contained question (the model sees nothing else from this "
            "conversation).");
    // Read anew at each call, before anything is started, so a permission withdrawn after the tool
    // was offered still counts.
    if (!model.config().agent_tool)
        return tool_error(
            "The user has not allowed the agent to use My AI model (Settings -> My AI model -> Let "
            "Zizo's agent use it).");
    const auto tell = [&](std::string line) { emit_remark(events, context.run_id, std::move(line)); };
    const auto config = model.my_ai_ensure_running(tell, context.stop);
    if (!config) return tool_error(config.error());
    const auto answer = model.ask(*config, request_of(*prompt, arguments, *config), context.stop);
    return answer ? outcome_of(*answer, *config) : tool_error(answer.error().sentence);
}

} // namespace

void add_research_model_tool(ToolSet& tools, OwnModel& model, Events& events) {
    // std::ref matters: bind_front would otherwise store copies. The model and the events must
    // therefore outlive the ToolSet.
    tools.add("ask_research_model", std::bind_front(ask_research_model, std::ref(model), std::ref(events)));
    tools.offer_only_while("ask_research_model", [&] { return model.config().offers_agent_tool(); });
}

} // namespace zizo
