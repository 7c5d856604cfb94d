#pragma once

#include "agent/changed_path.h"
#include "agent/state/keeper.h"
#include "agent/state/throw_away.h"
#include "agent/tool.h"
#include "base/clock.h"
#include "base/files.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// One file or folder as it was before a call changed it.
struct Snap {
    std::uint64_t seq = 0;
    std::string path;
    std::optional<std::string> backup; // where the copy lies; none: there was nothing to copy
    std::string tool;
    std::int64_t at = 0;                   // Unix seconds
    std::optional<std::string> bytes{};    // of a path that is no UTF-8, percent-encoded
    std::optional<std::string> moved_to{}; // percent-encoded: it has another name since
    std::optional<std::string> left{};     // the hash of what the call has left there; "" for nothing
    std::optional<bool> suspected{};       // the user may have changed it, while a job went on
    std::optional<bool> in_place{};        // the call has written into the very file, also under other names
    std::optional<int> mode{};             // that the call has changed; without a copy only that
    std::optional<bool> other_disk{};      // it was moved from one that may be taken out, such as a card

    static constexpr auto fields() {
        return record(field("seq", &Snap::seq), field("path", &Snap::path), field("backup", &Snap::backup),
                      field("tool", &Snap::tool), field("at", &Snap::at),
                      field("bytes", &Snap::bytes).left_out(), field("moved_to", &Snap::moved_to).left_out(),
                      field("left", &Snap::left).left_out(), field("suspected", &Snap::suspected).left_out(),
                      field("in_place", &Snap::in_place).left_out(), field("mode", &Snap::mode).left_out(),
                      field("other_disk", &Snap::other_disk).left_out());
    }
    fs::path place() const;
    fs::path new_place() const; // of what was moved
};

// What calls have changed, replaced, moved and deleted, so that it can be undone: for three days, also after
// a restart. Each task, whose ids are never given out again, has a folder, and in that each of its calls.
class FileHistory {
public:
    explicit FileHistory(fs::path folder, Clock& clock = system_clock());
    ~FileHistory();

    // For the copies of one call, in bytes: 2 GB are kept, and a tenth of what is free. 0: nothing can be
    // kept, not even what a program has changed.
    std::uint64_t room() const;

    // Which paths nobody keeps anything at: there is nothing to ask about them, and nothing to undo of what
    // programs do there.
    std::function<bool(const fs::path&)> throw_away() const { return moved_away().test(); }

    struct Kept {
        std::string task, tool;
        std::shared_ptr<Keeper> keeper{};
        std::optional<std::string> warning{}; // for the model: this change cannot be undone, and why
    };
    // Before a call that is going to be carried out: what it names, and whatever the programs change that it
    // starts.
    Kept keep(const std::string& task, std::string_view tool, std::span<const ChangedPath> paths,
              Keeper::Watches programs = Keeper::Watches::nothing);
    // After it: what it has left as it was needs no undoing, what it moved can be moved back, and what it
    // made can be taken away. A stop ends the waiting, not the record. What programs do behind the end of
    // their call is taken over when they have ended, and before anything is undone.
    FileChanges call_ended(Kept kept, std::stop_token stop = {});
    enum class Jobs { that_have_ended, all };
    void take_over_from(Jobs jobs);
    // Of what has gone on behind the task's calls, and has ended. Each is given once.
    std::vector<FileChanges::Collision> collisions_behind_calls(const std::string& task);

    // For whoever goes on in the same conversation: the newest first, none twice.
    struct Changed {
        fs::path path, now; // empty: it lies there still
    };
    std::vector<Changed> changed_files(std::span<const std::string> tasks) const;

    // Which files an undo is about may only be known here, so the caller is asked before one is touched. The
    // tasks are those of one conversation, the newest first.
    using MayChange = std::function<Result<>(const std::string& path)>;
    using WasInterrupted = std::function<bool(const std::string& task)>;
    ToolOutcome undo_edit_restore(
        std::span<const std::string> tasks, const ToolArguments& arguments, const MayChange& may_change,
        const WasInterrupted& was_interrupted = [](const std::string&) { return false; },
        std::stop_token stop = {});

private:
    using Snaps = std::vector<Snap>;
    using List = StateFile<Snaps>;
    struct Found {
        fs::path call; // its folder
        Snap snap;
    };
    using AllFound = std::vector<Found>;

    fs::path folder_of(std::string_view task) const;
    bool has_changed_files(std::string_view task) const { return is_there(folder_of(task)); }
    static List list_of(const fs::path& call);
    ThrowAway moved_away() const { return ThrowAway(folder_ / "moved-away.json"); }
    std::vector<fs::path> all_tasks() const;                        // as folders
    static AllFound changes_in(const std::vector<fs::path>& tasks); // the newest first
    static fs::path copy_of(const Found& found);
    AllFound changes_of(std::span<const std::string> tasks) const;

    fs::path new_call(std::string_view task);
    Snap snap_of(const FileChange& change, const Kept& kept) const;
    void take_over(const Kept& kept, FileChanges& changes);
    static void note_what_is_left(Snap& snap, const FileChange& change);
    static fs::path text_left(const fs::path& copy) { return copy.native() + ".left"; } // when it is short
    void forget(const fs::path& call, const std::set<std::uint64_t>& undone);           // their numbers
    void remove_old_folders() const;

    AllFound last_call(std::span<const std::string> tasks) const;
    AllFound last_call_of_interrupted(std::span<const std::string> tasks,
                                      const WasInterrupted& was_interrupted) const;
    std::optional<Found> newest_change(std::span<const std::string> tasks, const fs::path& path) const;
    ToolOutcome list_changes(std::span<const std::string> tasks) const;
    ToolOutcome nothing_to_undo(std::span<const std::string> tasks) const;
    Result<std::string> undo(const Found& found); // what has become of it
    static std::vector<Result<std::string>> undo_moves(std::span<const Found> moved, std::stop_token stop);
    Result<> disk_is_there(const Snap& moved, const AllFound& with) const;
    Result<fs::path> what_comes_back(const Found& found, const fs::path& old);
    using Held = std::unique_lock<std::mutex>; // `lock_`, which others get while another disk takes its time
    ToolOutcome undo_all(const AllFound& found, const MayChange& may_change, std::stop_token stop,
                         Held& held);
    std::string changed_besides(const AllFound& undone) const; // by the same task

    static constexpr std::string_view taken_back = "taken-back"; // no task is called so
    const fs::path folder_;
    Clock& clock_;
    std::mutex undoing_;           // before all others
    std::mutex lock_;              // of the lists on disk
    mutable std::mutex jobs_lock_; // before the other
    std::vector<Kept> jobs_;
    std::vector<std::future<FileChanges>> unfinished_;                      // after a stop
    std::map<std::string, std::vector<FileChanges::Collision>> collisions_; // by task, not told yet
    mutable std::mutex cleaning_;                                           // before both
    mutable std::chrono::system_clock::time_point cleaned_at_{};
    mutable std::atomic<std::uint64_t> bytes_kept_ = 0;
    std::int64_t last_call_ = 0; // its number
    // Changes that are still on a list, and not meant by "once more": to undo them was refused, or is done.
    std::set<std::pair<fs::path, std::uint64_t>> settled_;
    std::set<fs::path> unlisted_; // folders of tasks whose last change is on no list
    std::set<fs::path> offered_;  // folders of interrupted tasks, of which the model has heard
};

} // namespace zizo
