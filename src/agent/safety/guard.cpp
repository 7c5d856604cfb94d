/*
 * Judges a tool call before it runs: it passes, is refused with a sentence for the model, or is
 * put to the user. guard_check_call loads the rules, has typed input read in its place, and hands
 * the call with its other readings to check. There deny rules, the settings' own protection and
 * read-only mode refuse at once, while risks and needed approvals are gathered for one question.
 * Hooks come after that, and only then is a job's input remembered. check_typed_command leads text
 * for a terminal through the same check. The run's mandate carries answers and the origins of code
 * from call to call.
 */
#include "agent/safety/guard.h"

#include "agent/progress.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/commands/command_safety.h"
#include "agent/safety/commands/linux_commands.h"
#include "agent/safety/commands/names_as_options.h"
#include "agent/safety/commands/programs.h"
#include "agent/safety/guard_rules.h"
#include "agent/safety/hooks.h"
#include "agent/safety/lasting_places.h"
#include "agent/safety/outside_code.h"
#include "agent/safety/question_about.h"
#include "agent/state/paths.h"
#include "agent/state/registries.h"
#include "base/file_names.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/input.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

using Decision = CommandVerdict::Decision;

constexpr std::size_t longest_command = 128 * 1024; // the system starts no shell with a longer one

// Holds one rule against what a call reaches beyond its own subject. Names, paths and whole trees
// have a matcher each, and one hit is enough.
bool covers(const std::string& rule, std::string_view tool, const OtherNames& others) {
    const auto any = [&](const auto& all, auto matches) {
        return std::ranges::any_of(all, [&](const auto& one) { return matches(rule, tool, one); });
    };
    return any(others.names, guard_rule_matches) ||
           any(others.paths, others.are_of_a_command ? guard_rule_names_path : guard_rule_matches_path) ||
           any(others.trees, guard_rule_reaches_into);
}

// Each rule is tried on the subject, on the other names, and on those once more with the rule's
// folder resolved, so that a rule on a linked folder also meets the path behind the link. Since
// check calls this before it looks at allow rules, a deny wins over an allow.
GuardVerdict check_deny_rules(const GuardConfig& config, std::string_view tool, const ToolCall& call,
                              const OtherNames& others) {
    for (const std::string& rule : config.deny)
        if (guard_rule_matches(rule, tool, call.subject()) || covers(rule, tool, others) ||
            covers(with_real_folder(rule), tool, others))
            return fail(
                fmt::format("Blocked by the user's deny rule \"{}\".", rule),
                "Do not try to get around it - tell the user what you wanted to do and why it was blocked.",
                FailureKind::refused);
    return {};
}

// Before anything else looks at it.
GuardVerdict check_command_text(const ReadLine& line) {
    if (line.text().size() > longest_command)
        return fail("This is too long for a command (over 128 KiB).", "Put it into a file with write_file.");
    // What runs ends there, or leaves it out: not what was judged.
    if (line.text().contains('\0')) return fail("A command cannot contain NUL characters.");
    // With a file called "-rf" in the folder, "rm *" would hand that name to rm as a switch. The
    // result thus depends on the files that are there now, not on the text alone.
    if (const auto name = name_taken_for_option(line))
        return fail(
            fmt::format("Nothing was run: \"{}\" also means {}, whose name the program would take for "
                        "an option.",
                        name->pattern, name->file.string()),
            fmt::format("Write \"./{}\" in its place.", name->pattern));
    if (std::ranges::any_of(line.runs().all(), sends_input))
        return fail(
            "Nothing was run: such a program presses keys and buttons in whatever window the user is in.",
            "Use press_key, type_text and click, which know the right one.");
    return {};
}

// True where the redirections as written tell all that a command changes: it only looks, and no
// target holds a variable or substitution that the shell fills in later.
bool shows_what_it_writes(const PlainCommand& command) {
    return surely_only_looks(command) && std::ranges::none_of(command.writes, [](const std::string& file) {
               return file.find_first_of("$`") != std::string::npos;
           });
}

