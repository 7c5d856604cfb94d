/*
 * Keeps one recursive mutex per file for the whole process, in a table that grows and shrinks with
 * use. Paths are made canonical first, so that two spellings of a file meet at the same mutex.
 */
#include "base/file_turn.h"

#include <map>

namespace zizo {

namespace {

// Like the disk, it belongs to everybody.
struct Turns {
    std::mutex lock;
    std::map<std::filesystem::path, std::shared_ptr<std::recursive_mutex>> by_path;
};

Turns& turns() {
    static Turns all;
    return all;
}

} // namespace

FileTurn::FileTurn(const std::filesystem::path& path) {
    std::error_code unusual;
    path_ = std::filesystem::weakly_canonical(path, unusual);
    if (unusual) path_ = path;
    {
        const std::lock_guard held(turns().lock);
        auto& known = turns().by_path[path_];
        if (!known) known = std::make_shared<std::recursive_mutex>();
        lock_ = known;
    }
    // Waits with the table free again, or one busy file would hold up the others.
    lock_->lock();
}

FileTurn::~FileTurn() {
    lock_->unlock();
    const std::lock_guard held(turns().lock);
    lock_.reset();
    const auto known = turns().by_path.find(path_);
    // A count of 1 is the table's own share. Threads that wait hold theirs already, so their mutex
    // stays.
    if (known != turns().by_path.end() && known->second.use_count() == 1) turns().by_path.erase(known);
}

} // namespace zizo
