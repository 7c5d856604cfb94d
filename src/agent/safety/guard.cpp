#include "agent/safety/guard.h"

#include "agent/progress.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/command_safety.h"
#include "agent/safety/commands/linux_commands.h"
#include "agent/safety/commands/names_as_options.h"
#include "agent/safety/commands/read_only_command.h"
#include "agent/safety/commands/sent_out.h"
#include "agent/safety/commands/shell_line.h"
#include "agent/safety/guard_rules.h"
#include "agent/safety/hooks.h"
#include "agent/safety/lasting_places.h"
#include "agent/safety/outside_code.h"
#include "agent/safety/question_about.h"
#include "agent/safety/relative_names.h"
#include "agent/state/paths.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

using Names = std::string_view[];
using Decision = CommandVerdict::Decision;

constexpr std::size_t longest_command = 128 * 1024; // the system starts no shell with a longer one

// A sub-agent's id ends in its role.
std::string_view role_of(std::string_view run_id) {
    return run_id.starts_with("sub:") ? run_id.substr(run_id.rfind(':') + 1) : std::string_view();
}

bool covers(const std::string& rule, std::string_view tool, const OtherNames& others) {
    const auto any = [&](const auto& all, auto matches) {
        return std::ranges::any_of(all, [&](const auto& one) { return matches(rule, tool, one); });
    };
    return any(others.names, guard_rule_matches) ||
           any(others.paths, others.are_of_a_command ? guard_rule_names_path : guard_rule_matches_path) ||
           any(others.trees, guard_rule_reaches_into);
}

GuardVerdict check_deny_rules(const GuardConfig& config, std::string_view tool, const ToolCall& call,
                              const OtherNames& others) {
    const auto relative = relative_names(call);
    const auto covers_one = [&](const std::string& rule) {
        return covers(rule, tool, others) || std::ranges::any_of(relative, [&](const std::string& name) {
                   return guard_rule_matches_somewhere(rule, tool, name);
               });
    };
    for (const std::string& rule : config.deny)
        if (guard_rule_matches(rule, tool, call.subject()) || covers_one(rule) ||
            covers_one(with_real_folder(rule)))
            return fail(
                fmt::format("Blocked by the user's deny rule \"{}\". Do not try to get around it - tell the "
                            "user what you wanted to do and why it was blocked.",
                            rule),
                FailureKind::refused);
    return {};
}

// Before anything else looks at it.
GuardVerdict check_command_text(std::string_view command, const fs::path& folder) {
    if (command.size() > longest_command)
        return fail("This is too long for a command (over 128 KiB). Put it into a file with write_file.");
    // What runs ends there, or leaves it out: not what was judged.
    if (command.contains('\0')) return fail("A command cannot contain NUL characters.");
    if (const auto name = name_taken_for_option(command, folder))
        return fail(
            fmt::format("Nothing was run: \"{0}\" also means {1}, whose name the program would take for "
                        "an option. Write \"./{0}\" in its place.",
                        name->pattern, name->file.string()));
    const CommandLine line = read_command_line(command, folder);
    for (const auto* commands : {&line.commands, &line.in_scripts})
        if (std::ranges::any_of(*commands, sends_input))
            return fail(
                "Nothing was run: such a program presses keys and buttons in whatever window the user is "
                "in. Use press_key, type_text and click, which know the right one.");
    return {};
}

bool changes_something(const ToolCall& call) {
    if (call.tool->effect == Effect::command) return !is_read_only_command(call.name, call.args);
    return call.tool->effect > Effect::own;
}

// Otherwise the agent could take its own rules away.
GuardVerdict check_own_settings(const GuardSettings& settings, const ToolCall& call,
                                const OtherNames& others) {
    if (settings.path().empty() || !changes_something(call)) return {};
    const fs::path folder = settings.path().parent_path();
    for (const fs::path& path : others.all_that_is_written.value_or(others.paths))
        TRY(settings.may_be_written(path == folder || path == folder / "" ? settings.path() : path));
    // With all that lies above, the home folder too, command safety deals.
    const bool removes_them = std::ranges::count(others.removed, folder.parent_path() / "") > 0;
    return removes_them ? settings.may_be_written(settings.path()) : GuardVerdict();
}