// Otherwise the agent could take its own rules away.
GuardVerdict check_own_settings(const GuardSettings& settings, const ToolCall& call,
                                const OtherNames& others) {
    if (settings.path().empty() || !may_change_something(call)) return {};
    const fs::path folder = settings.path().parent_path();
    std::vector<fs::path> written;
    // Deleting or moving the folder one level above takes the settings along: with the file at
    // a/b/rules, "rm -r a" is judged as if it wrote a/b.
    for (const auto& [path, how, is_named] : paths_changed_by(call)) {
        // With all that lies further above, the home folder too, command safety deals.
        const bool takes_them = (how == ChangedPath::How::deleted || how == ChangedPath::How::moved) &&
                                real_path(path) == folder.parent_path();
        if (how != ChangedPath::How::may_change) written.push_back(takes_them ? folder : path);
    }
    // A program may write to a file whose name it gets, so the other paths count as written too,
    // unless each command on the line only looks.
    if (!runs_commands(call) || !std::ranges::all_of(line_of(call).runs().commands, shows_what_it_writes))
        written.insert(written.end(), others.paths.begin(), others.paths.end());
    // The settings folder itself, with or without a slash at its end, gets the answer for the
    // settings file.
    for (const fs::path& path : written)
        TRY(settings.may_be_written(path == folder || path == folder / "" ? settings.path() : path));
    return {};
}

// A researcher is held to this in every mode, and gets its own sentence even when read-only mode
// is on.
GuardVerdict check_read_only(const GuardConfig& config, std::string_view run_id, const ToolCall& call) {
    if ((config.mode != "read_only" && !is_researcher(run_id)) || !may_change_something(call)) return {};
    if (is_researcher(run_id))
        return fail(
            "This is a read-only research sub-agent: it can read, search and fetch, but not change anything.",
            "Report what you found; the main agent makes the changes.");
    return fail("Read-only mode is on (Settings -> Agent safety): I can look at things but not change files, "
                "run commands that modify anything, or control the screen.",
                "Tell the user what you would do, or ask them to switch the mode if they want you to make "
                "the change.",
                FailureKind::refused);
}

// Rests on the order of the values of Effect: those before files are not asked about.
bool asks_in_approve_mode(const ToolCall& call) {
    return call.tool->effect >= Effect::files && may_change_something(call);
}

// After a no to a question in the model's own words, a new file is only asked about if that has named it.
bool is_another_file(const Mandate& mandate, const fs::path& path) {
    // One plain no to a call makes this false for every path, since only a no to a question in
    // words can be passed over. After such a no to "Delete notes.txt?", a new plan.txt passes and
    // a new notes.txt does not.
    return !is_there(path) && std::ranges::all_of(mandate.answers(), [&](const UserAnswer& answer) {
        return answer.allowed || (answer.is_to_words() && !answer.what.contains(path.filename().string()));
    });
}

// Else what the user has just said no to would be done in another way: by another tool, or a script.
bool asks_after_a_no(const ToolCallContext& context, const ToolCall& call) {
    // The pointer may be null, which counts as no refusal. Confirmations::ask sets the flag after
    // a no and clears it after a yes.
    if (!context.needs_a_yes || !*context.needs_a_yes || !call.tool->does_work) return false;
    const auto paths = call.paths();
    const fs::path file =
        call.tool->effect == Effect::files && !paths.empty() ? resolve_agent_path(paths.front()) : "";
    // Only the first path of a tool that works on files can earn the exemption. With other effects
    // the path stays empty, so such a call is asked about as soon as it may change something.
    const bool may_be_made = !file.empty() && (path_within_dir(file, agent_scratch_dir()) ||
                                               is_another_file(*context.mandate, file));
    return !may_be_made && may_change_something(call);
}

// What is there already and may be different after the call, as it really lies. Of the home folder and what
// lies above it nobody has said no to all.
std::vector<ChangedPath> paths_at_stake(const ToolCall& call) {
    const fs::path home = real_path(user_folder(UserFolder::home).value_or("/"));
    std::vector<ChangedPath> at_stake;
    for (const ChangedPath& changed : paths_changed_by(call)) {
        const fs::path path = real_path(changed.path);
        // The test on home asks whether home lies within the path: with /home/a as home, /home and
        // /home/a drop out and /home/a/b stays. A created file has nothing to lose. Folders get a
        // slash at the end, which tells them from files.
        if (changed.how != ChangedPath::How::created && !path_within_dir(home, path) &&
            !path_within_dir(path, agent_scratch_dir()))
            at_stake.push_back({leads_to_folder(path) ? path / "" : path, changed.how});
    }
    return at_stake;
}

