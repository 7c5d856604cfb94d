/*
 * Records what a call changes on disk, so that undo_edit can take it back. keep() has a Keeper
 * copy what the call names into a "call-…" folder. Afterwards take_over() renames that folder to a
 * number below the task's folder and writes the list of Snaps into it. What goes on behind a call
 * waits in jobs_, and what a stop cut off in unfinished_, until take_over_from() fetches it. An
 * undo reads the lists through changes_in() and strikes out entries with forget().
 */
#include "agent/state/file_history.h"

#include "agent/state/file_copies.h"
#include "agent/state/moves_back.h"
#include "agent/state/paths.h"
#include "base/all_cores.h"
#include "base/encoding.h"
#include "base/file_identity.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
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

constexpr std::uint64_t mebibyte = 1024 * 1024, most_of_a_call = 2048 * mebibyte;
constexpr auto kept_for = std::chrono::days(3), kept_for_the_user = std::chrono::days(30);

using Kept = FileHistory::Kept;

// Collected into a vector first, so that callers can delete or move entries while they go through
// them.
std::vector<fs::path> entries_of(const fs::path& folder) {
    const auto entries = entries_in(folder);
    return {entries.begin(), entries.end()};
}

} // namespace

// `path` is made valid UTF-8 for the list and may then name no real file; `bytes` is set just
// where that altered it. Ask the disk with place(), and show `path`.
fs::path Snap::place() const { return bytes ? percent_decode(*bytes) : path; }

fs::path Snap::new_place() const { return percent_decode(moved_to.value_or("")); }

FileHistory::FileHistory(fs::path folder, Clock& clock) : folder_(std::move(folder)), clock_(clock) {}

// The threads that call_ended() starts use `this`, so they must be through before the members go.
// Jobs that still run are taken over as far as they have come, or their changes would be on no
// list.
FileHistory::~FileHistory() { take_over_from(Jobs::all); }

fs::path FileHistory::folder_of(std::string_view task) const { return folder_ / file_name_of_run(task); }

// A crash of ours leaves the list whole, and to wait for the disk would cost more than the copy.
FileHistory::List FileHistory::list_of(const fs::path& call) {
    return List(call / "index.json", SafeFrom::crashes);
}

std::vector<fs::path> FileHistory::all_tasks() const { return entries_of(folder_); }

FileHistory::AllFound FileHistory::changes_in(const std::vector<fs::path>& tasks) {
    std::vector<fs::path> calls;
    for (const fs::path& task : tasks)
        std::ranges::move(entries_of(task), std::back_inserter(calls));
    // Calls are named by numbers padded to 15 digits, so comparing the names as text puts the
    // newest first across tasks too. Without the zeros "999" would pass for newer than "1000".
    std::ranges::stable_sort(calls, std::greater(),
                             [](const fs::path& call) { return call.filename().native(); });
    AllFound changes;
    for (const fs::path& call : calls)
        for (Snap& snap : list_of(call).get())
            changes.push_back({call, std::move(snap)});
    return changes;
}

FileHistory::AllFound FileHistory::changes_of(std::span<const std::string> tasks) const {
    std::vector<fs::path> folders;
    for (const std::string& task : tasks)
        folders.push_back(folder_of(task));
    return changes_in(folders);
}

// Whatever the list says, which the agent could have written itself, a copy lies beside it.
fs::path FileHistory::copy_of(const Found& found) {
    return found.snap.backup ? found.call / fs::path(*found.snap.backup).filename() : fs::path();
}

