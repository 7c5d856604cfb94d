#pragma once

#include "agent/tool.h"
#include "base/clock.h"
#include "base/files.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// One file as it was before a tool changed it.
struct Snap {
    std::uint64_t seq = 0;
    std::string path;
    std::optional<std::string> backup; // where the copy lies; none: the file did not exist
    std::string tool;
    std::int64_t at = 0;                // Unix seconds
    std::optional<std::string> bytes{}; // of a path that is no UTF-8, percent-encoded

    static constexpr auto fields() {
        return record(field("seq", &Snap::seq), field("path", &Snap::path), field("backup", &Snap::backup),
                      field("tool", &Snap::tool), field("at", &Snap::at),
                      field("bytes", &Snap::bytes).left_out());
    }
    fs::path place() const;
    bool operator==(const Snap&) const = default;
};

// What the agent changed with its file tools, so that it can be undone: for three days, also after a restart.
// Beyond 60 changes of a run, a file that was changed again and again loses copies, but never its first.
class FileHistory {
public:
    explicit FileHistory(fs::path folder, Clock& clock = system_clock());

    // Before every call that is going to be carried out; only tools that are `undoable` leave a
    // trace. What comes back is for the model: this change cannot be undone, and why. It says so too when it
    // tries, so that it doesn't undo the change before.
    std::optional<std::string> snapshot_before_change(std::string_view run_id, const ToolCall& call);

    // After a call that has failed: what it left as it was needs no undoing.
    void forget_if_unchanged(std::string_view run_id, const ToolCall& call);

    // The newest first, none twice.
    std::vector<std::string> changed_files(std::string_view run_id) const;

    // Which file an undo is about may only be known here, so the caller is asked before it is touched.
    using MayChange = std::function<Result<>(const std::string& path)>;
    ToolOutcome undo_edit_restore(std::string_view run_id, const ToolArguments& arguments,
                                  const MayChange& may_change);

private:
    struct Found {
        fs::path folder; // of the run
        Snap snap;
    };

    // Fails with the whole sentence.
    Result<> snapshot(const fs::path& folder, const fs::path& path, std::string_view tool);
    Result<> remember(const fs::path& folder, Snap snap);
    void forget(const Found& undone);
    std::optional<Found> newest_change(std::string_view run_id, const std::optional<fs::path>& path) const;
    ToolOutcome list_changes(std::string_view run_id) const;
    ToolOutcome undo(const Found& found);
    void remove_old_folders() const;

    const fs::path folder_;
    Clock& clock_;
    std::mutex lock_; // of the lists on disk
    std::once_flag cleaned_;
    std::uint64_t last_seq_ = 0;
};

} // namespace zizo
