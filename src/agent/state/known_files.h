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
    static constexpr std::size_t most = 10'000; // files of a task

    // To each other, the helpers of a task are strangers, and so they are to the task itself.
    struct Reader {
        std::string task, helper{};
        auto operator<=>(const Reader&) const = default;
    };
    void saw(const Reader& reader, const SeenText& seen);
    void saw_all(const Reader& reader, const fs::path& file); // as it is now
    void forget(const std::string& task); // what it and its helpers have seen and not made
    bool knows_all(const Reader& reader, const fs::path& file) const;
    std::vector<fs::path> all_known(const Reader& reader) const; // as they are now
    // The next task of the same conversation knows what the one before it did.
    void go_on_from(const std::string& earlier_task, const std::string& task);

    void made(const std::string& task, const fs::path& path); // as it is now, a file or a folder
    // A folder may hold anything by now. A file is as the task's last writing has left it.
    bool has_made(const std::string& task, const fs::path& path) const;
    std::vector<fs::path> all_made(const std::string& task) const;

    // That it has unsaved changes in an open window: once is enough.
    void warned_of(const std::string& task, const fs::path& file);
    bool has_warned_of(const std::string& task, const fs::path& file) const;

    // Of a document that a program has open and marks by a file beside it, with a new one whenever it reads
    // or saves that: until then it shows the text from before the call.
    void changed_while_open(const fs::path& mark);
    bool is_shown_as_before(const fs::path& mark) const;

private:
    struct Known {
        FileIdentity file{};
        std::uint64_t all_lines = 0;
        std::vector<std::pair<std::uint64_t, std::uint64_t>> shown{}; // from line to line
        bool is_all() const;
    };
    using Files = std::map<fs::path, Known>;
    static bool is_as_known(const fs::path& file, const Known& known);

    mutable std::mutex lock_;
    std::map<Reader, Files> seen_;
    std::map<std::string, std::map<fs::path, FileIdentity>> made_; // by task
    std::set<std::string> warned_of_;                              // by task and path
    std::map<fs::path, FileIdentity> marks_;                       // of documents that were changed
};

} // namespace zizo
