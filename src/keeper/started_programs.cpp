/*
 * Judges from the first bytes of an executable whether a preloaded library could watch it, and if
 * not, notes the files it may change before it starts. Those are looked for in its arguments
 * first, then in the current folder, and one Suspicion carries the shared budget of files and
 * bytes through that walk. before_start_by_name only finds the path and hands over to
 * before_start. Apart from this, WatchedEnvironment adds missing variables to an environment, in
 * arrays of its own.
 */
#include "started_programs.h"

#include "agent/state/made_anew.h"
#include "kept_file.h"

#include <algorithm>
#include <dirent.h>
#include <elf.h>

#pragma GCC visibility push(hidden)

namespace keeper {

namespace {

constexpr int most_suspected = 2000, deepest = 8;
// A file met while walking a folder may have 1 MiB at most; one named in the arguments may use up
// all the bytes that are left.
constexpr std::int64_t most_on_suspicion = 64 * mebibyte, largest_by_hand = mebibyte;

// ---- Which programs nobody can watch

// All that tells it stands at the beginning of a program.
bool is_out_of_sight(const char* path) {
    const char* name = std::strrchr(path, '/');
    name = name ? name + 1 : path;
    if (std::strcmp(name, "bun") == 0 || std::strcmp(name, "bunx") == 0 || std::strcmp(name, "bun.exe") == 0)
        return true;
    const int program = open_ours(AT_FDCWD, path, O_RDONLY);
    if (program < 0) return false;
    alignas(Elf64_Ehdr) char begin[4096];
    const ssize_t length = read(program, begin, sizeof begin);
    struct statx status{};
    // For a set-user-ID program of another user the dynamic loader ignores an LD_PRELOAD given by
    // path, so the library would not get in.
    const bool is_of_another = statx(program, "", AT_EMPTY_PATH, STATX_BASIC_STATS, &status) == 0 &&
                               (status.stx_mode & S_ISUID) && status.stx_uid != getuid(); // as sudo
    close_ours(program);
    const auto& head = *reinterpret_cast<const Elf64_Ehdr*>(begin);
    // A failed read gives -1, and the cast keeps that comparison signed. So a failed or short read
    // counts as no program before the header is looked at.
    const bool is_program = length > ssize_t(sizeof head) && std::memcmp(begin, ELFMAG, SELFMAG) == 0 &&
                            head.e_ident[EI_CLASS] == ELFCLASS64;
    if (is_of_another || !is_program) return is_of_another;
    bool loads_libraries = false;
    // Without a PT_INTERP entry no dynamic loader runs, and nothing can be preloaded. The bound
    // keeps a whole entry inside the buffer: with e_phoff 64 and 56 bytes an entry, up to 71
    // entries are read, the last at 3984.
    for (std::size_t i = 0, at = head.e_phoff; i < head.e_phnum && at < sizeof begin - sizeof(Elf64_Phdr);
         ++i, at += sizeof(Elf64_Phdr))
        loads_libraries |= reinterpret_cast<const Elf64_Phdr*>(begin + at)->p_type == PT_INTERP;
    // Go programs make system calls without the C library even when they are dynamically linked;
    // their build note carries this name.
    const bool is_go = memmem(begin, std::size_t(length), "Go\0\0", 4);
    return !loads_libraries || is_go;
}

// ---- What they may change

struct Suspicion {
    int files_left = most_suspected;
    std::int64_t bytes_left = most_on_suspicion;

    // Folders and files too large for what is left cost nothing, so a smaller one may still fit
    // later. A file that is tried costs one of the count, but its bytes are charged only when
    // note() returns true.
    void keep(const File& file, std::int64_t largest) {
        if (file.is_folder() || file.size() > std::min(largest, bytes_left)) return;
        --files_left;
        if (file.note(Deed::writes, Deed::the_user)) bytes_left -= file.size();
    }

    // The files of a folder before those that lie deeper.
    void keep_all_in(int folder, int depth) {
        for (const bool looks_deeper : {false, true}) {
            // The first pass has read the folder to its end, so the second must rewind the same
            // descriptor.
            lseek(folder, 0, SEEK_SET);
            alignas(dirent64) char entries[2048];
            long length = 0;
            while (files_left > 0 && (length = syscall(SYS_getdents64, folder, entries, sizeof entries)) > 0)
                for (long at = 0; at < length && files_left > 0;) {
                    const auto& entry = *reinterpret_cast<const dirent64*>(entries + at);
                    at += entry.d_reclen;
                    if (!looks_deeper && entry.d_type == DT_REG)
                        keep(File(folder, entry.d_name, File::Links::stay), largest_by_hand);
                    else if (looks_deeper && entry.d_type == DT_DIR && depth < deepest)
                        look_into(folder, entry.d_name, depth + 1);
                }
        }
    }

