#pragma once

#include "base/files.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zizo {

// What tasks have seen in files, and written there themselves. Who writes one anew from memory would else
// take away what he never saw.
class KnownFiles {
public:
    struct Lines {
        std::uint64_t begin = 0, end = 0, all = 0;
    };
    void saw(const std::string& task, const fs::path& file, std::string_view content, Lines lines);
    // A change that keeps all else of the file: who knew it before knows it still.
    void changed(const std::string& task, const fs::path& file, std::string_view before,
                 std::string_view after);
    // As it is now.
    bool knows_all(const std::string& task, const fs::path& file, std::string_view content);

private:
    struct Known {
        std::size_t text = 0; // the hash of the content
        std::uint64_t all_lines = 0;
        std::vector<std::pair<std::uint64_t, std::uint64_t>> seen{}; // from line to line
        bool is_all() const;
    };
    std::mutex lock_;
    std::map<std::string, Known> known_; // by task and path
};

} // namespace zizo
