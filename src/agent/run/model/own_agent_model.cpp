/*
 * Runs the steps of the main window on the user's own model, and passes the others on to the usual
 * one. For its own steps it makes sure that the model is running, drops pictures and the section
 * about the screen, shortens the tools and trims the messages until they fit the context window.
 * If that fails it tries once more with a shorter instruction and few tools, and then reports a
 * 413, which makes the run shorten its history. The fitted tools are kept between steps under a
 * lock, as steps may come from several threads.
 */
#include "agent/run/model/own_agent_model.h"

#include "agent/catalogue.h"
#include "agent/progress.h"
#include "base/text.h"
#include "models/context_window.h"

#include <fmt/format.h>

#include <ranges>

namespace zizo {

namespace {

constexpr std::string_view own_model_note =
    "RUNNING ON THE USER'S OWN MODEL: you are a text-only model. You cannot see screenshots, so do not try "
    "to click by coordinates; use the text tools (read_app_content, get_screen_context, find_elements, "
    "click_element, set_value, list_windows) and commands instead. Call tools through the tool-calling "
    "interface - one concrete step at a time - and keep going until the task is verifiably done.";

// For the second attempt. They are picked from the tools already fitted, so one that was dropped
// there doesn't come back.
constexpr std::string_view minimal_tools[] = {
    "run_command",     "read_file",  "write_file", "edit_file", "list_directory", "find_files",
    "search_in_files", "web_search", "web_fetch",  "open_app",  "open_url",       "mcp_search"};

// Zero means that a size is not known: the configured one leads, then the one of the server, then
// 16384.
std::size_t context_window(const ResearchConfig& config) {
    return config.context_tokens ? config.context_tokens : config.server_ctx ? config.server_ctx : 16384;
}

// ---- Tools

std::string name_of(const Json& tool) { return tool["function"]["name"]; }

// The record is looked up only for built-in names; tools from elsewhere count as not needed by
// every task.
bool is_core_tool(const std::string& name) {
    return name == "mcp_search" || (is_built_in_tool(name) && tool_record(name).offered_for.empty());
}

// With shorter descriptions, and then without the last of those that not every task needs.
Json tools_within(const Json& declarations, std::size_t most_bytes) {
    Json tools;
    // The longest lengths for a tool's description and for that of a parameter. The first pair
    // that fits is taken, so texts are cut no more than they must be.
    for (const auto& [description, parameter] : {std::pair{170, 70}, {100, 40}, {70, 25}}) {
        tools = openai_tool_decls(declarations, std::size_t(description), std::size_t(parameter));
        if (write_json(tools).size() <= most_bytes) return tools;
    }
    std::size_t size = write_json(tools).size();
    // From the end, so erasing doesn't move the tools still to be looked at. Core tools stay even
    // if the list is then still too large.
    for (std::size_t at = tools.size(); size > most_bytes && at-- > 0;) {
        if (is_core_tool(name_of(tools[at]))) continue;
        // One more for the comma. The size is counted down rather than writing the whole list
        // again for each tool.
        size -= write_json(tools[at]).size() + 1;
        tools.erase(at);
    }
    return tools;
}

Json minimal_among(const Json& tools) {
    Json minimal = Json::array();
    for (const Json& tool : tools)
        if (is_one_of(name_of(tool), minimal_tools)) minimal.push_back(tool);
    return minimal;
}

// ---- Messages

// That section is about screenshots and coordinates.
std::string without_ui_automation(std::string_view instruction) {
    // Without the first heading `begin` is npos, so the second search finds nothing either and the
    // instruction stays whole. The cut ends before the SAFETY heading, which is kept.
    const std::size_t begin = instruction.find("\nUI AUTOMATION\n"),
                      end = instruction.find("\nSAFETY\n", begin);
    if (end == std::string_view::npos) return std::string(instruction);
    return std::string(instruction.substr(0, begin)).append(instruction.substr(end));
}

// Pictures are most of the text, and the model is only told that they were there.
Result<Json> without_pictures(std::span<const std::string_view> contents) {
    // A picture has to be a piece of its own, since the whole piece is replaced. The empty object
    // in its place keeps the joined text valid JSON.
    std::string text;
    for (const std::string_view piece : contents)
        text += piece.starts_with(R"({"inlineData":)") ? R"({"inlineData":{}})" : piece;
    return parse_json(text);
}

// Nothing comes back if the messages can't be trimmed to 85 percent of the window, with the tools
// counted in: for 16384 tokens that is 13926.
std::optional<MyAiRequest> request_within(std::size_t window, std::string_view system, const Json& history,
                                          const ModelStep& step, Json tools) {
    // The note is added after any shortening of the instruction, so the second attempt can't cut
    // it off.
    auto messages = gemini_to_openai_messages(fmt::format("{}\n\n{}", system, own_model_note), history);
    if (!trim_to_context_window(messages, write_json(tools).size() / characters_of_a_token, window * 85 / 100,
                                step.said_by_user, step.earlier_answers))
        return std::nullopt;
    return MyAiRequest{.messages = std::move(messages), .max_tokens = 4096, .tools = std::move(tools)};
}

// As a refusal for its size, so that the run compacts its conversation and tries once more.
std::unexpected<Failure> too_small(std::size_t window) {
    return std::unexpected(Failure{
        fmt::format(
            "Agent step failed (413): even a minimal prompt does not fit your model's {}k context window. "
            "In Settings -> My AI model raise \"Memory of the conversation\" (32k+), then Stop and Start "
            "the model - or switch the model chip in the composer to Gemini to carry on right now.",
            window / 1024),
        FailureKind::http_status, 413});
}

// A stop and a refusal pass unchanged. One that was declined keeps its kind, by which
// is_worth_asking_again knows it, and gets the longer sentence; all else becomes unreachable,
// which may be tried again.
template<class T>
Result<T> as_connection_problem(Result<T> result) {
    if (result || result.error().kind == FailureKind::stopped || result.error().kind == FailureKind::refused)
        return result;
    return fail("Connection problem with your model: " + result.error().sentence,
                result.error().kind == FailureKind::declined ? FailureKind::declined
                                                             : FailureKind::unreachable);
}

// Which the model is to read next.
bool has_cut_new_results(const std::vector<Json>& messages) {
    // From the end back to the model's last turn: results before that turn were there for an
    // earlier step. The text looked for has to match the mark that trimming leaves.
    for (const Json& each : messages | std::views::reverse) {
        if (text_member(each, "role") == "assistant") return false;
        if (text_member(each, "role") == "tool" &&
            text_member(each, "content").value_or("").contains("...[trimmed to fit"))
            return true;
    }
    return false;
}

} // namespace

Result<Json> OwnAgentModel::take_step(const ModelStep& step, std::stop_token stop) {
    return uses_my_ai_model(step.run_id) ? my_ai_agent_step(step, std::move(stop))
                                         : usual_.take_step(step, std::move(stop));
}

bool OwnAgentModel::is_worth_asking_again(const ModelStep& step, const Failure& failure) const {
    if (!uses_my_ai_model(step.run_id)) return usual_.is_worth_asking_again(step, failure);
    // Another attempt would start again what the user has just cancelled.
    return failure.kind != FailureKind::refused && failure.kind != FailureKind::declined;
}

// The choice is read from the configuration at each call, so a change takes effect with the next
// step of a run already going.
bool OwnAgentModel::uses_my_ai_model(std::string_view run_id) const {
    return (run_id.starts_with("main:") || run_id.starts_with("sub:main-")) &&
           own_.config().chat_uses_own_model();
}

Result<Json> OwnAgentModel::my_ai_agent_step(const ModelStep& step, std::stop_token stop) {
    const auto tell = [&](std::string line) { emit_remark(events_, step.run_id, std::move(line)); };
    // First of all, as the window that everything below is fitted to comes from the configuration
    // this returns.
    const ResearchConfig config = TRY(as_connection_problem(own_.my_ai_ensure_running(tell, stop)));

    const std::size_t window = context_window(config);
    const std::string system = without_ui_automation(step.system_instruction);
    const Json history = TRY(without_pictures(step.contents));
    auto request = request_within(window, system, history, step, fitted_tools(step.tools, window));
    if (!request) {
        // A quarter of the window, but at least 1500 tokens, turned into characters: 4096 tokens
        // for a window of 16384, and 1500 rather than 1024 for one of 4096.
        const std::size_t shortest = characters_of_a_token * std::max<std::size_t>(window / 4, 1500);
        request = request_within(window, first_characters(system, shortest), history, step,
                                 minimal_among(fitted_tools(step.tools, window)));
    }
    if (!request) return too_small(window);
    request->thinking = config.thinking;

    // Has to be read before the request is moved away below.
    const bool is_cut = has_cut_new_results(request->messages);
    Json turn =
        agent_turn(TRY(as_connection_problem(own_.ask(config, std::move(*request), std::move(stop)))));
    // The run's take_step reads this and forgets which files the model knows, since it has seen
    // some results only in part.
    turn["cutResults"] = is_cut;
    turn["promptVersion"] = "my-ai";
    turn["modelUsed"] = my_ai_model_label(config);
    return turn;
}

Json OwnAgentModel::fitted_tools(std::string_view declarations, std::size_t window) {
    // Held while fitting too, so two threads can't mix the declarations of one with the tools of
    // the other. The caller gets a copy.
    const std::lock_guard held(lock_);
    if (declarations != last_declarations_ || window != last_window_) {
        last_declarations_ = declarations;
        last_window_ = window;
        last_fitted_ = tools_within(parse_json(declarations).value_or(Json()), window * 35 / 100);
    }
    return last_fitted_;
}

} // namespace zizo
