/*
 * Puts together what the user reads before a call may go on. The call is first described by its
 * subject, or for the use of a control by what lies on the screen, and that gives the message.
 * Then come the change, as lines with a sign in front, and before it notes on links and the text
 * of fresh scripts. In these lines "+" is new, "-" is old and "@" is a remark. For commands the
 * risky piece and the folder are added last.
 */
#include "agent/safety/question_about.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/commands/command_safety.h"
#include "agent/state/paths.h"
#include "base/files.h"
#include "base/line_changes.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "desktop/desktop_state.h"
#include "desktop/screenshots.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// The last command of the shortest beginning of the line that is as risky as all of it.
std::optional<std::string> risky_part(const ReadLine& line, std::string_view risk) {
    struct Written {
        std::size_t begin, end;
    };
    std::vector<Written> commands;
    for (const ShellCommand& command : line.written().commands) {
        // A command without a place in the text can't be cut out of it, so it is left out here.
        if (command.words.empty() || command.words.back().end == 0) continue;
        commands.push_back({command.words.front().begin, command.words.back().end});
    }
    // The search below halves the list and needs beginnings that grow. In "ls; rm -rf x; ls" the
    // commands end at 2, 12 and 16; if the text up to 12 is the first to give the whole line's
    // reason, "rm -rf x" from 4 to 12 is returned.
    std::ranges::sort(commands, {}, &Written::end);
    const auto found = std::ranges::partition_point(commands, [&](const Written& last) {
        return risky_command_reason(false, {line.text().substr(0, last.end), line.folder()}).text != risk;
    });
    if (found == commands.end() || found->begin >= found->end) return std::nullopt;
    return line.text().substr(found->begin, found->end - found->begin);
}

std::string signed_lines(std::string_view before, std::string_view after) {
    using enum ComparedLine::Kind;
    std::string shown;
    const auto add = [&](std::string_view sign, std::string_view line) {
        shown.append(sign).append(line).append("\n");
    };
    const auto compared = compare_lines(before, after);
    // Without a comparison the old text is shown as removed and the new one as added, so the
    // change is still told in full.
    if (!compared) {
        for (const std::string_view line : split_lines(before))
            add("-", line);
        for (const std::string_view line : split_lines(after))
            add("+", line);
        return shown;
    }
    bool has_left_out = false;
    for (const auto& [kind, line] : *compared) {
        // A bare "@" stands where kept lines were skipped between two changes, not before the
        // first. Kept a, b turned into c, kept d and a new e give "-b", "+c", "@", "+e".
        if (kind != kept && has_left_out && !shown.empty()) add("@", "");
        if (kind != kept) add(kind == added ? "+" : "-", line);
        has_left_out = kind == kept;
    }
    if (shown.empty() && before != after) add("@", "Only the ends of lines change");
    return shown;
}

std::string written_over(const fs::path& path, std::string_view content) {
    constexpr std::uint64_t longest_compared = 1024 * 1024;
    // The one byte more tells a file that is too long from one that just fits. A missing file
    // counts as empty, while one that is too long, unreadable or not text ends in the remark below
    // instead of a comparison.
    const auto before = is_there(path) ? read_file(path, longest_compared + 1) : Result<std::string>("");
    if (before && before->size() <= longest_compared && holds_text(*before))
        return signed_lines(text_in_file(*before), content);
    return "@All that the file holds is replaced\n" + signed_lines("", content);
}

std::vector<fs::path> named_files(const ToolCall& call) {
    std::vector<fs::path> files;
    if (call.tool->effect == Effect::files)
        for (const std::string& path : call.paths())
            files.push_back(with_ending(resolve_agent_path(path), call.tool->ending));
    // Each argument is taken for a path, options too. That does little harm, as the caller keeps
    // just those with a link on their way.
    if (runs_commands(call))
        for (const PlainCommand& command : line_of(call).runs().commands)
            for (const auto* words : {&command.writes, &command.arguments})
                for (const std::string& word : *words)
                    files.push_back(path_in(command.folder, word));
    return files;
}

// The system has links of its own, and a whole home folder may lie elsewhere: that is no news.
bool has_link_of_its_own(const fs::path& path) {
    static constexpr std::string_view system[] = {"usr", "etc", "proc", "dev", "sys", "run", "var"};
    // Without a known home this is "/", and then no link is excused for leading to the home
    // folder. The slash added to both sides below makes whole names match: "/home/al/" doesn't
    // begin "/home/alice/".
    const fs::path home = user_folder(UserFolder::home).value_or("/");
    // The climb begins at the path itself, and the first link met decides. What doesn't exist yet
    // counts as no link, so a new file in a linked folder is found by that folder. A name directly
    // below the root isn't looked at.
    std::error_code unknown;
    for (fs::path at = path; at.parent_path().has_relative_path(); at = at.parent_path())
        if (fs::is_symlink(at, unknown))
            return !(home / "").native().starts_with((at / "").native()) &&
                   !is_one_of(std::next(at.begin())->string(), system);
    return false;
}

// A stranger's project may hold a link to the user's keys under a harmless name.
std::string where_links_lead(const ToolCall& call) {
    constexpr std::size_t most = 5;
    std::vector<std::string> told;
    for (const fs::path& file : named_files(call)) {
        if (told.size() == most || !has_link_of_its_own(file)) continue;
        // A name may hold a line break, and its rest would then stand as a line of its own among
        // the signed ones.
        std::string line = fmt::format("@{} leads to {}\n", on_one_line(to_valid_utf8(file.string())),
                                       on_one_line(to_valid_utf8(real_path(file).string())));
        if (std::ranges::count(told, line) == 0) told.push_back(std::move(line));
    }
    return join(told, "");
}

