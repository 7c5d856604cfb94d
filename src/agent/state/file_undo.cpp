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
    std::error_code unknown;
    return fs::is_regular_file(present, unknown) && !have_same_content(present, old);
}

// Whoever has changed it meanwhile, the user or another task, would lose that. It may also be as it was: its
// folder has come back with all that lay in it.
bool has_changed_since(const Snap& snap, const fs::path& old) {
    const auto now = snap.left ? hash_of_file(snap.place()) : std::nullopt;
    return now && !now->empty() && now != snap.left && !(snap.backup && now == hash_of_file(old));
}

std::unexpected<Failure> could_not_undo(const Snap& snap, const Failure& failure) {
    return fail(fmt::format("Could not undo {}: {}", snap.path, failure.sentence));
}

// A folder stays as long as anything else lies in it.
Result<> remove_created(const fs::path& path) {
    std::error_code unknown;
    const bool is_folder = fs::symlink_status(path, unknown).type() == fs::file_type::directory;
    if ((is_folder ? ::rmdir(path.c_str()) : ::unlink(path.c_str())) == 0 || errno == ENOENT) return {};
    if (errno == ENOTEMPTY) return {};
    return fail(system_error_text(errno));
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
std::vector<FileHistory::Found> FileHistory::last_call(std::span<const std::string> tasks) const {
    for (const std::string& task : tasks) {
        const fs::path folder = folder_of(task);
        if (!is_there(folder / list_name)) continue;
        std::vector<Found> found;
        std::optional<Snap> newest;
        for (const Snap& snap : list_in(folder).get() | std::views::reverse) {
            if (snap.suspected || settled_.contains({folder, snap.seq})) continue;
            if (!newest) newest = snap;
            if (snap == *newest || (snap.call && snap.call == newest->call)) found.push_back({folder, snap});
        }
        std::ranges::reverse(found);
        return in_order(std::move(found));
    }
    return {};
}

// That the last task has gone on with: "weiter" begins a new one.
std::vector<FileHistory::Found>
FileHistory::last_call_of_interrupted(std::span<const std::string> tasks,
                                      const WasInterrupted& was_interrupted) const {
    const auto has_changed_something = [&](const std::string& task) {
        return is_there(folder_of(task) / list_name);
    };
    auto task = std::ranges::find_if(tasks, has_changed_something);
    while (task != tasks.end() && ++task != tasks.end()) {
        if (!has_changed_something(*task)) continue;
        if (!was_interrupted(*task)) break;
        if (auto found = last_call({&*task, 1}); !found.empty()) return found;
    }
    return {};
}

// What was made goes first, and leaves its place to what had been there before. Its folders wait until all
// that was moved into them is out, and a file with several names until none of them is another's.
std::vector<FileHistory::Found> FileHistory::in_order(std::vector<Found> call) {
    std::ranges::stable_sort(call, {}, [](const Found& one) {
        std::error_code unknown;
        const bool is_folder =
            fs::symlink_status(one.snap.place(), unknown).type() == fs::file_type::directory;
        return one.snap.moved_to   ? 1
               : one.snap.in_place ? 4
               : one.snap.backup   ? 3
               : one.snap.mode     ? 5
               : is_folder         ? 2
                                   : 0;
    });
    return call;
}

std::optional<FileHistory::Found> FileHistory::newest_change(std::span<const std::string> tasks,
                                                             const fs::path& path) const {
    const auto newest_in = [&](const fs::path& folder) -> std::optional<Found> {
        const Snaps snaps = list_in(folder).get();
        const auto find = [&](bool suspected) {
            return std::ranges::find_if(snaps | std::views::reverse, [&](const Snap& snap) {
                return snap.suspected.has_value() == suspected &&
                       (snap.path == path.string() || snap.place() == path ||
                        snap.place() == real_path(path));
            });
        };
        const auto sure = find(false), found = sure == snaps.rend() ? find(true) : sure;
        return found == snaps.rend() ? std::nullopt : std::optional(Found{folder, *found});
    };
    for (const std::string& task : tasks)
        if (auto own = newest_in(folder_of(task))) return own;

    std::optional<Found> newest;
    for (const fs::path& folder : folders()) {
        auto found = newest_in(folder);
        const auto age = [](const Found& of) { return std::pair(of.snap.at, of.snap.seq); };
        if (found && (!newest || age(*found) > age(*newest))) newest = std::move(found);
    }
    return newest;
}

std::vector<fs::path> FileHistory::folders() const {
    std::vector<fs::path> all;
    std::error_code ignored;
    for (fs::directory_iterator entry(folder_, ignored), end; !ignored && entry != end;
         entry.increment(ignored))
        all.push_back(entry->path());
    return all;
}

ToolOutcome FileHistory::list_changes(std::span<const std::string> tasks) const {
    Json changes = Json::array();
    std::set<std::string> listed;
    for (const std::string& task : tasks)
        for (const Snap& snap : list_in(folder_of(task)).get() | std::views::reverse)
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
    constexpr std::size_t most_named = 5;
    std::set<std::string> suspected;
    for (const std::string& task : tasks)
        for (const Snap& snap : list_in(folder_of(task)).get())
            if (snap.suspected && suspected.size() < most_named) suspected.insert(snap.path);
    if (!suspected.empty())
        return nothing_changed(fmt::format(
            "Nothing was undone. While a job went on, {} changed, by the job or by the user: nobody can "
            "tell. "
            "If he means that, undo_edit with its 'path' brings back what was there when the job began.",
            join(std::vector(suspected.begin(), suspected.end()), ", ")));
    Snaps others;
    for (const fs::path& folder : folders())
        std::ranges::move(list_in(folder).get(), std::back_inserter(others));
    std::ranges::sort(others, std::greater(), [](const Snap& snap) { return std::pair(snap.at, snap.seq); });
    std::vector<std::string> paths;
    for (const Snap& snap : others)
        if (paths.size() < most_named && std::ranges::find(paths, snap.path) == paths.end())
            paths.push_back(snap.path);
    const bool has_changed_something = std::ranges::any_of(
        tasks, [&](const std::string& task) { return is_there(folder_of(task) / list_name); });
    std::string text =
        has_changed_something
            ? "Nothing to undo: what the last task here has changed is taken back as far as it can "
              "be, and nothing more was undone."
            : "Nothing to undo: nothing that was changed in this conversation is kept, and nothing "
              "was undone.";
    if (!paths.empty())
        text += fmt::format(" Other tasks have changed {}. undo_edit takes that back only with its "
                            "'path', and only if the user means it.",
                            join(paths, ", "));
    return nothing_changed(std::move(text));
}

// ---- To undo it

// Where others have gone on with the file: all but the change. None: nobody has, or all of it may go.
Result<std::optional<std::string>> FileHistory::text_to_leave(const Found& found, const fs::path& old) {
    const Snap& snap = found.snap;
    if (!has_changed_since(snap, old)) return std::nullopt;
    if (const fs::path left = snap.backup ? copy_of_left(snap, found.folder) : "";
        hash_of_file(left) == snap.left)
        if (auto text = text_without_change(old, left, snap.place())) return text;
    if (!settled_.emplace(found.folder, snap.seq).second) return std::nullopt;
    return fail(fmt::format(
        "{} has been changed since the {}, by the user or by another task. That would be lost with it, so "
        "the file was left alone. Change back only your own part, or ask the user: undo_edit with this "
        "'path' "
        "takes back all of it.",
        snap.path, snap.tool));
}

Result<FileHistory::Undone> FileHistory::undo(const Found& found) {
    const Snap& snap = found.snap;
    const fs::path path = snap.place();
    const FileTurn turn(path);
    const fs::path old = snap.backup ? copy_of(snap, found.folder) : fs::path();
    const auto could_not = [&](const Failure& failure) { return could_not_undo(snap, failure); };
    if (snap.mode && !snap.backup) {
        std::error_code failure;
        if (S_ISDIR(*snap.mode)) fs::create_directories(path, failure);
        fs::permissions(path, fs::perms(*snap.mode & 07777), failure);
        if (failure) return could_not({system_error_text(failure.value())});
        return Undone{fmt::format("{} has the rights again that it had before the {}.", snap.path, snap.tool),
                      true};
    }
    if (snap.backup && !name_is_taken(old)) {
        List list = list_in(found.folder);
        forget(list, {snap});
        return fail(fmt::format("The {} of {} cannot be undone: no copy of the file was kept. Nothing "
                                "has changed. undo_edit again takes back the change before it.",
                                snap.tool, snap.path));
    }
    const bool was_there = name_is_taken(path);
    const std::optional<std::string> merged = TRY(text_to_leave(found, old));
    const bool is_kept = is_worth_keeping(path, old);
    const fs::path aside = folder_ / taken_back / name_of_copy(snap, clock_.unix_milliseconds());
    if (const auto made = is_kept ? make_private_folder(aside.parent_path()) : Result<>(); !made)
        return could_not(made.error());
    if (!is_kept || merged || !take_place_of(path, old, aside)) {
        const auto copied = is_kept ? copy_for_later(path, aside, Links::are_followed) : Result<>();
        const auto names = snap.in_place ? Under::all_its_names : Under::its_name;
        const auto done = !copied       ? copied
                          : merged      ? replace_file(path, *merged)
                          : snap.backup ? put_back(path, old, names)
                                        : remove_created(path);
        std::error_code ignored;
        if (!done && is_kept) fs::remove(aside, ignored);
        if (!done) return could_not(done.error());
    }
    std::error_code not_ours;
    if (snap.mode) fs::permissions(path, fs::perms(*snap.mode), not_ours);
    if (!snap.backup && was_there && name_is_taken(path))
        return Undone{fmt::format("{} stays: it holds what others have put there.", snap.path), false};

    std::string detail =
        merged ? fmt::format("Took back what the {} had changed in {}. What others have changed there since "
                             "stays.",
                             snap.tool, snap.path)
        : snap.backup ? fmt::format("Restored {} to how it was before the {}.", snap.path, snap.tool)
                      : fmt::format("Removed {} - it did not exist before the agent created it.", snap.path);
    if (is_kept) detail += fmt::format(" What was in it until now is kept in {}.", aside.string());
    return Undone{std::move(detail), is_kept || snap.mode || was_there != snap.backup.has_value()};
}

std::vector<Result<FileHistory::Undone>> FileHistory::undo_moves(std::span<const Found> moved) {
    std::vector<MoveBack> moves;
    for (const Found& one : moved)
        moves.push_back({one.snap.new_place(), one.snap.place()});
    const auto results = move_all_back(moves);
    std::vector<Result<Undone>> undone;
    for (std::size_t i = 0; i < moved.size(); ++i) {
        const Snap& snap = moved[i].snap;
        if (!results[i]) {
            undone.push_back(could_not_undo(snap, results[i].error()));
            continue;
        }
        undone.push_back(Undone{
            fmt::format("{} is {} again.", to_valid_utf8(snap.new_place().string()), snap.path), true});
    }
    return undone;
}

ToolOutcome FileHistory::undo_all(const std::vector<Found>& found, const MayChange& may_change) {
    std::vector<std::string> details, files;
    std::vector<Failure> failures;
    bool changed = false;
    Snaps done;
    const auto note = [&](const Found& one, const Result<Undone>& undone) {
        if (!undone) return failures.push_back(undone.error());
        done.push_back(one.snap);
        details.push_back(undone->detail);
        files.push_back(one.snap.path);
        changed = changed || undone->changed;
    };
    std::vector<Found> moved;
    const auto undo_pending_moves = [&] {
        const auto undone = undo_moves(moved);
        for (std::size_t i = 0; i < moved.size(); ++i)
            note(moved[i], undone[i]);
        moved.clear();
    };
    for (const Found& one : found) {
        if (!one.snap.moved_to) undo_pending_moves();
        if (const auto allowed = may_change(one.snap.place()); !allowed)
            note(one, std::unexpected(allowed.error()));
        else if (one.snap.moved_to)
            moved.push_back(one);
        else
            note(one, undo(one));
    }
    undo_pending_moves();
    List list = list_in(found.front().folder); // they are all of one call
    forget(list, done);
    if (found.size() == 1 && !failures.empty()) return tool_error(failures.front());
    std::vector<std::string> sentences; // what is left to do comes first
    std::ranges::transform(failures, std::back_inserter(sentences), &Failure::sentence);
    std::ranges::move(details, std::back_inserter(sentences));
    const std::string detail = join(sentences, "\n");
    if (files.empty()) return tool_error(detail);
    const Snaps left = list.get();
    ToolOutcome outcome{
        .text = detail,
        .data = {{"undone", true},
                 {"path", files.front()},
                 {"detail", detail},
                 {"older_versions_available", std::ranges::count(left, files.front(), &Snap::path)}},
        .changed = changed};
    if (files.size() > 1) outcome.data["paths"] = files;
    const Snap& last = found.back().snap;
    if (const std::string left = still_in_git(last.place(), last.at); !left.empty())
        outcome.data["left_in_git"] = left;
    if (!failures.empty()) outcome.data["ok"] = false;
    return outcome;
}

// "Undo that" mostly means all that a task has done.
std::string FileHistory::changed_besides(const std::vector<Found>& undone) const {
    std::set<std::string> others;
    for (const Snap& snap : list_in(undone.front().folder).get())
        if (!snap.suspected && !settled_.contains({undone.front().folder, snap.seq}))
            others.insert(snap.path);
    return shorten_middle(join(std::vector(others.begin(), others.end()), ", "), 1000);
}

ToolOutcome FileHistory::undo_edit_restore(std::span<const std::string> tasks, const ToolArguments& arguments,
                                           const MayChange& may_change,
                                           const WasInterrupted& was_interrupted) {
    take_over_from(Jobs::all);
    const std::lock_guard held(lock_);
    if (arguments.flag("list")) return list_changes(tasks);
    if (!arguments.trimmed("path")) {
        auto found = last_call(tasks);
        if (found.empty()) {
            found = last_call_of_interrupted(tasks, was_interrupted);
            if (found.empty()) return nothing_to_undo(tasks);
            if (offered_.insert(found.front().folder).second) {
                ToolOutcome nothing = nothing_changed("Nothing more to undo in the last task.");
                nothing.data["note"] = fmt::format("The task before it was interrupted, and has changed {}, "
                                                   "which is still so. If the user means "
                                                   "that too, undo_edit again takes it back, call by call.",
                                                   changed_besides(found));
                return nothing;
            }
        }
        ToolOutcome outcome = undo_all(found, may_change);
        if (const std::string others = changed_besides(found); !others.empty() && !outcome.failed())
            outcome.data["note"] =
                fmt::format("The same task has also changed {}, which is still so. undo_edit "
                            "again takes back the call before this one.",
                            others);
        return outcome;
    }
    const auto found = newest_change(tasks, resolve_agent_path(arguments.text("path")));
    if (!found)
        return nothing_changed(
            "Nothing to undo: no snapshot exists for that file. (Only what the agent's tools and "
            "commands changed in the last 3 days is kept.)");
    return undo_all({*found}, may_change);
}

} // namespace zizo
