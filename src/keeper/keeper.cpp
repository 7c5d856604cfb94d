// Is loaded into the programs that a command of the agent's starts. Nobody can tell beforehand what a script
// or a converter does to the user's files, so they tell it here: in the folder that ZIZO_KEPT_IN names,
// a file stands under its number, as it was before one of them deleted, replaced or changed it. Links beside
// it lead to where it lay (.of, or .git where git replaced it), and to where others were made (.new) or moved
// (.was, .now).
//
// What can't be kept is lost as it would be without us: no program ever fails through this.
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <initializer_list>
#include <unistd.h>

namespace {

// Programs have threads with very little room.
constexpr int longest_folder = 400, longest_path = 1024;
constexpr std::int64_t largest_copy = 256 * 1024 * 1024; // of what is written in place, and not renamed

bool is_git() { return std::strcmp(program_invocation_short_name, "git") == 0; }

// What git replaces has mostly been committed, and it finds its own way back. Not so where it is told to
// throw work away.
bool is_git_with_a_way_back() {
    if (!is_git()) return false;
    char words[1024] = {};
    const int file = int(syscall(SYS_openat, AT_FDCWD, "/proc/self/cmdline", O_RDONLY | O_CLOEXEC, 0));
    const ssize_t length = file >= 0 ? read(file, words, sizeof words - 1) : 0;
    if (file >= 0) close(file);
    bool checks_out = false;
    for (ssize_t at = 0; at < length; at += ssize_t(std::strlen(words + at)) + 1) {
        const char* word = words + at;
        for (const char* verb : {"clean", "reset", "restore", "mv", "rm"})
            if (std::strcmp(word, verb) == 0) return false;
        if (std::strcmp(word, "checkout") == 0) checks_out = true;
        for (const char* sign : {"--", "-f", "--force", "."})
            if (checks_out && std::strcmp(word, sign) == 0) return false;
    }
    return true;
}

std::int64_t nanoseconds(const statx_timestamp& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

struct Keeper {
    const char* folder = std::getenv("ZIZO_KEPT_IN");
    const bool has_way_back = is_git_with_a_way_back();
    std::int64_t began = 0; // whatever is younger was made by the command itself
    std::int64_t bytes_left = 0;
    int new_files_left = 2000;

    Keeper() {
        const char *since = std::getenv("ZIZO_KEPT_SINCE"), *limit = std::getenv("ZIZO_KEPT_BYTES");
        if (!folder || !since || !limit || std::strlen(folder) > longest_folder ||
            access(folder, W_OK) != 0) {
            folder = nullptr;
            return;
        }
        began = std::atoll(since);
        bytes_left = std::atoll(limit);
    }
};

Keeper& keeper() {
    static Keeper only;
    return only;
}

// Programs keep their own things in hidden folders, and make the others anew.
bool belongs_to_programs(const char* path) {
    if (std::strstr(path, "/.git/")) return is_git(); // whoever else writes there may destroy it
    for (const char* hidden = std::strstr(path, "/."); hidden; hidden = std::strstr(hidden + 1, "/."))
        if (std::strchr(hidden + 1, '/')) return true;
    return std::strstr(path, "/node_modules/") || std::strstr(path, "/__pycache__/");
}

// A path that a program has named, and what lies there.
class File {
public:
    enum class Links { stay, are_followed };
    File(int folder, const char* path, Links links) {
        if (!keeper().folder || !path) return;
        const int flags = links == Links::stay ? AT_SYMLINK_NOFOLLOW : 0;
        is_there_ = statx(folder, path, flags, STATX_BASIC_STATS | STATX_BTIME, &status_) == 0;
        is_ours_ = (is_there_ || errno == ENOENT) && make_whole(folder, path) && !belongs_to_programs(path_);
    }

    bool is_missing() const { return is_ours_ && !is_there_; }

    // It is about to lose its name, or to be written.
    enum class Loss { of_name, of_content };
    void keep(Loss loss) const {
        const bool is_link = S_ISLNK(status_.stx_mode);
        if (!is_ours_ || !is_there_ || (!S_ISREG(status_.stx_mode) && !is_link) || is_new()) return;
        char kept[longest_folder + 64];
        name_in(kept, "");
        if (is_link) {
            char target[longest_path] = "";
            if (readlink(path_, target, sizeof target - 1) > 0)
                syscall(SYS_symlinkat, target, AT_FDCWD, kept);
            return note(keeper().has_way_back ? ".git" : ".of", path_, false);
        }
        const auto size = std::int64_t(status_.stx_size);
        const bool has_room = size <= keeper().bytes_left;
        const bool is_linked =
            loss == Loss::of_name && has_room && linkat(AT_FDCWD, path_, AT_FDCWD, kept, 0) == 0;
        if (is_linked || (has_room && size <= largest_copy && copy_to(kept))) keeper().bytes_left -= size;
        note(keeper().has_way_back ? ".git" : ".of", path_, false);
    }

    void is_made() {
        if (keeper().has_way_back) return;
        if (statx(AT_FDCWD, path_, AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS, &status_) == 0 &&
            --keeper().new_files_left > 0)
            note(".new", path_, true);
    }

    void is_called(const File& place) const {
        if (!is_there_ || !place.is_ours_ || keeper().has_way_back) return;
        if (is_new() || has_new_name()) return note(".new", place.path_, true);
        note(".was", path_, false);
        note(".now", place.path_, true);
    }

private:
    // `ln -f` gives a file another name under a passing one.
    bool has_new_name() const {
        char name[longest_folder + 64], made[longest_path] = "";
        name_in(name, ".new");
        return readlink(name, made, sizeof made - 1) > 0 && std::strcmp(made, path_) == 0;
    }

    // Not every disk keeps the time of a file's birth.
    bool is_new() const {
        const bool has_birth = (status_.stx_mask & STATX_BTIME) != 0;
        return nanoseconds(has_birth ? status_.stx_btime : status_.stx_ctime) >= keeper().began;
    }

    bool make_whole(int folder, const char* path) {
        char from[longest_path] = "";
        if (path[0] != '/' && folder == AT_FDCWD && !getcwd(from, sizeof from)) return false;
        if (path[0] != '/' && folder != AT_FDCWD) {
            char link[64];
            std::snprintf(link, sizeof link, "/proc/self/fd/%d", folder);
            if (readlink(link, from, sizeof from - 1) <= 0) return false;
        }
        if (std::snprintf(path_, sizeof path_, "%s%s%s", from, from[0] ? "/" : "", path) >= longest_path)
            return false;
        make_plain();
        return true;
    }

    // "/home/./ann//a/../b" is /home/ann/b.
    void make_plain() {
        char* end = path_;
        for (const char* name = path_; *name;) {
            while (*name == '/')
                ++name;
            const std::size_t length = std::strcspn(name, "/");
            const bool leads_up = length == 2 && name[0] == '.' && name[1] == '.';
            if (leads_up)
                while (end > path_ && *--end != '/')
                    continue;
            else if (length > 0 && !(length == 1 && name[0] == '.')) {
                *end++ = '/';
                std::memmove(end, name, length);
                end += length;
            }
            name += length;
        }
        *end = 0;
    }

    template<std::size_t size>
    void name_in(char (&name)[size], const char* ending) const {
        std::snprintf(name, size, "%s/%x-%x-%llx%s", keeper().folder, status_.stx_dev_major,
                      status_.stx_dev_minor, (unsigned long long)status_.stx_ino, ending);
    }

    void note(const char* ending, const char* path, bool replaces) const {
        char name[longest_folder + 64];
        name_in(name, ending);
        if (replaces) syscall(SYS_unlinkat, AT_FDCWD, name, 0);
        syscall(SYS_symlinkat, path, AT_FDCWD, name);
    }

    bool copy_to(const char* place) const {
        const int from = int(syscall(SYS_openat, AT_FDCWD, path_, O_RDONLY | O_CLOEXEC, 0));
        const int to =
            int(syscall(SYS_openat, AT_FDCWD, place, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        auto left = std::int64_t(status_.stx_size);
        while (from >= 0 && to >= 0 && left > 0) {
            const ssize_t copied = sendfile(to, from, nullptr, std::size_t(left));
            if (copied <= 0) break;
            left -= copied;
        }
        const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT},
                                  {.tv_sec = status_.stx_mtime.tv_sec, .tv_nsec = status_.stx_mtime.tv_nsec}};
        if (to >= 0) futimens(to, times);
        if (from >= 0) close(from);
        if (to >= 0) close(to);
        return to >= 0 && left == 0;
    }

    struct statx status_ {};
    char path_[longest_path];
    bool is_there_ = false, is_ours_ = false; // to look after
};

using enum File::Loss;
using enum File::Links;

void before_loss(int folder, const char* path, File::Loss loss) {
    const int error = errno;
    File(folder, path, loss == of_name ? stay : are_followed).keep(loss);
    errno = error;
}

bool is_open(int file) { return file >= 0; }
bool is_open(const FILE* file) { return file != nullptr; }

template<class Open>
auto open_watched(int folder, const char* path, bool writes, const Open& open) {
    if (!writes) return open();
    const int error = errno;
    File file(folder, path, are_followed);
    file.keep(of_content);
    errno = error;
    const auto opened = open();
    const int outcome = errno;
    if (is_open(opened) && file.is_missing()) file.is_made();
    errno = outcome;
    return opened;
}

template<class Rename>
int rename_watched(int folder, const char* from, int new_folder, const char* to, const Rename& rename) {
    const int error = errno;
    const File file(folder, from, stay), place(new_folder, to, stay);
    place.keep(of_name);
    errno = error;
    const int failed = rename();
    const int outcome = errno;
    if (failed == 0) file.is_called(place);
    errno = outcome;
    return failed;
}

template<class Make>
int make_watched(int folder, const char* path, const Make& make) {
    const int error = errno;
    File made(folder, path, stay);
    errno = error;
    const int failed = make();
    const int outcome = errno;
    if (failed == 0 && made.is_missing()) made.is_made();
    errno = outcome;
    return failed;
}

bool writes(int flags) { return (flags & O_ACCMODE) != O_RDONLY && (flags & O_TMPFILE) != O_TMPFILE; }
bool writes(const char* mode) { return mode && (mode[0] != 'r' || std::strchr(mode, '+')); }

} // namespace

#define NEXT(name)                                                                                           \
    ([] {                                                                                                    \
        static const auto next = reinterpret_cast<decltype(&::name)>(dlsym(RTLD_NEXT, #name));               \
        return next;                                                                                         \
    }())

#define MODE_BEHIND(flags)                                                                                   \
    mode_t mode = 0;                                                                                         \
    if ((flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE) {                                             \
        va_list more;                                                                                        \
        va_start(more, flags);                                                                               \
        mode = va_arg(more, mode_t);                                                                         \
        va_end(more);                                                                                        \
    }

extern "C" {

int unlink(const char* path) noexcept {
    before_loss(AT_FDCWD, path, of_name);
    return NEXT(unlink)(path);
}
int unlinkat(int folder, const char* path, int flags) noexcept {
    if (!(flags & AT_REMOVEDIR)) before_loss(folder, path, of_name);
    return NEXT(unlinkat)(folder, path, flags);
}
int remove(const char* path) noexcept {
    before_loss(AT_FDCWD, path, of_name);
    return NEXT(remove)(path);
}
int truncate(const char* path, off_t length) noexcept {
    before_loss(AT_FDCWD, path, of_content);
    return NEXT(truncate)(path, length);
}
int truncate64(const char* path, off64_t length) noexcept {
    before_loss(AT_FDCWD, path, of_content);
    return NEXT(truncate64)(path, length);
}

int rename(const char* from, const char* to) noexcept {
    return rename_watched(AT_FDCWD, from, AT_FDCWD, to, [&] { return NEXT(rename)(from, to); });
}
int renameat(int folder, const char* from, int new_folder, const char* to) noexcept {
    return rename_watched(folder, from, new_folder, to,
                          [&] { return NEXT(renameat)(folder, from, new_folder, to); });
}
int renameat2(int folder, const char* from, int new_folder, const char* to, unsigned flags) noexcept {
    return rename_watched(folder, from, new_folder, to,
                          [&] { return NEXT(renameat2)(folder, from, new_folder, to, flags); });
}

int mkdir(const char* path, mode_t mode) noexcept {
    return make_watched(AT_FDCWD, path, [&] { return NEXT(mkdir)(path, mode); });
}
int mkdirat(int folder, const char* path, mode_t mode) noexcept {
    return make_watched(folder, path, [&] { return NEXT(mkdirat)(folder, path, mode); });
}

int symlink(const char* target, const char* path) noexcept {
    return make_watched(AT_FDCWD, path, [&] { return NEXT(symlink)(target, path); });
}
int symlinkat(const char* target, int folder, const char* path) noexcept {
    return make_watched(folder, path, [&] { return NEXT(symlinkat)(target, folder, path); });
}
int link(const char* file, const char* path) noexcept {
    return make_watched(AT_FDCWD, path, [&] { return NEXT(link)(file, path); });
}
int linkat(int from, const char* file, int folder, const char* path, int flags) noexcept {
    return make_watched(folder, path, [&] { return NEXT(linkat)(from, file, folder, path, flags); });
}

int open(const char* path, int flags, ...) {
    MODE_BEHIND(flags)
    return open_watched(AT_FDCWD, path, writes(flags), [&] { return NEXT(open)(path, flags, mode); });
}
int open64(const char* path, int flags, ...) {
    MODE_BEHIND(flags)
    return open_watched(AT_FDCWD, path, writes(flags), [&] { return NEXT(open64)(path, flags, mode); });
}
int openat(int folder, const char* path, int flags, ...) {
    MODE_BEHIND(flags)
    return open_watched(folder, path, writes(flags), [&] { return NEXT(openat)(folder, path, flags, mode); });
}
int openat64(int folder, const char* path, int flags, ...) {
    MODE_BEHIND(flags)
    return open_watched(folder, path, writes(flags),
                        [&] { return NEXT(openat64)(folder, path, flags, mode); });
}
int creat(const char* path, mode_t mode) { return open(path, O_CREAT | O_WRONLY | O_TRUNC, mode); }
int creat64(const char* path, mode_t mode) { return open64(path, O_CREAT | O_WRONLY | O_TRUNC, mode); }

// What programs call that were compiled with checks.
int __open_2(const char* path, int flags) { return open(path, flags); }
int __open64_2(const char* path, int flags) { return open64(path, flags); }
int __openat_2(int folder, const char* path, int flags) { return openat(folder, path, flags); }
int __openat64_2(int folder, const char* path, int flags) { return openat64(folder, path, flags); }

FILE* fopen(const char* path, const char* mode) {
    return open_watched(AT_FDCWD, path, writes(mode), [&] { return NEXT(fopen)(path, mode); });
}
FILE* fopen64(const char* path, const char* mode) {
    return open_watched(AT_FDCWD, path, writes(mode), [&] { return NEXT(fopen64)(path, mode); });
}
}