std::optional<std::string> change_of(const ToolCall& call) {
    const ToolArguments arguments(call.args);
    const fs::path path = resolve_agent_path(arguments.text("path"));
    // The two texts are compared with each other without reading the file, so the user sees the
    // replacement but not where it happens.
    if (call.name == "edit_file")
        return (arguments.flag("replace_all") ? "@Wherever it stands in the file\n" : "") +
               signed_lines(arguments.text("old_text"), arguments.text("new_text"));
    if (call.name == "create_document") return written_over("", arguments.text("markdown"));
    if (call.name == "create_skill")
        return signed_lines("", arguments.text("description") + "\n\n" + arguments.text("steps"));
    if (call.name != "write_file") return std::nullopt;
    // Overwriting is compared with what is there, while appending leaves the old text alone and
    // shows just the new lines.
    if (!arguments.flag("append")) return written_over(path, arguments.text("content"));
    return (is_there(path) ? "@At the end of the file\n" : "") + signed_lines("", arguments.text("content"));
}

std::string what_lies_at(const ToolArguments& arguments, const DesktopState& desktop) {
    const auto place = map_normalized_point(arguments.number("x"), arguments.number("y"), desktop.picture);
    const SeenWindow* const window = place ? desktop.picture.window_at(*place) : nullptr;
    return window ? desktop.shared->control_at(window->id, *place) : std::string();
}

// A control, a text and a program, as the user knows them: the model's ids and places tell him nothing.
std::string use_of_desktop(const ToolCall& call, const DesktopState& desktop) {
    const ToolArguments arguments(call.args);
    // A control found at the point is the whole answer; the id, the text and the window below are
    // then not looked at.
    if (const std::string pointed_at = what_lies_at(arguments, desktop); !pointed_at.empty())
        return pointed_at;
    std::vector<std::string> lines;
    const auto seen = std::ranges::find(desktop.found, arguments.text("id"),
                                        [](const FoundElement& each) { return each.record.id; });
    if (seen != desktop.found.end()) {
        lines.push_back(fmt::format("{} \"{}\"", seen->record.role, on_one_line(seen->record.name)));
        if (!seen->row.empty()) lines.back() += fmt::format(" of \"{}\"", on_one_line(join(seen->row, ", ")));
    } else if (const auto name = arguments.trimmed("name")) {
        lines.push_back(fmt::format("\"{}\"", *name));
    }
    // The action goes before the element, as in "expand: button "Save"". A plain click isn't
    // named, and without an element there is no line to put it before.
    if (const auto action = arguments.trimmed("action"); action && *action != "click" && !lines.empty())
        lines.front() = fmt::format("{}: {}", *action, lines.front());
    for (const char* written : {"text", "keys", "title_contains"})
        if (!arguments.text(written).empty()) lines.push_back(arguments.text(written));
    if (call.name != "focus_window" && desktop.target && !desktop.target->title.empty())
        lines.push_back(fmt::format("in \"{}\" ({})", on_one_line(desktop.target->title),
                                    program_of_process(desktop.target->process)));
    return join(lines, "\n");
}

// What a command would run that shows only the name: the task may have written it a moment ago.
std::string new_scripts_of(const ToolCall& call) {
    constexpr auto longest_ago = 1h;
    constexpr std::uint64_t longest = 256 * 1024;
    if (!runs_commands(call)) return "";
    std::string shown;
    for (const fs::path& script : line_of(call).runs().scripts) {
        std::error_code missing;
        const auto written = fs::last_write_time(script, missing);
        // A script that can't be found is passed over. A time of change in the future gives a
        // negative age, so such a script is shown as well.
        if (missing || fs::file_time_type::clock::now() - written > longest_ago) continue;
        const auto text = read_file(script, longest);
        if (text && holds_text(*text))
            shown += fmt::format("@{}\n", on_one_line(to_valid_utf8(script.string()))) +
                     signed_lines("", text_in_file(*text));
    }
    return shown;
}

} // namespace

Question question_about(const ToolCallContext& context, const std::string& tool, const ToolCall& call,
                        std::string_view risk) {
    // Tools that open something keep the subject of the call, though their effect is on the
    // desktop too.
    const bool uses_control = call.tool->effect == Effect::desktop && !call.name.starts_with("open_");
    const std::string subject = uses_control ? use_of_desktop(call, context.desktop) : call.subject();
    const TypedInto typed_into = reading_of(call).typed_into;
    const bool is_told = uses_control && !is_blank(subject);
    const std::string summary =
        is_blank(subject) ? tool : fmt::format("{}: {}", tool, truncate_ellipsis(subject, 160));
    Question question{
        .message = risk.empty() ? fmt::format("Allow this? {}", summary)
                                : fmt::format("Risky command ({}). Allow this? {}", risk, summary),
        // A line for a terminal is asked about in other words than a letter.
        .tool = tool == "type_text" && typed_into != TypedInto::nothing ? "type_command" : tool,
        .subject = is_told || !call.tool->subject.empty() ? subject : write_json_pretty(call.args),
        .change = change_of(call)};
    // The notes go before the change, and if there is neither, the change stays empty rather than
    // becoming an empty text.
    if (const std::string more = where_links_lead(call) + new_scripts_of(call); !more.empty())
        question.change = more + question.change.value_or("");
    if (!risk.empty()) question.risk = risk;
    if (runs_commands(call)) {
        if (!risk.empty()) question.risky_part = risky_part(line_of(call), risk);
        // The folder is told for a line typed into a job, or for a command that is typed nowhere
        // and names its own "cwd".
        if (typed_into == TypedInto::a_job ||
            (typed_into == TypedInto::nothing && !is_blank(text_member(call.args, "cwd").value_or(""))))
            question.folder = call_folder(call).string();
    }
    return question;
}

} // namespace zizo
