#include "agent/state/file_history.h"

#include "agent/state/paths.h"
#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/file_attributes.h"
#include "base/file_names.h"
#include "base/file_turn.h"
#include "base/json.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <fcntl.h>
#include <map>
#include <ranges>
#include <set>
#include <unistd.h>

namespace zizo {

namespace {

constexpr std::size_t most_snaps = 60;
constexpr std::uint64_t always_copied = 1024 * 1024, most_copied = 2048ull * 1024 * 1024;
constexpr auto kept_for = std::chrono::days(3), kept_for_the_user = std::chrono::days(30);
constexpr std::string_view taken_back = "taken-back"; // no run is called so

using Snaps = std::vector<Snap>; // oldest first

StateFile<Snaps> list_in(const fs::path& folder) { return StateFile<Snaps>(folder / "index.json"); }

// Whatever the list says, which the agent could have written itself, a copy lies in the folder of its run.
fs::path copy_of(const Snap& snap, const fs::path& folder) {
    return folder / fs::path(*snap.backup).filename();
}

void remove_copy(const Snap& snap, const fs::path& folder) {
    std::error_code ignored;
    if (snap.backup) fs::remove(copy_of(snap, folder), ignored);
}

Result<> result_of(std::error_code failure) {
    return failure ? Result<>(fail(system_error_text(failure.value()))) : Result<>{};
}

// All copies together take 2 GB at most, and a tenth of what is free.
bool has_room_for(std::uint64_t size, const fs::path& copies) {
    if (size <= always_copied) return true;
    std::error_code unknown;
    const fs::space_info disk = fs::space(copies, unknown);
    if (unknown) return false;
    std::uint64_t taken = 0;
    for (fs::recursive_directory_iterator entry(copies, unknown), end; !unknown && entry != end;
         entry.increment(unknown)) {
        std::error_code vanished;
        if (entry->is_regular_file(vanished)) taken += entry->file_size(vanished);
    }
    return taken + size <= std::min<std::uint64_t>(most_copied, disk.available / 10);
}

std::string name_of_copy(const fs::path& path, std::int64_t now, std::uint64_t seq) {
    constexpr std::size_t longest_name = 200; // the system takes 255 bytes, with the numbers
    const std::string name = path.has_filename() ? to_valid_utf8(path.filename().string()) : "file";
    return fmt::format("{}_{}_{}", now, seq, last_bytes(name, longest_name));
}

// As far as we may.
void copy_attributes(const fs::path& from, const fs::path& to) {
    const Descriptor file(::open(to.c_str(), O_RDONLY | O_CLOEXEC));
    if (file) (void)carry_attributes(from, file.get(), Access::as_it_was);
}

// A link that is deleted is kept as a link. All others are followed, as the tools do.
Result<> copy(const fs::path& from, const fs::path& to, bool as_link) {
    std::error_code failure;
    as_link ? fs::copy_symlink(from, to, failure) : (void)fs::copy_file(from, to, failure);
    if (!as_link && !failure) copy_attributes(from, to);
    return result_of(failure);
}

Result<> put_back(const fs::path& path, const fs::path& backup) {
    std::error_code failure;
    fs::create_directories(path.parent_path(), failure);
    if (fs::is_symlink(backup, failure)) return copy(backup, path, true);
    const std::string content = TRY(read_file(backup));
    if (is_there(path)) return replace_file(path, content);
    TRY(replace_file(path, content, Access::only_the_owner));
    copy_attributes(backup, path);
    fs::permissions(path, fs::status(backup).permissions(), failure);
    return result_of(failure);
}

// The user may have gone on with the file since. None: to undo changes nothing there.
Result<std::optional<fs::path>> keep_present(const Snap& snap, const fs::path& old,
                                             const fs::path& copy_path) {
    std::error_code unknown;
    if (!fs::is_regular_file(snap.place(), unknown)) return std::nullopt;
    const std::string present = TRY(read_file(snap.place()));
    if (snap.backup && read_file(old) == present) return std::nullopt;
    TRY(make_private_folder(copy_path.parent_path()));
    TRY(copy(snap.place(), copy_path, false));
    return copy_path;
}

std::string nothing_to_undo(const fs::path& all_runs) {
    constexpr std::size_t most_named = 5;
    Snaps others;
    std::error_code ignored;
    for (fs::directory_iterator entry(all_runs, ignored), end; !ignored && entry != end;
         entry.increment(ignored))
        std::ranges::move(list_in(entry->path()).get(), std::back_inserter(others));
    std::ranges::sort(others, std::greater(), [](const Snap& snap) { return std::pair(snap.at, snap.seq); });
    std::vector<std::string> paths;
    for (const Snap& snap : others)
        if (paths.size() < most_named && std::ranges::find(paths, snap.path) == paths.end())
            paths.push_back(snap.path);
    const std::string text =
        "Nothing to undo: no change of this conversation is kept, and nothing was undone.";
    return paths.empty() ? text
                         : fmt::format("{} Others have changed {}. undo_edit takes that back only with its "
                                       "'path', and only if the user means it.",
                                       text, join(paths, ", "));
}

Result<> remove_created(const fs::path& path) {
    if (::unlink(path.c_str()) == 0 || errno == ENOENT) return {};
    return fail(system_error_text(errno));
}

} // namespace

fs::path Snap::place() const { return bytes ? percent_decode(*bytes) : path; }

FileHistory::FileHistory(fs::path folder, Clock& clock) : folder_(std::move(folder)), clock_(clock) {}

std::optional<std::string> FileHistory::snapshot_before_change(std::string_view run_id,
                                                               const ToolCall& call) {
    const auto written = call.paths();
    if (!call.tool->undoable || written.empty()) return std::nullopt;
    const fs::path path = resolve_agent_path(written.front());
    if (path_within_dir(path, agent_scratch_dir())) return std::nullopt;
    std::call_once(cleaned_, [this] { remove_old_folders(); });
    const auto done = snapshot(folder_ / file_name_of_run(run_id), path, call.name);
    return done ? std::nullopt : std::optional(done.error().sentence);
}

Result<> FileHistory::snapshot(const fs::path& folder, const fs::path& path, std::string_view tool) {
    const auto could_not = [&](const Failure& failure) {
        return fail(fmt::format("could not snapshot {} for undo: {}", path.string(), failure.sentence));
    };
    const std::lock_guard held(lock_);
    if (const auto made = make_private_folder(folder); !made) return could_not(made.error());
    const Snaps before = list_in(folder).get();
    // Numbers go on where those of an earlier start ended.
    last_seq_ = std::max(last_seq_, before.empty() ? 0 : before.back().seq) + 1;
    const std::int64_t now = clock_.unix_milliseconds();

    std::error_code unknown;
    const bool deletes = tool == "delete_file", is_link = fs::is_symlink(path, unknown),
               as_link = deletes && is_link, has_copy = as_link || is_there(path);
    // A new file comes to lie where a link points.
    const std::string place = is_link && !has_copy ? real_path(path) : path;
    Snap snap{.seq = last_seq_, .path = to_valid_utf8(place), .tool = std::string(tool), .at = now / 1000};
    if (snap.path != place) snap.bytes = percent_encode(place);
    if (has_copy) snap.backup = folder / name_of_copy(path, now, snap.seq);

    Result<> saved;
    if (has_copy && !as_link && !has_room_for(fs::file_size(path, unknown), folder_) && !unknown)
        saved =
            fail(fmt::format("There is no room to keep a copy of {}, so this change cannot be undone with "
                             "undo_edit.",
                             place));
    else if (const auto copied = has_copy ? copy(path, *snap.backup, as_link) : Result<>{}; !copied)
        saved = could_not(copied.error());
    if (saved || !deletes) // what cannot be copied is not deleted
        if (const auto remembered = remember(folder, snap); saved && !remembered)
            saved = could_not(remembered.error());
    if (!saved) remove_copy(snap, folder);
    return saved;
}

Result<> FileHistory::remember(const fs::path& folder, Snap snap) {
    Snaps dropped;
    TRY(list_in(folder).change([&](Snaps& snaps) {
        snaps.push_back(std::move(snap));
        std::size_t surplus = snaps.size() - std::min(snaps.size(), most_snaps);
        if (surplus == 0) return;
        // What a file was at first, and what it was last, stay, however many were changed or deleted.
        std::map<std::string, std::pair<std::uint64_t, std::uint64_t>> ends;
        for (const Snap& each : snaps)
            ends.try_emplace(each.path, each.seq, each.seq).first->second.second = each.seq;
        std::erase_if(snaps, [&](const Snap& old) {
            const auto& [first, newest] = ends.at(old.path);
            if (surplus == 0 || old.seq == first || old.seq == newest) return false;
            --surplus;
            dropped.push_back(old);
            return true;
        });
    }));
    for (const Snap& old : dropped)
        remove_copy(old, folder);
    return {};
}

void FileHistory::forget_if_unchanged(std::string_view run_id, const ToolCall& call) {
    if (!call.tool->undoable) return;
    const std::lock_guard held(lock_);
    const fs::path folder = folder_ / file_name_of_run(run_id);
    const Snaps snaps = list_in(folder).get();
    if (snaps.empty() || snaps.back().tool != call.name) return;
    const Snap& last = snaps.back();
    const auto present = read_file(last.place());
    const bool is_unchanged =
        last.backup ? present && read_file(copy_of(last, folder)) == *present : !name_is_taken(last.place());
    if (is_unchanged) forget({folder, last});
}

void FileHistory::remove_old_folders() const {
    std::error_code ignored;
    for (fs::directory_iterator entry(folder_, ignored), end; !ignored && entry != end;
         entry.increment(ignored)) {
        std::error_code unknown;
        const auto longest = entry->path().filename() == taken_back ? kept_for_the_user : kept_for;
        // A folder's time is that of the last copy that came or went.
        const auto changed = fs::file_time_type::clock::to_sys(entry->last_write_time(unknown));
        if (!unknown && clock_.now() - changed > longest && entry->is_directory(unknown))
            fs::remove_all(entry->path(), unknown);
    }
}

std::vector<std::string> FileHistory::changed_files(std::string_view run_id) const {
    std::vector<std::string> files;
    for (const Snap& snap : list_in(folder_ / file_name_of_run(run_id)).get() | std::views::reverse)
        if (std::ranges::find(files, snap.path) == files.end()) files.push_back(snap.path);
    return files;
}

// ---- undo_edit

std::optional<FileHistory::Found> FileHistory::newest_change(std::string_view run_id,
                                                             const std::optional<fs::path>& path) const {
    const auto newest_in = [&](const fs::path& folder) -> std::optional<Found> {
        const Snaps snaps = list_in(folder).get();
        const auto found = std::ranges::find_if(snaps | std::views::reverse, [&](const Snap& snap) {
            return !path || snap.path == path->string() || snap.place() == *path ||
                   snap.place() == real_path(*path);
        });
        return found == snaps.rend() ? std::nullopt : std::optional(Found{folder, *found});
    };
    auto newest = newest_in(folder_ / file_name_of_run(run_id));
    // Another chat's chapter is nothing that "undo that" could mean.
    if (newest || !path) return newest;

    std::error_code ignored;
    for (fs::directory_iterator entry(folder_, ignored), end; !ignored && entry != end;
         entry.increment(ignored)) {
        auto found = newest_in(entry->path());
        const auto age = [](const Found& of) { return std::pair(of.snap.at, of.snap.seq); };
        if (found && (!newest || age(*found) > age(*newest))) newest = std::move(found);
    }
    return newest;
}

ToolOutcome FileHistory::list_changes(std::string_view run_id) const {
    const Snaps snaps = list_in(folder_ / file_name_of_run(run_id)).get();
    Json changes = Json::array();
    std::set<std::string> listed;
    for (const Snap& snap : snaps | std::views::reverse)
        if (listed.insert(snap.path).second)
            changes.push_back({{"path", snap.path}, {"tool", snap.tool}, {"was_new_file", !snap.backup}});
    return {.text = fmt::format("{} undoable change(s)", changes.size()),
            .data = {{"changes", std::move(changes)}},
            .amount = counted(changes.size(), "undoable change")};
}

void FileHistory::forget(const Found& undone) {
    // If the list cannot be written, the same undo only comes up once more.
    [[maybe_unused]] const auto saved =
        list_in(undone.folder).change([&](Snaps& snaps) { std::erase(snaps, undone.snap); });
    if (saved) remove_copy(undone.snap, undone.folder);
}

ToolOutcome FileHistory::undo(const Found& found) {
    const Snap& snap = found.snap;
    const fs::path path = snap.place();
    const FileTurn turn(path);
    const fs::path old = snap.backup ? copy_of(snap, found.folder) : fs::path();
    const auto could_not = [&](const Failure& failure) {
        return tool_error(fmt::format("Could not undo {}: {}", snap.path, failure.sentence));
    };
    if (snap.backup && !name_is_taken(old)) {
        forget(found);
        return tool_error(fmt::format("The {} of {} cannot be undone: no copy of the file was kept. Nothing "
                                      "has changed. undo_edit again takes back the change before it.",
                                      snap.tool, snap.path));
    }
    const bool was_there = name_is_taken(path);
    const auto kept = keep_present(
        snap, old, folder_ / taken_back / name_of_copy(path, clock_.unix_milliseconds(), snap.seq));
    if (!kept) return could_not(kept.error());
    if (const auto done = snap.backup ? put_back(path, old) : remove_created(path); !done)
        return could_not(done.error());
    forget(found);

    std::string detail =
        snap.backup ? fmt::format("Restored {} to how it was before the {}.", snap.path, snap.tool)
                    : fmt::format("Removed {} - it did not exist before the agent created it.", snap.path);
    if (*kept) detail += fmt::format(" What was in it until now is kept in {}.", kept->value().string());
    const auto older = std::ranges::count(list_in(found.folder).get(), snap.path, &Snap::path);
    return {.text = detail,
            .data = {{"undone", true},
                     {"path", snap.path},
                     {"detail", detail},
                     {"older_versions_available", older}},
            .changed = *kept || was_there != snap.backup.has_value()};
}

ToolOutcome FileHistory::undo_edit_restore(std::string_view run_id, const ToolArguments& arguments,
                                           const MayChange& may_change) {
    const std::lock_guard held(lock_);
    if (arguments.flag("list")) return list_changes(run_id);
    std::optional<fs::path> path;
    if (arguments.trimmed("path")) path = resolve_agent_path(arguments.text("path"));
    const auto found = newest_change(run_id, path);
    if (!found && !path) return tool_error(nothing_to_undo(folder_));
    if (!found)
        return tool_error("Nothing to undo: no snapshot exists for that file. (Only changes made with "
                          "write_file / edit_file / delete_file / create_document / download_file in "
                          "the last 3 days are kept.)");
    if (const auto allowed = may_change(found->snap.place()); !allowed) return tool_error(allowed.error());
    return undo(*found);
}

} // namespace zizo