// The mandate is told of the call first and asked second, with the same text and paths both times.
// The text has the form "tool: subject" that Confirmations::ask records, so the two have to change
// together.
bool is_refused(Mandate& mandate, std::string_view tool, const ToolCall& call) {
    if (!mandate.has_refusals() || !may_change_something(call)) return false;
    const std::string what = fmt::format("{}: {}", tool, call.subject());
    const auto at_stake = paths_at_stake(call);
    mandate.begins(what, at_stake);
    return mandate.refuses(what, at_stake);
}

// "npm test > log" is still npm test, and "npm test > ~/.bashrc" is something else.
bool writes_elsewhere(const ShellCommand& command, const fs::path& folder) {
    // For a command in /p, a new /p/out.txt and an existing /p/build.log are near, but an existing
    // /p/main.c is elsewhere, as it would be overwritten. A target that only shows itself at run
    // time is elsewhere too.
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
    // The text is empty when a command has no words, as when it only sets variables. A
    // substitution behind "cd" is a command of its own in the line and is judged there.
    if (text.empty() || text.starts_with("cd ")) return true;
    // Read again by itself, so that the rest of the line has no say. Approve mode takes only what
    // reads; the other modes take what raises no risk.
    const ReadLine line(text, folder);
    return config.mode == "approve" ? line.is_read_only()
                                    : risky_command_reason(false, line).decision == Decision::allow;
}

// An allowed command brings no others along: for "npm test*", "npm test; rm -rf ../x" is still asked about,
// unless a rule names the two together. A harmless one passes beside it, but not where something speaks
// against the line that only shows itself on the disk.
enum class Beside { harmless, nothing };
bool is_allowed_command(const GuardConfig& config, std::string_view tool, const ReadLine& read,
                        Beside beside) {
    const std::string_view line = read.text();
    std::vector<std::string> patterns;
    bool matches_line = false, names_files = false;
    for (const std::string& rule : config.allow) {
        const auto pattern = guard_rule_pattern(rule, tool);
        if (!pattern) continue;
        // Kept even if it does not match the whole line, because it may name one of its commands:
        // with "make*" and "git push*" allowed, the first matches "make; git push" and the second
        // covers the push.
        patterns.emplace_back(*pattern);
        if (!glob_match(*pattern, line)) continue;
        if (*pattern == "*" || lower_case(*pattern) == lower_case(trim(line))) return true;
        matches_line = true;
        names_files = names_files || pattern->contains('>');
        if (pattern->find_first_of(";&|\n") != std::string::npos)
            for (const ShellCommand& named : read_shell_line(*pattern).commands)
                patterns.push_back(named.text());
    }
    const auto& commands = read.written().commands;
    // For the rule "make*" and the line "make && ls > list", the rule matches the line, but "ls"
    // is not named and its redirection keeps it from being harmless, so the line is not allowed. A
    // lone command counts as named once the line has matched.
    return matches_line && std::ranges::all_of(commands, [&](const ShellCommand& command) {
               const auto names_it = [&](const std::string& pattern) {
                   return glob_match(pattern, command.text());
               };
               const bool is_named = commands.size() == 1 || std::ranges::any_of(patterns, names_it);
               return (is_named && (names_files || !writes_elsewhere(command, read.folder()))) ||
                      (beside == Beside::harmless && is_harmless(config, command, read.folder()));
           });
}