std::uint64_t FileHistory::room() const {
    // `cleaned_at_` starts at the epoch, so the first call cleans up too. Old folders go before
    // the rest is measured; until the next measuring, take_over() adds each new copy to the sum.
    if (const std::lock_guard held(cleaning_); clock_.now() - cleaned_at_ > 24h) {
        cleaned_at_ = clock_.now();
        remove_old_folders();
        bytes_kept_ = size_of_all(folder_);
    }
    std::error_code unknown;
    if (!make_private_folder(folder_) || ::access(folder_.c_str(), W_OK) != 0) return 0;
    const fs::space_info disk = fs::space(folder_, unknown);
    if (unknown || disk.available < 4 * mebibyte) return 0; // the list needs room too
    // The copies are counted in, though what they keep may have been on the disk before, such as a film.
    const std::uint64_t most = disk.available / 10, least = disk.available / 100;
    // With 100 GiB free, `most` is 10 and `least` 1. If 4 are kept already, 6 remain, which the
    // limit for one call cuts to 2; if 9.5 are kept, `least` lifts the 0.5 to 1. The inner min
    // keeps the unsigned difference from wrapping when more than `most` is kept.
    return std::min(std::max(most - std::min<std::uint64_t>(most, bytes_kept_), least), most_of_a_call);
}

Kept FileHistory::keep(const std::string& task, std::string_view tool, std::span<const ChangedPath> paths,
                       Keeper::Watches programs) {
    take_over_from(Jobs::that_have_ended); // they come before this call
    Kept kept{.task = task, .tool = std::string(tool)};
    // Without a keeper call_ended() returns at once, and nothing is listed.
    if (paths.empty() && programs == Keeper::Watches::nothing) return kept;
    kept.keeper = std::make_shared<Keeper>(folder_ / ("call-" + random_uuid()), programs, room());
    if (const auto can_keep = kept.keeper->can_keep(); !can_keep)
        kept.warning =
            fmt::format("What this changes cannot be undone with undo_edit: {}", can_keep.error().sentence);
    for (const ChangedPath& changed : paths)
        if (const auto copied = kept.keeper->keep(changed); !copied) kept.warning = copied.error().sentence;
    return kept;
}

Snap FileHistory::snap_of(const FileChange& change, const Kept& kept) const {
    const std::string& place = change.path.native();
    Snap snap{.path = to_valid_utf8(place),
              .tool = kept.tool,
              .at = clock_.unix_milliseconds() / 1000,
              .mode = change.mode};
    if (snap.path != place) snap.bytes = percent_encode(place);
    if (change.is_moved) snap.moved_to = percent_encode(change.now.native());
    // These flags are set to true or left unset, not set to false: newest_change() only asks
    // whether `suspected` has a value.
    if (change.is_suspected && kept.keeper->goes_on()) snap.suspected = true;
    if (change.has_other_names) snap.in_place = true;
    // A file moved from a card to the disk of folder_ is marked; one moved within the card, or
    // from our disk to the card, is not. An undo of a marked one first asks disk_is_there().
    if (change.is_moved && !lie_on_same_disk(change.path, change.now) &&
        !lie_on_same_disk(change.path, folder_))
        snap.other_disk = true;
    return snap;
}

FileChanges FileHistory::call_ended(Kept kept, std::stop_token stop) {
    if (!kept.keeper) return {};
    if (kept.keeper->goes_on()) {
        FileChanges none_yet;
        none_yet.warning = kept.warning;
        const std::lock_guard held(jobs_lock_);
        jobs_.push_back(std::move(kept));
        return none_yet;
    }
    auto taken = std::async(std::launch::async, [this, kept = std::move(kept)] {
        FileChanges changes = kept.keeper->changes();
        changes.warning = kept.warning;
        take_over(kept, changes);
        return changes;
    });
    while (taken.wait_for(10ms) != std::future_status::ready) {
        if (!stop.stop_requested()) continue;
        const std::lock_guard held(jobs_lock_);
        // A future of std::async waits in its destructor, so to drop it here would hold up the
        // stop. take_over_from() waits for it instead, before anything is undone.
        unfinished_.push_back(std::move(taken));
        return {};
    }
    return taken.get();
}

