// What `undo_edit` does with what FileHistory has kept.
#include "agent/state/file_copies.h"
#include "agent/state/file_history.h"
#include "agent/state/moves_back.h"
#include "agent/state/paths.h"
#include "agent/state/text_without.h"
#include "base/encoding.h"
#include "base/file_names.h"
#include "base/file_turn.h"
#include "base/json.h"
#include "base/process.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <ranges>
#include <set>
#include <unistd.h>

namespace zizo {

namespace {

// An answer, and no failure of the run's.
ToolOutcome nothing_changed(std::string why) {
    ToolOutcome outcome = tool_error(std::move(why));
    outcome.changed = false;
    return outcome;
}

// The user may have gone on with the file since.
bool is_worth_keeping(const fs::path& present, const fs::path& old) {
    return leads_to_file(present) && !have_same_content(present, old);
}

// Whoever has changed it meanwhile, the user or another task, would lose that. It may also be as it was: its
// folder has come back with all that lay in it.
bool has_changed_since(const Snap& snap, const fs::path& old) {
    const auto now = snap.left ? hash_of_file(snap.place()) : std::nullopt;
    return now && !now->empty() && now != snap.left && !(snap.backup && now == hash_of_file(old));
}

// As it has written there, so that who watches the file sees the undo too. Where it has got another name
// since, that one keeps its content.
bool was_written_into(const Snap& snap, const fs::path& path) {
    std::error_code unknown;
    return (snap.tool == "write_file" || snap.tool == "edit_file") &&
           fs::is_regular_file(fs::symlink_status(path, unknown)) && fs::hard_link_count(path, unknown) == 1;
}

std::unexpected<Failure> could_not_undo(const Snap& snap, const Failure& failure) {
    return fail(fmt::format("Could not undo {}: {}", snap.path, failure.sentence));
}

// A folder stays as long as anything else lies in it.
Result<> remove_created(const fs::path& path, const fs::path& aside) {
    if (!aside.empty()) return move_aside(path, aside);
    if ((is_folder(path) ? ::rmdir(path.c_str()) : ::unlink(path.c_str())) == 0 || errno == ENOENT) return {};
    if (errno == ENOTEMPTY) return {};
    return fail(system_error_text(errno));
}

Result<> give_rights_back(const fs::path& path, int mode) {
    std::error_code failure;
    if (S_ISDIR(mode)) fs::create_directories(path, failure);
    fs::permissions(path, fs::perms(mode & 07777), failure);
    return failure ? Result<>(fail(system_error_text(failure.value()))) : Result<>();
}

// As the user may look for it.
std::string name_aside(const fs::path& path, std::int64_t now) {
    constexpr std::size_t longest_name = 200; // the system takes 255 bytes
    return fmt::format("{}_{}_{}", now, random_uuid().substr(0, 8),
                       last_bytes(to_valid_utf8(path.filename().string()), longest_name));
}

// What was made goes first, and leaves its place to what had been there before. Its folders wait until all
// that was moved into them is out, and a file with several names until none of them is another's.
enum class Stage { made_files, moves, made_folders, lost, under_all_names, rights };
Stage stage_of(const Snap& snap) {
    if (snap.moved_to) return Stage::moves;
    if (snap.backup) return snap.in_place ? Stage::under_all_names : Stage::lost;
    if (snap.mode) return Stage::rights;
    return is_folder(snap.place()) ? Stage::made_folders : Stage::made_files;
}

// Only files come back: the user's next commit or push would still hold what he wanted to be rid of.
std::string still_in_git(const fs::path& file, std::int64_t changed_at) {
    const fs::path repository = repository_around(file);
    if (repository.empty()) return {};
    const auto ask = [&](std::vector<std::string> question) {
        return std::string(trim(run_git_text(repository, std::move(question), 2s, {}).value_or("")));
    };
    const std::string commit =
                          ask({"log", "-1", fmt::format("--since={}", changed_at), "--format=%h \"%s\""}),
                      staged = ask({"diff", "--cached", "--name-only", "--", file.string()});
    std::vector<std::string> left;
    if (!commit.empty()) left.push_back("what was committed since: " + commit);
    if (!staged.empty()) left.push_back("what was staged");
    return left.empty() ? "" : fmt::format("Only files came back. Git still has {}.", join(left, " and "));
}

} // namespace

// ---- Which change

// The newest of the last task that has changed anything, but for what others have gone on with: to ask once
// more means the call before, and not that their work may be lost.
FileHistory::AllFound FileHistory::last_call(std::span<const std::string> tasks) const {
    const auto task = std::ranges::find_if(tasks, [&](const auto& each) { return has_changed_files(each); });
    AllFound found = task == tasks.end() ? AllFound() : changes_in({folder_of(*task)});
    std::erase_if(found, [&](const Found& one) {
        return one.snap.suspected || settled_.contains({one.call, one.snap.seq});
    });
    if (!found.empty())
        std::erase_if(found, [last = found.front().call](const Found& one) { return one.call != last; });
    return found;
}

// That the last task has gone on with: "weiter" begins a new one.
FileHistory::AllFound FileHistory::last_call_of_interrupted(std::span<const std::string> tasks,
                                                            const WasInterrupted& was_interrupted) const {
    bool is_last = true;
    for (const std::string& task : tasks) {
        if (!has_changed_files(task) || std::exchange(is_last, false)) continue;
        if (!was_interrupted(task)) break;
        if (auto found = last_call({&task, 1}); !found.empty()) return found;
    }
    return {};
}

std::optional<FileHistory::Found> FileHistory::newest_change(std::span<const std::string> tasks,
                                                             const fs::path& path) const {
    const auto newest_in = [&](const std::vector<fs::path>& tasks) -> std::optional<Found> {
        const AllFound changes = changes_in(tasks);
        for (const bool suspected : {false, true})
            for (const Found& found : changes)
                if (const Snap& snap = found.snap;
                    snap.suspected.has_value() == suspected &&
                    (snap.path == path.string() || snap.place() == path || snap.place() == real_path(path)))
                    return found;
        return std::nullopt;
    };
    for (const std::string& task : tasks)
        if (auto own = newest_in({folder_of(task)})) return own;
    return newest_in(all_tasks());
}

ToolOutcome FileHistory::list_changes(std::span<const std::string> tasks) const {
    Json changes = Json::array();
    std::set<std::string> listed;
    for (const auto& [call, snap] : changes_of(tasks))
        if (listed.insert(snap.path).second) {
            changes.push_back({{"path", snap.path},
                               {"tool", snap.tool},
                               {"was_new_file", !snap.backup && !snap.moved_to && !snap.mode}});
            if (snap.moved_to) changes.back()["moved_to"] = to_valid_utf8(snap.new_place().string());
        }
    return {.text = fmt::format("{} undoable change(s)", changes.size()),
            .data = {{"changes", std::move(changes)}},
            .amount = counted(changes.size(), "undoable change")};
}

// Another chat's chapter, yesterday's, or what the user was content with before, is nothing that "undo that"
// could mean.
ToolOutcome FileHistory::nothing_to_undo(std::span<const std::string> tasks) const {
    const auto some_of = [](const AllFound& changes, bool suspected) {
        constexpr std::size_t most_named = 5;
        std::vector<std::string> paths;
        for (const auto& [call, snap] : changes)
            if (paths.size() < most_named && (snap.suspected || !suspected) &&
                std::ranges::find(paths, snap.path) == paths.end())
                paths.push_back(snap.path);
        return join(paths, ", ");
    };
    if (const std::string suspected = some_of(changes_of(tasks), true); !suspected.empty())
        return nothing_changed(fmt::format(
            "Nothing was undone. While a job went on, {} changed, by the job or by the user: nobody can "
            "tell. If he means that, undo_edit with its 'path' brings back what was there when the job "
            "began.",
            suspected));
    std::string text =
        "Nothing to undo: nothing that the last task here has changed is left to take back, and "
        "nothing was undone.";
    if (const std::string others = some_of(changes_in(all_tasks()), false); !others.empty())
        text += fmt::format(" Other tasks have changed {}. undo_edit takes that back only with its "
                            "'path', and only if the user means it.",
                            others);
    return nothing_changed(std::move(text));
}

// ---- To undo it

// The copy, or where others have gone on with the file, their text without the change.
Result<fs::path> FileHistory::what_comes_back(const Found& found, const fs::path& old) {
    const Snap& snap = found.snap;
    if (!has_changed_since(snap, old)) return old;
    if (const fs::path left = text_left(old); snap.backup && hash_of_file(left) == snap.left)
        if (const auto text = text_without_change(old, left, snap.place())) {
            fs::path merged = old.native() + ".merged";
            TRY(replace_file(merged, *text));
            return merged;
        }
    if (!settled_.emplace(found.call, snap.seq).second) return old; // he has been told
    return fail(fmt::format("{} has been changed since the {}, by the user or by another task.", snap.path,
                            snap.tool),
                "That would be lost with it, so the file was left alone. Change back only your own part, or "
                "ask the user: undo_edit with this 'path' takes back all of it.");
}

Result<std::string> FileHistory::undo(const Found& found) {
    const Snap& snap = found.snap;
    const fs::path path = snap.place(), old = copy_of(found);
    const FileTurn turn(path);
    if (snap.mode && !snap.backup) {
        if (const auto done = give_rights_back(path, *snap.mode); !done)
            return could_not_undo(snap, done.error());
        return fmt::format("{} has the rights again that it had before the {}.", snap.path, snap.tool);
    }
    if (snap.backup && !name_is_taken(old)) {
        forget(found.call, {snap.seq});
        return fail(
            fmt::format("The {} of {} cannot be undone: no copy of the file was kept.", snap.tool, snap.path),
            "Nothing has changed. undo_edit again takes back the change before it.");
    }
    const bool is_kept = is_worth_keeping(path, old);
    const fs::path wanted = TRY(what_comes_back(found, old));
    const fs::path aside =
        is_kept ? folder_ / taken_back / name_aside(path, clock_.unix_milliseconds()) : fs::path();
    // A merged text goes into the file that is there, which keeps its rights.
    const bool has_one_name = was_written_into(snap, path),
               is_written_into = snap.in_place || wanted != old || has_one_name;
    const auto names = is_written_into ? Under::all_its_names : Under::its_name;
    auto done = snap.backup ? put_back(path, wanted, aside, names) : remove_created(path, aside);
    // A full disk has room for what only takes a place.
    if (!done && snap.backup && has_one_name) done = put_back(path, wanted, aside, Under::its_name);
    if (!done) return could_not_undo(snap, done.error());
    if (snap.mode) (void)give_rights_back(path, *snap.mode);
    if (!snap.backup && name_is_taken(path))
        return fmt::format("{} stays: it holds what others have put there.", snap.path);

    std::string detail =
        wanted != old
            ? fmt::format("Took back what the {} had changed in {}. What others have changed there since "
                          "stays.",
                          snap.tool, snap.path)
        : snap.backup ? fmt::format("Restored {} to how it was before the {}.", snap.path, snap.tool)
                      : fmt::format("Removed {} - it did not exist before the agent created it.", snap.path);
    if (is_kept) detail += fmt::format(" What was in it until now is kept in {}.", aside.string());
    return detail;
}

// A card that was taken out leaves no folder, or an empty one on our own disk. One that the call itself has
// removed there comes back with what lay in it.
Result<> FileHistory::disk_is_there(const Snap& moved, const AllFound& with) const {
    const fs::path folder = moved.place().parent_path();
    const auto has_removed_it = [&](const Found& one) {
        return S_ISDIR(one.snap.mode.value_or(0)) && one.snap.place() == folder;
    };
    if (!lie_on_same_disk(folder, folder_) &&
        (leads_to_folder(folder) || std::ranges::any_of(with, has_removed_it)))
        return {};
    return fail(fmt::format("Could not undo {}: the disk that it came from isn't there, so it stays {}.",
                            moved.path, to_valid_utf8(moved.new_place().native())));
}

std::vector<Result<std::string>> FileHistory::undo_moves(std::span<const Found> moved, std::stop_token stop) {
    std::vector<MoveBack> moves;
    for (const Found& one : moved)
        moves.push_back({one.snap.new_place(), one.snap.place()});
    std::vector<Result<std::string>> undone;
    for (std::size_t i = 0; const Result<>& result : move_all_back(moves, stop)) {
        const Snap& snap = moved[i++].snap;
        if (!result)
            undone.push_back(could_not_undo(snap, result.error()));
        else
            undone.push_back(
                fmt::format("{} is {} again.", to_valid_utf8(snap.new_place().string()), snap.path));
    }
    return undone;
}

ToolOutcome FileHistory::undo_all(const AllFound& found, const MayChange& may_change, std::stop_token stop,
                                  Held& held) {
    std::vector<std::string> details, files;
    std::vector<Failure> failures;
    std::set<std::uint64_t> done;
    const fs::path call = found.front().call;
    (void)make_private_folder(folder_ / taken_back); // or what would come to lie there stays
    const Snap last = found.back().snap;
    std::map<Stage, AllFound> stages;
    for (const Found& one : found) {
        auto can_be_undone = may_change(one.snap.place());
        if (can_be_undone && one.snap.other_disk) can_be_undone = disk_is_there(one.snap, found);
        if (can_be_undone)
            stages[stage_of(one.snap)].push_back(one);
        else
            failures.push_back(can_be_undone.error());
    }
    for (const auto& [stage, those] : stages) {
        std::vector<Result<std::string>> moved;
        if (stage == Stage::moves) {
            held.unlock();
            moved = undo_moves(those, stop);
            held.lock();
        }
        for (std::size_t i = 0; i < those.size(); ++i) {
            const auto undone = stage == Stage::moves ? moved[i] : undo(those[i]);
            const Snap& snap = those[i].snap;
            // Nobody can move it back later either, and "undo that" once more means the call before.
            if (!undone && snap.moved_to && (!name_is_taken(snap.new_place()) || name_is_taken(snap.place())))
                settled_.emplace(call, snap.seq);
            if (!undone) failures.push_back(undone.error());
            if (!undone) continue;
            done.insert(those[i].snap.seq);
            details.push_back(*undone);
            files.push_back(those[i].snap.path);
        }
    }
    forget(call, done);
    bytes_kept_ = size_of_all(folder_);
    if (found.size() == 1 && !failures.empty()) return tool_error(failures.front());
    std::vector<std::string> sentences; // what is left to do comes first
    std::ranges::transform(failures, std::back_inserter(sentences), &Failure::sentence);
    std::ranges::move(details, std::back_inserter(sentences));
    const std::string detail = join(sentences, "\n");
    if (files.empty()) return tool_error(detail);
    const auto is_older = [&](const Found& one) { return one.snap.path == files.front(); };
    ToolOutcome outcome{.text = detail,
                        .data = {{"undone", true},
                                 {"path", files.front()},
                                 {"detail", detail},
                                 {"older_versions_available",
                                  std::ranges::count_if(changes_in({call.parent_path()}), is_older)}},
                        .changed = true};
    if (files.size() > 1) outcome.data["paths"] = files;
    if (const std::string left = still_in_git(last.place(), last.at); !left.empty())
        outcome.data["left_in_git"] = left;
    if (!failures.empty()) outcome.data["ok"] = false;
    return outcome;
}

// "Undo that" mostly means all that a task has done.
std::string FileHistory::changed_besides(const AllFound& undone) const {
    std::set<std::string> others;
    for (const auto& [call, snap] : changes_in({undone.front().call.parent_path()}))
        if (!snap.suspected && !settled_.contains({call, snap.seq})) others.insert(snap.path);
    return shorten_middle(join(std::vector(others.begin(), others.end()), ", "), 1000);
}

ToolOutcome FileHistory::undo_edit_restore(std::span<const std::string> tasks, const ToolArguments& arguments,
                                           const MayChange& may_change, const WasInterrupted& was_interrupted,
                                           std::stop_token stop) {
    const std::lock_guard one_by_one(undoing_);
    take_over_from(Jobs::all);
    Held held(lock_);
    if (arguments.flag("list")) return list_changes(tasks);
    if (!arguments.trimmed("path")) {
        if (std::ranges::any_of(tasks, [&](const auto& task) { return unlisted_.erase(folder_of(task)); }))
            return nothing_changed("The last change cannot be undone: it could not be noted. Nothing has "
                                   "changed. undo_edit again takes back the change before it.");
        auto found = last_call(tasks);
        if (found.empty()) {
            found = last_call_of_interrupted(tasks, was_interrupted);
            if (found.empty()) return nothing_to_undo(tasks);
            if (offered_.insert(found.front().call.parent_path()).second) {
                ToolOutcome nothing = nothing_changed("Nothing more to undo in the last task.");
                nothing.data["note"] = fmt::format(
                    "The task before it was interrupted, and has changed {}, which is still so. If the user "
                    "means that too, undo_edit again takes it back, call by call.",
                    changed_besides(found));
                return nothing;
            }
        }
        ToolOutcome outcome = undo_all(found, may_change, stop, held);
        if (const std::string others = changed_besides(found); !others.empty() && !outcome.failed())
            outcome.data["note"] =
                fmt::format("The same task has also changed {}, which is still so. undo_edit again takes "
                            "back the call before this one.",
                            others);
        return outcome;
    }
    const auto found = newest_change(tasks, resolve_agent_path(arguments.text("path")));
    if (!found)
        return nothing_changed(
            "Nothing to undo: no snapshot exists for that file. (Only what the agent's tools and commands "
            "changed in the last 3 days is kept.)");
    return undo_all({*found}, may_change, stop, held);
}

} // namespace zizo
