// Is loaded into the programs that a command of the agent's starts. Nobody can tell beforehand what a script
// or a converter does to the user's files, so they tell it here: in the folder that ZIZO_KEPT_IN names they
// keep each file as it was before one of them deletes, replaces or changes it, and note what they do.
//
// What can't be kept is lost as it would be without us: no program ever fails through this.
#include "kept_file.h"
#include "started_programs.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cstdarg>
#include <cstddef>
#include <dlfcn.h>
#include <spawn.h>

namespace {

using keeper::Deed;
using keeper::File;
using enum File::Links;

// Takes the result of a call that has already run, 0 for success, and gives it back unchanged.
// Only what was really made is noted, and a new symbolic link is noted itself, not what it points
// to.
int make_watched(int failed, int folder, const char* path) {
    if (failed == 0) File(folder, path, stay).note(Deed::makes);
    return failed;
}

// By their numbers in this program. Some close theirs past us, so a number may come back for another file.
enum class Writing : char { none, into_old, into_new } is_being_written[1024];
// Each entry is one byte, so `sizeof` is the number of entries. Files numbered 1024 and above are
// left out: their opening is noted, but the end of writing isn't.
void is_opened(int file, Writing writing) {
    if (file >= 0 && file < int(sizeof is_being_written)) is_being_written[file] = writing;
}
Writing writing_into(int file) {
    return file >= 0 && file < int(sizeof is_being_written) ? is_being_written[file] : Writing::none;
}
void ends_writing(int file) { is_opened(file, Writing::none); }
// Has to run before the number is released, since the note is taken from the open file by that
// number. Clearing the entry afterwards keeps a second close from noting the end twice.
void closes(int file) {
    if (const Writing writing = writing_into(file); writing != Writing::none)
        File::note_end_of_writing(file, writing == Writing::into_new);
    ends_writing(file);
}

int number_of(int file) { return file; }
// A null stream becomes -1, so that `open_watched` tells a failed `fopen` by the same test as a
// failed `open`.
int number_of(FILE* file) { return file ? fileno(file) : -1; }

// What an opening does to the file at that path: `writes` leaves its content to be changed in
// place, `empties` drops it, and `makes` fails if there is one already.
enum class Opening { reads, writes, empties, makes };

// Shared by the calls that open by path. What is there is set aside or noted before `open` runs,
// because an emptying open destroys it. Afterwards a new file is noted as made, by its number, and
// the entry for that number tells `closes` which end to note. With `reads` or `makes` there is
// nothing old to keep, so no path is given to `file`.
template<class Open>
auto open_watched(int folder, const char* path, Opening how, const Open& open) {
    const bool may_change = how == Opening::writes || how == Opening::empties;
    const File file(folder, may_change ? path : nullptr, are_followed);
    const bool is_by_number = path && (std::strncmp(path, "/proc/", 6) == 0 || // of what is open already
                                       std::strncmp(path, "/dev/", 5) == 0),
               is_gone = how == Opening::empties && !is_by_number && file.steps_aside(),
               is_noted = !is_gone && file.note(Deed::writes);
    const auto opened = open();
    const int number = number_of(opened);
    // The old file has left its name for an open that then failed, so it has to return, or the
    // program would find it gone.
    if (is_gone && number < 0) file.comes_back();
    const bool is_new = number >= 0 && (is_gone || file.is_missing() || how == Opening::makes) &&
                        File(number).note(Deed::makes);
    // Written even when nothing was noted, so that a mark left by an earlier file of the same
    // number goes away.
    is_opened(number, is_new ? Writing::into_new : is_noted ? Writing::into_old : Writing::none);
    return opened;
}

// Made within the C library, where nobody sees it.
int make_by_pattern(int opened, const char* path) {
    // The call has by now written the chosen name over the X's in `path`, so only from here on
    // does it name the new file.
    is_opened(opened, Writing::into_new);
    return make_watched(opened < 0, AT_FDCWD, path) == 0 ? opened : -1;
}

// In its window the user may be at work, and over the network whoever uses it.
bool leads_to_display(const sockaddr* address, socklen_t length) {
    if (!address || address->sa_family != AF_UNIX) return false;
    const auto* path = reinterpret_cast<const sockaddr_un*>(address)->sun_path;
    // The length counts the family field too: "/tmp/.X11-unix/X0" with its closing zero gives 20,
    // of which 18 belong to the path. The search goes by size and not to the first zero, because
    // abstract names begin with one.
    const std::size_t size = length - offsetof(sockaddr_un, sun_path);
    return memmem(path, size, "/.X11-unix/", 11) || memmem(path, size, "/wayland-", 9);
}

Opening opening(int flags) {
    // `O_TMPFILE` shares a bit with `O_DIRECTORY`, so the whole mask is compared. Such a file has
    // no name and replaces nothing, hence it is treated like reading.
    if ((flags & O_ACCMODE) == O_RDONLY || (flags & O_TMPFILE) == O_TMPFILE) return Opening::reads;
    // Comes before the test for `O_TRUNC`: with both flags the call succeeds only where no file
    // was, so none can be emptied.
    if ((flags & O_CREAT) && (flags & O_EXCL)) return Opening::makes;
    return flags & O_TRUNC ? Opening::empties : Opening::writes;
}
Opening opening(const char* mode) {
    // The plus may stand behind other letters, as in "rb+". That and "a" come out as `writes`, "w"
    // as `empties`, "wx" as `makes` and "r" as `reads`.
    if (!mode || (mode[0] == 'r' && !std::strchr(mode, '+'))) return Opening::reads;
    if (std::strchr(mode, 'x')) return Opening::makes;
    return mode[0] == 'w' ? Opening::empties : Opening::writes;
}

// As `touch` does: nobody else has written there. Whoever unpacks gives files the times that they had.
int set_time_watched(int failed, const timespec* times, const auto&... file) {
    // No times at all means now, and the second of the two is the time of modification. Times
    // given in numbers are set without a note.
    if (failed == 0 && (!times || times[1].tv_nsec == UTIME_NOW)) File(file...).note(Deed::has_written);
    return failed;
}

} // namespace

