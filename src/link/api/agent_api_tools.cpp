/*
 * Turns a "tools/call" into work for the browser or the desktop and wraps the outcome as MCP
 * content. The browser tools go through the bridge's delegations, where a task can be waited for,
 * or left running and collected, steered or cancelled by its id. A desktop task runs to its end
 * within the call, under a time limit. Browser and desktop tasks are started under a source name
 * of their own, by which a stop finds what belongs to that call.
 */
#include "link/api/agent_api_tools.h"

#include "base/embedded_file.h"
#include "base/waiting.h"
#include "link/zizo_files.h"

#include <fmt/format.h>

#include <thread>

EMBED_FILE(agent_api_tools, "link/api/agent_api_tools.json")

namespace zizo {

namespace {

// Bounds a desktop task, and also the longest wait that a browser task may ask for.
constexpr std::chrono::seconds longest_task = 900s;

constexpr char preamble[] =
    "[This task came from another AI agent through the Zizo Agent API. Do it completely and reply with the "
    "result: values found, paths written, command output.]\n\n";

// Reading a page is an ordinary browser task with a ready-made instruction. The address itself is
// not in this text: the same arguments go along to browser_task, which takes its options from
// them.
std::string reading_instruction(const ToolArguments& arguments) {
    const auto question = arguments.trimmed("question");
    return fmt::format(
        "READ ONLY - do not click, type or submit anything. {} Return the page title, its URL, the main text "
        "(cleaned, no menus) and the important links and form fields.{}",
        arguments.trimmed("url") ? "Open the given URL and read it." : "Read the page in the active tab.",
        question ? " Focus on: " + *question : "");
}

std::string still_running(const std::string& id, std::string_view next) {
    return write_json({{"task_id", id}, {"status", "running"}, {"next", next}});
}

} // namespace

Json agent_api_tools_list(bool allow_desktop) {
    Json tools = Json::array();
    // The parsed list is declared in the loop's head so that it outlives the walk over its
    // elements.
    for (const Json all = parse_json(agent_api_tools()).value(); const Json& tool : all)
        if (allow_desktop || text_member(tool, "name") != "desktop_task") tools.push_back(tool);
    return tools;
}

Json AgentApiTools::agent_api_tools_call(bool allow_desktop, const Json& params, std::stop_token client_left,
                                         std::stop_token stop) {
    const Json* given = member(params, "arguments");
    // Missing arguments become an empty object, so that the tool itself names what it lacks.
    const Json arguments = given ? *given : Json::object();
    const auto text = call(text_member(params, "name").value_or(""), ToolArguments(arguments), allow_desktop,
                           std::move(client_left), std::move(stop));
    // A failure travels as text with isError set, not as a JSON-RPC error, so the calling agent
    // can read the reason as it reads a result.
    const Json content = {{"type", "text"}, {"text", text ? *text : text.error().sentence}};
    return {{"content", Json::array({content})}, {"isError", !text}};
}

Result<std::string> AgentApiTools::call(std::string_view tool, const ToolArguments& arguments,
                                        bool allow_desktop, std::stop_token client_left,
                                        std::stop_token stop) {
    const std::string id = arguments.trimmed("task_id").value_or("");
    if (tool == "zizo_status") return zizo_status(allow_desktop);
    if (tool == "browser_task") return browser_task(arguments.trimmed("instruction"), arguments, stop);
    if (tool == "browser_read_page") return browser_task(reading_instruction(arguments), arguments, stop);
    // Of all the tools only this one heeds a client that has left, because handing over a result
    // uses it up. The others get just the stop.
    if (tool == "browser_task_result")
        return browser_task_result(id, arguments, AnyStop(std::move(client_left), std::move(stop)).token());
    if (tool == "browser_task_steer") return browser_task_steer(id, arguments);
    if (tool == "browser_task_cancel") {
        bridge_.delegations.bridge_cancel_browser_task(id);
        return "Asked the browser to stop that task.";
    }
    if (tool != "desktop_task") return fail(fmt::format("unknown tool: {}", tool));
    // Leaving the tool out of the list does not keep a client from naming it, so the permission is
    // checked here again.
    if (!allow_desktop)
        return fail(
            "desktop_task is switched off. The user can allow it in Zuze Vuvurar: Settings -> Agent API.");
    return desktop_task(arguments, stop);
}

std::string AgentApiTools::zizo_status(bool allow_desktop) const {
    const BridgeSnapshot now = bridge_.connections.bridge_snapshot();
    return write_json(
        {{"browser_extension_connected", now.connected},
         {"browser_extension_linked", now.linked},
         {"linked_browsers", now.linked_browsers},
         {"browser_tasks_running", bridge_.delegations.tasks_running()},
         {"desktop_task_allowed", allow_desktop},
         {"hint", now.linked      ? "Ready."
                  : now.connected ? "Sign in to the extension with the same account as Zuze Vuvurar."
                                  : "Open Chrome/Edge with the Vere Dedovaz extension signed in."}});
}

Result<std::string> AgentApiTools::browser_task(const std::optional<std::string>& instruction,
                                                const ToolArguments& arguments, std::stop_token stop) {
    if (!instruction) return fail("browser_task needs an 'instruction'.");
    Delegations& delegations = bridge_.delegations;
    // A new name for this call, such as "api:1", so that cancelling by it does not touch the tasks
    // of other calls.
    const std::string source = next_source();
    const std::string id =
        TRY(delegations.tool_delegate_to_browser(source, *instruction, delegation_options(arguments), stop));
    // The caller gets the id at once and has to fetch the result with browser_task_result.
    if (arguments.flag("background"))
        return still_running(id, "browser_task_result to collect it, browser_task_steer to add instructions");

    const std::chrono::seconds limit(arguments.count("timeout_seconds", 240, 10, longest_task.count()));
    const auto text = delegations.tool_check_browser_task(id, limit, stop);
    // The stop ends the wait, and the task has to be cancelled separately. If just the time limit
    // has passed, nothing is cancelled here.
    if (stop.stop_requested()) delegations.cancel_tasks_of(source);
    return text;
}

Result<std::string> AgentApiTools::browser_task_result(const std::string& id, const ToolArguments& arguments,
                                                       std::stop_token stop) {
    // The default of 50 seconds stays below the minute after which the SDK's client gives up.
    const std::chrono::seconds limit(arguments.count("wait_seconds", 50, 0, 120));
    auto collected = bridge_.delegations.collect(id, limit, std::move(stop));
    if (collected) return std::move(*collected);
    // A task that exists but has no result yet is not a failure: the caller gets its id back and
    // can ask again.
    if (collected.error() != Delegations::Missing::unknown)
        return still_running(id, "call browser_task_result again");
    return fail(
        fmt::format("No pending browser task with id \"{}\" (already collected, or never started).", id));
}

Result<std::string> AgentApiTools::browser_task_steer(const std::string& id, const ToolArguments& arguments) {
    const auto message = arguments.trimmed("message");
    if (!message) return fail("browser_task_steer needs a 'message'.");
    if (!bridge_.delegations.bridge_steer_browser_task(id, *message))
        return fail("That task is not running any more (finished, cancelled or unknown id). Collect it with "
                    "browser_task_result.");
    return "Sent. The browser agent will fold it in at its next step.";
}

Result<std::string> AgentApiTools::desktop_task(const ToolArguments& arguments, std::stop_token stop) {
    const auto task = arguments.trimmed("task");
    if (!task) return fail("desktop_task needs a 'task'.");
    auto folder = arguments.trimmed("cwd");
    // A folder that doesn't exist is dropped and the task runs without it. The error_code keeps a
    // failed look-up from throwing.
    if (std::error_code unknown; folder && !fs::is_directory(*folder, unknown)) folder.reset();

    const LinkServices& services = bridge_.services;
    const std::string source = next_source();
    // Registered before the stop callback is set up: if the stop has already come, that callback
    // runs at once, and cancel_run needs a run to find.
    auto registration = std::make_shared<ActiveRun>(services.runs, source);
    // As the user would stop it, so that what it has handed to the browser ends too.
    const auto cancel = [&] { services.runs.cancel_run(source); };
    const std::stop_callback on_stop(stop, cancel);
    std::atomic<bool> timed_out = false;
    // Declared after the flag and the cancel function it refers to, so it is stopped and joined
    // before they go. When the task ends early, that also cuts the sleep short.
    const std::jthread timer([&](std::stop_token ended) {
        // True when the full 900 seconds have passed, false when the sleep was ended early. The
        // flag is set before the cancel, so a run that fails because of it finds the flag already
        // true.
        timed_out = services.clock.sleep(longest_task, std::move(ended));
        if (timed_out) cancel();
    });
    auto answer = services.run_task({source, services.backend.present_user(),
                                     preamble + working_folder_note(folder) + *task, std::move(registration)},
                                    stop);
    // The limit is blamed only when there is no answer; one that arrives just as the time runs out
    // is still returned.
    if (!answer && timed_out)
        return fail(fmt::format("The desktop task was stopped after {}s.", longest_task.count()));
    return answer ? Result<std::string>(mark_browser_files(std::move(*answer))) : answer;
}

} // namespace zizo
