// What `undo_edit` does with what FileHistory has kept.
#include "agent/state/file_copies.h"
#include "agent/state/file_history.h"
#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/file_names.h"
#include "base/file_turn.h"
#include "base/json.h"
#include "base/process.h"
#include "base/text.h"

#include <fmt/format.h>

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

// The user may have gone on with the file since. None: to undo changes nothing there.
Result<std::optional<fs::path>> keep_present(const Snap& snap, const fs::path& old,
                                             const fs::path& copy_path) {
    std::error_code unknown;
    if (!fs::is_regular_file(snap.place(), unknown)) return std::nullopt;
    const std::string present = TRY(read_file(snap.place()));
    if (snap.backup && read_file(old) == present) return std::nullopt;
    TRY(make_private_folder(copy_path.parent_path()));
    TRY(copy_for_later(snap.place(), copy_path, Links::are_followed));
    return copy_path;
}

// Whoever has changed it meanwhile, the user or another task, would lose that. It may also be as it was: its
// folder has come back with all that lay in it.
bool has_changed_since(const Snap& snap, const fs::path& old) {
    const auto now = snap.left ? hash_of_file(snap.place()) : std::nullopt;
    return now && !now->empty() && now != snap.left && !(snap.backup && now == hash_of_file(old));
}

// A folder stays as long as anything else lies in it.
Result<> remove_created(const fs::path& path) {
    std::error_code unknown;
    const bool is_folder = fs::symlink_status(path, unknown).type() == fs::file_type::directory;
    if ((is_folder ? ::rmdir(path.c_str()) : ::unlink(path.c_str())) == 0 || errno == ENOENT) return {};
    if (errno == ENOTEMPTY) return {};
    return fail(system_error_text(errno));
}

} // namespace

// ---- Which change

// But for what others have gone on with: to ask once more means the call before, and not that their work may
// be lost. What was moved comes back before all that may have to take the place where it lies, and behind
// what was made where it had been.
std::vector<FileHistory::Found> FileHistory::last_call(std::span<const std::string> tasks) const {
    for (const std::string& task : tasks) {
        const fs::path folder = folder_of(task);
        Snaps snaps = list_in(folder).get();
        std::erase_if(snaps, [&](const Snap& snap) { return refused_.contains({folder, snap.seq}); });
        if (snaps.empty()) continue;
        const Snap newest = *std::ranges::max_element(snaps, {}, &Snap::seq);
        std::erase_if(snaps, [&](const Snap& snap) {
            return snap != newest && !(snap.call && snap.call == newest.call);
        });
        const auto is_in_the_way = [&](const Snap& made) {
            return !made.backup && !made.moved_to && std::ranges::any_of(snaps, [&](const Snap& moved) {
                return moved.moved_to && moved.place() == made.place();
            });
        };
        std::vector<Found> found;
        for (const Snap& snap : snaps)
            found.push_back({folder, snap});
        std::ranges::stable_sort(found, {}, [&](const Found& one) {
            return one.snap.moved_to ? 1 : is_in_the_way(one.snap) ? 0 : 2;
        });
        return found;
    }
    return {};
}

std::optional<FileHistory::Found> FileHistory::newest_change(std::span<const std::string> tasks,
                                                             const fs::path& path) const {
    const auto newest_in = [&](const fs::path& folder) -> std::optional<Found> {
        const Snaps snaps = list_in(folder).get();
        const auto found = std::ranges::find_if(snaps | std::views::reverse, [&](const Snap& snap) {
            return snap.path == path.string() || snap.place() == path || snap.place() == real_path(path);
        });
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
                                   {"was_new_file", !snap.backup && !snap.moved_to}});
                if (snap.moved_to) changes.back()["moved_to"] = to_valid_utf8(snap.new_place().string());
            }
    return {.text = fmt::format("{} undoable change(s)", changes.size()),
            .data = {{"changes", std::move(changes)}},
            .amount = counted(changes.size(), "undoable change")};
}

// Another chat's chapter, or yesterday's, is nothing that "undo that" could mean.
ToolOutcome FileHistory::nothing_to_undo() const {
    constexpr std::size_t most_named = 5;
    Snaps others;
    for (const fs::path& folder : folders())
        std::ranges::move(list_in(folder).get(), std::back_inserter(others));
    std::ranges::sort(others, std::greater(), [](const Snap& snap) { return std::pair(snap.at, snap.seq); });
    std::vector<std::string> paths;
    for (const Snap& snap : others)
        if (paths.size() < most_named && std::ranges::find(paths, snap.path) == paths.end())
            paths.push_back(snap.path);
    std::string text = "Nothing to undo: nothing that was changed in this conversation is kept, and nothing "
                       "was undone.";
    if (!paths.empty())
        text += fmt::format(" Other conversations have changed {}. undo_edit takes that back only with its "
                            "'path', and only if the user means it.",
                            join(paths, ", "));
    return nothing_changed(std::move(text));
}

