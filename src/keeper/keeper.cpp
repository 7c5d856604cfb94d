// Is loaded into the programs that a command of the agent's starts. Nobody can tell beforehand what a script
// or a converter does to the user's files, so they tell it here: in the folder that ZIZO_KEPT_IN names,
// a file stands under its number, as it was before one of them deleted, replaced or changed it. Links beside
// it lead to where it lay (.of, .git where git replaced it, .may where that can only be suspected), and to
// where others were made (.new, .more), named (.name) or moved (.was, .now). How old one is (.done) tells
// until when a program wrote.
//
// What can't be kept is lost as it would be without us: no program ever fails through this.
#include "kept_file.h"
#include "started_programs.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>

#include <cstdarg>
#include <cstddef>
#include <dlfcn.h>
#include <spawn.h>
#include <type_traits>
#include <utility>
#include <utime.h>

namespace {

using keeper::File;
using enum File::Loss;
using enum File::Links;

template<class Remove>
int remove_watched(int folder, const char* path, const Remove& remove) {
    if (keeper::is_forbidden(folder, path)) return -1;
    const int error = errno;
    const File file(folder, path, stay);
    file.keep(of_name);
    errno = error;
    const int failed = remove();
    const int outcome = errno;
    if (failed == 0) file.is_gone();
    errno = outcome;
    return failed;
}

template<class Truncate>
int truncate_watched(const char* path, const Truncate& truncate) {
    if (keeper::is_forbidden(AT_FDCWD, path)) return -1;
    const int error = errno;
    File(AT_FDCWD, path, are_followed).keep(of_content);
    errno = error;
    return truncate();
}

bool is_open(int file) { return file >= 0; }
bool is_open(const FILE* file) { return file != nullptr; }

int nothing(int) { return -1; }
FILE* nothing(FILE*) { return nullptr; }

// By their numbers in this program. Some close theirs past us, so a number may come back for another file.
bool is_being_written[1024];
void is_opened(int file, bool is_written) {
    if (file >= 0 && file < int(sizeof is_being_written)) is_being_written[file] = is_written;
}
void is_opened(FILE* file, bool is_written) {
    if (file) is_opened(fileno(file), is_written);
}
bool ends_writing(int file) {
    return file >= 0 && file < int(sizeof is_being_written) && std::exchange(is_being_written[file], false);
}
void note_end_of_writing(int file) {
    const int error = errno;
    File(file).is_written();
    errno = error;
}

// The time that a program gives a file isn't that of its last writing.
int set_time_watched(int failed, int folder, const char* path) {
    if (failed != 0) return failed;
    const int error = errno;
    File(folder, path, are_followed).is_written();
    errno = error;
    return 0;
}

template<class Open>
auto open_watched(int folder, const char* path, bool writes, const Open& open) {
    if (keeper::is_forbidden(folder, path)) return nothing(decltype(open())());
    if (!writes) {
        const auto opened = open();
        is_opened(opened, false);
        return opened;
    }
    const int error = errno;
    File file(folder, path, are_followed);
    file.keep(of_content);
    errno = error;
    const auto opened = open();
    const int outcome = errno;
    if (is_open(opened) && file.is_missing()) file.is_made();
    is_opened(opened, file.is_ours());
    errno = outcome;
    return opened;
}

template<class Rename>
int rename_watched(int folder, const char* from, int new_folder, const char* to, const Rename& rename) {
    if (keeper::is_forbidden(folder, from) || keeper::is_forbidden(new_folder, to)) return -1;
    const int error = errno;
    const File file(folder, from, stay), place(new_folder, to, stay);
    place.keep(of_name);
    errno = error;
    const int failed = rename();
    const int outcome = errno;
    if (failed == 0) {
        place.is_gone();
        file.is_called(place);
    }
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

bool is_open(const char* folder) { return folder != nullptr; }

// Made within the C library, where nobody sees it.
template<class Make>
auto make_by_pattern(char* pattern, const Make& make) {
    const auto made = make();
    const int outcome = errno;
    if (is_open(made)) File(AT_FDCWD, pattern, stay).is_made();
    if constexpr (std::is_same_v<decltype(make()), int>) is_opened(made, true);
    errno = outcome;
    return made;
}
// In its window the user may be at work, and over the network whoever uses it.
bool leads_to_display(const sockaddr* address, socklen_t length) {
    if (!address || address->sa_family != AF_UNIX) return false;
    const auto* path = reinterpret_cast<const sockaddr_un*>(address)->sun_path;
    const std::size_t size = length - offsetof(sockaddr_un, sun_path);
    return memmem(path, size, "/.X11-unix/", 11) || memmem(path, size, "/wayland-", 9);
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
    return remove_watched(AT_FDCWD, path, [&] { return NEXT(unlink)(path); });
}
int rmdir(const char* path) noexcept {
    return remove_watched(AT_FDCWD, path, [&] { return NEXT(rmdir)(path); });
}
int unlinkat(int folder, const char* path, int flags) noexcept {
    return remove_watched(folder, path, [&] { return NEXT(unlinkat)(folder, path, flags); });
}
int remove(const char* path) noexcept {
    return remove_watched(AT_FDCWD, path, [&] { return NEXT(remove)(path); });
}
int truncate(const char* path, off_t length) noexcept {
    return truncate_watched(path, [&] { return NEXT(truncate)(path, length); });
}
int truncate64(const char* path, off64_t length) noexcept {
    return truncate_watched(path, [&] { return NEXT(truncate64)(path, length); });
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
    if (keeper::is_forbidden(AT_FDCWD, file)) return -1;
    return make_watched(AT_FDCWD, path, [&] { return NEXT(link)(file, path); });
}
int linkat(int from, const char* file, int folder, const char* path, int flags) noexcept {
    if (keeper::is_forbidden(from, file)) return -1;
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
FILE* freopen(const char* path, const char* mode, FILE* stream) {
    return open_watched(AT_FDCWD, path, writes(mode), [&] { return NEXT(freopen)(path, mode, stream); });
}
FILE* freopen64(const char* path, const char* mode, FILE* stream) {
    return open_watched(AT_FDCWD, path, writes(mode), [&] { return NEXT(freopen64)(path, mode, stream); });
}

int mkstemp(char* path) {
    return make_by_pattern(path, [&] { return NEXT(mkstemp)(path); });
}
int mkstemp64(char* path) {
    return make_by_pattern(path, [&] { return NEXT(mkstemp64)(path); });
}
int mkostemp(char* path, int flags) {
    return make_by_pattern(path, [&] { return NEXT(mkostemp)(path, flags); });
}
int mkostemp64(char* path, int flags) {
    return make_by_pattern(path, [&] { return NEXT(mkostemp64)(path, flags); });
}
int mkstemps(char* path, int ending) {
    return make_by_pattern(path, [&] { return NEXT(mkstemps)(path, ending); });
}
int mkstemps64(char* path, int ending) {
    return make_by_pattern(path, [&] { return NEXT(mkstemps64)(path, ending); });
}
int mkostemps(char* path, int ending, int flags) {
    return make_by_pattern(path, [&] { return NEXT(mkostemps)(path, ending, flags); });
}
int mkostemps64(char* path, int ending, int flags) {
    return make_by_pattern(path, [&] { return NEXT(mkostemps64)(path, ending, flags); });
}
char* mkdtemp(char* path) noexcept {
    return make_by_pattern(path, [&] { return NEXT(mkdtemp)(path); });
}

int utimensat(int folder, const char* path, const timespec* times, int flags) noexcept {
    return set_time_watched(NEXT(utimensat)(folder, path, times, flags), folder, path);
}
int utimes(const char* path, const timeval* times) noexcept {
    return set_time_watched(NEXT(utimes)(path, times), AT_FDCWD, path);
}
int utime(const char* path, const utimbuf* times) noexcept {
    return set_time_watched(NEXT(utime)(path, times), AT_FDCWD, path);
}
int futimens(int file, const timespec* times) noexcept {
    const int failed = NEXT(futimens)(file, times);
    if (failed == 0) note_end_of_writing(file);
    return failed;
}

int close(int file) {
    if (ends_writing(file)) note_end_of_writing(file);
    return NEXT(close)(file);
}
int fclose(FILE* stream) {
    if (const int file = fileno(stream); ends_writing(file)) {
        fflush(stream);
        note_end_of_writing(file);
    }
    return NEXT(fclose)(stream);
}
// As a shell does for the output of a command: who has the copy goes on writing.
int dup2(int file, int copy) noexcept {
    ends_writing(file);
    ends_writing(copy);
    return NEXT(dup2)(file, copy);
}
int dup3(int file, int copy, int flags) noexcept {
    ends_writing(file);
    ends_writing(copy);
    return NEXT(dup3)(file, copy, flags);
}
int dup(int file) noexcept {
    ends_writing(file);
    return NEXT(dup)(file);
}

int execve(const char* program, char* const* words, char* const* environment) noexcept {
    keeper::before_start(program, words);
    return NEXT(execve)(program, words, keeper::WatchedEnvironment(environment).get());
}
int execv(const char* program, char* const* words) noexcept { return execve(program, words, environ); }
int execvpe(const char* program, char* const* words, char* const* environment) noexcept {
    keeper::before_start_by_name(program, words);
    return NEXT(execvpe)(program, words, keeper::WatchedEnvironment(environment).get());
}
int execvp(const char* program, char* const* words) noexcept { return execvpe(program, words, environ); }
int posix_spawn(pid_t* id, const char* program, const posix_spawn_file_actions_t* files,
                const posix_spawnattr_t* how, char* const* words, char* const* environment) noexcept {
    keeper::before_start(program, words);
    return NEXT(posix_spawn)(id, program, files, how, words, keeper::WatchedEnvironment(environment).get());
}
int posix_spawnp(pid_t* id, const char* program, const posix_spawn_file_actions_t* files,
                 const posix_spawnattr_t* how, char* const* words, char* const* environment) noexcept {
    keeper::before_start_by_name(program, words);
    return NEXT(posix_spawnp)(id, program, files, how, words, keeper::WatchedEnvironment(environment).get());
}

int connect(int socket, const sockaddr* address, socklen_t length) {
    if (leads_to_display(address, length)) keeper::keeper().works_for_user();
    return NEXT(connect)(socket, address, length);
}
int listen(int socket, int most) noexcept {
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length) == 0 &&
        address.ss_family != AF_UNIX)
        keeper::keeper().works_for_user();
    return NEXT(listen)(socket, most);
}

// Before the program changes its environment.
__attribute__((constructor)) static void begin() { keeper::keeper(); }
}
