/*
 * Judges a command line before it runs and answers with a refusal, a question to the user, or no
 * objection. The text is put in lower case and stripped of its data, then cut into single
 * commands; these are tested by a few token checks and by a table of rules. Commands that the
 * parser has found behind quotes and wrappers are written out as text again and pass the same
 * tests. Checks declared in other headers follow for what text alone cannot tell. Refusals are
 * looked for first, and the first reason found ends the search.
 */
#include "agent/safety/commands/command_safety.h"

#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/data_in_line.h"
#include "agent/safety/commands/ended_programs.h"
#include "agent/safety/commands/linux_commands.h"
#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/sent_out.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <ranges>
#include <span>
#include <vector>

// These rules look at the text of a line and at nothing else, and hold for every system. What the line would
// run here is looked at in linux_commands.
namespace zizo {

namespace {

using Decision = CommandVerdict::Decision;
using Tokens = std::vector<std::string_view>;
using Names = std::string_view[];

// Cuts at blanks first, then at each separator, and drops empty pieces: "a&&b" with "&" gives "a"
// and "b". The tokens are views into `text`, which has to outlive them.
Tokens split_at(std::string_view text, std::string_view separators) {
    Tokens tokens;
    for (std::string_view word : split_words(text))
        while (!word.empty()) {
            const std::size_t end = std::min(word.find_first_of(separators), word.size());
            if (end > 0) tokens.push_back(word.substr(0, end));
            word.remove_prefix(std::min(end + 1, word.size()));
        }
    return tokens;
}

// Takes quotes off both ends only, so one in the middle stays. A token of nothing but quotes
// becomes empty, and callers must cope with that.
std::string_view without_quotes(std::string_view token) {
    const std::size_t begin = token.find_first_not_of("\"'");
    if (begin == std::string_view::npos) return {};
    return token.substr(begin, token.find_last_not_of("\"'") + 1 - begin);
}

// Takes "c:" as well as "c:\" and "c:/", since `format` gets its token with the slash still on,
// while is_protected_target has cut it off. The cast to unsigned char is needed because
// std::isalpha is undefined for negative values.
bool is_drive(std::string_view token) {
    token = without_quotes(token);
    return (token.size() == 2 || token.size() == 3) && std::isalpha(static_cast<unsigned char>(token[0])) &&
           token[1] == ':' && (token.size() == 2 || static_cast<unsigned char>(token[2]) < 0x80);
}

// Expects lower case. A lone slash is tested before the slashes at the end are cut, as nothing
// would be left of it afterwards. The cut makes "~/" and "~" the same, and likewise "c:\windows\"
// and "c:\windows".
bool is_protected_target(std::string_view token) {
    token = without_quotes(token);
    if (token == "/" || token == "\\") return true;
    token = token.substr(0, token.find_last_not_of("/\\") + 1);
    return is_drive(token) || token.ends_with(":\\windows") || token == "$env:userprofile" ||
           token == "$home" || token == "~";
}

// Whether one of the tokens is followed, within so many others, by one that passes the test.
bool followed_by(const Tokens& tokens, std::string_view firsts, std::size_t within, auto test) {
    // The window is clipped to the tokens that are left, so a match at the very end looks at an
    // empty span. With `within` 1 only the next token counts.
    for (std::size_t i = 0; i < tokens.size(); ++i)
        if (is_listed(tokens[i], firsts) &&
            std::ranges::any_of(std::span(tokens).subspan(i + 1, std::min(within, tokens.size() - i - 1)),
                                test))
            return true;
    return false;
}

// Expects lower case, as every name here is compared as it stands. The reasons are literals, so
// the returned view stays valid after `line` is gone.
std::optional<std::string_view> destructive_kind_of_text(std::string_view line) {
    const Tokens tokens = split_at(line, "&();|");
    const auto is_switch = [](std::string_view token) {
        return token.starts_with('/') || token.starts_with('-');
    };

    // These names count wherever they stand as a token, with no look at what follows. `shutdown`
    // is kept apart because it counts only with a switch right behind it: "shutdown /s" matches,
    // the bare word does not.
    const auto ends_machine = [](std::string_view token) {
        return is_listed(token, "mkfs diskpart stop-computer restart-computer");
    };
    if (followed_by(tokens, "format", 1, is_drive)) return "disk format";
    if (std::ranges::any_of(tokens, ends_machine) ||
        followed_by(tokens, "shutdown shutdown.exe", 1, is_switch))
        return "shutting down / repartitioning the machine";
    if (line.contains("cipher /w")) return "disk wipe";
    // Switches and other targets may stand between: in "rm -rf build /" the slash is the third
    // token after `rm`, well within the six.
    if (followed_by(tokens, "rd rm ri del rmdir remove-item", 6, is_protected_target))
        return "recursive delete of a drive, the system, or your home folder";
    return std::nullopt;
}

// A command in lower case, with what the rules ask of it.
struct Line {
    // Only a view: the string must live as long as the Line. It must also stay declared before
    // `tokens`, whose initializer reads it.
    std::string_view text;
    bool line_runs_a_download = false; // which takes several commands
    Tokens tokens = split_at(text, "\"&'(),;{|}");