// What counts is where a path leads: "~/project/*" does not allow "~/project/../.bashrc".
bool is_allowed(const GuardConfig& config, std::string_view tool, const ToolCall& call,
                Beside beside = Beside::harmless) {
    std::string subject = call.subject();
    if (runs_commands(call)) return is_allowed_command(config, tool, line_of(call), beside);
    std::optional<fs::path> real;
    // Where the subject ends with the path, that part gives way to the path it really leads to, so
    // that rules meet the goal of a link and not its name. Other subjects are matched as they are.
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

// Hooks run in the order of the settings, after the rules and the user's yes, so they see only
// calls that have passed both. The first that blocks ends it; after another outcome the next one
// has its turn.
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
    // A target of one word, or one that is there on the disk with its blanks, goes through. For
    // "/bin/bash -c ls" the program is what follows the last slash, "bash"; without a slash, npos
    // + 1 wraps to 0 and the whole word stays.
    const std::string target = text_member(call.args, "target").value_or("");
    const auto words = split_words(target);
    if (words.size() < 2 || is_there(resolve_agent_path(target))) return {};
    const std::string_view program = words.front().substr(words.front().rfind('/') + 1);
    if (!runs_other_programs(program)) return {};
    return fail(fmt::format("\"{}\" is a command, and open_app opens programs and files only.", target),
                "Use run_command.");
}

// The reason to ask the user first, or none. Fails with the refusal.
Result<std::string> find_risk(const GuardConfig& config, const ToolCallContext& context, const ToolCall& call,
                              const UndoesOwnWork& undoes_own_work) {
    if (call.name == "open_app") TRY(check_opened_program(call));
    const ReadLine& line = line_of(call);
    const Origins& origins = context.mandate->origins;
    CommandVerdict verdict = risky_command_reason(config.unrestricted, line, origins, undoes_own_work);
    // What reads it may be no shell: shutil.rmtree("/home")
    if (reading_of(call).typed_into != TypedInto::nothing && verdict.decision == Decision::allow)
        verdict = risky_command_reason(config.unrestricted,
                                       {"python -c " + as_one_word(line.text()), line.folder()});
    if (verdict.decision == Decision::refuse)
        return fail(std::move(verdict.text), std::move(verdict.advice), FailureKind::refused);
    // Downloaded code is a reason of its own only if the verdict has found none, and not in
    // unrestricted mode. To check, an empty text means that there is nothing to ask.
    const bool may_run = verdict.decision == Decision::allow && !config.unrestricted;
    if (may_run && !sources_of_code_in(call, origins).empty())
        return std::string("running code downloaded from the internet");
    return std::move(verdict.text);
}

} // namespace

// Puts what the job has not run yet in front of the new input, so that halves are judged as one
// command: "rm -r" now and " build" later are read as "rm -r build", in the folder where the shell
// stands.
void Guard::find_place_of(const ToolCall& call) const {
    if (call.name != "job_write") return;
    const ToolArguments arguments(call.args);
    const auto before = state_of_job(arguments.trimmed("job_id").value_or(""));
    note_typed(call, before.unfinished + arguments.text("input"), before.folder);
}

// A remembered state comes first, because a cd may have moved the shell away from the job's own
// folder.
TypedLines::State Guard::state_of_job(const std::string& job) const {
    if (auto state = jobs_.state_of(job)) return std::move(*state);
    const auto folder = job_folder_ ? job_folder_(job) : std::nullopt;
    return {"", resolve_agent_path(folder.value_or("~"))};
}

// Jobs that job_folder_ does not know leave no state behind. A missing "newline" counts as true,
// since an empty optional is unequal to false.
void Guard::note_input(const ToolCall& call) {
    const ToolArguments arguments(call.args);
    const std::string job = arguments.trimmed("job_id").value_or("");
    if (!job_folder_ || !job_folder_(job)) return;
    // Without input the tool types nothing, not even the end of a line.
    const bool ends_the_line = !arguments.text("input").empty() && bool_member(call.args, "newline") != false;
    jobs_.add(job, line_of(call), ends_the_line);
}

// The order matters: the place must be found before the call is read, and input is noted only once
// nothing has refused it, or the remembered text would hold what the shell never got.
GuardVerdict Guard::guard_check_call(const ToolCallContext& context, const ToolCall& call,
                                     const AboutFiles& files) {
    const GuardConfig config = settings_.load_guard_config();
    tell_of_lost_settings(context);
    if (!call.reading) find_place_of(call);
    TRY(check(config, context, all_in(call), files));
    TRY(check_hooks(config, context, call));
    if (call.name == "job_write") note_input(call);
    return {};
}

