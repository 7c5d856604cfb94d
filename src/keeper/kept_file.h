// A file that a program is about to change, and what is noted of that.
#pragma once

#include "agent/state/journal.h"

#include <sys/sendfile.h>
#include <sys/syscall.h>

#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <initializer_list>
#include <unistd.h>

#pragma GCC visibility push(hidden)

namespace keeper {

// Programs have threads with very little room.
constexpr int longest_folder = 400, longest_path = 1024;
constexpr std::int64_t mebibyte = 1024 * 1024;

// Our own files pass by the functions that are watched.
inline void close_ours(int file) { syscall(SYS_close, file); }
inline int open_ours(int folder, const char* path, int flags, int mode = 0) {
    return int(syscall(SYS_openat, folder, path, flags | O_CLOEXEC, mode));
}
inline void unlink_ours(const char* path) { syscall(SYS_unlinkat, AT_FDCWD, path, 0); }

// What a program gets to see of us: nothing.
class SameError {
public:
    ~SameError() { errno = before_; }

private:
    const int before_ = errno;
};

struct Keeper {
    const char* folder = nullptr; // a new one for each call
    Deed::For works_for = Deed::the_task;
    char* const* words = nullptr; // of the program
    const char* line = nullptr;   // that a shell carries out; null: it is none
    // The patterns of paths that the user has forbidden, one a line; null: none.
    const char* forbidden = nullptr;
    // Of our own environment, as "NAME=value", or "" for what isn't set: a program may give others another
    // one.
    char variables[6][longest_path] = {};

    Keeper();
    void begins(char* const* its_words);
    int open_journal() const; // none between the calls of a tool server
    std::int64_t& room();     // in bytes, for the copies of the present call
    // What goes on behind a call may show a window, or wait for others: from there on the user may be at work
    // in it, and nobody can tell what is the task's.
    void works_for_user();
    bool goes_on() const { return whom_ != nullptr; }

private:
    char* whom_ = nullptr; // it works for
    std::int64_t most_bytes_ = 0, bytes_left_ = 0;
    std::uint64_t journal_number_ = 0;
    char folder_[longest_folder + 1], journal_[longest_folder + sizeof(CopyName)] = "";
};

Keeper& keeper();

// By whatever way a program has come to the file: code puts paths together as it runs.
bool is_forbidden(int folder, const char* path);

// What lies at a path that a program has named. Its own path is without links.
class File {
public:
    enum class Links { stay, are_followed };
    File(int folder, const char* path, Links links);
    explicit File(int descriptor); // that is open

    const char* path() const { return path_; }
    bool is_found() const { return path_[0] != 0; }
    bool is_missing() const { return is_missing_; }
    bool is_folder() const { return S_ISDIR(status_.stx_mode); }
    std::int64_t size() const { return std::int64_t(status_.stx_size); }

    // Before it may be lost, which keeps what it was, and after all else. On suspicion only where there is
    // one more copy.
    bool note(Deed::Kind kind, Deed::For whom = keeper().works_for) const;
    void note(Deed::Kind kind, const File& origin) const; // from where it has its name
    // Before it is emptied, where no copy has room: it is kept itself, and an empty one takes its place.
    bool steps_aside() const;
    void comes_back() const; // or it wasn't emptied
    static void note_end_of_writing(int descriptor, bool is_new);
    static void tell_of_last_file(); // which this thread has made

    // A `rename` to another disk fails. Most programs then copy what they wanted to move, and delete it here.
    void is_to_move(int folder, const char* path, bool is_taken) const;
    File copy_on_another_disk() const; // mostly there is none
    void is_only_copy_of(const File& deleted) const;

private:
    File() { path_[0] = 0; }
    using Place = char[longest_folder + sizeof(CopyName)];

    bool look_at(int file);
    void find_path(int file);
    bool is_ours() const;
    bool append(Deed::Kind kind, Deed::For whom, const char* origin) const;
    void name_place(Place& place) const; // of its copy
    void need_no_copy() const;
    bool keep(Deed::Kind kind) const;
    bool copy_to(const char* place) const;

    struct statx status_{};
    char path_[longest_path];
    bool is_missing_ = false;
};

} // namespace keeper

#pragma GCC visibility pop