    // Looks for parts anywhere in the text, also inside a word. Rules that need a word's limits
    // therefore write the blanks into the part, as in " add | delete ".
    bool has(std::string_view parts) const { // "/create|/delete"
        return std::ranges::any_of(split(parts, "|"),
                                   [&](std::string_view part) { return text.contains(part); });
    }
    // Compares whole tokens, unlike `has`: "reg" is not found in "register".
    bool has_word(std::string_view wanted) const {
        return std::ranges::any_of(tokens, [&](std::string_view token) { return is_listed(token, wanted); });
    }
};
// A single command may show only the download or only the shell, so the whole line is judged once
// and the result copied into each Line. Being a plain function, it fits the `matches` pointer of a
// Rule.
bool runs_a_download(const Line& line) { return line.line_runs_a_download; }

// Quotes need no care here, since a Line's tokens are already cut at them. Only these exact
// targets count; a path below them is left to is_tree_delete_by_path, which asks instead of
// refusing.
bool deletes_drive_or_home(const Line& line) {
    constexpr std::string_view targets = "/* ~/* c:\\* c:/* $home/* c:\\users c:\\windows";
    return followed_by(line.tokens, "rm rd del erase rmdir remove-item", 7,
                       [](std::string_view token) { return is_listed(token, targets); });
}

// Needs the whole line, with its pipes: a source and a way to run it must both occur, in whatever
// order.
bool is_download_run_in(std::string_view line) {
    static constexpr Names sources = {"http", "curl", "wget", "iwr", "invoke-webrequest", "downloadstring"};
    static constexpr Names runs = {"| sh",  "|sh",  "| bash",           "|bash", "| iex", "|iex",
                                   "iex (", "iex(", "invoke-expression"};
    const auto written = [&](std::string_view part) { return line.contains(part); };
    const auto is_run = [&](std::string_view part) { // "| sha256sum" is no shell
        // Each piece after the first begins right behind one occurrence of `part`. In "| sh -s"
        // that is a blank, so a shell is meant; in "| sha256sum" it is "a", so the name goes on. A
        // part that ends with "(" is complete by itself, whatever follows.
        for (const std::string_view behind : split(line, part) | std::views::drop(1))
            if (behind.empty() || part.ends_with('(') || !std::isalnum(static_cast<unsigned char>(behind[0])))
                return true;
        return false;
    };
    return std::ranges::any_of(sources, written) && std::ranges::any_of(runs, is_run);
}

// For `rm`, long options are kept out of the search for the letter, or the "r" in "--force" would
// count as recursive. As the text is in lower case, "-R" is found as "-r".
bool deletes_recursively(std::string_view program, std::string_view token) {
    if (program == "rm")
        return (token.starts_with('-') && !token.starts_with("--") && token.contains('r')) ||
               token == "--recursive";
    if (program == "ri" || program == "remove-item") return token.size() > 3 && token.starts_with("-rec");
    return token == "/s";
}

// Whether a token names a place outside the current folder, or one that cannot be told from the
// text, such as "$dir" or "%temp%". "/s" is taken for a switch because of its two characters;
// "build" is relative and does not count.
bool is_path_by_position(std::string_view token) {
    if (token.starts_with('-') || (token.size() == 2 && token.starts_with('/'))) return false;
    token = without_quotes(token);
    const bool on_a_drive = token.size() > 2 && std::isalpha(static_cast<unsigned char>(token[0])) &&
                            token[1] == ':' && (token[2] == '/' || token[2] == '\\');
    return on_a_drive || token.starts_with('/') || token.starts_with('~') || token.starts_with('$') ||
           token.contains('%') || token.contains("..") || token.contains(":\\");
}

// Also used in risky_command_reason to count deletions. Both uses must keep the same list, or a
// removal that raised the rule could be missing from the count that dismisses it.
constexpr std::string_view deletions = "rm ri remove-item rd rmdir del erase";

bool is_tree_delete_by_path(const Line& line) {
    for (std::size_t i = 0; i < line.tokens.size(); ++i) {
        const std::string_view program = line.tokens[i];
        if (!is_listed(program, deletions)) continue;
        // The switch and the path may come in either order but must both lie in these nine tokens.
        // "rm -rf /tmp/x" has both; "rm -rf build" lacks the path.
        const auto window =
            std::span(line.tokens).subspan(i + 1, std::min<std::size_t>(9, line.tokens.size() - i - 1));
        if (std::ranges::any_of(
                window, [&](std::string_view token) { return deletes_recursively(program, token); }) &&
            std::ranges::any_of(window, is_path_by_position))
            return true;
    }
    return false;
}

// `front` and `back` further down are valid because has_word has found a token by then.
bool changes_system_files(const Line& line) {
    constexpr std::string_view folders = "c:\\windows|system32|/etc/|/usr/|/system/";
    if (!line.has(folders) ||
        !line.has_word(
            "rm mv cp del ren move copy erase chmod chown icacls takeown out-file new-item move-item "
            "copy-item remove-item set-content rename-item"))
        return false;
    // A copy leaves its source as it is.
    const bool only_copies = is_listed(line.tokens.front(), "cp copy copy-item") && !line.has_word("-t");
    // For a plain copy only the last token, its destination, counts: "cp /etc/hosts ." passes, "cp
    // hosts /etc/" does not. With "-t" the destination stands elsewhere, so the whole text
    // decides.
    return !only_copies || Line{line.tokens.back()}.has(folders);
}

// What speaks against a command: it has a word of each group ("dd & of=/dev/…"), and of each group in its
// text one of the parts. What is left out is no condition.
struct Rule {
    Decision decision;
    std::string_view reason, words = "", text = "";
    bool (*matches)(const Line&) = nullptr;

