#include "agent/run/calls/standing.h"

#include "agent/run/calls/perform_call.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <algorithm>
#include <cctype>

namespace zizo {

namespace {

// Small models invent some.
bool is_a_tool(const ToolCall& call) { return !call.tool->declaration.name.empty(); }

std::string told_as(const ToolCall& call) {
    const std::string question = ToolArguments(call.args).text("message");
    return call.name == "request_confirmation" && !question.empty() ? question : call.label();
}

// One file into another, as by `convert scan.png scan.pdf`.
bool turns_into_another(const PlainCommand& command) {
    return is_listed(command.program, "convert ffmpeg magick pdfunite rsync soffice") &&
           command.operands().size() > 1;
}

// Something that it names, that somebody keeps, and that isn't so already: where there is no such file, there
// is none to delete.
bool would_change_something(const ToolCall& call) {
    using enum ChangedPath::How;
    if (call.tool->effect == Effect::desktop)
        return !is_listed(call.name, "open_app open_url focus_window"); // which only show something
    const auto is_kept = [](const fs::path& path) { return !is_throw_away(path) && path != "/dev/null"; };
    if (runs_commands(call))
        for (const PlainCommand& command : line_of(call).runs().commands) {
            // A damaged archive doesn't tell what.
            const bool only_looks = command.program == "unzip" && command.has_switch("ltvZ", "");
            if (!only_looks && std::ranges::any_of(destinations_of(command), is_kept)) return true;
            if (packs(command) || turns_into_another(command)) return true;
            if (!is_listed(command.program, "chmod mkdir rmdir touch")) continue;
            for (const std::string& operand : command.operands())
                if (const fs::path path = path_in(command.folder, operand);
                    is_kept(path) && (command.program != "mkdir" || !is_there(path)))
                    return true;
        }
    return std::ranges::any_of(paths_changed_by(call), [&](const ChangedPath& changed) {
        const bool makes_it = changed.how == created || changed.how == rewritten;
        return changed.how != may_change && is_kept(changed.path) && (makes_it || is_there(changed.path));
    });
}

bool takes_what_patterns_find(const ToolCall& call) {
    return runs_commands(call) &&
           std::ranges::any_of(line_of(call).runs().commands, [](const PlainCommand& command) {
               return is_listed(command.program, "cp mv rm") &&
                      std::ranges::any_of(command.operands(), is_pattern);
           });
}

// Then that it isn't there may be the answer. What has no ending may be something else than a file.
bool names_only_what_was_never_there(const ToolCall& call) {
    bool names_some = false;
    for (const fs::path& path : other_names(call).paths) {
        if (leads_to_file(path)) return false;
        const std::string name = path.filename(), ending = path.extension();
        names_some |=
            !is_there(path) && ending.size() > 1 && !name.contains(' ') &&
            std::isalpha(static_cast<unsigned char>(ending[1])) &&
            std::ranges::count(paths_changed_by(call), ChangedPath{path, ChangedPath::How::created}) == 0;
    }
    return names_some;
}

} // namespace

std::string as_code(std::string_view label) {
    return "`" + replace_all(on_one_line(truncate_ellipsis(label, 200)), "`", "'") + "`";
}

std::string sentence_about(const UndoneCall& call) {
    return (call.was_forbidden ? "Not allowed: " : "This failed: ") + as_code(call.label);
}

Standing::Standing(const std::vector<UndoneCall>& undone) {
    for (const UndoneCall& call : undone)
        undone_.push_back({call});
}

void Standing::reply_begins() {
    for (Undone& undone : undone_)
        undone.is_known = true;
}

void Standing::call_ended(const ToolCall& call, const ToolOutcome& outcome) {
    if (call.name == "undo_edit") still_changed_ = text_member(outcome.data, "note").value_or("");
    if (outcome.failure_kind == FailureKind::answered) return;
    // That there is nothing to undo is an answer.
    if (outcome.failed() && outcome.changed == false && call.tool->effect == Effect::files) return;
    const bool is_forbidden = is_a_no(outcome), has_failed = is_forbidden || has_call_failed(call, outcome),
               is_work = call.tool->does_work && does_more_than_look(call);
    const std::string label = told_as(call);
    bool may_be_the_answer = true;
    std::erase_if(undone_, [&](const Undone& undone) {
        if (undone.was_forbidden) return undone.label == label;
        if (!undone.is_known) return has_failed && undone.label == label;
        if (!is_work && (undone.needs_work || has_failed)) return false;
        if (undone.needs_work && undone.label != label) ended_.push_back(label_in_log(undone.label));
        may_be_the_answer &= undone.may_be_the_answer;
        return true;
    });
    if (!has_failed) {
        // The pictures of the desktop tell, and whoever has looked since knows more than we do.
        if (is_work || (call.tool->effect == Effect::none && call.name != "update_plan")) unseen_.reset();
        if (is_work && call.tool->effect == Effect::desktop && outcome.changed == false && !told_unseen_)
            unseen_ = call.label();
        return;
    }
    // A look that finds nothing may be what shows that all is done. One at a job tells how that has ended.
    const bool tells_end = !call.tool->does_work && outcome.data.contains("ok");
    if (!is_work && !is_forbidden && !tells_end && is_a_tool(call)) return;
    may_be_the_answer &= names_only_what_was_never_there(call) || !would_change_something(call);
    // With no such tool, and without a linked browser, the agent goes its own way, and a page that it reads
    // may be all of it.
    const bool needs_work = is_a_tool(call) && outcome.failure_kind != FailureKind::unreachable;
    undone_.push_back({{label, is_forbidden, may_be_the_answer}, needs_work, takes_what_patterns_find(call)});
}

// What came with a failure was skipped for it.
void Standing::call_skipped(const ToolCall& call) {
    const auto tells_why = [](const Undone& undone) { return undone.was_forbidden || !undone.is_known; };
    if (call.tool->does_work && std::ranges::none_of(undone_, tells_why)) undone_.push_back({{call.label()}});
}

void Standing::look_is_asked_for() {
    for (Undone& undone : undone_)
        undone.needs_work = undone.is_in_doubt = false;
    told_unseen_ |= unseen_.has_value();
    unseen_.reset();
}

void Standing::user_has_spoken() {
    std::erase_if(undone_, [](const Undone& undone) { return undone.was_forbidden; });
}

} // namespace zizo