GuardVerdict check_read_only(const GuardConfig& config, std::string_view role, const ToolCall& call) {
    const bool is_researcher = role == "researcher";
    if ((config.mode != "read_only" && !is_researcher) || !changes_something(call)) return {};
    if (is_researcher)
        return fail(
            "This is a read-only research sub-agent: it can read, search and fetch, but not change anything. "
            "Report what you found; the main agent makes the changes.");
    return fail(
        "Read-only mode is on (Settings -> Agent safety): I can look at things but not change files, run "
        "commands that modify anything, or control the screen. Tell the user what you would do, or ask them "
        "to switch the mode if they want you to make the change.",
        FailureKind::refused);
}

bool asks_in_approve_mode(const ToolCall& call) {
    return call.tool->effect >= Effect::files && changes_something(call);
}

// Else what the user has just said no to would be done in another way: by another tool, or a script.
bool asks_after_a_no(const ToolCallContext& context, const ToolCall& call) {
    if (!context.needs_a_yes || !*context.needs_a_yes || !call.tool->does_work) return false;
    const auto paths = call.paths();
    const bool is_own = call.tool->effect == Effect::files && !paths.empty() &&
                        path_within_dir(resolve_agent_path(paths.front()), agent_scratch_dir());
    return !is_own && changes_something(call);
}

// What is there already and may be different after the call, as it really lies. Of the home folder and what
// lies above it nobody has said no to all.
std::vector<ChangedPath> paths_at_stake(const ToolCall& call) {
    const fs::path home = real_path(user_folder(UserFolder::home).value_or("/"));
    std::vector<ChangedPath> at_stake;
    for (const ChangedPath& changed : paths_changed_by(call, call_folder(call))) {
        const fs::path path = real_path(changed.path);
        std::error_code unknown;
        if (changed.how != ChangedPath::How::created && !path_within_dir(home, path) &&
            !path_within_dir(path, agent_scratch_dir()))
            at_stake.push_back({fs::is_directory(path, unknown) ? path / "" : path, changed.how});
    }
    return at_stake;
}

bool is_refused(Mandate& mandate, std::string_view tool, const ToolCall& call) {
    if (!mandate.has_refusals() || !changes_something(call)) return false;
    const std::string what = fmt::format("{}: {}", tool, call.subject());
    const auto at_stake = paths_at_stake(call);
    mandate.begins(what, at_stake);
    return mandate.refuses(what, at_stake);
}

// "npm test > log" is still npm test, and "npm test > ~/.bashrc" is something else.
bool writes_elsewhere(const ShellCommand& command, const fs::path& folder) {
    return std::ranges::any_of(command.writes, [&](const ShellWord& file) {
        const fs::path path = path_in(folder, file.text);
        const bool is_near =
            path_within_dir(path, agent_scratch_dir()) ||
            (path_within_dir(path, folder) && (!is_there(path) || path.extension() == ".log"));
        return file.text != "/dev/null" && (!file.known || !is_near);
    });
}

bool is_harmless(const GuardConfig& config, const ShellCommand& command, const fs::path& folder) {
    if (std::ranges::any_of(command.writes, [](const ShellWord& file) { return file.text != "/dev/null"; }))
        return false;
    const std::string text = command.text();
    if (text.empty() || text.starts_with("cd ")) return true;
    if (config.mode == "approve") return is_read_only_command("run_command", Json{{"command", text}});
    return risky_command_reason(false, text, folder).decision == Decision::allow;
}

