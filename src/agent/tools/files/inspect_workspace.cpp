/*
 * Gathers in one call what a run needs to know before it works in a folder: the project's kinds,
 * the state of git, the versions of developer tools, and advice drawn from these. The tools are
 * probed on threads of their own while the project and git are looked at, so one slow program
 * doesn't hold up the rest. The results meet in one Json object, which advice reads once the git
 * part is in it.
 */
#include "agent/tools/files/inspect_workspace.h"

#include "agent/shell.h"
#include "agent/state/paths.h"
#include "agent/tools/files/detect_project.h"
#include "base/file_names.h"
#include "base/login_environment.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <fmt/format.h>

#include <algorithm>
#include <future>
#include <thread>

namespace zizo {

namespace {

constexpr auto version_limit = 6s;

// A tool starts as missing and stays so unless its probe finds out otherwise. The version is
// filled just for one that answered.
struct DeveloperTool {
    enum class State { missing, slow, answered };
    std::string name;
    State state = State::missing;
    std::string version{};
};

void probe_tool_version(DeveloperTool& tool, std::stop_token stop) {
    using State = DeveloperTool::State;
    // go knows no --version and takes the word "version" instead. The login environment is given
    // whole, so that PATH is the one of the user's login.
    const auto finished =
        run_command_line({.arguments = {tool.name, tool.name == "go" ? "version" : "--version"},
                          .whole_environment = login_environment()},
                         {.limit = version_limit}, stop);
    if (!finished) return; // not installed
    // It was started but didn't end by itself, as at the time limit: it is there, and advice names
    // it as slow.
    if (finished->end != FinishedProcess::End::exited) {
        tool.state = State::slow;
        return;
    }
    // Both outputs are read, as programs differ in where they write their version. The error
    // output stands first, so its first line that isn't blank wins.
    const std::string said = text_of(finished->error) + "\n" + text_of(finished->output);
    constexpr int not_found = 127; // what a version manager says of a program that it only stands for
    // The words count only together with a failure: a program that succeeds may say them about
    // something else.
    if (finished->exit_code == not_found ||
        (!finished->succeeded() && said.find("was not found") != std::string::npos))
        return;
    const auto lines = split_lines(said);
    const auto first = std::ranges::find_if_not(lines, is_blank);
    tool.state = State::answered;
    // A program that says nothing is still there, so it gets "installed" in place of a version.
    tool.version = first == lines.end() ? "installed" : truncate_ellipsis(trim(*first), 60);
}

// The list is filled before the first thread starts, since each probe holds a reference to its
// element: growing it later would move the elements away under them.
std::vector<DeveloperTool> find_developer_tools(std::stop_token stop) {
    std::vector<DeveloperTool> tools;
    for (const char* name : {"node", "npm", "pnpm", "yarn", "bun", "python", "python3", "pip", "cargo",
                             "rustc", "go", "dotnet", "java", "docker", "git", "gh"})
        tools.push_back({name});
    std::vector<std::jthread> probes;
    for (DeveloperTool& tool : tools)
        probes.emplace_back([&tool, stop] { probe_tool_version(tool, stop); });
    // Destroying the threads joins them, so this waits for all probes; without it the list would
    // be returned while they still write to it. They end early by the caller's stop token, which
    // they hold as a copy.
    probes.clear();
    return tools;
}

// Three answers: unknown if git didn't run to its end, false if it ran and failed, as it does
// outside a repository, and else the details.
Json git_state(const fs::path& folder, std::stop_token stop) {
    const auto status = run_git(folder, {"status", "--porcelain=v1", "-b"}, 10s, stop);
    if (!status || status->end != FinishedProcess::End::exited)
        return {{"repository", "unknown (git not available)"}};
    if (!status->succeeded()) return {{"repository", false}};

    constexpr std::string_view mark = "## ";
    const std::string said = to_valid_utf8(status->output.text());
    const auto lines = split_lines(said);
    const auto branch =
        std::ranges::find_if(lines, [](std::string_view line) { return line.starts_with("## "); });
    const auto changed =
        branch == lines.end() ? 0 : std::ranges::count_if(branch + 1, lines.end(), [](std::string_view line) {
            return !is_blank(line);
        });
    // A repository without an origin is nothing wrong: the member is then null. An address can
    // carry a password, so it is taken out before the model sees it.
    const auto remote = run_git(folder, {"remote", "get-url", "origin"}, 5s, stop);
    return {{"repository", true},
            {"branch", branch == lines.end() ? "" : branch->substr(mark.size())},
            {"changed_files", changed},
            {"clean", changed == 0},
            {"origin", remote && remote->succeeded()
                           ? Json(without_credentials(trim(to_valid_utf8(remote->output.text()))))
                           : Json()}};
}

// Adds to the notes that detect_project made. The project must already have its kinds, notes and
// git, as they are read here without asking whether they exist.
std::vector<std::string> advice(const Json& project, const std::vector<DeveloperTool>& tools) {
    using State = DeveloperTool::State;
    const auto kinds = project["kinds"].get<std::vector<std::string>>();
    // A slow tool counts as installed, else the advice would be to install what is there.
    const auto is_installed = [&](std::string_view name) {
        return std::ranges::any_of(tools, [&](const DeveloperTool& tool) {
            return tool.name == name && tool.state != State::missing;
        });
    };
    auto notes = project["notes"].get<std::vector<std::string>>();
    for (const char* manager : {"pnpm", "yarn", "bun"}) {
        // Just the first kind decides which package manager the project uses; the loop ends at the
        // first name found in it.
        if (kinds.empty() || kinds.front().find(manager) == std::string::npos) continue;
        if (!is_installed(manager))
            notes.push_back(fmt::format(
                "The project uses {0} but it is not installed (npm i -g {0} or corepack enable).", manager));
        break;
    }
    if (std::ranges::any_of(kinds, [](std::string_view kind) { return kind.starts_with("Node"); }) &&
        !is_installed("node"))
        notes.push_back("Node.js is not installed or not on PATH.");

    std::vector<std::string> slow;
    for (const DeveloperTool& tool : tools)
        if (tool.state == State::slow) slow.push_back(tool.name);
    if (!slow.empty())
        notes.push_back(
            fmt::format("{} did not report a version within {} s (installed, but slow to start - a "
                        "first run can take a while).",
                        join(slow, ", "), version_limit.count()));
    if (bool_member(project["git"], "clean") == false)
        notes.push_back(
            "The git tree has uncommitted changes: they may be the user's own work - do not discard "
            "or reformat them.");
    return notes;
}

ToolOutcome inspect_workspace(const ToolCallContext& context, const ToolArguments& arguments) {
    const auto written = arguments.trimmed("path");
    if (!written)
        return tool_error(
            "path is required: the project folder (the one in [Project folder: ...], or any folder "
            "you are about to work in).");
    const fs::path folder = resolve_agent_path(*written);
    if (!leads_to_folder(folder))
        return tool_error(fmt::format(
            "\"{}\" is not a folder that exists. list_directory its parent to find the right one.",
            folder.string()));

    // Started before the two steps below, so that they run beside it. The future waits for the
    // probes even if one of those throws.
    auto lookup = std::async(std::launch::async, find_developer_tools, context.stop);
    Json project = detect_project(folder);
    project["git"] = git_state(folder, context.stop);
    const std::vector<DeveloperTool> tools = lookup.get();

    project["toolchain"] = Json::object();
    // Slow tools are left out here and show up in the notes; missing ones are simply absent.
    for (const DeveloperTool& tool : tools)
        if (tool.state == DeveloperTool::State::answered) project["toolchain"][tool.name] = tool.version;
    // Has to come after the git state is set, since the warning about uncommitted changes reads
    // it.
    project["notes"] = advice(project, tools);
    project["how_to_run"] =
        "Pass the folder as run_command's cwd. Finite commands (install/build/test) -> run_command with "
        "timeout_seconds; servers and watchers -> job_start with ready_when.";
    const auto kinds = project["kinds"].get<std::vector<std::string>>();
    return {.text = fmt::format("inspected {} - {}", folder.string(),
                                kinds.empty() ? "no known project type" : join(kinds, ", ")),
            .data = std::move(project)};
}

} // namespace

void add_workspace_tool(ToolSet& tools) { tools.add("inspect_workspace", inspect_workspace); }

} // namespace zizo