    // "." is let in at depth 0, where the current folder is asked for by that name; deeper it
    // would walk the same folder again, and ".." would climb out. Links to folders are not
    // followed. Depth ends at 8: a folder there has its files kept but its subfolders left alone.
    void look_into(int folder, const char* name, int depth) {
        const bool is_no_other = std::strcmp(name, "..") == 0 || (depth > 0 && std::strcmp(name, ".") == 0) ||
                                 zizo::is_made_anew(name);
        const int inner = is_no_other ? -1 : open_ours(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
        if (inner < 0) return;
        keep_all_in(inner, depth);
        close_ours(inner);
    }
};

// "--outfile=app.js" names a file too.
void keep_what_may_change(char* const* words) {
    Suspicion suspicion;
    for (int i = 1; words && words[0] && words[i] && i < 200; ++i) {
        // A word without "=" is tried as a path as it stands, also when it begins with a dash.
        const char* value = words[i][0] == '-' ? std::strchr(words[i], '=') : nullptr;
        const char* path = value ? value + 1 : words[i];
        const File file(AT_FDCWD, path, File::Links::are_followed);
        if (file.is_folder())
            suspicion.look_into(AT_FDCWD, path, 0);
        else
            suspicion.keep(file, most_on_suspicion);
    }
    // Comes last, so that what the command names gets its share of the budget first.
    suspicion.look_into(AT_FDCWD, ".", 0);
}

} // namespace

void before_start(const char* program, char* const* words) {
    const SameError same;
    File::tell_of_last_file();
    // Opened just to learn whether there is a journal to write to. Without one, or without a
    // program, nothing is kept.
    const int journal = program ? keeper().open_journal() : -1;
    if (journal < 0) return;
    close_ours(journal);
    if (is_out_of_sight(program)) keep_what_may_change(words);
}

void before_start_by_name(const char* program, char* const* words) {
    const char* folders = std::getenv("PATH");
    if (!program || std::strchr(program, '/') || !folders) return before_start(program, words);
    while (*folders) {
        // With "/usr/bin:/bin" the length is 8 and the step 9, past the colon; then 4 and 4, which
        // ends on the terminator and not beyond it.
        const int length = int(std::strcspn(folders, ":"));
        char path[longest_path];
        std::snprintf(path, sizeof path, "%.*s/%s", length, folders, program);
        if (access(path, X_OK) == 0) return before_start(path, words);
        folders += length + (folders[length] == ':' ? 1 : 0);
    }
}

// ---- Their environment

WatchedEnvironment::WatchedEnvironment(char* const* given) : all_(given) {
    // Until the end of this constructor get() returns the given environment, so an early return
    // leaves that in force. Only pointers are copied: the given strings and this object must
    // outlive the use of get().
    if (!keeper().folder || !given) return;
    int count = 0;
    for (; given[count] && count < most; ++count)
        variables_[count] = given[count];
    if (given[count]) return;
    for (const char* ours : keeper().variables) {
        // The length takes in the "=", so that a variable whose name merely begins alike does not
        // match. "LD_PRELOAD=" gives 11.
        const std::size_t name = std::strcspn(ours, "=") + 1;
        int i = 0;
        while (i < count && std::strncmp(variables_[i], ours, name) != 0)
            ++i;
        if (i == count && name > 1) // or it isn't set here either
            variables_[count++] = const_cast<char*>(ours);
        else if (std::strncmp(ours, "LD_PRELOAD=", name) == 0 &&
                 !std::strstr(variables_[i], "/zizo-keeper.so")) {
            // Ours goes first and the caller's libraries stay: "LD_PRELOAD=/a/zizo-keeper.so" and
            // "LD_PRELOAD=/b/x.so" become "LD_PRELOAD=/a/zizo-keeper.so:/b/x.so". Other variables
            // the caller has set keep their values.
            std::snprintf(preloaded_, sizeof preloaded_, "%s:%s", ours, variables_[i] + name);
            variables_[i] = preloaded_;
        }
    }
    variables_[count] = nullptr;
    all_ = variables_;
}

} // namespace keeper

#pragma GCC visibility pop