// An allowed command brings no others along: for "npm test*", "npm test; rm -rf ../x" is still asked about,
// unless a rule names the two together.
bool is_allowed_command(const GuardConfig& config, std::string_view tool, std::string_view line,
                        const fs::path& folder) {
    std::vector<std::string> patterns;
    bool matches_line = false, names_files = false;
    for (const std::string& rule : config.allow) {
        const auto pattern = guard_rule_pattern(rule, tool);
        if (!pattern) continue;
        patterns.emplace_back(*pattern);
        if (!glob_match(*pattern, line)) continue;
        if (*pattern == "*" || lower_case(*pattern) == lower_case(trim(line))) return true;
        matches_line = true;
        names_files = names_files || pattern->contains('>');
        if (pattern->find_first_of(";&|\n") != std::string::npos)
            for (const ShellCommand& named : read_shell_line(*pattern))
                patterns.push_back(named.text());
    }
    const auto commands = read_shell_line(line);
    return matches_line && std::ranges::all_of(commands, [&](const ShellCommand& command) {
               const auto names_it = [&](const std::string& pattern) {
                   return glob_match(pattern, command.text());
               };
               const bool is_named = commands.size() == 1 || std::ranges::any_of(patterns, names_it);
               return (is_named && (names_files || !writes_elsewhere(command, folder))) ||
                      is_harmless(config, command, folder);
           });
}

// For what only shows itself on the disk: no command passes as harmless beside one that a rule allows.
bool is_allowed_word_for_word(const GuardConfig& config, std::string_view tool, const ToolCall& call) {
    const std::string line = call.subject();
    const auto is_named = [&](std::string_view text) {
        return std::ranges::any_of(config.allow, [&](const std::string& rule) {
            const auto pattern = guard_rule_pattern(rule, tool);
            return pattern && (*pattern == "*" || glob_match(*pattern, text));
        });
    };
    const auto commands = read_shell_line(line);
    return std::ranges::all_of(commands,
                               [&](const ShellCommand& command) { return is_named(command.text()); });
}

// What counts is where a path leads: "~/project/*" does not allow "~/project/../.bashrc".
bool is_allowed(const GuardConfig& config, std::string_view tool, const ToolCall& call) {
    std::string subject = call.subject();
    if (runs_commands(call)) return is_allowed_command(config, tool, subject, call_folder(call));
    std::optional<fs::path> real;
    if (const auto paths = call.paths(); !paths.empty() && subject.ends_with(paths.back())) {
        const std::string& written = paths.back();
        const fs::path named = resolve_agent_path(written);
        real = real_path(named);
        if (*real != named) subject.replace(subject.size() - written.size(), written.size(), real->string());
    }
    return std::ranges::any_of(config.allow, [&](const std::string& rule) {
        return guard_rule_matches(rule, tool, subject) ||
               (real && guard_rule_matches_path(with_real_folder(rule), tool, *real));
    });
}

GuardVerdict check_hooks(const GuardConfig& config, const ToolCallContext& context, const ToolCall& call) {
    for (const HookCfg& hook : config.pre_tool) {
        if (!hook_matches_tool(hook.tool, call.name)) continue;
        const HookOutcome outcome = run_hook(hook, context, call);
        if (outcome.kind != HookOutcome::Kind::blocked) continue;
        return fail(fmt::format("A pre-tool hook blocked this call: {}",
                                outcome.text.empty() ? "(no message)" : outcome.text),
                    FailureKind::refused);
    }
    // A hook that was stopped has not had its say.
    if (context.stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    return {};
}

// "bash -c ..." is no program to open but a command, and has to take the commands' road.
GuardVerdict check_opened_program(const ToolCall& call) {
    const std::string target = text_member(call.args, "target").value_or("");
    const auto words = split_words(target);
    if (words.size() < 2 || is_there(resolve_agent_path(target))) return {};
    const std::string_view program = words.front().substr(words.front().rfind('/') + 1);
    if (!runs_other_programs(program)) return {};
    return fail(fmt::format(
        "\"{}\" is a command, and open_app opens programs and files only. Use run_command.", target));
}

// The reason to ask the user first, or none. Fails with the refusal.
Result<std::string> find_risk(const GuardConfig& config, const ToolCallContext& context,
                              const ToolCall& call) {
    if (call.name == "open_app") TRY(check_opened_program(call));
    const std::string command = runs_commands(call) ? call.subject() : command_of_starter(call);
    CommandVerdict verdict = risky_command_reason(config.unrestricted, command, call_folder(call));
    // What reads it may be no shell: shutil.rmtree("/home")
    if (call.name == "job_write" && verdict.decision == Decision::allow)
        verdict = risky_command_reason(config.unrestricted,
                                       fmt::format("python -c '{}'", replace_all(command, "'", "'\\''")),
                                       call_folder(call));
    if (verdict.decision == Decision::refuse) return fail(std::move(verdict.text), FailureKind::refused);
    if (verdict.decision == Decision::allow && !config.unrestricted) {
        const Origins& origins = context.mandate->origins;
        if (!sources_of_code_in(call, origins).empty())
            return std::string("running code downloaded from the internet");
        if (runs_commands(call))
            if (auto sending = sending_of_secrets(read_command_line(command, call_folder(call)), origins))
                return std::move(*sending);
    }
    return std::move(verdict.text);
}

} // namespace

