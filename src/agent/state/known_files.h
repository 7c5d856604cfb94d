#pragma once

#include "agent/outcome.h"
#include "base/file_identity.h"
#include "base/files.h"

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

// What tasks have seen in files, and what they have made. Who writes a file anew from memory would else take
// away what he never saw.
class KnownFiles {
public:
    // To each other, the helpers of a task are strangers, and so they are to the task itself.
    struct Reader {
        std::string task, helper{};
        auto operator<=>(const Reader&) const = default;
    };
    void saw(const Reader& reader, const SeenText& seen);
    void saw_all(const Reader& reader, const fs::path& file); // as it is now
    void forget(const std::string& task);                     // what it and its helpers have seen
    bool knows_all(const Reader& reader, const fs::path& file) const;
    std::vector<fs::path> all_known(const Reader& reader) const; // as they are now
    // The next task of the same conversation knows what the one before it did.
    void go_on_from(const std::string& earlier_task, const std::string& task);
    void call_ended(const std::string& task);

    void made(const std::string& task, const fs::path& path);           // a file or a folder
    bool has_made(const std::string& task, const fs::path& path) const; // or a folder that it lies in
    // Something of the user's was moved there, so the folders around it are no longer the task's alone.
    void holds_users(const std::string& task, const fs::path& path);

    // That it has unsaved changes in an open window: once is enough.
    void warned_of(const std::string& task, const fs::path& file);
    bool has_warned_of(const std::string& task, const fs::path& file) const;

private:
    struct Known {
        FileIdentity file{};
        std::uint64_t all_lines = 0;
        std::vector<std::pair<std::uint64_t, std::uint64_t>> shown{}; // from line to line
        bool is_all() const;
    };
    using Files = std::map<fs::path, Known>;
    static bool is_as_known(const fs::path& file, const Known& known);
    static bool is_untouched_since(fs::file_time_type time, const fs::path& path);

    mutable std::mutex lock_;
    std::map<Reader, Files> seen_;
    std::set<std::string> made_, warned_of_;                 // by task and path
    std::map<std::string, fs::file_time_type> last_at_work_; // by task
};

} // namespace zizo