// Finds the definition that follows this library's in the search order, normally the C library's.
// Calling the plain name instead would come back here without end. Each use is a lambda of its
// own, whose static keeps the address after the first call.
#define NEXT(name)                                                                                           \
    ([] {                                                                                                    \
        static const auto next = reinterpret_cast<decltype(&::name)>(dlsym(RTLD_NEXT, #name));               \
        return next;                                                                                         \
    }())

// The mode is passed only with these flags, and reading an argument that isn't there is undefined.
// `flags` must be the last named parameter of the function, in whose scope this declares `mode`.
#define MODE_BEHIND(flags)                                                                                   \
    mode_t mode = 0;                                                                                         \
    if ((flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE) {                                             \
        va_list more;                                                                                        \
        va_start(more, flags);                                                                               \
        mode = va_arg(more, mode_t);                                                                         \
        va_end(more);                                                                                        \
    }

// Gives the function a second exported name. Programs built for large files call these names and
// would otherwise pass by the watching. The first name has to be defined in this same file.
#define SAME_AS(name, other) decltype(::name) other __attribute__((alias(#name)));

extern "C" {

int unlinkat(int folder, const char* path, int flags) noexcept {
    if (keeper::is_forbidden(folder, path)) return -1;
    // A move to another disk ends here: the program has copied the file and now deletes the
    // original. If such a copy is found, nothing is noted as removed, and after success the copy
    // is noted as the file carried over.
    const File file(folder, path, stay), copy = file.copy_on_another_disk();
    if (copy.is_found())
        copy.is_only_copy_of(file);
    else
        file.note(Deed::removes);
    // The notes come first, since afterwards there would be nothing left to keep.
    const int failed = NEXT(unlinkat)(folder, path, flags);
    if (failed == 0 && copy.is_found()) copy.note(Deed::carries, file);
    return failed;
}
int unlink(const char* path) noexcept { return unlinkat(AT_FDCWD, path, 0); }
int rmdir(const char* path) noexcept { return unlinkat(AT_FDCWD, path, AT_REMOVEDIR); }
int remove(const char* path) noexcept {
    // Linux answers `EISDIR` when `unlink` meets a folder, and only then is `rmdir` tried. Other
    // errors go to the caller as they are.
    const int failed = unlink(path);
    return failed && errno == EISDIR ? rmdir(path) : failed;
}

int renameat2(int folder, const char* from, int new_folder, const char* to, unsigned flags) noexcept {
    if (keeper::is_forbidden(folder, from) || keeper::is_forbidden(new_folder, to)) return -1;
    // Both are looked at before the call, because after it the old name is gone and the new one
    // stands for another file.
    const File file(folder, from, stay), other(new_folder, to, stay);
    const bool replaces = !(flags & RENAME_NOREPLACE);
    // Nobody may have seen that two files get one name.
    if (replaces) other.note(Deed::removes);
    const int failed = NEXT(renameat2)(folder, from, new_folder, to, flags);
    if (failed == 0)
        File(new_folder, to, stay).note(Deed::renames, file);
    else if (!replaces && !other.is_missing() && other.is_folder() == file.is_folder())
        file.note(Deed::stays); // unless `mv` has only looked whether that is a folder
    // Between two disks the kernel refuses to rename, and programs then copy and delete by
    // themselves. Remembering the aim lets `unlinkat` see the two steps as one move.
    if (failed != 0 && errno == EXDEV) file.is_to_move(new_folder, to, !other.is_missing());
    return failed;
}
int renameat(int folder, const char* from, int new_folder, const char* to) noexcept {
    return renameat2(folder, from, new_folder, to, 0);
}
// Goes through the function above, as the C library's own `rename` makes its system call directly
// and would not be seen there.
int rename(const char* from, const char* to) noexcept { return renameat2(AT_FDCWD, from, AT_FDCWD, to, 0); }

int truncate(const char* path, off_t length) noexcept {
    if (keeper::is_forbidden(AT_FDCWD, path)) return -1;
    File(AT_FDCWD, path, are_followed).note(Deed::writes);
    return NEXT(truncate)(path, length);
}
int fchmodat(int folder, const char* path, mode_t mode, int flags) noexcept {
    File(folder, path, flags & AT_SYMLINK_NOFOLLOW ? stay : are_followed).note(Deed::sets_mode);
    return NEXT(fchmodat)(folder, path, mode, flags);
}
int chmod(const char* path, mode_t mode) noexcept { return fchmodat(AT_FDCWD, path, mode, 0); }
int fchmod(int file, mode_t mode) noexcept {
    // A file marked as being written has been noted at its opening, so its mode needs no note of
    // its own.
    if (writing_into(file) == Writing::none) File(file).note(Deed::sets_mode);
    return NEXT(fchmod)(file, mode);
}

int mkdirat(int folder, const char* path, mode_t mode) noexcept {
    return make_watched(NEXT(mkdirat)(folder, path, mode), folder, path);
}
int mkdir(const char* path, mode_t mode) noexcept { return mkdirat(AT_FDCWD, path, mode); }
int symlinkat(const char* target, int folder, const char* path) noexcept {
    return make_watched(NEXT(symlinkat)(target, folder, path), folder, path);
}
int symlink(const char* target, const char* path) noexcept { return symlinkat(target, AT_FDCWD, path); }
int linkat(int from, const char* file, int folder, const char* path, int flags) noexcept {
    if (keeper::is_forbidden(from, file)) return -1;
    // By default a link to a symbolic link names that link itself; only the flag makes it lead to
    // the target, and `itself` has to follow the same rule.
    const File itself(from, file, flags & AT_SYMLINK_FOLLOW ? are_followed : stay);
    const int failed = NEXT(linkat)(from, file, folder, path, flags);
    if (failed == 0) File(folder, path, stay).note(Deed::names, itself);
    return failed;
}
int link(const char* file, const char* path) noexcept { return linkat(AT_FDCWD, file, AT_FDCWD, path, 0); }

int openat(int folder, const char* path, int flags, ...) {
    MODE_BEHIND(flags)
    if (keeper::is_forbidden(folder, path)) return -1;
    return open_watched(folder, path, opening(flags),
                        [&] { return NEXT(openat)(folder, path, flags, mode); });
}
int open(const char* path, int flags, ...) {
    MODE_BEHIND(flags)
    return openat(AT_FDCWD, path, flags, mode);
}
int creat(const char* path, mode_t mode) { return open(path, O_CREAT | O_WRONLY | O_TRUNC, mode); }
// Watched by itself, since the C library opens the file internally and doesn't come through `open`
// above.
FILE* fopen(const char* path, const char* mode) {
    if (keeper::is_forbidden(AT_FDCWD, path)) return nullptr;
    return open_watched(AT_FDCWD, path, opening(mode), [&] { return NEXT(fopen)(path, mode); });
}
FILE* freopen(const char* path, const char* mode, FILE* stream) {
    if (keeper::is_forbidden(AT_FDCWD, path)) return nullptr;
    return open_watched(AT_FDCWD, path, opening(mode), [&] { return NEXT(freopen)(path, mode, stream); });
}
// What programs call that were compiled with checks.
int __open_2(const char* path, int flags) { return open(path, flags); }
int __openat_2(int folder, const char* path, int flags) { return openat(folder, path, flags); }

// The other makers of temporary files lead here. `ending` is the length of what follows the X's, 0
// where the name ends with them.
int mkostemps(char* path, int ending, int flags) {
    return make_by_pattern(NEXT(mkostemps)(path, ending, flags), path);
}
int mkstemps(char* path, int ending) { return mkostemps(path, ending, 0); }
int mkostemp(char* path, int flags) { return mkostemps(path, 0, flags); }
int mkstemp(char* path) { return mkostemps(path, 0, 0); }
char* mkdtemp(char* path) noexcept {
    // The comparison turns the pointer into 0 for success and 1 for failure, as `make_watched`
    // expects. On success `mkdtemp` returns its own argument, so `path` is the same answer.
    return make_watched(NEXT(mkdtemp)(path) == nullptr, AT_FDCWD, path) == 0 ? path : nullptr;
}

// Where they are other functions, these take files of any length.
SAME_AS(truncate, truncate64)
SAME_AS(open, open64)
SAME_AS(openat, openat64)
SAME_AS(creat, creat64)
SAME_AS(fopen, fopen64)
SAME_AS(freopen, freopen64)
SAME_AS(__open_2, __open64_2)
SAME_AS(__openat_2, __openat64_2)
SAME_AS(mkstemp, mkstemp64)
SAME_AS(mkostemp, mkostemp64)
SAME_AS(mkstemps, mkstemps64)
SAME_AS(mkostemps, mkostemps64)

int utimensat(int folder, const char* path, const timespec* times, int flags) noexcept {
    return set_time_watched(NEXT(utimensat)(folder, path, times, flags), times, folder, path, are_followed);
}
int futimens(int file, const timespec* times) noexcept {
    return set_time_watched(NEXT(futimens)(file, times), times, file);
}

int close(int file) {
    // Before the real close, since another thread may be given the number as soon as it is free.
    closes(file);
    return NEXT(close)(file);
}
int fclose(FILE* stream) {
    // What still waits in the buffer has to reach the file before the end of writing is noted, or
    // the note would be taken of an incomplete file.
    if (writing_into(fileno(stream)) != Writing::none) fflush(stream);
    closes(fileno(stream));
    return NEXT(fclose)(stream);
}
// As a shell does for the output of a command: who has the copy goes on writing.
int dup(int file) noexcept {
    ends_writing(file);
    return NEXT(dup)(file);
}
int dup2(int file, int copy) noexcept {
    // For `> out` a shell may open 3, copy it to 1 and close 3. Without this, that close would be
    // noted as the end of writing while the command still writes through 1.
    ends_writing(file);
    // The call silently closes what had this number before, so its mark must not pass to the file
    // that gets it now.
    ends_writing(copy);
    return NEXT(dup2)(file, copy);
}
int dup3(int file, int copy, int flags) noexcept {
    ends_writing(file);
    ends_writing(copy);
    return NEXT(dup3)(file, copy, flags);
}

int execve(const char* program, char* const* words, char* const* environment) noexcept {
    keeper::before_start(program, words);
    // The temporary environment lives until the whole expression ends, so the pointer is good
    // throughout the call, which returns only if it fails.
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
    // The C library starts the child without calling `execve` above, so the environment has to be
    // prepared here as well.
    keeper::before_start(program, words);
    return NEXT(posix_spawn)(id, program, files, how, words, keeper::WatchedEnvironment(environment).get());
}
int posix_spawnp(pid_t* id, const char* program, const posix_spawn_file_actions_t* files,
                 const posix_spawnattr_t* how, char* const* words, char* const* environment) noexcept {
    keeper::before_start_by_name(program, words);
    return NEXT(posix_spawnp)(id, program, files, how, words, keeper::WatchedEnvironment(environment).get());
}

void _exit(int code) {
    // `_exit` runs no destructors, so `end` below would not be reached.
    File::tell_of_last_file();
    NEXT(_exit)(code);
    __builtin_unreachable();
}

int connect(int socket, const sockaddr* address, socklen_t length) {
    // Asked before the connection is made, and so it counts even if that fails.
    if (leads_to_display(address, length)) keeper::keeper().works_for_user();
    return NEXT(connect)(socket, address, length);
}
int listen(int socket, int most) noexcept {
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    // `listen` gets only a number, so the socket is asked for its family. Local sockets don't
    // count, as no one reaches them over the network.
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length) == 0 &&
        address.ss_family != AF_UNIX)
        keeper::keeper().works_for_user();
    return NEXT(listen)(socket, most);
}

// Before the program changes its environment.
__attribute__((constructor)) static void begin(int, char** words) { keeper::keeper().begins(words); }
// Covers a return from `main` and `exit`; a program that leaves by `_exit` tells of its last file
// there.
__attribute__((destructor)) static void end() { File::tell_of_last_file(); }
}