    // All three conditions must hold for the same command, and empty ones pass. For "git clean&
    // -f| -d" the text needs "git clean" and one of " -f" and " -d".
    bool speaks_against(const Line& line) const {
        return std::ranges::all_of(split(words, "&"),
                                   [&](auto group) { return is_blank(group) || line.has_word(group); }) &&
               std::ranges::all_of(split(text, "&"), [&](auto group) { return line.has(group); }) &&
               (!matches || matches(line));
    }
};

// Wordings that several rules share. The user reads them after "this looks like" or as the reason
// for a question, so they are phrases and not sentences.
constexpr std::string_view backups = "deleting system backups (shadow copies)",
                           pushes = "force-pushing rewrites shared history",
                           registry = "editing the Windows registry",
                           network = "changing firewall or network settings",
                           services = "installing or removing a background service or scheduled task",
                           as_administrator = "running with administrator rights";
using enum Decision;
// clang-format off
constexpr Rule rules[] = { // the first that matches decides
    {refuse, "a fork bomb", "", ":(){|:() {"},
    {refuse, "deleting everything in a drive root or home folder", "", "", deletes_drive_or_home},
    {refuse, "writing raw data over a disk", "dd & of=/dev/… of=\\\\.\\…"},
    {refuse, "wiping or repartitioning a disk",
     "mkfs.… diskpart clear-disk format-volume initialize-disk remove-partition"},
    {refuse, backups, "vssadmin", "delete&shadow"},
    {refuse, backups, "wbadmin", "delete"},
    {refuse, backups, "wmic", "shadowcopy&delete"},
    {refuse, "changing the boot configuration", "bcdedit", "/delete|/set"},
    {ask, pushes, "", "git push&--force"},
    {ask, pushes, "-f", "git push"},
    {ask, takes_back, "", "git reset --hard|git checkout -- .|git restore ."},
    {ask, takes_back, "", "git clean& -f| -d"},
    {ask, "running code downloaded from the internet", "", "", runs_a_download},
    {ask, deletes_a_tree, "", "", is_tree_delete_by_path},
    {ask, "changing PowerShell's security policy", "", "set-executionpolicy"},
    {ask, registry, "reg", " add | delete | import "},
    {ask, registry, "", "set-itemproperty hk|new-itemproperty hk|remove-item hk|remove-itemproperty hk"},
    {ask, network, "netsh"},
    {ask, network, "", "set-netfirewallrule|new-netfirewallrule|remove-netfirewallrule|disable-netadapter"},
    {ask, services, "schtasks", "/create|/delete"},
    {ask, services, "sc", " create | delete | config "},
    {ask, services, "", "register-scheduledtask|new-service"},
    {ask, "publishing something publicly", "",
     "npm publish|cargo publish|twine upload|docker push|gh release create|pnpm publish|yarn publish"},
    {ask, "deleting Docker data", "",
     "docker system prune|docker volume rm|docker volume prune|docker rm -f|docker rmi -f"},
    {ask, "uninstalling software", "",
     "winget uninstall|choco uninstall|brew uninstall|apt remove|apt-get remove|apt purge|dnf remove|pacman -r|"
     "npm uninstall -g|npm rm -g"},
    {ask, as_administrator, "sudo"},
    {ask, as_administrator, "", "-verb runas|-verb 'runas'"},
    {ask, "changing system files", "", "", changes_system_files}};
// clang-format on

std::optional<std::string_view> first_reason(Decision decision, const std::vector<std::string>& texts,
                                             bool line_runs_a_download = false,
                                             const std::function<bool(const Rule&)>& is_unfounded = {}) {
    // These Lines hold views into `texts`, which must not change while they are in use.
    std::vector<Line> lines;
    for (const std::string& text : texts)
        lines.push_back({text, line_runs_a_download});
    // Rules are the outer loop, so an earlier rule wins over a later one whichever command it
    // matches. `is_unfounded` is asked only about a rule that has matched, and dismissing it lets
    // the later rules still speak: a harmless removal under `sudo` is still reported for `sudo`.
    for (const Rule& rule : rules)
        if (rule.decision == decision &&
            std::ranges::any_of(lines, [&](auto& line) { return rule.speaks_against(line); }) &&
            !(is_unfounded && is_unfounded(rule)))
            return rule.reason;
    return std::nullopt;
}

// The commands as they are written: in "rm a.txt; cd ~" nobody deletes his home. The end of `find -exec` is
// none of a command, and Vim's begin with "!".
std::vector<std::string> written_commands(const std::string& line) {
    // Must come before the cutting, or the ";" of "\;" would end a command in the middle. Pipes
    // are not cut, so a pipeline remains one text.
    std::string separated = replace_all(line, "\\;", " ");
    std::ranges::replace_if(
        separated, [](char letter) { return std::string_view(";&!").contains(letter); }, '\n');
    // The result owns its strings, since `separated` ends with this function.
    const auto commands = split(separated, "\n");
    return {commands.begin(), commands.end()};
}

// Each command without quotes and tricks, and without what it only prints. A blank within an argument must
// not make two of it. Code has its own commands.
std::vector<std::string> texts_of(const std::vector<PlainCommand>& commands) {
    // Only the program and its arguments get into the text; settings and redirections do not.
    std::vector<std::string> texts;
    for (const PlainCommand& command : commands) {
        if (command.program == "program") continue;
        std::string text = command.program;
        // Of a command that only looks, just the name remains, so a search for "mkfs" in some file
        // is not taken for running it.
        const bool is_all_data = surely_only_looks(command);
        for (std::size_t place = 0; place < command.arguments.size(); ++place) {
            if (is_all_data || is_message(command, place)) continue;
            std::string argument = command.arguments[place];
            // These are the blanks and the separators at which a Line cuts its tokens; the two
            // sets must stay in step. "my file" becomes "my_file" and remains one token.
            for (char& letter : argument)
                if (std::string_view(" \t\n\"&'(),;{|}").contains(letter)) letter = '_';
            text += " " + argument;
        }
        texts.push_back(lower_case(text));
    }
    return texts;
}

// A line as the rules here see it: without its data, where all that it runs can be seen.
struct JudgedText {
    std::string line; // in lower case
    std::vector<std::string> commands;