// They stand in order also after a restart.
fs::path FileHistory::new_call(std::string_view task) {
    fs::path call;
    do {
        // After 5000 comes 5001, even if the clock still shows 5000 or was set back to 4000. After
        // a restart last_call_ is 0 again, and the loop steps past folders that are there already.
        last_call_ = std::max(last_call_ + 1, clock_.unix_milliseconds());
        call = folder_of(task) / fmt::format("{:015}", last_call_);
    } while (is_there(call));
    return call;
}

void FileHistory::take_over(const Kept& kept, FileChanges& changes) {
    const std::lock_guard held(lock_);
    const auto is_throw_away = throw_away(); // before what it has moved there goes by another name
    moved_away().call_ended(changes);
    std::erase_if(changes.files, [&](const FileChange& change) {
        // What the call itself names is listed even at a throw-away place, unless it lies in the
        // scratch folder.
        const bool is_kept = change.is_named && !path_within_dir(change.path, agent_scratch_dir());
        return !is_kept && is_throw_away(change.path);
    });
    if (changes.files.empty()) {
        // The next undo_edit without a path then says that this change can't be undone, and
        // doesn't silently take back the call before. It erases the mark as it does so.
        if (!kept.keeper->can_keep() && !kept.keeper->goes_on()) unlisted_.insert(folder_of(kept.task));
        return;
    }
    const fs::path call = new_call(kept.task);
    const auto made = make_private_folder(call.parent_path());
    (void)::rename(kept.keeper->copies().c_str(), call.c_str()); // or there is none of them
    Snaps snaps;
    std::set<std::string> needed;
    for (const FileChange& change : changes.files) {
        Snap& snap = snaps.emplace_back(snap_of(change, kept));
        // Counted from 1, so the change that belongs to a Snap is files[seq - 1]. forget() finds
        // entries by this number, which stays when others are struck out.
        snap.seq = snaps.size();
        if (change.copy.empty()) continue;
        // Where there is no copy, the list names one that isn't there: nobody shall undo the change before.
        const auto [name, is_first] = needed.insert(change.copy.filename());
        snap.backup = call / *name;
        // If the third entry shares the copy "a" with an earlier one, it gets "a_3", and with it a
        // ".left" text of its own.
        if (!is_first) { // a file that had several names
            const std::string more = fmt::format("{}_{}", *name, snap.seq);
            (void)copy_for_later(*snap.backup, call / more);
            snap.backup = call / *needed.insert(more).first;
        }
        const FileIdentity copy = identity_of(*snap.backup, LastLink::stays);
        bytes_kept_ += copy.size;
        if (!name_is_taken(change.place())) changes.kept_bytes += copy.size;
        if (!copy.is_there() && !changes.warning)
            changes.warning =
                fmt::format("{} was changed, and there was no room to keep a copy of it.", snap.path);
    }
    // This has to come before note_what_is_left(), whose ".left" texts lie in the same folder and
    // aren't in `needed`: they would be deleted with the rest.
    for (const fs::path& copy : entries_of(call))
        if (!needed.contains(copy.filename())) ::unlink(copy.c_str());
    // Each thread writes only to its own Snap. It must be done before the list is written, which
    // holds the hashes in `left`.
    each_on_all_cores(snaps, [&](Snap& snap) { note_what_is_left(snap, changes.files[snap.seq - 1]); });
    // It has happened, and only can't be undone.
    const auto listed = made ? replace_file(list_of(call).path(), write_record(snaps), Access::only_the_owner,
                                            SafeFrom::crashes)
                             : made;
    if (listed) return;
    changes.warning = could_not_keep(changes.files.front().path, listed.error());
    unlisted_.insert(folder_of(kept.task));
}

void FileHistory::take_over_from(Jobs jobs) {
    // Don't call this with lock_ held, as take_over() locks it. The threads waited for below need
    // lock_ but not jobs_lock_, so waiting here doesn't block them.
    const std::lock_guard held(jobs_lock_);
    for (const auto& taken : std::exchange(unfinished_, {}))
        taken.wait();
    std::erase_if(jobs_, [&](const Kept& job) {
        // Asked before the changes are fetched: a job that ends in between stays in jobs_ and is
        // looked at once more, so its last writes aren't missed.
        const bool has_ended = !job.keeper->is_in_use();
        if (!has_ended && jobs == Jobs::that_have_ended) return false;
        FileChanges changes = job.keeper->changes();
        take_over(job, changes);
        std::ranges::move(changes.collisions, std::back_inserter(collisions_[job.task]));
        return has_ended;
    });
}

