#pragma once

#include "agent/changed_path.h"
#include "agent/state/keeper.h"
#include "agent/tool.h"
#include "base/clock.h"
#include "base/file_identity.h"
#include "base/files.h"

#include <cstdint>
#include <functional>
#include <future>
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
    std::optional<std::uint64_t> call{};   // the same for all that one call has changed
    std::optional<std::string> moved_to{}; // percent-encoded: it has another name since
    std::optional<std::string> left{};     // the hash of what the call has left there; "" for nothing
    std::optional<bool> suspected{};       // the user may have changed it, while a job went on
    std::optional<bool> in_place{};        // the call has written into the very file, also under other names
    std::optional<int> mode{};             // that the call has changed; without a copy only that

    static constexpr auto fields() {
        return record(field("seq", &Snap::seq), field("path", &Snap::path), field("backup", &Snap::backup),
                      field("tool", &Snap::tool), field("at", &Snap::at),
                      field("bytes", &Snap::bytes).left_out(), field("call", &Snap::call).left_out(),
                      field("moved_to", &Snap::moved_to).left_out(), field("left", &Snap::left).left_out(),
                      field("suspected", &Snap::suspected).left_out(),
                      field("in_place", &Snap::in_place).left_out(), field("mode", &Snap::mode).left_out());
    }
    fs::path place() const;
    fs::path new_place() const; // of what was moved
    bool operator==(const Snap&) const = default;
};

// What calls have changed, replaced, moved and deleted, so that it can be undone: for three days, also after
// a restart. It is kept by task, whose ids are never given out again. Beyond 60 changes of a task, a file
// that was changed again and again loses copies, but neither its first nor its newest.
class FileHistory {
public:
    explicit FileHistory(fs::path folder, Clock& clock = system_clock());
    ~FileHistory();

    // Whether copies of all that is sure to be changed still fit: 2 GB are kept, and a tenth of what is free.
    // On a full disk also of what may be changed.
    bool has_room_for(std::span<const ChangedPath> paths) const;
    bool is_full() const; // then nobody can see either what a program changes

    // What is known of one call's paths from before it.
    struct Kept {
        struct Before {
            Snap snap;
            FileIdentity identity;
            LastLink last_link;
            bool is_sure = true; // to be changed
        };
        std::string task, tool;
        std::vector<Before> paths{};
        std::optional<std::string> warning{}; // for the model: this change cannot be undone, and why
    };
    // Before a call that is going to be carried out. It leaves a trace also of what can't be copied, so that
    // nobody undoes the change before.
    Kept keep(const std::string& task, std::string_view tool, std::span<const ChangedPath> paths);
    // After it: what it has left as it was needs no undoing, what it moved can be moved back, and what it
    // made can be taken away. A stop ends the waiting, not the record.
    FileChanges call_ended(Kept kept, std::unique_ptr<Keeper> keeper = nullptr, std::stop_token stop = {});
    std::unique_ptr<Keeper> keeper(Keeper::Watches watches) const; // for the programs of a call
    std::uint64_t room() const;                                    // in bytes
    // Behind the end of the call its programs go on. What they do is taken over when they have ended, and
    // before anything is undone.
    void goes_on(Kept kept, std::unique_ptr<Keeper> keeper);
    enum class Jobs { that_have_ended, all };
    void take_over_from(Jobs jobs);
    // For a tool that writes long after it was called: the file may have changed since.
    void keep_again(const std::string& task, const fs::path& path);

    // For whoever goes on in the same conversation: the newest first, none twice, with their new names.
    std::vector<std::string> changed_files(std::span<const std::string> tasks) const;

    // Which files an undo is about may only be known here, so the caller is asked before one is touched. The
    // tasks are those of one conversation, the newest first.
    using MayChange = std::function<Result<>(const std::string& path)>;
    using WasInterrupted = std::function<bool(const std::string& task)>;
    ToolOutcome undo_edit_restore(
        std::span<const std::string> tasks, const ToolArguments& arguments, const MayChange& may_change,
        const WasInterrupted& was_interrupted = [](const std::string&) { return false; });

private:
    using Snaps = std::vector<Snap>; // oldest first
    struct Found {
        fs::path folder; // of the task
        Snap snap;
    };
    struct Undone {
        std::string detail;
        bool changed; // something is different now
    };

    fs::path folder_of(std::string_view task) const;
    std::vector<fs::path> folders() const; // of all tasks
    using List = StateFile<Snaps>;
    static List list_in(const fs::path& folder);
    static std::string name_of_copy(const Snap& snap, std::int64_t now);
    static fs::path copy_of(const Snap& snap, const fs::path& folder);
    static fs::path copy_of_left(const Snap& snap, const fs::path& folder); // of a short text
    static void remove_copy(const Snap& snap, const fs::path& folder);

    std::uint64_t free_space() const;
    std::uint64_t next_numbers(const List& list, std::size_t count);
    Snap snap_of(const ChangedPath& changed, std::string_view tool) const;
    Result<> copy_before(const fs::path& folder, const ChangedPath& changed, bool has_room, Snap& snap) const;
    void take_over(const Kept& kept, FileChanges& changes);
    Result<> remember(List& list, const Snaps& added);
    void forget(List& list, const Snaps& undone);
    static void note_what_is_left(const fs::path& folder, Snap& snap, const FileChanges& changes);
    void remove_old_folders() const;

    std::vector<Found> last_call(std::span<const std::string> tasks) const;
    std::vector<Found> last_call_of_interrupted(std::span<const std::string> tasks,
                                                const WasInterrupted& was_interrupted) const;
    static std::vector<Found> in_order(std::vector<Found> call); // in which it is undone
    std::optional<Found> newest_change(std::span<const std::string> tasks, const fs::path& path) const;
    ToolOutcome list_changes(std::span<const std::string> tasks) const;
    ToolOutcome nothing_to_undo(std::span<const std::string> tasks) const;
    Result<Undone> undo(const Found& found);
    std::vector<Result<Undone>> undo_moves(std::span<const Found> moved);
    Result<std::optional<std::string>> text_to_leave(const Found& found, const fs::path& old);
    ToolOutcome undo_all(const std::vector<Found>& found, const MayChange& may_change);

    std::string changed_besides(const std::vector<Found>& undone) const; // by the same task

    static constexpr std::string_view taken_back = "taken-back",
                                      list_name = "index.json"; // no task is called so
    const fs::path folder_;
    Clock& clock_;
    std::mutex lock_; // of the lists on disk
    struct Job {
        Kept kept;
        std::unique_ptr<Keeper> keeper;
    };
    std::mutex jobs_lock_; // before the other
    std::vector<Job> jobs_;
    std::vector<std::shared_future<FileChanges>> unfinished_; // after a stop
    std::once_flag cleaned_;
    std::uint64_t last_seq_ = 0;
    // Changes that are still on a list, and not meant by "once more": to undo them was refused, or is done.
    std::set<std::pair<fs::path, std::uint64_t>> settled_;
    std::set<fs::path> offered_; // folders of interrupted tasks, of which the model has heard
};

} // namespace zizo
