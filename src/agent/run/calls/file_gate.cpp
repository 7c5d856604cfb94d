/*
 * Decides whether a call may touch the files it names, keeps copies before it runs, and afterwards
 * records what the run now knows and has made. The constructor works out paths_, on which the
 * later checks rest. objection() comes first, and refuse() puts into words what it has told apart;
 * then keep_copies() fills kept_ and notes the state before the call, environment() hands on what
 * the keeper needs, and call_ended() uses all of that up. The records in known_files outlive the
 * gate, so what one call has seen or made counts for the next.
 */
#include "agent/run/calls/file_gate.h"

#include "agent/run/calls/open_editors.h"
#include "agent/run/calls/perform_call.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/commands/linux_commands.h"
#include "agent/safety/lasting_places.h"
#include "agent/skills/skills.h"
#include "agent/state/file_copies.h"
#include "agent/state/made_anew.h"
#include "agent/state/past_tasks.h"
#include "agent/state/paths.h"
#include "agent/tools/files/document_words.h"
#include "agent/tools/files/snippet.h"
#include "backend/written.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/state_folder.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "workspace/documents/word_writer.h"
#include "workspace/git/git.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <set>

namespace zizo {

namespace {

using How = ChangedPath::How;

constexpr std::uint64_t largest_text = 20 * 1024 * 1024;

// A file of blanks or zeros.
bool holds_nothing(std::string_view content) {
    // The length is given because the set begins with a NUL, which would otherwise end it. An
    // empty file counts as holding nothing, too.
    return content.find_first_not_of(std::string_view("\0 \t\r\n", 5)) == std::string_view::npos;
}

// Whoever shows a document has empty lines of his own in it.
bool say_the_same(std::string_view one, std::string_view other) {
    // "a", "", "b" and "a", "b" are the same here, but the order of the lines and the blanks
    // within them still count.
    auto lines = split_lines(one), others = split_lines(other);
    std::erase_if(lines, is_blank);
    std::erase_if(others, is_blank);
    return lines == others;
}

// Also where `jq` has laid the text out anew, or `cat -n` has put numbers before its lines.
bool shows_all(std::string_view output, std::string_view content) {
    return !lines_with(output, content).empty() || !lines_with(without_line_numbers(output), content).empty();
}

// Bounds the names in a message, not the count: of 25 files, ten are named and the number given is
// 25.
constexpr std::size_t most_named = 10;

// A script that renames by date or title gives two files one name without a word.
void tell_collisions(const std::vector<FileChanges::Collision>& collisions, Json& result) {
    std::vector<std::string> gone;
    for (const auto& [file, other, name, _] : collisions | std::views::take(most_named))
        gone.push_back(fmt::format(notes::name_of_another, file.string(), other.string(), name.string()));
    if (gone.empty()) return;
    result["files_replaced"] = fmt::format(notes::files_replaced, collisions.size(), join(gone, "; "));
}

// `mv -n` succeeds without a word too.
void tell_what_stayed(const std::vector<fs::path>& stayed, Json& result) {
    std::vector<std::string> named;
    for (const fs::path& file : stayed | std::views::take(most_named))
        named.push_back(file.string());
    if (named.empty()) return;
    result["files_not_moved"] = fmt::format(notes::files_not_moved, stayed.size(), join(named, "; "));
}

} // namespace

FileGate::FileGate(const RunServices& services, const ToolCallContext& context, const ToolCall& call)
    : services_(services), context_(context), call_(call), task_(context.mandate->id),
      reader_{task_, is_helper(context.run_id) ? context.run_id : ""}, is_command_(runs_commands(call)),
      paths_(paths_changed_by(call)) {
    // A link is judged by the place it leads to: one in a throw-away folder that points at a file
    // of the user's stays in the list.
    std::erase_if(paths_, [is_throw_away = services.file_history.throw_away()](const ChangedPath& changed) {
        std::error_code unknown;
        return is_throw_away(fs::is_symlink(changed.path, unknown) ? real_path(changed.path) : changed.path);
    });
    // The call gives a skill's name and no path, so the file it would replace is added here.
    // objection() takes a list that isn't empty as the sign that a skill is being replaced.
    if (call.name == "create_skill")
        if (auto replaced = services.skills.file_of(ToolArguments(call.args).text("name")))
            paths_.push_back({std::move(*replaced), How::changed});
}

// ---- Before the call

std::optional<fs::path> FileGate::unseen_file() const {
    // Looks just at files that the call writes anew as a whole. One whose content can't be had
    // counts as unseen as well, unless it is build output, since nobody can tell that it holds
    // nothing.
    for (const ChangedPath& changed : paths_) {
        if (changed.how != How::rewritten || !leads_to_file(changed.path)) continue;
        if (services_.known_files.knows_all(reader_, changed.path) || came_along(changed.path)) continue;
        const auto content = read_file(changed.path, largest_text);
        if ((!content || !holds_nothing(*content)) && !is_build_output({changed.path})) return changed.path;
    }
    return std::nullopt;
}

// The task may have brought the file's text with it. That text counts as seen if read_file shows
// the same now, blank lines aside; a file changed since then fails the comparison. A match is
// recorded, so the next check finds it in known_files and needs no second reading.
bool FileGate::came_along(const fs::path& file) const {
    const Tool* const reader = services_.tools.find("read_file");
    for (const auto& [name, path, text] : Written::in(context_.task).files) {
        if (!reader || path.empty() || real_path(path) != real_path(file)) continue;
        const ToolOutcome read = reader->execute_tool(context_, {{"path", file.string()}});
        if (!read.seen || !say_the_same(text_member(read.data, "content").value_or(""), text)) continue;
        services_.known_files.saw(reader_, *read.seen);
        return true;
    }
    return false;
}

// Concerns tools whose `ending` is set. A document with more in it than Markdown can say would
// lose that when written anew; one that can't be read is let pass here.
std::optional<fs::path> FileGate::richer_document() const {
    for (const ChangedPath& changed : paths_) {
        if (changed.how != How::rewritten || call_.tool->ending.empty()) continue;
        if (const auto content = read_file(changed.path); content && !is_made_of_markdown(*content))
            return changed.path;
    }
    return std::nullopt;
}

std::optional<std::pair<fs::path, std::string>> FileGate::file_open_elsewhere() const {
    const auto unsaved = services_.unsaved_file();
    const auto windows = services_.windows.list();
    for (const ChangedPath& changed : paths_) {
        // Relies on the order in which the values of How are declared: from `changed` on, the file
        // is sure to be touched. `moved` is taken out again. copies_have_room() uses the same
        // test, so a new value needs a look at both.
        const bool is_sure = changed.how >= How::changed && changed.how != How::moved;
        if (!is_sure) continue;
        if (auto editor = editor_with_changes_in(changed.path, windows, unsaved);
            editor && !services_.known_files.has_warned_of(task_, changed.path))
            return std::pair(changed.path, std::move(*editor));
    }
    return std::nullopt;
}

// Has three kinds of answer: a failure, a reason to ask the user, or an empty string when nothing
// speaks against the call. What refuse() will turn down is tested first, so the user isn't asked
// about a call that won't be carried out anyway.
Result<std::string> FileGate::objection() const {
    if (richer_document() || unseen_file() || file_open_elsewhere()) return fail("", FailureKind::told_apart);
    if (const std::string much = is_command_ ? what_much_is_deleted() : ""; !much.empty())
        return "deleting " + much;
    if (call_.name == "create_skill") {
        const ToolArguments skill(call_.args);
        TRY(Skills::check_skill(skill.text("name"), skill.text("description"), skill.text("steps")));
        if (!paths_.empty()) return std::string("replacing a skill of the user's");
    }
    if (std::string reason = reason_to_ask_about_places(call_, paths_); !reason.empty()) return reason;
    // delete_file is left out because keep_copies() stops it by itself when there is a warning
    // about its copy.
    if (call_.name != "delete_file" && !copies_have_room())
        return std::string("changing what there is no room to keep a copy of");
    return std::string();
}

// Runs the same three checks again, so it belongs after objection() and not before: warned_of()
// silences file_open_elsewhere() for that file. The model hears of an open editor once, and when
// it repeats the call, this no longer holds it up.
std::optional<ToolOutcome> FileGate::refuse() const {
    if (const auto document = richer_document())
        return tool_error(
            fmt::format(notes::more_than_markdown, document->string()),
            fmt::format("Take another name for a new document. {}", how_to_change_words(*document)));
    if (const auto file = unseen_file()) return show_unseen(*file);
    if (const auto open = file_open_elsewhere()) {
        services_.known_files.warned_of(task_, open->first);
        return tool_error(fmt::format(notes::open_elsewhere, open->second, open->first.string()),
                          notes::have_it_saved);
    }
    return std::nullopt;
}

// With the text, as read_file would show it: that saves a step.
ToolOutcome FileGate::show_unseen(const fs::path& file) const {
    const Tool* reader = services_.tools.find("read_file");
    const ToolOutcome read = reader ? perform_call(services_, context_, *reader, {{"path", file.string()}})
                                    : tool_error("Unknown tool: read_file");
    // unseen_file() is asked again after the reading, which may have made the file known. If
    // something is still unseen, the model is told that it got a part; asked before the reading,
    // the answer would be "a part" each time.
    const bool is_document = !call_.tool->ending.empty(), is_part = unseen_file().has_value();
    const std::string_view what_is_shown = read.failed() ? notes::nothing_is_shown
                                           : !is_document
                                               ? is_part ? notes::part_is_shown : notes::all_is_shown
                                           : is_part ? notes::part_of_document_is_shown
                                                     : notes::all_of_document_is_shown;
    ToolOutcome refusal = tool_error(fmt::format(notes::not_seen, file.string()), std::string(what_is_shown));
    if (!read.failed()) refusal.data.update(read.data);
    return refusal;
}

// A folder, or many files at once: nobody has named each of them.
std::string FileGate::what_much_is_deleted() const {
    std::vector<fs::path> folders, files;
    for (const ChangedPath& changed : paths_) {
        // What tools can make again and what the task has made itself don't count. After that, one
        // folder is enough for an objection, while files that weren't named one by one need to be
        // at least two.
        if (changed.how != How::deleted || is_made_by_tools(changed.path.native()) || is_own(changed.path))
            continue;
        if (is_in_trash(changed.path.native())) return "for good what is in the trash";
        if (is_folder(changed.path))
            folders.push_back(changed.path);
        else if (!changed.is_named)
            files.push_back(changed.path);
    }
    // Chosen before the files join the folders in the next step, as the list is no longer empty
    // then and two loose files would be called a folder tree.
    const std::string_view what = folders.empty() ? "several files at once" : "a whole folder tree by path";
    if (files.size() > 1) folders.insert(folders.end(), files.begin(), files.end());
    return std::string(folders.empty() || can_be_made_anew(folders, call_folder(call_)) ? "" : what);
}

// A word with `$` or a backtick gets its value from the shell, so what it stands for can't be
// checked here. The answer is then no, as it is for a folder that is unseen.
bool FileGate::undoes_own_work(const PlainCommand& command) const {
    const auto is_unseen = [](const std::string& word) {
        return word.find_first_of("$`") != std::string::npos || word.ends_with(some_of_it);
    };
    if (!is_command_ || command.folder_is_unseen || std::ranges::any_of(command.arguments, is_unseen))
        return false;
    return command.program == "rm" ? deletes_only_its_own(command) : is_about_own_services(command);
}

// Also where nothing lies yet, unless the line itself puts something of the user's there, or a way to it.
bool FileGate::deletes_only_its_own(const PlainCommand& removal) const {
    // One budget for the names behind all operands together. When a wide pattern uses it up, the
    // answer is no, since the files not looked at might be the user's.
    int names_left = 20'000;
    const auto is_lost = [&](const ChangedPath& changed) {
        return changed.how == How::deleted && !is_own(changed.path);
    };
    const auto leads_elsewhere = [](const PlainCommand& command) {
        return is_listed(command.program, "ln mount");
    };
    const auto operands = removal.operands();
    // Looks at the whole line and not just at this `rm`: one other command in it that deletes
    // something foreign to the task is enough for a no. An operand that matches nothing raises no
    // objection.
    return !operands.empty() && std::ranges::none_of(paths_changed_by(call_), is_lost) &&
           std::ranges::none_of(line_of(call_).runs().all(), leads_elsewhere) &&
           std::ranges::all_of(operands, [&](const std::string& operand) {
               const auto files = files_matching(path_in(removal.folder, operand), names_left);
               return names_left > 0 &&
                      std::ranges::all_of(files, [&](const fs::path& file) { return is_own(file); });
           });
}

// `systemctl --user enable blog`, when the user has let the task write "blog.service": he was asked whether
// that may act by itself.
bool FileGate::is_about_own_services(const PlainCommand& command) const {
    const auto words = command.operands();
    const auto settings = config_folder();
    // The first word is the verb, so there must be a second. In `enable blog`, "blog" becomes
    // "systemd/user/blog.service" in the settings folder; "blog.timer" keeps its ending. A name
    // with a slash could lead out of that folder and is turned down.
    return command.program == "systemctl" && command.has_argument("--user") && settings && words.size() > 1 &&
           std::ranges::all_of(words | std::views::drop(1), [&](const std::string& name) {
               const fs::path file = *settings / "systemd/user" / name;
               return !name.contains('/') &&
                      is_own(file.has_extension() ? file : fs::path(file.native() + ".service"));
           });
}

// The user may have put his own beside it. Nobody watches what lies in a ".git" and its like.
bool FileGate::is_own(const fs::path& path) const {
    // A folder is judged by its entries, down through the tree: a single foreign file makes the
    // whole of it foreign, and an empty folder counts as own. For entries that are made anew, the
    // record of the folder itself decides in place of their content.
    const bool is_made = services_.known_files.has_made(task_, path);
    if (!is_folder(path)) return is_made;
    return std::ranges::all_of(entries_in(path), [&](const fs::path& entry) {
        return is_made_anew(entry.filename().c_str()) ? is_made : is_own(entry);
    });
}

// Of what is made anew, none is needed.
bool FileGate::copies_have_room() const {
    std::uint64_t room = services_.file_history.room();
    const bool is_full = room == 0;
    // With no room left, a command that changes something without showing what is an objection in
    // itself, as there is no path whose size could be measured.
    if (is_full && is_command_ && paths_.empty() && does_more_than_look(call_)) return false;
    for (const ChangedPath& changed : paths_) {
        // What merely may change is left out of the reckoning as long as there is some room. Once
        // there is none, such a file counts too, but not a folder.
        const bool is_sure = changed.how >= How::changed && changed.how != How::moved,
                   may_be_lost = is_full && changed.how == How::may_change && !is_folder(changed.path);
        if ((!is_sure && !may_be_lost) || is_made_by_tools(changed.path.native()) ||
            (changed.how != How::deleted && is_own(changed.path)))
            continue;
        const std::uint64_t size = size_of_all(changed.path);
        // The room shrinks with each file: with 100 MB left and two files of 60 MB, the first
        // leaves 40 MB and the second no longer fits. Build output that a command touches may go
        // without a copy.
        if (size <= room)
            room -= size;
        else if (!is_command_ || !is_build_output({changed.path}))
            return false;
    }
    return true;
}

// Has to run before the call, because both lists and the open ends describe the files as they are
// now; learn_from() and tell_joined_lines() compare with them later. It also has to come before
// environment(), which reads the keeper from kept_.
Result<> FileGate::keep_copies() {
    if (!does_more_than_look(call_) || call_.name == "job_write") return {}; // the job is watched already
    known_before_ = services_.known_files.all_known(reader_);
    made_before_ = services_.known_files.all_made(task_);
    note_open_ends();
    // A copy, since paths_ must keep its kinds of change for the steps after the call. Of a
    // command's paths, those in a folder "dconf" stay in it; the other changes are left to the
    // watching of its programs.
    auto named = paths_;
    // Its programs tell themselves what they change, but not what a service writes for them.
    if (is_command_)
        std::erase_if(named, [](ChangedPath& changed) {
            changed.how = How::changed;
            return changed.path.parent_path().filename() != "dconf";
        });
    using enum Keeper::Watches;
    const bool starts_programs = is_command_ || call_.tool->effect == Effect::unknown,
               changes_words = is_command_ && line_of(call_).text().contains(words_script);
    // Where nobody keeps anything, he may have opened an attachment from his mail.
    if (!starts_programs || changes_words)
        std::ranges::copy_if(paths_changed_by(call_), std::back_inserter(named), [&](const auto& changed) {
            return std::ranges::count(paths_, changed) == 0 && name_is_taken(changed.path) &&
                   !is_own(changed.path);
        });
    const auto programs = !starts_programs ? nothing : goes_on(call_) ? what_goes_on_behind_it : a_call;
    kept_ = services_.file_history.keep(task_, call_.name, named, programs);
    // A warning stops delete_file alone. Other calls go on, and objection() has looked at the room
    // for their copies beforehand.
    if (kept_.warning && call_.name == "delete_file" && !paths_.empty())
        return fail("Not deleted: " + *kept_.warning, notes::use_the_trash);
    return {};
}

void FileGate::note_open_ends() {
    for (const ChangedPath& changed : paths_) {
        if (!is_command_ || changed.how != How::changed) continue;
        // A file that can't be read gives an empty text and is passed over, like one that reaches
        // the limit of 20 MiB.
        std::string text = read_file(changed.path, largest_text).value_or("");
        if (!text.empty() && text.size() < largest_text && !text.ends_with('\n') && holds_text(text))
            open_ends_.emplace(changed.path, std::move(text));
    }
}

Environment FileGate::environment() const {
    return kept_.keeper ? kept_.keeper->environment() : Environment();
}

// ---- After it

void FileGate::call_ended(ToolOutcome& outcome) {
    const bool has_left_files_alone = call_.tool->effect == Effect::files && outcome.changed == false;
    FileChanges changes;
    if (outcome.failed() && has_left_files_alone) { // others have changed them
        // Drops the copies without a comparison, so changes that others made in the meantime
        // aren't put down to this call.
        kept_ = {};
    } else {
        // Hands kept_ over for good, so call_ended() is meant to run once for a gate.
        changes = services_.file_history.call_ended(std::move(kept_), context_.stop);
        learn_from(changes);
    }
    if (call_.name == "undo_edit" && !outcome.failed()) { // which no copy is kept of
        // Added after learn_from(), so these entries serve the note about unsaved changes and
        // don't alter what was learned.
        Json undone = list_member(outcome.data, "paths");
        undone.push_back(text_member(outcome.data, "path").value_or(""));
        for (const Json& file : undone)
            changes.files.push_back({.path = file.get<std::string>(), .copy = file.get<std::string>()});
    }
    // Stands before the return for failed calls, because a call that failed may have changed files
    // as well.
    if (const auto note = note_of_unsaved_changes(call_, changes, services_.known_files))
        outcome.data["unsaved_changes"] = *note;
    if (outcome.failed()) return;
    if (changes.warning) outcome.data["undo_warning"] = *changes.warning;
    if (changes.kept_bytes > 1'000'000'000) outcome.data["disk_space"] = notes::space_comes_back;
    auto& collisions = changes.collisions;
    // Tested before the collisions from behind earlier calls are added: those are told to the
    // model too, but they don't turn this call's "ok" to false.
    if (!std::ranges::all_of(collisions, &FileChanges::Collision::may_be_meant)) {
        outcome.data["ok"] = false;
        outcome.changed = true; // so the user hears of it too
    }
    std::ranges::move(services_.file_history.collisions_behind_calls(task_), std::back_inserter(collisions));
    tell_collisions(collisions, outcome.data);
    tell_what_stayed(changes.stayed, outcome.data);
    tell_joined_lines(outcome.data);
    const auto was_there = [&](const std::string& file) {
        return std::ranges::count(changes.made, fs::path(file)) == 0;
    };
    // Needs a file that was there before the call: one that the call itself has made and left half
    // written has lost no earlier content.
    if (bool_member(outcome.data, "timed_out") == true && std::ranges::any_of(changes.rewritten, was_there))
        outcome.data["note"] = notes::ended_halfway + text_member(outcome.data, "note").value_or("");
    if (outcome.seen) services_.known_files.saw(reader_, *outcome.seen);
    // Reached after success alone: the run has written the whole of such a file, so its next
    // change doesn't need a reading first.
    for (const ChangedPath& changed : paths_)
        if (changed.how == How::rewritten) services_.known_files.saw_all(reader_, changed.path);
    if (is_command_) learn_from_output(outcome);
}

// `echo … >> notes.txt` goes on with the last line of a text that has no line break at its end.
void FileGate::tell_joined_lines(Json& result) const {
    std::vector<std::string> told;
    for (const auto& [file, before] : open_ends_) {
        const std::string now = read_file(file).value_or("");
        // With "a\nb" before and "a\nbc\n" now, begin is 2 and end is 4, which gives the line
        // "bc". Had the command written a line break first, end would be 3, the old size, and
        // nothing was joined. In a text of one line, rfind() finds nothing and the + 1 wraps round
        // to 0.
        const std::size_t begin = before.rfind('\n') + 1, end = now.find_first_of("\r\n", before.size());
        if (now.size() == before.size() || end == before.size() || !now.starts_with(before)) continue;
        const std::string line = shorten_middle(std::string_view(now).substr(begin, end - begin), 200);
        told.push_back(fmt::format(notes::joined_line, file.string(), line));
    }
    if (!told.empty()) result["joined_line"] = join(told, " ");
}

// Whoever knew a file knows what his own call has made of it, be it an undo.
void FileGate::learn_from(const FileChanges& changes) const {
    KnownFiles& known = services_.known_files;
    // A file tool that works at once accounts for the state of its files itself, so everything
    // known before is noted as it is now. After other calls, that goes just for files that were
    // moved or rewritten; the rest keep their old record, and a change by someone else isn't taken
    // as seen.
    const bool is_at_once = call_.tool->effect == Effect::files && !call_.tool->is_outside;
    const auto learn = [&](const std::vector<fs::path>& files, auto note) {
        for (const fs::path& file : files)
            if (const fs::path now = changes.place_now(file);
                is_at_once || now != file || changes.rewritten.contains(file.native()))
                note(now);
    };
    learn(known_before_, [&](const fs::path& file) { known.saw_all(reader_, file); });
    learn(made_before_, [&](const fs::path& file) { known.made(task_, file); });
    constexpr std::size_t most_learned = 2000; // of more, nobody writes one by hand
    std::set<std::string> made(changes.made.begin(), changes.made.end());
    for (const ChangedPath& changed : paths_changed_by(call_)) // also where nobody keeps anything
        if (changed.how == How::created && name_is_taken(changed.path)) made.insert(real_place(changed.path));
    // A moved file isn't a new one. Without this, `mv letter old` would make the user's letter the
    // task's own; learn() above has already carried over what was known of it.
    for (const auto& [from, to] : changes.moved)
        made.erase(to);
    // What others wrote in the meantime is neither the task's own nor known to the run.
    for (const FileChange& change : changes.files)
        if (change.was_written_by_others) made.erase(change.place());
    // `gzip letter` or `rsync --remove-source-files`: what it makes may hold what was the user's.
    const bool has_taken_some = std::ranges::any_of(changes.files, [&](const FileChange& change) {
        // For `gzip letter`, the letter has a copy, is gone from its place and wasn't made by the
        // task, so letter.gz is noted as known but not as made. The search is a binary one, so
        // made_before_ has to be sorted.
        return !change.copy.empty() && !name_is_taken(change.place()) &&
               !std::ranges::binary_search(made_before_, change.path);
    });
    for (const std::string& path : made) {
        // Above the limit none of the files is noted, rather than a chance part of them. The two
        // limits are apart: with 2001 new files none is noted as seen, though they may still count
        // as made.
        if (made.size() <= KnownFiles::most && !has_taken_some) known.made(task_, path);
        if (made.size() <= most_learned && !is_folder(path)) known.saw_all(reader_, path);
    }
    // A clone, and each branch that is checked out in it, is the task's own, too.
    for (const fs::path& path : changes.made_by_git)
        if (is_there(path / ".git") || known.has_made(task_, repository_around(path)))
            known.made(task_, path);
}

// `cat` and its like show a file as well as read_file does.
void FileGate::learn_from_output(const ToolOutcome& outcome) const {
    const std::string output = text_member(outcome.data, "stdout").value_or("");
    for (const fs::path& file : other_names(call_).paths) {
        const FileIdentity state = identity_of(file, LastLink::is_followed);
        // A file larger than the output can't have been shown in full, which spares reading it.
        if (!state.is_there() || state.size > output.size()) continue;
        // The state was taken before this reading, so a write in between leaves a record of the
        // older state and doesn't pass the new one off as seen.
        if (const auto content = read_file(file, output.size()); content && shows_all(output, *content))
            services_.known_files.saw(reader_, {.file = file, .state = state});
    }
}

} // namespace zizo
