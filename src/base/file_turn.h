#pragma once

#include <filesystem>
#include <memory>
#include <mutex>

namespace zizo {

// Whoever reads a file to write it anew has its turn meanwhile: no change of another thread gets lost
// between. What writes a file here takes the turn by itself, also in a thread that has it already.
class FileTurn {
public:
    explicit FileTurn(const std::filesystem::path& path);
    FileTurn(const FileTurn&) = delete;
    ~FileTurn();

private:
    std::filesystem::path path_;
    std::shared_ptr<std::recursive_mutex> lock_;
};

} // namespace zizo
