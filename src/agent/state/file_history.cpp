#include "agent/state/file_history.h"

#include "agent/state/file_copies.h"
#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/file_names.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <ranges>
#include <set>
#include <unistd.h>

namespace zizo {

namespace {

constexpr std::size_t most_snaps = 60;
constexpr std::uint64_t mebibyte = 1024 * 1024, most_kept = 2048 * mebibyte;
constexpr std::uint64_t most_on_suspicion = 64 * mebibyte; // of what a call may leave as it is
constexpr auto kept_for = std::chrono::days(3), kept_for_the_user = std::chrono::days(30);

using How = ChangedPath::How;
using Kept = FileHistory::Kept;

bool is_sure(const ChangedPath& changed) {
    return changed.how == How::changed || changed.how == How::rewritten || changed.how == How::deleted;
}

auto is_one_of_these(const std::vector<Snap>& snaps) {
    std::set<std::uint64_t> numbers;
    for (const Snap& snap : snaps)
        numbers.insert(snap.seq);
    return [numbers = std::move(numbers)](const Snap& snap) { return numbers.contains(snap.seq); };
}

std::string could_not_copy(const std::string& path, const Failure& failure) {
    return fmt::format("could not snapshot {} for undo: {}", path, failure.sentence);
}

} // namespace

fs::path Snap::place() const { return bytes ? percent_decode(*bytes) : path; }

fs::path Snap::new_place() const { return percent_decode(moved_to.value_or("")); }

FileHistory::FileHistory(fs::path folder, Clock& clock) : folder_(std::move(folder)), clock_(clock) {}

FileHistory::~FileHistory() { take_over_from(Jobs::all); }

fs::path FileHistory::folder_of(std::string_view task) const { return folder_ / file_name_of_run(task); }

// A crash of ours leaves the list whole, and to wait for the disk would cost more than the copy.
FileHistory::List FileHistory::list_in(const fs::path& folder) {
    return List(folder / list_name, SafeFrom::crashes);
}

std::string FileHistory::name_of_copy(const Snap& snap, std::int64_t now) {
    constexpr std::size_t longest_name = 200; // the system takes 255 bytes, with the numbers
    const fs::path path = snap.place();
    const std::string name = path.has_filename() ? to_valid_utf8(path.filename().string()) : "file";
    return fmt::format("{}_{}_{}", now, snap.seq, last_bytes(name, longest_name));
}

// Whatever the list says, which the agent could have written itself, a copy lies in the folder of its task.
fs::path FileHistory::copy_of(const Snap& snap, const fs::path& folder) {
    return folder / fs::path(*snap.backup).filename();
}

fs::path FileHistory::copy_of_left(const Snap& snap, const fs::path& folder) {
    return copy_of(snap, folder).native() + ".left";
}

void FileHistory::remove_copy(const Snap& snap, const fs::path& folder) {
    std::error_code ignored;
    if (!snap.backup) return;
    fs::remove_all(copy_of(snap, folder), ignored);
    fs::remove(copy_of_left(snap, folder), ignored);
}

bool FileHistory::has_room_for(std::span<const ChangedPath> paths) const {
    constexpr std::uint64_t always = mebibyte;
    const bool is_full_now = is_full();
    std::uint64_t wanted = 0;
    for (const ChangedPath& changed : paths)
        if (is_sure(changed) || (is_full_now && changed.how == How::may_change))
            wanted += size_of_all(changed.path);
    return is_full_now ? wanted == 0 : wanted <= always || wanted <= room();
}

// The list needs room too, and what a program has changed shows itself only when it is too late.
bool FileHistory::is_full() const { return free_space() < 4 * mebibyte; }

std::uint64_t FileHistory::free_space() const {
    std::error_code unknown;
    if (!make_private_folder(folder_) || ::access(folder_.c_str(), W_OK) != 0) return 0;
    const fs::space_info disk = fs::space(folder_, unknown);
    return unknown ? 0 : disk.available;
}

std::uint64_t FileHistory::room() const {
    const std::uint64_t most = std::min(most_kept, free_space() / 10);
    return most - std::min(most, size_of_all(folder_));
}

std::unique_ptr<Keeper> FileHistory::keeper(Keeper::Watches watches) const {
    return std::make_unique<Keeper>(folder_ / ("call-" + random_uuid()), watches);
}

std::uint64_t FileHistory::next_numbers(const List& list, std::size_t count) {
    const Snaps before = list.get();
    // They go on where those of an earlier start ended.
    for (const Snap& snap : before)
        last_seq_ = std::max(last_seq_, snap.seq);
    const std::uint64_t first = last_seq_ + 1;
    last_seq_ += count;
    return first;
}

Kept FileHistory::keep(const std::string& task, std::string_view tool, std::span<const ChangedPath> paths) {
    std::call_once(cleaned_, [this] { remove_old_folders(); });
    take_over_from(Jobs::that_have_ended); // they come before this call
    Kept kept{.task = task, .tool = std::string(tool)};
    std::vector<ChangedPath> wanted(paths.begin(), paths.end());
    std::erase_if(wanted, [](const ChangedPath& changed) {
        return changed.how == How::moved || path_within_dir(changed.path, agent_scratch_dir());
    });
    if (wanted.empty()) return kept;

    const fs::path folder = folder_of(task);
    const bool has_room = has_room_for(wanted);
    const std::uint64_t first = [&] {
        const std::lock_guard held(lock_);
        return next_numbers(list_in(folder), wanted.size());
    }();
    std::uint64_t number = first, left_on_suspicion = most_on_suspicion;
    Snaps added;
    for (const ChangedPath& changed : wanted) {
        const std::uint64_t size = changed.how == How::may_change ? size_of_all(changed.path) : 0;
        if (size > left_on_suspicion) continue;
        left_on_suspicion -= size;
        const LastLink last_link = changed.how == How::deleted ? LastLink::stays : LastLink::is_followed;
        Kept::Before before{snap_of(changed, tool), identity_of(changed.path, last_link), last_link,
                            changed.how != How::may_change};
        before.snap.seq = number++;
        before.snap.call = first;
        if (const auto copied = copy_before(folder, changed, has_room, before.snap); !copied) {
            if (changed.how == How::may_change) continue;
            kept.warning = copied.error().sentence;
            if (tool == "delete_file") return kept; // what cannot be copied is not deleted
        }
        added.push_back(before.snap);
        kept.paths.push_back(std::move(before));
    }
    const std::lock_guard held(lock_);
    List list = list_in(folder);
    if (const auto remembered = added.empty() ? Result<>() : remember(list, added); !remembered)
        kept.warning = could_not_copy(added.front().path, remembered.error());
    return kept;
}

Snap FileHistory::snap_of(const ChangedPath& changed, std::string_view tool) const {
    std::error_code unknown;
    // What is written there comes to lie where a link points.
    const bool is_followed = changed.how != How::deleted && changed.how != How::created &&
                             changed.how != How::moved && fs::is_symlink(changed.path, unknown);
    const std::string place = is_followed ? real_path(changed.path) : changed.path;
    Snap snap{
        .path = to_valid_utf8(place), .tool = std::string(tool), .at = clock_.unix_milliseconds() / 1000};
    if (snap.path != place) snap.bytes = percent_encode(place);
    return snap;
}

// Where there is no copy, the list names one that isn't there: nobody shall undo the change before.
Result<> FileHistory::copy_before(const fs::path& folder, const ChangedPath& changed, bool has_room,
                                  Snap& snap) const {
    const bool deletes = changed.how == How::deleted;
    if (!(deletes ? name_is_taken(changed.path) : is_there(changed.path))) return {};
    if (const auto made = make_private_folder(folder); !made)
        return fail(could_not_copy(snap.path, made.error()));
    const fs::path copy = folder / name_of_copy(snap, clock_.unix_milliseconds());
    snap.backup = copy;
    if (!has_room && changed.how != How::may_change)
        return fail(fmt::format("There is no room to keep a copy of {}, so this change cannot be undone with "
                                "undo_edit.",
                                snap.path));
    const auto copied = copy_for_later(changed.path, copy, deletes ? Links::stay : Links::are_followed);
    if (copied) return {};
    std::error_code ignored;
    fs::remove_all(copy, ignored);
    return fail(could_not_copy(snap.path, copied.error()));
}

Result<> FileHistory::remember(List& list, const Snaps& added) {
    const fs::path folder = list.path().parent_path();
    TRY(make_private_folder(folder));
    Snaps dropped;
    TRY(list.change([&](Snaps& snaps) {
        snaps.insert(snaps.end(), added.begin(), added.end());
        std::size_t surplus = snaps.size() - std::min(snaps.size(), most_snaps);
        if (surplus == 0) return;
        // What a file was at first, and what it was last, stay, however many were changed or deleted.
        std::map<std::string, std::pair<std::uint64_t, std::uint64_t>> ends;
        for (const Snap& each : snaps)
            ends.try_emplace(each.path, each.seq, each.seq).first->second.second = each.seq;
        std::map<std::string, Snap*> kept; // the last one before, which then stands for both changes
        for (Snap& old : snaps) {
            const auto& [first, newest] = ends.at(old.path);
            if (surplus == 0 || old.seq == first || old.seq == newest) {
                kept[old.path] = &old;
                continue;
            }
            --surplus;
            kept.at(old.path)->left = old.left;
            dropped.push_back(old);
        }
        std::erase_if(snaps, is_one_of_these(dropped));
    }));
    for (const Snap& old : dropped)
        remove_copy(old, folder);
    return {};
}

FileChanges FileHistory::call_ended(Kept kept, std::unique_ptr<Keeper> keeper, std::stop_token stop) {
    const auto taken =
        std::async(std::launch::async, [this, kept = std::move(kept), keeper = std::move(keeper)] {
            FileChanges changes = keeper ? keeper->changes() : FileChanges();
            take_over(kept, changes);
            return changes;
        }).share();
    while (taken.wait_for(10ms) != std::future_status::ready) {
        if (!stop.stop_requested()) continue;
        const std::lock_guard held(jobs_lock_);
        unfinished_.push_back(taken);
        return {};
    }
    return taken.get();
}

void FileHistory::take_over(const Kept& kept, FileChanges& changes) {
    if (changes.places.empty())
        changes.are_complete = false; // a server may have started long ago what did it
    const fs::path folder = folder_of(kept.task);
    std::set<fs::path> known;
    Snaps unchanged, added;
    for (const Kept::Before& before : kept.paths) {
        const fs::path place = before.snap.place();
        const FileIdentity identity = identity_of(place, before.last_link);
        std::error_code unknown;
        const bool is_new_folder = !before.identity.is_there() && fs::is_directory(place, unknown);
        if (identity == before.identity || is_new_folder || changes.moved.contains(place)) {
            unchanged.push_back(before.snap);
            continue;
        }
        known.insert(real_path(place));
        if (identity.number == before.identity.number) changes.written_in_place.insert(place);
        if (!before.is_sure && changes.are_complete && !changes.places.contains(place))
            changes.written_by_others.insert(place);
    }
    const auto add = [&](const fs::path& path, How how) -> Snap& {
        return added.emplace_back(snap_of({path, how}, kept.tool));
    };
    for (const auto& [from, to] : changes.moved)
        add(from, How::moved).moved_to = percent_encode(to.string());
    for (const fs::path& path : changes.created)
        if (!known.contains(path)) add(path, How::created);
    for (const auto& [path, mode] : changes.modes)
        if (!known.contains(path)) add(path, How::deleted).mode = mode; // it names the very entry
    for (const auto& [path, copy, is_suspected] : changes.lost) {
        if (known.contains(path)) continue;
        Snap& snap = add(path, How::deleted);
        if (is_suspected) snap.suspected = true;
        snap.backup = folder / (copy.filename().string() + "_" + random_uuid());
        std::error_code not_kept;
        if (make_private_folder(folder)) fs::rename(copy, *snap.backup, not_kept);
        if (not_kept) changes.not_kept = path;
    }
    for (Snap& snap : added)
        note_what_is_left(folder, snap, changes);
    const std::lock_guard held(lock_);
    List list = list_in(folder);
    std::uint64_t number = added.empty() ? 0 : next_numbers(list, added.size());
    const std::uint64_t call = kept.paths.empty() ? number : kept.paths.front().snap.call.value();
    for (Snap& snap : added) {
        snap.seq = number++;
        snap.call = call;
    }
    forget(list, unchanged);
    if (kept.paths.size() > unchanged.size())
        (void)list.change([&](Snaps& snaps) {
            for (Snap& snap : snaps)
                if (snap.call == call) note_what_is_left(folder, snap, changes);
        });
    // It has happened, and only can't be undone.
    if (!added.empty()) (void)remember(list, added);
}

void FileHistory::goes_on(Kept kept, std::unique_ptr<Keeper> keeper) {
    const std::lock_guard held(jobs_lock_);
    jobs_.emplace_back(std::move(kept), std::move(keeper));
}

void FileHistory::take_over_from(Jobs jobs) {
    const std::lock_guard held(jobs_lock_);
    for (const auto& taken : std::exchange(unfinished_, {}))
        taken.wait();
    std::erase_if(jobs_, [&](Job& job) {
        const bool has_ended = !job.keeper->is_in_use();
        if (!has_ended && jobs == Jobs::that_have_ended) return false;
        FileChanges changes = job.keeper->changes(has_ended ? Keeper::Then::ends : Keeper::Then::goes_on);
        take_over(job.kept, changes);
        job.kept.paths.clear();
        return has_ended;
    });
}

// Whoever goes on with a file shall not lose that when the call is undone. Where somebody has done so
// already, nobody knows what the call had left, and only what was there before isn't his.
void FileHistory::note_what_is_left(const fs::path& folder, Snap& snap, const FileChanges& changes) {
    constexpr std::uint64_t longest_text = mebibyte;
    if (snap.moved_to || (snap.mode && !snap.backup)) return;
    const fs::path place = snap.place(), copy = snap.backup ? copy_of(snap, folder) : "";
    if (changes.written_by_others.contains(place)) {
        snap.left = hash_of_file(copy);
        return;
    }
    const fs::path now = snap.backup ? changes.place_now(place) : place;
    const auto text = read_file(now, longest_text);
    const bool is_short = text && text->size() < longest_text;
    snap.left = is_short ? hash_of(*text) : hash_of_file(now);
    std::error_code unknown;
    if (snap.backup && fs::is_regular_file(fs::symlink_status(copy, unknown)) &&
        fs::is_regular_file(now, unknown)) {
        const fs::perms before = fs::status(copy, unknown).permissions();
        if (before != fs::status(now, unknown).permissions()) snap.mode = int(before);
        if (changes.written_in_place.contains(place) && fs::hard_link_count(now, unknown) > 1)
            snap.in_place = true;
    }
    if (snap.backup && is_short && !text->empty() && !text->contains('\0'))
        std::ofstream(copy_of_left(snap, folder), std::ios::binary) << *text; // half of it has another hash
}

void FileHistory::keep_again(const std::string& task, const fs::path& path) {
    const fs::path folder = folder_of(task);
    const std::lock_guard held(lock_);
    const Snaps snaps = list_in(folder).get();
    const auto last = std::ranges::find(snaps | std::views::reverse, path, &Snap::place);
    if (last == snaps.rend() || !is_there(path)) return;
    Snap now = *last;
    now.backup = folder / name_of_copy(now, clock_.unix_milliseconds() + 1);
    if (!copy_for_later(path, *now.backup, Links::are_followed)) return;
    const auto saved = list_in(folder).change([&](Snaps& all) { std::ranges::replace(all, *last, now); });
    remove_copy(saved ? *last : now, folder);
}

void FileHistory::forget(List& list, const Snaps& undone) {
    const fs::path folder = list.path().parent_path();
    if (undone.empty()) return;
    // If the list cannot be written, the same undo only comes up once more after a restart.
    const auto saved = list.change([&](Snaps& snaps) { std::erase_if(snaps, is_one_of_these(undone)); });
    for (const Snap& snap : undone)
        if (saved)
            remove_copy(snap, folder);
        else
            settled_.emplace(folder, snap.seq);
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

std::vector<std::string> FileHistory::changed_files(std::span<const std::string> tasks) const {
    std::vector<std::string> files;
    std::set<std::string> named;
    for (const std::string& task : tasks)
        for (const Snap& snap : list_in(folder_of(task)).get() | std::views::reverse)
            if (!snap.suspected && named.insert(snap.path).second)
                files.push_back(snap.moved_to ? fmt::format("{} (now {})", snap.path,
                                                            to_valid_utf8(snap.new_place().string()))
                                              : snap.path);
    return files;
}

} // namespace zizo