// A refusal returns at once, even from a later reading, while a question is only noted, so that
// nobody is asked about what a rule then refuses. The first risk found stays; a mere need for
// approval gives way to it. The call itself must be the first entry, because undoes_own_work holds
// for that alone.
GuardVerdict Guard::check(const GuardConfig& config, const ToolCallContext& context,
                          const std::vector<Judged>& all, const AboutFiles& files) {
    const Judged* to_ask = nullptr;
    std::string reason;
    for (const Judged& judged : all) {
        const auto& [tool, call] = judged;
        if (runs_commands(call)) TRY(check_command_text(line_of(call)));
        const OtherNames& others = other_names(call);
        TRY(check_deny_rules(config, tool, call, others));
        TRY(check_own_settings(settings_, call, others));
        TRY(check_read_only(config, context.run_id, call));
        const UndoesOwnWork undoes_own_work =
            &judged == &all.front() ? files.undoes_own_work : UndoesOwnWork();
        std::string risk = call.tool->effect != Effect::unknown
                               ? TRY(find_risk(config, context, call, undoes_own_work))
                               : "";
        // Deny rules may not have met every name here. Without such rules the number makes no
        // difference.
        if (risk.empty() && others.are_too_many && !config.deny.empty())
            risk = "naming too many files to check against your rules";
        // For a terminal, the user has been asked whether it may be used at all.
        const bool needs_approval = reading_of(call).typed_into != TypedInto::elsewhere &&
                                    (call.tool->always_asks || asks_after_a_no(context, call) ||
                                     (config.mode == "approve" && asks_in_approve_mode(call)));
        // A no that the user gave earlier outweighs an allow rule, so it is tested apart from
        // is_allowed.
        if (reason.empty() && (is_refused(*context.mandate, tool, call) ||
                               ((!risk.empty() || needs_approval) && !is_allowed(config, tool, call)))) {
            to_ask = &judged;
            reason = risk;
        }
    }
    // Asked for even when a reason stands already, as the objection may fail and so refuse the
    // call. Its text only counts without another reason, and an allow rule then has to name each
    // command.
    if (const std::string more = files.objection ? TRY(files.objection()) : "";
        reason.empty() && !more.empty())
        if (const auto& [tool, call] = all.front();
            !config.unrestricted && !is_allowed(config, tool, call, Beside::nothing)) {
            to_ask = &all.front();
            reason = more;
        }
    return to_ask ? ask_the_user(context, *to_ask, reason) : GuardVerdict();
}

// Behind somebody else's tool there may be a shell.
std::vector<Guard::Judged> Guard::all_in(const ToolCall& call) {
    if (call.name == "job_write") return all_typed(call.name, call, ToolArguments(call.args).text("input"));
    std::vector<Judged> all = {{call.name, call}};
    if (call.tool->effect != Effect::unknown) return all;
    // Judged as if run_command had got them, so the rules for that tool hold for these lines too.
    for (const std::string& line : lines_for_a_shell(call.args))
        all.push_back({"run_command", typed_line(line, TypedInto::elsewhere)});
    return all;
}

// New text is also judged without what came before it. After an unfinished echo with an open
// quote, "rm -r x" is part of a quoted word in the joined line, but a command by itself.
std::vector<Guard::Judged> Guard::all_typed(const std::string& tool, const ToolCall& call,
                                            const std::string& text) {
    std::vector<Judged> all = {{tool, call}};
    const ReadLine& line = line_of(call);
    if (line.text() != text)
        all.push_back({tool, typed_line(text, reading_of(call).typed_into, line.folder())});
    return all;
}

