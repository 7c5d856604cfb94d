#pragma once

#include "base/files.h"

#include <cstddef>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zizo {

// What runs have seen in files. Who writes one anew from memory would undo what somebody else has written
// since.
class KnownFiles {
public:
    void saw(const std::string& run_id, const fs::path& file, std::string_view content);
    // A change that keeps all else of the file: who knew it before knows it still.
    void changed(const std::string& run_id, const fs::path& file, std::string_view before,
                 std::string_view after);
    // False also for a file that the run has never seen.
    bool is_outdated(const std::string& run_id, const fs::path& file, std::string_view content);

private:
    std::mutex lock_;
    std::map<std::string, std::size_t> seen_; // by run and path, the hash of the content
};

} // namespace zizo
