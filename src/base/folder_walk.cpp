/*
 * Walks a tree of folders with several threads, but hands out the results in a fixed order on the
 * calling thread. Whichever thread claims a folder through its atomic state lists it, passes the
 * entries to the callback and turns the chosen sub-folders into child nodes. These also go to a
 * shared queue, from which helpers take work. The calling thread keeps its own stack of nodes;
 * where another thread is still busy with the one it needs, it works off the queue until that one
 * is seen.
 */
#include "base/folder_walk.h"

#include "base/all_cores.h"
#include "base/descriptor.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <thread>

namespace zizo {

namespace {

using Kind = FolderEntry::Kind;

// Lists one folder after the other without asking the system for anything but names and kinds.
class FolderLister {
public:
    // The names in the result point into `bytes_`, so they hold only until the next call. A folder
    // that can't be opened gives an empty list.
    std::span<const FolderEntry> list(const std::string& path) {
        entries_.clear();
        const Descriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!folder) return {};
        // Everything is read before the first name is taken, because a growing `bytes_` would move
        // the names.
        const std::size_t length = read_all(folder.get());
        for (std::size_t at = 0; at < length;) {
            dirent64 entry;
            std::memcpy(&entry, bytes_.data() + at, offsetof(dirent64, d_name));
            const char* name = bytes_.data() + at + offsetof(dirent64, d_name);
            at += entry.d_reclen;
            if (std::strcmp(name, ".") != 0 && std::strcmp(name, "..") != 0)
                entries_.push_back({name, kind_of(folder.get(), name, entry.d_type)});
        }
        return entries_;
    }

private:
    std::size_t read_all(int folder) {
        constexpr std::size_t least_room = 32 * 1024;
        std::size_t length = 0;
        while (true) {
            // From empty, the buffer becomes 64 KiB, and 128 KiB once less than 32 KiB of that is
            // free.
            if (bytes_.size() - length < least_room)
                bytes_.resize(std::max(2 * bytes_.size(), 2 * least_room));
            const auto count = ::getdents64(folder, bytes_.data() + length, bytes_.size() - length);
            // Zero is the end of the folder, a negative count an error; what came before an error
            // is still used.
            if (count <= 0) return length;
            length += count;
        }
    }

    static Kind kind_of(int folder, const char* name, unsigned char type) {
        if (type == DT_UNKNOWN) { // not every file system tells
            struct stat found;
            if (::fstatat(folder, name, &found, AT_SYMLINK_NOFOLLOW) == 0) type = IFTODT(found.st_mode);
        }
        return type == DT_DIR   ? Kind::folder
               : type == DT_REG ? Kind::file
               : type == DT_LNK ? Kind::link
                                : Kind::other;
    }

    std::vector<char> bytes_;
    std::vector<FolderEntry> entries_;
};

struct Folder {
    enum State { waiting, taken, seen };

    explicit Folder(std::string where) : path(std::move(where)) {}
    // Without a slash, `rfind` gives `npos`, and adding 1 wraps to 0: the first character of the
    // path is looked at.
    bool is_hidden() const { return path[path.rfind('/') + 1] == '.'; }
    std::string path;
    // Goes from waiting to taken to seen, never back. Until it is seen, `report` and `inner`
    // belong to the thread that took the folder.
    std::atomic<State> state = waiting;
    FolderReport report;
    // Owned through pointers, so that the addresses in the stacks and in the queue stay good for
    // the whole walk.
    std::vector<std::unique_ptr<Folder>> inner;
};

// The calling thread goes through the folders in order; helpers run ahead and look at what it will come to.
class Walk {
public:
    Walk(const std::filesystem::path& root, const LookAtFolder& look) : look_(look), root_(root) {}

    void run(std::stop_token stop) {
        std::vector<std::jthread> helpers; // joined last, after `ending` has sent them home
        struct Ending {
            Walk& walk;
            ~Ending() { walk.end(); }
        } ending{*this};
        // Wakes idle helpers on a stop from outside. At the end of `run` this goes first, then
        // `ending`, and then the helpers are joined.
        const std::stop_callback on_stop(stop, [this] { end(); });

        FolderLister lister;
        // Both are stacks. With sub-folders a, .b and c, the walk takes c and all below it, then
        // a, and .b only when `next` has run empty.
        std::vector<Folder*> next = {&root_}, hidden;
        while (!next.empty() && !stop.stop_requested()) {
            Folder& folder = *next.back();
            next.pop_back();
            see(folder, lister);
            if (!folder.report()) break;
            for (const auto& inner : folder.inner)
                (inner->is_hidden() ? hidden : next).push_back(inner.get());
            if (next.empty()) next.swap(hidden);
            // One folder alone is not worth a thread.
            if (helpers.empty() && !next.empty())
                for (std::size_t count = 1; count < useful_threads(); ++count)
                    helpers.emplace_back([this] { help(); });
        }
    }

private:
    void see(Folder& folder, FolderLister& lister) {
        if (take(folder)) return look_at(folder, lister);
        // Another thread has this folder. Rather than sleep, do queued work; with none left, wait
        // for the state to leave `taken`.
        while (folder.state != Folder::seen)
            if (Folder* other = next_ahead()) {
                if (take(*other)) look_at(*other, lister);
            } else {
                folder.state.wait(Folder::taken);
            }
    }

    static bool take(Folder& folder) {
        Folder::State expected = Folder::waiting;
        // Only one thread can win this exchange. Folders that the walk takes directly stay in the
        // queue, so a thread that finds one there later must fail here and drop it.
        return folder.state.compare_exchange_strong(expected, Folder::taken);
    }

    void look_at(Folder& folder, FolderLister& lister) {
        std::vector<std::string_view> enter;
        folder.report = look_(folder.path, lister.list(folder.path), enter);
        const std::string_view separator = folder.path.ends_with('/') ? "" : "/";
        for (const std::string_view name : enter)
            folder.inner.push_back(
                std::make_unique<Folder>(std::string(folder.path).append(separator).append(name)));
        if (!enter.empty()) {
            const std::lock_guard held(lock_);
            // Work is taken from the back, so the folder that the walk comes to next is looked at
            // first, and hidden ones last.
            for (const auto& inner : folder.inner)
                inner->is_hidden() ? ahead_.push_front(inner.get()) : ahead_.push_back(inner.get());
            enter.size() == 1 ? changed_.notify_one() : changed_.notify_all();
        }
        // Must come after `report` and `inner` are complete: the calling thread reads both without
        // the lock once it sees this state.
        folder.state = Folder::seen;
        folder.state.notify_all();
    }

    void help() {
        FolderLister lister;
        while (true) {
            std::unique_lock held(lock_);
            changed_.wait(held, [this] { return over_ || !ahead_.empty(); });
            if (over_) return;
            Folder& folder = *ahead_.back();
            ahead_.pop_back();
            held.unlock();
            if (take(folder)) look_at(folder, lister);
        }
    }

    Folder* next_ahead() {
        const std::lock_guard held(lock_);
        if (ahead_.empty()) return nullptr;
        Folder* folder = ahead_.back();
        ahead_.pop_back();
        return folder;
    }

    void end() {
        // Without the lock, a helper between its test of `over_` and its sleep could miss the
        // wake-up.
        const std::lock_guard held(lock_);
        over_ = true;
        changed_.notify_all();
    }

    const LookAtFolder& look_;
    Folder root_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<Folder*> ahead_; // the last one is nearest to the walk
    bool over_ = false;
};

} // namespace

void walk_folders(const std::filesystem::path& root, const LookAtFolder& look, std::stop_token stop) {
    Walk(root, look).run(stop);
}

} // namespace zizo
