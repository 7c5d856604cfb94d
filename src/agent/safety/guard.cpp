#include "agent/safety/guard.h"

#include "agent/run/progress.h"
#include "agent/safety/command_line.h"
#include "agent/safety/command_safety.h"
#include "agent/safety/guard_rules.h"
#include "agent/safety/read_only_command.h"
#include "agent/safety/shell_line.h"
#include "agent/state/paths.h"
#include "agent/tools/hooks.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

using Names = std::string_view[];
using Decision = CommandVerdict::Decision;

constexpr Names with_commands = {"run_command", "job_start", "job_write"};
constexpr std::size_t longest_unfinished_line = 64 * 1024;

// A sub-agent's id ends in its role.
std::string_view role_of(std::string_view run_id) {
    return run_id.starts_with("sub:") ? run_id.substr(run_id.rfind(':') + 1) : std::string_view();
}

GuardVerdict check_deny_rules(const GuardConfig& config, const ToolCall& call, std::string_view subject,
                              const OtherNames& others) {
    for (const std::string& rule : config.deny) {
        const bool denies = guard_rule_matches(rule, call.name, subject) ||
                            std::ranges::any_of(others.names,
                                                [&](const std::string& name) {
                                                    return guard_rule_matches(rule, call.name, name);
                                                }) ||
                            std::ranges::any_of(others.paths,
                                                [&](const fs::path& path) {
                                                    return guard_rule_matches_path(rule, call.name, path);
                                                }) ||
                            std::ranges::any_of(others.trees, [&](const fs::path& folder) {
                                return guard_rule_reaches_into(rule, call.name, folder);
                            });
        if (denies)
            return fail(
                fmt::format("Blocked by the user's deny rule \"{}\". Do not try to get around it - tell the "
                            "user what you wanted to do and why it was blocked.",
                            rule));
    }
    return {};
}

bool changes_something(const ToolCall& call, ToolOrigin origin) {
    static constexpr Names changing = {
        "click",         "double_click",  "scroll",       "type_text", "press_key",
        "set_value",     "click_element", "focus_window", "open_url",  "open_app",
        "write_file",    "edit_file",     "delete_file",  "undo_edit", "create_document",
        "download_file", "set_clipboard", "job_start",    "job_write", "delegate_to_browser"};
    if (origin == ToolOrigin::mcp_server) return true;
    if (call.name == "run_command") return !is_read_only_command(call.name, call.args);
    return is_one_of(call.name, changing);
}

// Otherwise the agent could take its own rules away.
GuardVerdict check_own_settings(const fs::path& settings, const ToolCall& call, ToolOrigin origin,
                                const OtherNames& others) {
    if (settings.empty() || !changes_something(call, origin)) return {};
    const bool touches_them = std::ranges::any_of(others.paths, [&](const fs::path& path) {
        return path == settings || path == settings.parent_path() || path == settings.parent_path() / "";
    });
    // With all that lies above, the home folder too, command safety deals.
    const bool removes_them =
        std::ranges::count(others.removed, settings.parent_path().parent_path() / "") > 0;
    if (!touches_them && !removes_them) return {};
    return fail("These are the user's safety settings: only they change them, in Settings -> Agent safety.");
}

GuardVerdict check_read_only(const GuardConfig& config, std::string_view role, const ToolCall& call,
                             ToolOrigin origin) {
    const bool is_researcher = role == "researcher";
    if ((config.mode != "read_only" && !is_researcher) || !changes_something(call, origin)) return {};
    if (is_researcher)
        return fail(
            "This is a read-only research sub-agent: it can read, search and fetch, but not change anything. "
            "Report what you found; the main agent makes the changes.");
    return fail(
        "Read-only mode is on (Settings -> Agent safety): I can look at things but not change files, run "
        "commands that modify anything, or control the screen. Tell the user what you would do, or ask them "
        "to "
        "switch the mode if they want you to make the change.");
}

