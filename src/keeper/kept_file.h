// A file that a program is about to change, and the folder where it is kept.
#pragma once

#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cctype>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <initializer_list>
#include <unistd.h>

#pragma GCC visibility push(hidden)

namespace keeper {

// Programs have threads with very little room.
constexpr int longest_folder = 400, longest_path = 1024, longest_note = longest_folder + 64;
constexpr std::int64_t mebibyte = 1024 * 1024;
constexpr std::int64_t largest_copy = 256 * mebibyte; // of what is written in place, and not renamed
constexpr std::int64_t largest_by_hand = mebibyte;

// Our own files pass by the functions that are watched.
inline void close_ours(int file) { syscall(SYS_close, file); }

struct Keeper {
    const char* folder = nullptr; // a new one for each call
    bool has_way_back = false;
    std::int64_t bytes_left = 0;
    int new_files_left = 0;

    Keeper();
    bool is_wanted(); // not between the calls of a tool server
    // What goes on behind a call may show a window, or wait for others: from there on the user may be at work
    // in it, and nobody can tell what is the task's.
    void works_for_user();
    bool is_for_user() const { return is_for_user_; }

    // Of our own environment, as "NAME=value", or "" for what isn't set: a program may give others another
    // one.
    using Variables = char[6][longest_path];
    const Variables& variables() const { return variables_; }
    // The patterns of paths that the user has forbidden, one a line; null: none.
    const char* forbidden() const { return forbidden_; }

private:
    char* whom_ = nullptr; // it works for
    bool is_for_user_ = false;
    std::int64_t most_bytes_ = 0;
    std::uint64_t folder_number_ = 0;
    char folder_[longest_folder + 1];
    const char* forbidden_ = nullptr;
    Variables variables_ = {};
};

Keeper& keeper();

// By whatever way a program has come to the file: code puts paths together as it runs.
bool is_forbidden(int folder, const char* path);

// As a folder's name.
bool is_made_anew(const char* name);

// A path that a program has named, and what lies there.
class File {
public:
    enum class Links { stay, are_followed };
    File(int folder, const char* path, Links links);
    explicit File(int descriptor);

    bool is_ours() const { return is_ours_; }
    bool is_missing() const { return is_ours_ && !is_there_; }
    bool is_folder() const { return is_ours_ && is_there_ && S_ISDIR(status_.stx_mode); }
    std::int64_t size() const { return std::int64_t(status_.stx_size); }

    // It is about to lose its name, or to be written. Or somebody may write it whom nobody can watch.
    enum class Loss { of_name, of_content, suspected };
    bool keep(Loss loss) const; // true: there is one more copy

    void is_made();
    void is_gone() const;    // its number may be the next file's, which the user saves meanwhile
    void is_written() const; // for now: whoever writes it from here on is somebody else
    void is_called(const File& place) const;

private:
    void keep_folder() const;
    bool has_new_name() const;
    bool make_whole(int folder, const char* path);
    void make_plain();
    void leave_new_links();
    void note(const char* ending, const char* path, bool replaces) const;
    void note_as_before(const char* ending) const;
    void forget(const char* ending) const;
    bool copy_to(const char* place) const;

    struct statx status_ {};
    char path_[longest_path];
    bool is_there_ = false, is_ours_ = false; // to look after
};

} // namespace keeper

#pragma GCC visibility pop
