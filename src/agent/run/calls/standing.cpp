#include "agent/run/calls/standing.h"

#include "agent/run/calls/perform_call.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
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

// Something that it names, that somebody keeps, and that isn't so already: where there is no such file, there
// is none to delete.
bool would_change_something(const ToolCall& call) {
    using enum ChangedPath::How;
    if (call.tool->effect == Effect::desktop)
        return !is_listed(call.name, "open_app open_url focus_window"); // which only show something
    const auto is_kept = [](const fs::path& path) { return !is_throw_away(path); };
    if (runs_commands(call))
        for (const PlainCommand& command : line_of(call).runs().commands)
            if (is_listed(command.program, "chmod mkdir rmdir touch"))
                for (const std::string& operand : command.operands())
                    if (const fs::path path = path_in(command.folder, operand);
                        is_kept(path) && (command.program != "mkdir" || !is_there(path)))
                        return true;
    return std::ranges::any_of(paths_changed_by(call), [&](const ChangedPath& changed) {
        const bool makes_it = changed.how == created || changed.how == rewritten;
        return changed.how != may_change && is_kept(changed.path) && (makes_it || is_there(changed.path));
    });
}

// One that isn't there may have been meant, or was never made.
bool is_file(const fs::path& path) {
    if (is_there(path)) return leads_to_file(path);
    const std::string name = path.filename(), ending = path.extension();
    return ending.size() > 1 && std::isalpha(static_cast<unsigned char>(ending[1])) && !name.contains(' ');
}

} // namespace

std::string as_code(std::string_view label) {
    return "`" + replace_all(on_one_line(truncate_ellipsis(label, 200)), "`", "'") + "`";
}

std::string sentence_about(const UndoneCall& call) {
    return (call.was_forbidden ? "Not allowed: " : "This failed: ") + as_code(call.label);
}

WorkSubject::WorkSubject(const ToolCall& call) {
    std::set<fs::path> named;
    std::ranges::copy_if(other_names(call).paths, std::inserter(named, named.end()), is_file);
    if (runs_commands(call))
        for (const fs::path& script : line_of(call).runs().scripts)
            std::erase_if(named, [&](const fs::path& file) { return real_path(file) == real_path(script); });
    const auto would_be_made = [&](const fs::path& file) {
        return std::ranges::count(paths_changed_by(call), ChangedPath{file, ChangedPath::How::created}) > 0;
    };
    std::ranges::copy_if(named, std::inserter(files_, files_.end()), is_there);
    makes_them_ = files_.empty() && !named.empty() && std::ranges::all_of(named, would_be_made);
    has_only_guessed_ = files_.empty() && !named.empty() && !makes_them_;
    if (makes_them_) files_ = std::move(named);
}

bool WorkSubject::is_there_by_now() const { return makes_them_ && std::ranges::all_of(files_, is_there); }

bool WorkSubject::shares_a_file_with(const WorkSubject& later) const {
    return std::ranges::any_of(files_, [&](const fs::path& file) {
        // Another try may correct the folder of what wasn't there.
        const auto is_it = [&](const fs::path& other) {
            return other == file || (!is_there(file) && other.filename() == file.filename());
        };
        return std::ranges::any_of(later.files_, is_it);
    });
}

bool WorkSubject::is_another_than(const WorkSubject& later) const {
    return !files_.empty() && !later.files_.empty() && !shares_a_file_with(later);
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
    // "ok" tells how a command or a job has ended, and a job does so while the run only looks at it.
    const bool is_forbidden = is_a_no(outcome),
               is_work = call.tool->does_work ? does_more_than_look(call)
                                              : outcome.data.contains("ok") || !is_a_tool(call);
    WorkSubject subject = is_work && !outcome.needs_another_name ? WorkSubject(call) : WorkSubject();
    if (!is_forbidden && !has_call_failed(call, outcome)) {
        std::erase_if(undone_,
                      [&](const Undone& undone) { return is_made_up_for(undone, call, subject, is_work); });
        // The pictures of the desktop tell, and whoever has looked since knows more than we do.
        if (is_work || (call.tool->effect == Effect::none && call.name != "update_plan")) unseen_.reset();
        if (is_work && call.tool->effect == Effect::desktop && outcome.changed == false && !told_unseen_)
            unseen_ = call.label();
        return;
    }
    // A look that finds nothing may be what shows that all is done.
    if (!is_work && !is_forbidden) return;
    UndoneCall now{told_as(call), is_forbidden, subject.has_only_guessed() || !would_change_something(call)};
    std::erase_if(undone_, [&](const Undone& undone) {
        const bool is_another_try = !undone.was_forbidden && !undone.subject.is_another_than(subject);
        if (is_another_try) now.may_be_the_answer &= undone.may_be_the_answer;
        return is_another_try || undone.label == now.label;
    });
    // With no such tool, and without a linked browser, the agent goes its own way, and a page that it reads
    // may be all of it.
    const bool needs_work = is_a_tool(call) && outcome.failure_kind != FailureKind::unreachable;
    undone_.push_back({now, std::move(subject), needs_work});
}

bool Standing::is_made_up_for(const Undone& undone, const ToolCall& call, const WorkSubject& subject,
                              bool is_work) {
    const bool is_the_same = undone.label == told_as(call);
    if (undone.was_forbidden || !undone.is_known) return undone.was_forbidden && is_the_same;
    if (is_the_same || undone.subject.is_there_by_now()) return true;
    if (undone.subject.is_another_than(subject) || (undone.needs_work && !is_work)) return false;
    const bool is_told_by_pictures = call.tool->effect == Effect::desktop;
    if (undone.needs_work && !undone.subject.shares_a_file_with(subject) && !is_told_by_pictures)
        doubts_.push_back(label_in_log(undone.label));
    return true;
}

// What came with a failure was skipped for it.
void Standing::call_skipped(const ToolCall& call) {
    const auto tells_why = [](const Undone& undone) { return undone.was_forbidden || !undone.is_known; };
    if (call.tool->does_work && std::ranges::none_of(undone_, tells_why)) undone_.push_back({{call.label()}});
}

void Standing::look_is_asked_for() {
    for (Undone& undone : undone_)
        undone.needs_work = false;
    told_unseen_ |= unseen_.has_value();
    unseen_.reset();
}

void Standing::user_has_spoken() {
    std::erase_if(undone_, [](const Undone& undone) { return undone.was_forbidden; });
}

} // namespace zizo
