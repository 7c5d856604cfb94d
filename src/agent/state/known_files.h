#pragma once

#include "agent/outcome.h"
#include "base/files.h"

#include <cstddef>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zizo {

std::size_t hash_of_text(std::string_view bytes);

// What tasks have seen in files, and what they have made. Who writes a file anew from memory would else take
// away what he never saw.
class KnownFiles {
public:
    void saw(const std::string& task, const SeenText& seen);
    void made(const std::string& task, const fs::path& path); // a file or a folder

    bool knows_all(const std::string& task, const fs::path& file, std::string_view content) const;
    bool has_made(const std::string& task, const fs::path& path) const; // or a folder that it lies in

    // That it has unsaved changes in an open window: once is enough.
    void warned_of(const std::string& task, const fs::path& file);
    bool has_warned_of(const std::string& task, const fs::path& file) const;

private:
    struct Known {
        std::size_t text = 0;
        std::uint64_t all_lines = 0;
        std::vector<std::pair<std::uint64_t, std::uint64_t>> shown{}; // from line to line
        bool is_all() const;
    };
    mutable std::mutex lock_;
    std::map<std::string, Known> seen_;      // by task and path
    std::set<std::string> made_, warned_of_; // likewise
};

} // namespace zizo