GuardVerdict Guard::guard_check_call(const ToolCallContext& context, const ToolCall& call,
                                     const Objection& objection) {
    const GuardConfig config = settings_.load_guard_config();
    tell_of_lost_settings(context);
    if (call.name == "job_write") {
        const std::string more = objection ? TRY(objection()) : "";
        if (!more.empty() && TRY(find_risk(config, context, call)).empty() && !config.unrestricted &&
            !is_allowed_word_for_word(config, call.name, call))
            TRY(ask_the_user(context, {call.name, call}, more));
        return check_job_input(config, context, call);
    }
    TRY(check(config, context, readings_of(call), objection));
    return check_hooks(config, context, call);
}

GuardVerdict Guard::check(const GuardConfig& config, const ToolCallContext& context,
                          const std::vector<Reading>& readings, const Objection& objection) {
    const Reading* to_ask = nullptr;
    std::string reason;
    for (const Reading& reading : readings) {
        const auto& [tool, call] = reading;
        const std::string subject = call.subject();
        if (runs_commands(call)) TRY(check_command_text(subject, call_folder(call)));
        const OtherNames others = other_names(call);
        TRY(check_deny_rules(config, tool, call, others));
        TRY(check_own_settings(settings_, call, others));
        TRY(check_read_only(config, role_of(context.run_id), call));
        std::string risk = call.tool->effect != Effect::unknown ? TRY(find_risk(config, context, call)) : "";
        if (risk.empty() && others.are_too_many && !config.deny.empty())
            risk = "naming too many files to check against your rules";
        // For a terminal, the user has been asked whether it may be used at all.
        const bool needs_approval =
            tool == call.name && (call.tool->always_asks || asks_after_a_no(context, call) ||
                                  (config.mode == "approve" && asks_in_approve_mode(call)));
        if (reason.empty() && (is_refused(*context.mandate, tool, call) ||
                               ((!risk.empty() || needs_approval) && !is_allowed(config, tool, call)))) {
            to_ask = &reading;
            reason = risk;
        }
    }
    if (const std::string more = objection ? TRY(objection()) : ""; reason.empty() && !more.empty())
        if (const auto& [tool, call] = readings.front();
            !config.unrestricted && !(runs_commands(call) ? is_allowed_word_for_word(config, tool, call)
                                                          : is_allowed(config, tool, call))) {
            to_ask = &readings.front();
            reason = more;
        }
    if (!to_ask) return {};
    return ask_the_user(context, *to_ask, reason);
}

// Behind somebody else's tool there may be a shell. Nobody knows where that runs; at home the most can be
// lost.
std::vector<Guard::Reading> Guard::readings_of(const ToolCall& call) {
    std::vector<Reading> readings = {{call.name, call}};
    if (call.tool->effect != Effect::unknown) return readings;
    for (const std::string& line : lines_for_a_shell(call.args))
        readings.push_back({"run_command", {"job_write", {{"input", line}, {"cwd", "~"}}}});
    return readings;
}

std::vector<Guard::Reading> Guard::readings_of_typed(const std::string& tool, const std::string& text,
                                                     const TypedLines::State& before) {
    const auto reading_of = [&](const std::string& input) {
        return Reading{tool, {"job_write", {{"input", input}, {"cwd", before.folder.string()}}}};
    };
    if (before.unfinished.empty()) return {reading_of(text)};
    return {reading_of(text), reading_of(before.unfinished + text)};
}