// ---- To undo it

// Where others have gone on with the file: all but the change. None: nobody has.
Result<std::optional<std::string>> FileHistory::text_without_change(const Found& found, const fs::path& old) {
    const Snap& snap = found.snap;
    if (!has_changed_since(snap, old)) return std::nullopt;
    if (const fs::path left = snap.backup ? copy_of_left(snap, found.folder) : "";
        hash_of_file(left) == snap.left) {
        const std::vector<std::string> merge = {"git", "merge-file", "-p", "-q", snap.place(), left, old};
        const auto merged = run_process({.arguments = merge}, {.limit = 5s, .keep_head = 8 << 20});
        if (merged && merged->succeeded() && !merged->output.truncated()) return merged->output.text();
    }
    if (!refused_.emplace(found.folder, snap.seq).second) return std::nullopt;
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
    const auto could_not = [&](const Failure& failure) {
        return fail(fmt::format("Could not undo {}: {}", snap.path, failure.sentence));
    };
    if (snap.moved_to) {
        const fs::path now = snap.new_place();
        std::error_code stays_away;
        fs::create_directories(path.parent_path(), stays_away); // an emptied folder may be gone since
        if (const auto moved = rename_without_replacing(now, path); !moved) return could_not(moved.error());
        forget(found.folder, {snap});
        return Undone{fmt::format("{} is {} again.", to_valid_utf8(now.string()), snap.path), true};
    }
    if (snap.backup && !name_is_taken(old)) {
        forget(found.folder, {snap});
        return fail(fmt::format("The {} of {} cannot be undone: no copy of the file was kept. Nothing "
                                "has changed. undo_edit again takes back the change before it.",
                                snap.tool, snap.path));
    }
    const bool was_there = name_is_taken(path);
    const std::optional<std::string> merged = TRY(text_without_change(found, old));
    const auto kept =
        keep_present(snap, old, folder_ / taken_back / name_of_copy(snap, clock_.unix_milliseconds()));
    if (!kept) return could_not(kept.error());
    const auto done = merged        ? replace_file(path, *merged)
                      : snap.backup ? put_back(path, old)
                                    : remove_created(path);
    if (!done) return could_not(done.error());
    forget(found.folder, {snap});

    std::string detail =
        merged ? fmt::format("Took back what the {} had changed in {}. What others have changed there since "
                             "stays.",
                             snap.tool, snap.path)
        : snap.backup ? fmt::format("Restored {} to how it was before the {}.", snap.path, snap.tool)
                      : fmt::format("Removed {} - it did not exist before the agent created it.", snap.path);
    if (*kept) detail += fmt::format(" What was in it until now is kept in {}.", kept->value().string());
    return Undone{std::move(detail), *kept || was_there != snap.backup.has_value()};
}

ToolOutcome FileHistory::undo_all(const std::vector<Found>& found, const MayChange& may_change) {
    std::vector<std::string> details, failures, files;
    bool changed = false;
    for (const Found& one : found) {
        const auto allowed = may_change(one.snap.place());
        const auto undone = allowed ? undo(one) : Result<Undone>(std::unexpected(allowed.error()));
        if (!undone) {
            if (found.size() == 1) return tool_error(undone.error());
            failures.push_back(undone.error().sentence);
            continue;
        }
        details.push_back(undone->detail);
        files.push_back(one.snap.path);
        changed = changed || undone->changed;
    }
    if (files.empty()) return tool_error(join(failures, "\n"));
    std::ranges::copy(failures, std::back_inserter(details));
    const std::string detail = join(details, "\n");
    const Snaps left = list_in(found.front().folder).get();
    ToolOutcome outcome{
        .text = detail,
        .data = {{"undone", true},
                 {"path", files.front()},
                 {"detail", detail},
                 {"older_versions_available", std::ranges::count(left, files.front(), &Snap::path)}},
        .changed = changed};
    if (files.size() > 1) outcome.data["paths"] = files;
    return outcome;
}

// "Undo that" mostly means all that a task has done.
std::string FileHistory::changed_besides(const std::vector<Found>& undone) const {
    std::set<std::string> others;
    for (const Snap& snap : list_in(undone.front().folder).get())
        others.insert(snap.path);
    for (const Found& one : undone)
        others.erase(one.snap.path);
    return shorten_middle(join(std::vector(others.begin(), others.end()), ", "), 1000);
}

ToolOutcome FileHistory::undo_edit_restore(std::span<const std::string> tasks, const ToolArguments& arguments,
                                           const MayChange& may_change) {
    const std::lock_guard held(lock_);
    if (arguments.flag("list")) return list_changes(tasks);
    if (!arguments.trimmed("path")) {
        const auto found = last_call(tasks);
        if (found.empty()) return nothing_to_undo();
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