// Joins the text to what this run typed earlier and has not ended. The last line break is taken
// off and kept as a flag for TypedLines. On a refusal it returns before the text is added, so the
// remembered state stays as it was.
GuardVerdict Guard::check_typed_command(const ToolCallContext& context, const std::string& text) {
    std::string typed = replace_all(text, "\r", "\n");
    const bool ends_the_line = typed.ends_with('\n');
    if (ends_the_line) typed.pop_back();
    // It may be another terminal each time.
    const std::string before = terminals_.state_of(context.run_id).value_or(TypedLines::State{}).unfinished;
    const ToolCall call = typed_line(before + typed, TypedInto::elsewhere);
    // Enter alone runs what has been judged already.
    const std::vector<Judged> all = all_typed("type_text", call, typed);
    // What is typed into a terminal passes no other gate for the files that it changes, and nobody knows in
    // which folder it stands.
    const auto objection = [&]() -> Result<std::string> {
        const auto deletes = [](const PlainCommand& command) {
            return is_listed(command.program, "rm unlink shred") && !command.operands().empty();
        };
        for (const Judged& judged : all)
            if (std::ranges::any_of(line_of(judged.call).runs().commands, deletes))
                return std::string("deleting what nobody keeps a copy of");
        return reason_to_ask_about_places(call, paths_changed_by(call));
    };
    // Blank text skips the check but is still added, because Enter ends the line, and a cd in it
    // may move the shell.
    if (!is_blank(typed)) TRY(check(settings_.load_guard_config(), context, all, {objection}));
    terminals_.add(context.run_id, line_of(call), ends_the_line);
    return {};
}

// Goes by the name request_confirmation, so that Confirmations::ask records it as a question in
// words and not as the answer to a call.
Result<> Guard::ask_whether_to_keep(const ToolCallContext& context, const std::vector<std::string>& files) {
    const std::string question =
        fmt::format("This came along and would act by itself from now on, as with each sign-in: {}. Keep it?",
                    join(files, ", "));
    return confirmations_.ask(context, {question, "request_confirmation", question}, {});
}

// Gives the text that key presses would type: "h" and "i" give "hi", a key whose character is a
// carriage return gives a line break, and "ctrl+v" gives what the clipboard holds now. "alt+v" and
// "ctrl+c" give nothing.
std::string text_of_keys(const std::vector<std::string>& combos, Clipboard& clipboard) {
    constexpr std::string_view pastes = "v insert ins";
    std::string text;
    for (const std::string& combo : combos) {
        const std::string name = lower_case(trim(std::string_view(combo).substr(combo.rfind('+') + 1)));
        const bool is_alone = !combo.contains('+');
        const char32_t character = character_of(key_named(name).value_or(Key()));
        if (character == U'\r')
            text += "\n";
        else if (!is_alone && !lower_case(combo).starts_with("alt+") && is_listed(name, pastes)) // a menu's
            text += clipboard.text().value_or("");
        else if (is_alone && !is_control(character))
            append_character(text, character);
    }
    return text;
}

// The flag is only taken once a file is found unreadable, and exchange lets a single caller
// through even if several threads get here at once.
void Guard::tell_of_lost_settings(const ToolCallContext& context) {
    const auto file = settings_.guard_get().unreadable_file;
    if (!file || told_of_lost_settings_.exchange(true)) return;
    emit_remark(events_, context.run_id,
                fmt::format("Your agent safety settings can't be read, so none of your own rules hold. Check "
                            "them in Settings -> Agent safety. The old ones are still in {}.",
                            *file));
}

// A yes holds only for the change that was shown. After each one the change is worked out anew,
// and if it differs the question is put again with the new one. A no leaves the loop through TRY,
// before a source is allowed.
GuardVerdict Guard::ask_the_user(const ToolCallContext& context, const Judged& judged,
                                 std::string_view risk) {
    Question question = question_about(context, judged.tool, judged.call, risk);
    question.at_stake = paths_at_stake(judged.call);
    while (true) {
        TRY(confirmations_.ask(
            context, question,
            fail(fmt::format("The user declined this {}.", risk.empty() ? "action" : "risky command"),
                 "Do not retry it - ask what they would like instead, or stop.")
                .error()));
        // He may have gone on with the file while he thought about it.
        auto change = question_about(context, judged.tool, judged.call, risk).change;
        if (change == question.change) break;
        question.change = std::move(change);
    }
    // He has been asked about it on its way; from here on it is as good as his own.
    Origins& origins = context.mandate->origins;
    for (const std::string& source : sources_of_code_in(judged.call, origins))
        origins.allow(source);
    return {};
}

} // namespace zizo