std::vector<FileChanges::Collision> FileHistory::collisions_behind_calls(const std::string& task) {
    take_over_from(Jobs::that_have_ended);
    const std::lock_guard held(jobs_lock_);
    return std::exchange(collisions_[task], {});
}

// Whoever goes on with a file shall not lose that when the call is undone. Where somebody has done so
// already, nobody knows what the call had left, and only what was there before isn't his.
void FileHistory::note_what_is_left(Snap& snap, const FileChange& change) {
    constexpr std::uint64_t longest_text = mebibyte;
    if (snap.moved_to || (snap.mode && !snap.backup)) return;
    // `left` becomes the hash of the old content. Whatever else lies there at an undo then counts
    // as somebody's work, and what_comes_back() refuses the first time.
    if (change.was_written_by_others) {
        snap.left = hash_of_file(snap.backup.value_or(""));
        return;
    }
    const auto text = read_file(change.place(), longest_text);
    // A text that fills the limit may be only the beginning of a longer file, so that one is
    // hashed from the disk.
    const bool is_short = text && text->size() < longest_text;
    snap.left = is_short ? hash_of(*text) : hash_of_file(change.place());
    // With this text what_comes_back() can take just the call's own change out of a file that
    // others have gone on with. A zero byte marks what is no text.
    if (snap.backup && is_short && !text->empty() && !text->contains('\0'))
        std::ofstream(text_left(*snap.backup), std::ios::binary) << *text; // half of it has another hash
}

void FileHistory::forget(const fs::path& call, const std::set<std::uint64_t>& undone) {
    // If the list cannot be written, the same undo only comes up once more after a restart.
    const auto left = list_of(call).change([&](Snaps& snaps) {
        std::erase_if(snaps, [&](const Snap& snap) { return undone.contains(snap.seq); });
    });
    std::error_code ignored;
    if (left && left->empty()) fs::remove_all(call, ignored);
    // last_call() passes over what is in settled_, so "once more" goes on to the next change
    // although the list still has this one.
    if (!left)
        for (const std::uint64_t number : undone)
            settled_.emplace(call, number);
}

void FileHistory::remove_old_folders() const {
    const std::lock_guard held(jobs_lock_);
    for (const fs::path& folder : entries_of(folder_)) {
        // A job writes into "call-…", and what is taken over from it lies in "call-…-taken".
        const auto is_in_use = [&](const Kept& job) {
            return job.keeper->copies().filename().native().starts_with(folder.filename().native());
        };
        if (std::ranges::any_of(jobs_, is_in_use)) continue;
        std::error_code unknown;
        const auto longest = folder.filename() == taken_back ? kept_for_the_user : kept_for;
        // A folder's time is that of the last call that came or went.
        const auto changed = fs::file_time_type::clock::to_sys(fs::last_write_time(folder, unknown));
        // What has no readable time stays, and so do plain files such as "moved-away.json".
        if (!unknown && clock_.now() - changed > longest && fs::is_directory(folder, unknown))
            fs::remove_all(folder, unknown);
    }
}

std::vector<FileHistory::Changed> FileHistory::changed_files(std::span<const std::string> tasks) const {
    std::vector<Changed> files;
    std::set<std::string> named;
    // The newest entry for a path wins. A suspected one is skipped before its path is noted, so an
    // older, certain change of the same file still counts.
    for (const auto& [call, snap] : changes_of(tasks))
        if (!snap.suspected && named.insert(snap.path).second)
            files.push_back({snap.place(), snap.new_place()});
    return files;
}

} // namespace zizo