bool asks_in_approve_mode(const ToolCall& call, ToolOrigin origin) {
    static constexpr Names acting = {"write_file",      "edit_file",     "delete_file", "undo_edit",
                                     "create_document", "download_file", "job_start",   "job_write"};
    if (origin == ToolOrigin::mcp_server || is_one_of(call.name, acting)) return true;
    return call.name == "run_command" && !is_read_only_command(call.name, call.args);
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
bool is_allowed(const GuardConfig& config, const ToolCall& call, std::string_view subject) {
    const auto any_rule_matches = [&](std::string_view text, auto only) {
        return std::ranges::any_of(config.allow, [&](const std::string& rule) {
            return only(rule) && guard_rule_matches(rule, call.name, text);
        });
    };
    const auto any_rule = [](std::string_view) { return true; };
    const auto names_several = [](std::string_view rule) {
        return rule.find_first_of(";&|\n") != std::string::npos;
    };

    if (!any_rule_matches(subject, any_rule)) return false;
    if (!is_one_of(call.name, with_commands) || any_rule_matches(subject, names_several)) return true;
    const auto commands = read_shell_line(subject);
    return commands.size() < 2 || std::ranges::all_of(commands, [&](const ShellCommand& command) {
               return any_rule_matches(command.text(), any_rule) ||
                      is_harmless(config, command, call_folder(call));
           });
}

GuardVerdict check_hooks(const GuardConfig& config, const ToolCallContext& context, const ToolCall& call) {
    for (const HookCfg& hook : config.pre_tool) {
        if (!hook_matches_tool(hook.tool, call.name)) continue;
        const HookOutcome outcome = run_hook(hook, context, call);
        if (outcome.kind != HookOutcome::Kind::blocked) continue;
        return fail(fmt::format("A pre-tool hook blocked this call: {}",
                                outcome.text.empty() ? "(no message)" : outcome.text));
    }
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
Result<std::string> find_risk(const GuardConfig& config, const ToolCall& call) {
    if (call.name == "open_app") TRY(check_opened_program(call));
    const std::string command = is_one_of(call.name, with_commands) ? call_subject(call, ToolOrigin::built_in)
                                                                    : command_of_starter(call);
    // What runs ends there, or leaves it out: not what was judged.
    if (command.contains('\0')) return fail("A command cannot contain NUL characters.");
    CommandVerdict verdict = risky_command_reason(config.unrestricted, command, call_folder(call));
    // What reads it may be no shell: shutil.rmtree("/home")
    if (call.name == "job_write" && verdict.decision == Decision::allow)
        verdict = risky_command_reason(config.unrestricted,
                                       fmt::format("python -c '{}'", replace_all(command, "'", "'\\''")),
                                       call_folder(call));
    if (verdict.decision == Decision::refuse) return fail(std::move(verdict.text));
    return std::move(verdict.text);
}

} // namespace

GuardVerdict Guard::guard_check_call(const ToolCallContext& context, const ToolCall& made,
                                     ToolOrigin origin) {
    const GuardConfig config = settings_.load_guard_config();
    tell_of_lost_settings(context);
    const ToolCall call = made.name == "job_write" ? with_line_so_far(made) : made;
    const std::string subject = call_subject(call, origin);
    const OtherNames others = other_names(call, origin);

    TRY(check_deny_rules(config, call, subject, others));
    TRY(check_own_settings(settings_.path(), call, origin, others));
    TRY(check_read_only(config, role_of(context.run_id), call, origin));
    const std::string risk = origin == ToolOrigin::built_in ? TRY(find_risk(config, call)) : "";
    const bool asks = !risk.empty() || (config.mode == "approve" && asks_in_approve_mode(call, origin));
    if (asks && !is_allowed(config, call, subject)) TRY(ask_the_user(context, call, subject, risk));
    TRY(check_hooks(config, context, made));
    if (context.stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    if (call.name == "job_write") remember_typed(call);
    return {};
}

GuardVerdict Guard::check_typed_command(const ToolCallContext& context, const std::string& text) {
    const GuardConfig config = settings_.load_guard_config();
    const ToolCall call{"type_text", {{"text", text}}},
        as_command{"job_write", {{"input", text}, {"cwd", "~"}}};
    const OtherNames others = other_names(as_command, ToolOrigin::built_in);
    TRY(check_deny_rules(config, call, text, others));
    TRY(check_own_settings(settings_.path(), as_command, ToolOrigin::built_in, others));
    const std::string risk = TRY(find_risk(config, as_command));
    if (!risk.empty() && !is_allowed(config, call, text)) TRY(ask_the_user(context, call, text, risk));
    return {};
}

void Guard::tell_of_lost_settings(const ToolCallContext& context) {
    const auto file = settings_.guard_get().unreadable_file;
    if (!file || told_of_lost_settings_.exchange(true)) return;
    emit_agent_progress(
        events_, context.run_id, "thinking",
        fmt::format("Your agent safety settings can't be read, so none of your own rules hold. Check "
                    "them in Settings -> Agent safety. The old ones are still in {}.",
                    *file));
}

// Half a command may be typed now and the other half later, and a `cd` holds for what comes after it.
ToolCall Guard::with_line_so_far(ToolCall call) {
    if (!call.args.is_object()) return call;
    const std::string job = text_member(call.args, "job_id").value_or("");
    const std::string start = (job_folder_ ? job_folder_(job) : std::nullopt).value_or("~");
    const std::lock_guard held(lock_);
    const auto typed = typed_.find(job);
    const Typed before = typed != typed_.end() ? typed->second : Typed{"", start};
    call.args["input"] = before.unfinished_line + text_member(call.args, "input").value_or("");
    call.args["cwd"] = before.folder;
    return call;
}

void Guard::remember_typed(const ToolCall& call) {
    const std::string text = call_subject(call, ToolOrigin::built_in);
    const bool is_finished = bool_member(call.args, "newline").value_or(true);
    const std::string_view last_line = std::string_view(text).substr(text.rfind('\n') + 1);
    const std::lock_guard held(lock_);
    typed_[text_member(call.args, "job_id").value_or("")] = {
        is_finished ? "" : std::string(last_bytes(last_line, longest_unfinished_line)),
        read_command_line(text, call_folder(call)).folder};
}

GuardVerdict Guard::ask_the_user(const ToolCallContext& context, const ToolCall& call,
                                 std::string_view subject, std::string_view risk) {
    const std::string summary =
        is_blank(subject) ? call.name : fmt::format("{}: {}", call.name, truncate_ellipsis(subject, 160));
    const std::string question = risk.empty()
                                     ? fmt::format("Allow this? {}", summary)
                                     : fmt::format("Risky command ({}). Allow this? {}", risk, summary);
    if (confirmations_.request_user_confirmation(context.run_id, question, context.stop)) return {};
    return fail(
        fmt::format("The user declined this {}. Do not retry it - ask what they would like instead, or stop.",
                    risk.empty() ? "action (approval mode is on)" : "risky command"));
}

} // namespace zizo