// What is typed into a terminal passes no other gate for the files that it changes.
Guard::Objection Guard::objection_to_typed(const std::vector<Reading>& readings) {
    return [&]() -> Result<std::string> {
        for (const auto& [tool, call] : readings)
            if (auto reason = reason_to_ask_about_places(call, paths_changed_by(call, call_folder(call)));
                !reason.empty())
                return reason;
        return std::string();
    };
}

GuardVerdict Guard::check_job_input(const GuardConfig& config, const ToolCallContext& context,
                                    const ToolCall& call) {
    const ToolArguments arguments(call.args);
    const std::string job = arguments.trimmed("job_id").value_or(""), input = arguments.text("input");
    const auto folder = job_folder_ ? job_folder_(job) : std::nullopt;
    const auto before =
        jobs_.state_of(job).value_or(TypedLines::State{"", resolve_agent_path(folder.value_or("~"))});
    TRY(check(config, context, readings_of_typed(call.name, input, before)));
    TRY(check_hooks(config, context, call));
    // Without input the tool types nothing, not even the end of a line.
    const bool ends_the_line = !input.empty() && bool_member(call.args, "newline") != false;
    if (folder) jobs_.add(job, before, ends_the_line ? input + "\n" : input);
    return {};
}

GuardVerdict Guard::check_typed_command(const ToolCallContext& context, const std::string& text) {
    const std::string lines = replace_all(text, "\r", "\n");
    // It may be another terminal each time, and nobody knows its folder. At home the most can be lost.
    auto before = terminals_.state_of(context.run_id).value_or(TypedLines::State{});
    before.folder = resolve_agent_path("~");
    // Enter alone runs what has been judged already.
    if (!is_blank(lines)) {
        const auto readings = readings_of_typed("type_text", lines, before);
        TRY(check(settings_.load_guard_config(), context, readings, objection_to_typed(readings)));
    }
    terminals_.add(context.run_id, before, lines);
    return {};
}

bool Guard::ask_whether_to_keep(const ToolCallContext& context, const std::vector<std::string>& files) {
    const std::string question =
        fmt::format("This came along and would act by itself from now on, as with each sign-in: {}. Keep it?",
                    join(files, ", "));
    return confirmations_.ask(context, {question, "request_confirmation", question}, "").has_value();
}

std::string text_of_keys(const std::vector<std::string>& combos, Clipboard& clipboard) {
    static constexpr Names pastes = {"v", "insert", "ins"}, line_ends = {"enter", "return"};
    std::string text;
    for (const std::string& combo : combos) {
        const std::string key = lower_case(trim(std::string_view(combo).substr(combo.rfind('+') + 1)));
        const bool is_alone = !combo.contains('+');
        if (is_one_of(key, line_ends))
            text += "\n";
        else if (!is_alone && is_one_of(key, pastes))
            text += clipboard.text().value_or("");
        else if (is_alone && (key == "space" || count_characters(key) == 1))
            text += key == "space" ? " " : key;
    }
    return text;
}

void Guard::tell_of_lost_settings(const ToolCallContext& context) {
    const auto file = settings_.guard_get().unreadable_file;
    if (!file || told_of_lost_settings_.exchange(true)) return;
    emit_remark(events_, context.run_id,
                fmt::format("Your agent safety settings can't be read, so none of your own rules hold. Check "
                            "them in Settings -> Agent safety. The old ones are still in {}.",
                            *file));
}

GuardVerdict Guard::ask_the_user(const ToolCallContext& context, const Reading& reading,
                                 std::string_view risk) {
    Question question = question_about(context, reading.tool, reading.call, risk);
    question.at_stake = paths_at_stake(reading.call);
    while (true) {
        TRY(confirmations_.ask(context, question,
                               fmt::format("The user declined this {}. Do not retry it - ask what they would "
                                           "like instead, or stop.",
                                           risk.empty() ? "action" : "risky command")));
        // He may have gone on with the file while he thought about it.
        auto change = question_about(context, reading.tool, reading.call, risk).change;
        if (change == question.change) break;
        question.change = std::move(change);
    }
    // He has been asked about it on its way; from here on it is as good as his own.
    Origins& origins = context.mandate->origins;
    for (const std::string& source : sources_of_code_in(reading.call, origins))
        origins.allow(source);
    return {};
}

} // namespace zizo