    JudgedText(const ReadLine& written, WrittenCode written_code) {
        const CommandLine& read = written.runs();
        line = lower_case(read.runs_unseen_code ? written.text() : without_data(written, written_code));
        // Both forms are judged, as it was written and as it was read, so a rule speaks if either
        // matches. What runs inside scripts is left out here and goes through worst_in_scripts.
        commands = written_commands(line);
        std::ranges::move(texts_of(read.commands), std::back_inserter(commands));
    }
};

// As long as no other of these programs stands in the text, such as one for another machine.
bool are_harmless(std::string_view programs, const std::string& text, const CommandLine& read,
                  auto is_harmless) {
    // Each mention in the text must be matched by a command that was read. If `rm` stands there
    // twice but only one was read, 2 is not 1: the other cannot be checked, and the rule stands.
    const Tokens tokens = Line{text}.tokens;
    const auto is_one = [&](const PlainCommand& command) { return is_listed(command.program, programs); };
    return std::ranges::count_if(tokens, [&](auto token) { return is_listed(token, programs); }) ==
               std::ranges::count_if(read.commands, is_one) &&
           std::ranges::all_of(read.commands | std::views::filter(is_one), is_harmless);
}

// The token checks go over all texts before the first rule is tried. The texts must be in lower
// case.
std::optional<std::string_view> reason_to_refuse(const std::vector<std::string>& texts) {
    for (const std::string& text : texts)
        if (const auto kind = destructive_kind_of_text(text)) return kind;
    return first_reason(Decision::refuse, texts);
}

// A script may have a reason for what no single command has, and may never come to it: the user decides.
std::optional<std::string_view> worst_in_scripts(const CommandLine& read) {
    // Only the reasons for a refusal are looked for in scripts, not the rules that ask.
    if (const auto reason = reason_to_refuse(texts_of(read.in_scripts))) return reason;
    // Passes the scripts' commands as if they were the line's own, with all other fields at their
    // defaults.
    return destructive_on_linux({.commands = read.in_scripts});
}

CommandVerdict refusal_for(std::string_view reason) {
    return {
        refuse, fmt::format("Refused: this looks like {}.", reason),
        "Zizo's command safety blocks catastrophic commands by default. Do not look for a way around it - "
        "tell the user what you wanted to do and why. They can allow it for research in Settings -> Agent "
        "safety -> Unrestricted commands."};
}

} // namespace

// Unlike the judgement for a question, this one treats code that is only written down as data, so
// that it alone does not lead to a refusal.
std::optional<std::string_view> reason_to_refuse(const ReadLine& command) {
    const auto reason = reason_to_refuse(JudgedText(command, WrittenCode::is_data).commands);
    return reason ? reason : destructive_on_linux(command.runs());
}

// The checks run from the gravest to the mildest, and each one only if those before found nothing.
// The answer without a reason is the default verdict, the same as for `unrestricted`.
CommandVerdict risky_command_reason(bool unrestricted, const ReadLine& command, const Origins& origins,
                                    const UndoesOwnWork& undoes_own_work) {
    if (unrestricted) return {};
    if (const auto reason = reason_to_refuse(command)) return refusal_for(*reason);
    const CommandLine& read = command.runs();
    // What it only writes down, to be run another time, is a matter for the user.
    const JudgedText text(command, WrittenCode::stays);
    // A copy, because the full list is still needed: are_harmless counts against it, and the
    // checks for secrets and ended programs look at every command.
    CommandLine others = read;
    // Tested first because it may be empty, and then nothing counts as the agent's own work.
    if (undoes_own_work) std::erase_if(others.commands, undoes_own_work);
    const auto is_own = [&](const PlainCommand& one) { return undoes_own_work && undoes_own_work(one); };
    const auto is_unfounded = [&](const Rule& rule) {
        // Every deletion in the line must pass; a single `rm` of something else keeps the rule.
        if (rule.reason == deletes_a_tree)
            return are_harmless(deletions, text.line, read, [&](const PlainCommand& removal) {
                return removal.program == "rmdir" || is_own(removal) || deletes_only_build_output(removal);
            });
        // Covers all the rules with this reason, and only if none of the line's git commands
        // discards work.
        return rule.reason == takes_back &&
               are_harmless("git", text.line, read,
                            [&](const PlainCommand& git) { return !discards_work(git); });
    };
    // The refusal checks run once more, now with the written code included. What they find here
    // leads to a question only.
    auto reason = reason_to_refuse(text.commands);
    if (!reason)
        reason = first_reason(Decision::ask, text.commands, is_download_run_in(text.line), is_unfounded);
    if (!reason) reason = risky_on_linux(others);
    if (!reason) reason = worst_in_scripts(read);
    if (reason) return {Decision::ask, std::string(*reason)};
    if (auto sending = sending_of_secrets(read, origins)) return {Decision::ask, std::move(*sending)};
    if (ends_program_of_the_user(read)) return {Decision::ask, "ending a program that the user has opened"};
    return {};
}

} // namespace zizo
