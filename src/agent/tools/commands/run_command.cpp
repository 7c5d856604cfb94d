/*
 * Runs a command line for the model, either to its end with its output captured, or detached with
 * a log file. A request is read under the guard's rules, gets the variables for Git and for the
 * run, and is then started. In the first case goes_on decides from the open windows whether the
 * command may be left running: early if the line only waits for an application, and at the end of
 * its time if a process in its tree shows a window. The exit code is judged anew before the answer
 * is built.
 */
#include "agent/tools/commands/run_command.h"

#include "agent/safety/commands/programs.h"
#include "agent/tools/commands/command_request.h"
#include "agent/tools/output_spill.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/login_environment.h"
#include "base/process_tree.h"
#include "base/running_process.h"
#include "base/text.h"
#include "platform/external_programs.h"
#include "platform/folders.h"
#include "workspace/git/repository_code.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

namespace zizo {

namespace {

using End = FinishedProcess::End;

// For the progress feed.
std::string short_result(const FinishedProcess& finished, std::string_view output, std::string_view error) {
    const std::string all =
        is_blank(error) ? std::string(output) : std::string(trim_end(error)).append("\n").append(output);
    // The ending is added after the cut, so a long output can't push it out. A command that fails
    // silently gives " [exit 1]", which isn't blank, and so not "(no output)".
    std::string text = truncate_chars_note(trim(all), 300);
    if (finished.end == End::timed_out)
        text += " [timed out]";
    else if (finished.exit_code != 0)
        text += fmt::format(" [exit {}]", finished.exit_code);
    return is_blank(text) ? "(no output)" : text;
}

using Windows = std::vector<DesktopWindow>;

// In which the user may be at work.
bool shows_window(pid_t command, const std::string& task, const Windows& windows) {
    // The window need not belong to the command itself: any process in the same tree will do. A
    // tree of the same task without `command` in it is passed over.
    return std::ranges::any_of(process_trees_with(task_variable, task), [&](const RunningTree& tree) {
        return tree.processes.contains(command) &&
               std::ranges::any_of(windows, [&](const DesktopWindow& window) {
                   return tree.processes.contains(pid_t(window.process));
               });
    });
}

// Between the two there are only shells that wait for nothing else, and what has come with the program:
// "oosplash" starts "soffice.bin". Whatever else has opened it, such as a test in a browser, is still at
// work, and so is `gedit & make`.
bool only_waits_for(pid_t command, pid_t program) {
    const auto file_of = [](pid_t process) {
        std::error_code kept_from_us;
        return fs::read_symlink(fmt::format("/proc/{}/exe", process), kept_from_us);
    };
    // A shell that waits has exactly one child. For `gedit & make` it has two, so it fails here. A
    // list that can't be read counts as empty and fails as well.
    const auto is_waiting_shell = [&](pid_t process) {
        const std::string children =
            read_file(fmt::format("/proc/{0}/task/{0}/children", process)).value_or("");
        return does(file_of(process).filename().native(), reads_commands) &&
               split_words(children).size() == 1;
    };
    const fs::path folder = file_of(program).parent_path();
    // Programs in a folder called bin, such as /usr/bin, lie next to unrelated ones, so there the
    // same folder proves nothing.
    const bool has_own_folder = folder.filename() != "bin";
    auto process = running_process(program);
    // Climbs from the window's process through its parents to the command. Each step up has to
    // pass, the command included. If the command is itself the window's process, the loop doesn't
    // run and the answer is yes. If the parents end before the command is met, `process` is empty
    // and the answer is no.
    while (process && process->id != command) {
        process = running_process(process->parent);
        if (process && !is_waiting_shell(process->id) &&
            !(has_own_folder && file_of(process->id).parent_path() == folder))
            return false;
    }
    return process.has_value();
}

// What the desktop has in its menu is there for the user. Of others, such as a question in a window, the
// output is wanted. A window that closes again at once has not come to stay.
bool only_shows_application(pid_t command, const Windows& windows, std::set<WindowId>& seen) {
    // A window counts from the second time it is seen. On the first call insert() adds its id and
    // reports true, so the test fails; on the next call the id is already there and it passes.
    // `seen` therefore has to be kept between the calls of one run.
    return std::ranges::any_of(windows, [&](const DesktopWindow& window) {
        return !window.part_of_desktop && only_waits_for(command, pid_t(window.process)) &&
               !seen.insert(window.id).second && !does(window.program, shows_shell) &&
               !application_name(window.program, window.class_name).empty();
    });
}

ToolOutcome run_to_its_end(const CommandRequest& request, std::chrono::seconds limit,
                           const std::function<bool(pid_t)>& goes_on, std::stop_token stop) {
    const auto start = std::chrono::steady_clock::now();
    auto finished =
        run_command_line(request.process(), {.limit = limit, .patience = 100ms, .goes_on = goes_on}, stop);
    const auto took = std::chrono::steady_clock::now() - start;
    if (!finished) return tool_error("failed to start: " + finished.error().sentence);
    if (finished->end == End::stopped)
        return tool_error("Stopped at your request (the command and its child processes were ended).");

    const auto [exit_code, remark, found_nothing] =
        request.exit_codes.judge(finished->exit_code, text_of(finished->error));
    // Put back, so that succeeded(), the data and short_result() below all go by the judged code
    // and not by the one from bash.
    finished->exit_code = exit_code;
    const std::string output = text_of(finished->output), error = text_of(finished->error) + remark;
    const bool timed_out = finished->end == End::timed_out,
               is_left_running = finished->end == End::left_running,
               truncated = finished->output.truncated() || finished->error.truncated();
    // A command left running counts as ok. Neither it nor one that timed out has ended by itself,
    // so their exit code is null.
    Json data = {{"ok", finished->succeeded() || is_left_running},
                 {"stdout", cap_output_with_spill("cmd", output, 6000)},
                 {"stderr", cap_output_with_spill("cmderr", error, 3000)},
                 {"exit_code", timed_out || is_left_running ? Json() : Json(finished->exit_code)},
                 {"timed_out", timed_out},
                 {"truncated", truncated},
                 {"duration_ms", std::chrono::duration_cast<Milliseconds>(took).count()}};
    if (timed_out)
        data["note"] =
            fmt::format("The command was ended after {}s with its process tree, and may have done a part. "
                        "Pass a longer timeout_seconds (up to 300) for a slow-but-finite command; start a "
                        "server, watcher or anything longer with job_start.",
                        limit.count());
    if (is_left_running)
        data["note"] =
            fmt::format("It shows a window, so it was left running after {}s. Without this wait, open_app "
                        "opens a program, and job_start runs a script that shows one.",
                        std::chrono::ceil<std::chrono::seconds>(took).count());
    // The error text alone can't tell a rule of the user's from an ordinary missing permission, so
    // the note is given only when the variable is set, and leaves the cause open.
    if (request.environment.contains("ZIZO_FORBIDDEN") && !finished->succeeded() &&
        lower_case(error).contains("permission denied"))
        data["rule_note"] =
            "A deny rule of the user's covers paths that no command may open. If it was one of these, "
            "do not try to get around it - tell the user what you wanted to do.";
    // This is about what was kept while capturing, not about the caps of 6000 and 3000 above. What
    // was dropped here is missing from the spill files too.
    if (truncated)
        data["truncation_note"] =
            "The middle of the output was dropped (256 KiB per stream kept). Narrow the command (head, tail, "
            "a filter, or write to a log file and read_file it) instead of re-running it.";
    return {.text = short_result(*finished, output, error),
            .data = std::move(data),
            .found_nothing = found_nothing};
}

Result<fs::path> new_log_file() {
    const fs::path folder = TRY(private_temporary_folder("vedid-av-agent-logs"));
    fs::path file = folder / fmt::format("bg-{}.log", hex_encode(random_bytes(16)));
    TRY(create_file(file));
    return file;
}

ToolOutcome leave_running(const CommandRequest& request) {
    using enum ChildProcess::Stream;
    const auto log = new_log_file();
    if (!log) return tool_error("couldn't create log: " + log.error().sentence);
    auto child = ChildProcess::start(request.process(), {nothing, file, same_as_output, *log});
    if (!child) return tool_error("failed to start: " + child.error().sentence);
    // The process is to outlive `child`, which goes out of scope on return. Its id is still read
    // after this.
    child->let_go();
    return {
        .text = "started in background: " + std::string(trim(request.line->text())),
        .data = {{"started", true},
                 {"pid", child->id()},
                 {"log_path", log->string()},
                 {"note", "Runs detached: job_list doesn't show it, and it goes on when Zizo ends. Servers "
                          "and watchers belong to job_start. read_file the log after a short wait to "
                          "confirm that it started."},
                 {"stop_hint",
                  fmt::format("kill {0} (or kill -- -{0} for its whole process group)", child->id())}}};
}

// What counts as only looking is run without a question, also in a stranger's repository.
Result<GitEnvironment> environment_for_looking(const CommandRequest& request, Milliseconds limit,
                                               std::stop_token stop) {
    const auto is_git = [](const ShellCommand& command) { return command.text().starts_with("git"); };
    // A line such as `git diff` changes nothing, yet Git can run filters and diff programs that
    // the repository's configuration names. Lines that do more than look, or don't use Git, get no
    // extra variables.
    if (!request.line->is_read_only() || std::ranges::none_of(request.line->written().commands, is_git))
        return {};
    return git_environment(request.line->folder(), limit, std::move(stop));
}

} // namespace

void add_command_tool(ToolSet& tools, const GuardSettings& settings, OpenWindows open_windows) {
    tools.add("run_command", [&settings, open_windows](const ToolCallContext& context,
                                                       const ToolArguments& arguments) {
        auto request = read_command_request(context, arguments, settings.load_guard_config());
        if (!request) return tool_error(request.error());
        const std::chrono::seconds limit(arguments.count("timeout_seconds", 45, 1, 300));
        const auto git = environment_for_looking(*request, limit, context.stop);
        if (!git) return tool_error(git.error());
        // insert() keeps a name that is already there, so the request's own variables come before
        // Git's, and Git's before those of the run.
        request->environment.insert(git->variables.begin(), git->variables.end());
        request->environment.insert(context.environment.begin(), context.environment.end());

        const auto end = std::chrono::steady_clock::now() + limit;
        const auto goes_on = [&, seen = std::set<WindowId>()](pid_t command) mutable {
            const Windows windows = open_windows ? open_windows() : Windows();
            // With a limit of 45 s, a test's browser window seen after 10 s changes nothing, since
            // the line doesn't only wait for it. After 45 s, or on a stop, the looser test applies
            // and the same window is enough.
            const bool is_over = context.stop.stop_requested() || std::chrono::steady_clock::now() >= end;
            return is_over ? shows_window(command, context.mandate->id, windows)
                           : only_shows_application(command, windows, seen);
        };
        ToolOutcome outcome = arguments.flag("background")
                                  ? leave_running(*request)
                                  : run_to_its_end(*request, limit, goes_on, context.stop);
        if (bool_member(outcome.data, "ok") == false && !is_login_environment_known())
            outcome.data["path_note"] =
                "The user's login shell has not told its PATH yet, so programs that only it names are "
                "missing here. A later command has them.";
        if (git->leaves_programs_out)
            outcome.data["git_note"] =
                "The filters and diff programs that this repository names were not run, so files that need "
                "them may show as changed or binary.";
        return outcome;
    });
    tools.offer_argument_only_while("run_command", "shell", has_powershell);
}

} // namespace zizo
