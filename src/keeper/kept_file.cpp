#include "kept_file.h"

#pragma GCC visibility push(hidden)

namespace keeper {

namespace {

// By programs, when it is missing; and what browsers keep for themselves.
constexpr const char* made_anew[] = {"node_modules", "__pycache__",     ".npm",         ".venv",
                                     ".tox",         ".cargo/registry", ".rustup",      ".gradle",
                                     ".mozilla",     "chromium",        "google-chrome"};

bool is_git() { return std::strcmp(program_invocation_short_name, "git") == 0; }

// What git replaces has mostly been committed, and it finds its own way back. Not so where it is told to
// throw work away.
bool is_git_with_a_way_back() {
    if (!is_git()) return false;
    char words[1024] = {};
    const int file = int(syscall(SYS_openat, AT_FDCWD, "/proc/self/cmdline", O_RDONLY | O_CLOEXEC, 0));
    const ssize_t length = file >= 0 ? read(file, words, sizeof words - 1) : 0;
    if (file >= 0) close_ours(file);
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

bool look_at(const char* path, struct statx& found, int flags = AT_SYMLINK_NOFOLLOW) {
    return statx(AT_FDCWD, path, flags, STATX_BASIC_STATS, &found) == 0;
}

void name_note(char (&name)[longest_note], const struct statx& of, const char* ending) {
    std::snprintf(name, sizeof name, "%s/%x-%x-%llx%s", keeper().folder, of.stx_dev_major, of.stx_dev_minor,
                  (unsigned long long)of.stx_ino, ending);
}

// One of the command's programs has made it. By its age alone it could be the user's, who has saved it since.
bool is_new(const struct statx& file) {
    char name[longest_note];
    struct statx noted {};
    for (const char* ending : {".new", ".more"}) {
        name_note(name, file, ending);
        if (look_at(name, noted)) return true;
    }
    return false;
}

// The last but one of its folders is our own, where the user has nothing.
bool is_in_our_folder(const char* path) {
    const char* folder = keeper().folder;
    const char* end = folder + std::strlen(folder);
    for (int names = 0; end > folder && names < 2;)
        if (*--end == '/') ++names;
    return end > folder && std::strncmp(path, folder, std::size_t(end - folder) + 1) == 0;
}

bool is_in_trash(const char* path) {
    return std::strstr(path, "/.local/share/Trash/") || std::strstr(path, "/.Trash-");
}

// Half of what people write by hand lies in hidden folders: settings, workflows, notes.
const char* hidden_part(const char* path) {
    for (const char* hidden = std::strstr(path, "/."); hidden; hidden = std::strstr(hidden + 1, "/."))
        if (std::strchr(hidden + 1, '/')) return hidden;
    return nullptr;
}

bool belongs_to_programs(const char* path) {
    for (const char* of_the_system : {"/proc/", "/sys/"}) // what lies there is no file
        if (std::strncmp(path, of_the_system, std::strlen(of_the_system)) == 0) return true;
    if (std::strstr(path, "/.git/")) return is_git(); // whoever else writes there may destroy it
    for (const char* name : made_anew)
        for (const char* found = std::strstr(path, name); found; found = std::strstr(found + 1, name))
            if (found[-1] == '/' && found[std::strlen(name)] == '/') return true;
    const char* hidden = hidden_part(path);
    const char* cache = hidden ? strcasestr(hidden, "cache") : nullptr;
    return (cache && std::strchr(cache, '/')) || is_in_our_folder(path);
}

} // namespace

bool is_made_anew(const char* name) {
    if (std::strcmp(name, ".git") == 0 || (name[0] == '.' && strcasestr(name, "cache"))) return true;
    for (const char* other : made_anew)
        if (std::strcmp(name, other) == 0) return true;
    return false;
}

Keeper& keeper() {
    static Keeper only;
    return only;
}

Keeper::Keeper() {
    const char *in = std::getenv("ZIZO_KEPT_IN"), *limit = std::getenv("ZIZO_KEPT_BYTES");
    if (!in || !*in || !limit || std::strlen(in) > longest_folder) return;
    folder = std::strcpy(folder_, in);
    has_way_back = is_git_with_a_way_back();
    most_bytes_ = std::atoll(limit);
    whom_ = std::getenv("ZIZO_KEPT_FOR");
    is_for_user_ = whom_ && std::strcmp(whom_, "user") == 0;
    int count = 0;
    for (const char* name :
         {"LD_PRELOAD", "ZIZO_KEPT_IN", "ZIZO_KEPT_BYTES", "ZIZO_KEPT_FOR", "ASAN_OPTIONS", "ZIZO_FORBIDDEN"})
        if (const char* value = std::getenv(name)) {
            std::snprintf(variables_[count], longest_path, "%s=%s", name, value);
            if (std::strcmp(name, "ZIZO_FORBIDDEN") == 0) forbidden_ = variables_[count] + 15;
            ++count;
        }
}

bool Keeper::is_wanted() {
    struct statx now {};
    if (!folder || !look_at(folder, now, 0)) return false;
    if (now.stx_ino != folder_number_) {
        folder_number_ = now.stx_ino;
        bytes_left = most_bytes_;
        new_files_left = 2000;
    }
    return true;
}

void Keeper::works_for_user() {
    if (!whom_ || is_for_user_) return;
    is_for_user_ = true;
    std::memcpy(whom_, "user", 4); // in place of "task", for those that it starts
    for (char* variable : variables_)
        if (std::strncmp(variable, "ZIZO_KEPT_FOR=", 14) == 0) std::strcpy(variable + 14, "user");
}

namespace {

bool is_same_letter(char one, char other) {
    return std::tolower((unsigned char)one) == std::tolower((unsigned char)other);
}

// "*" stands for anything, and a pattern without one for any path that holds it.
bool matches(const char* pattern, std::size_t length, const char* path) {
    const bool is_part = !std::memchr(pattern, '*', length);
    const char *end = pattern + length, *star = is_part ? pattern : nullptr, *behind = path;
    const char* at = pattern;
    while (*path) {
        if (at == end && is_part) return true;
        if (at < end && *at == '*') {
            star = ++at;
            behind = path;
        } else if (at < end && is_same_letter(*at, *path)) {
            ++at;
            ++path;
        } else if (star) {
            at = star;
            path = ++behind;
        } else {
            return false;
        }
    }
    while (at < end && *at == '*')
        ++at;
    return at == end;
}

bool is_covered(const char* path) {
    for (const char* pattern = keeper().forbidden(); *pattern;) {
        const std::size_t length = std::strcspn(pattern, "\n");
        if (length > 0 && matches(pattern, length, path)) return true;
        pattern += length + (pattern[length] == '\n' ? 1 : 0);
    }
    return false;
}

} // namespace

bool is_forbidden(int folder, const char* path) {
    if (!keeper().forbidden() || !path) return false;
    const int error = errno;
    char real[longest_path] = "", link[64];
    const int file = int(syscall(SYS_openat, folder, path, O_PATH | O_CLOEXEC, 0));
    if (file >= 0) {
        std::snprintf(link, sizeof link, "/proc/self/fd/%d", file);
        if (readlink(link, real, sizeof real - 1) <= 0) real[0] = 0;
        close_ours(file);
    }
    const bool is_it = is_covered(real) || is_covered(path);
    errno = is_it ? EACCES : error;
    return is_it;
}

File::File(int folder, const char* path, Links links) {
    if (!path || !keeper().is_wanted()) return;
    const int flags = links == Links::stay ? AT_SYMLINK_NOFOLLOW : 0;
    is_there_ = statx(folder, path, flags, STATX_BASIC_STATS, &status_) == 0;
    is_ours_ = (is_there_ || errno == ENOENT) && make_whole(folder, path) && !belongs_to_programs(path_);
    if (is_ours_) leave_new_links();
}

File::File(int descriptor) {
    if (keeper().is_wanted())
        is_there_ = statx(descriptor, "", AT_EMPTY_PATH, STATX_BASIC_STATS, &status_) == 0;
}

void File::is_written() const {
    if (is_there_ && S_ISREG(status_.stx_mode)) note(".done", "-", true);
}

bool File::keep(Loss loss) const {
    if (is_folder() && loss == Loss::of_name) keep_folder();
    const bool is_link = S_ISLNK(status_.stx_mode);
    if (!is_ours_ || !is_there_ || (!S_ISREG(status_.stx_mode) && !is_link) || is_in_trash(path_))
        return false;
    if (loss == Loss::of_content) forget(".done");
    if (size() > largest_by_hand && hidden_part(path_)) return false;
    if (is_new(status_)) return false;
    char kept[longest_note];
    name_note(kept, status_, "");
    const bool is_sure = loss != Loss::suspected && !keeper().is_for_user();
    const char* ending = !is_sure ? ".may" : keeper().has_way_back ? ".git" : ".of";
    if (is_link) {
        char target[longest_path] = "";
        if (readlink(path_, target, sizeof target - 1) > 0) syscall(SYS_symlinkat, target, AT_FDCWD, kept);
        note_as_before(ending);
        return true;
    }
    // What was kept for its name, which it still has, is the same file, and would change with it.
    struct statx copy {};
    if (loss == Loss::of_content && look_at(kept, copy) && copy.stx_ino == status_.stx_ino &&
        copy.stx_dev_major == status_.stx_dev_major && copy.stx_dev_minor == status_.stx_dev_minor)
        syscall(SYS_unlinkat, AT_FDCWD, kept, 0);
    const bool has_room = size() <= keeper().bytes_left;
    // Under another name somebody may go on writing into it.
    const bool is_linked = loss == Loss::of_name && has_room && status_.stx_nlink == 1 &&
                           syscall(SYS_linkat, AT_FDCWD, path_, AT_FDCWD, kept, 0) == 0;
    const bool is_kept = is_linked || (has_room && size() <= largest_copy && copy_to(kept));
    if (is_kept) keeper().bytes_left -= size();
    note_as_before(ending);
    return is_kept;
}

// It is empty by then: what is left to know is that there was one, and for whom.
void File::keep_folder() const {
    struct statx itself {};
    if (!look_at(path_, itself) || !S_ISDIR(itself.stx_mode)) return; // "link/" is the folder behind the link
    if (is_made_anew(std::strrchr(path_, '/') + 1) || is_new(status_) || is_in_trash(path_) ||
        keeper().has_way_back || keeper().is_for_user())
        return;
    char kept[longest_note];
    name_note(kept, status_, "");
    const mode_t mode = (status_.stx_mode & 07777) | S_IRWXU;
    if (syscall(SYS_mkdirat, AT_FDCWD, kept, mode) == 0) syscall(SYS_fchmodat, AT_FDCWD, kept, mode);
    note_as_before(".dir");
}

void File::is_gone() const {
    if (!is_there_ || (!is_folder() && status_.stx_nlink != 1)) return;
    for (const char* ending : {".new", ".more"})
        forget(ending);
    if (!is_folder()) return;
    char name[longest_note], other[longest_note], aside[32];
    for (const char* ending : {"", ".dir", ".was", ".now"}) {
        name_note(name, status_, ending);
        std::snprintf(aside, sizeof aside, "-%x%s", status_.stx_ctime.tv_nsec, ending);
        name_note(other, status_, aside);
        syscall(SYS_renameat, AT_FDCWD, name, AT_FDCWD, other);
    }
}

void File::is_made() {
    if (keeper().has_way_back || keeper().is_for_user()) return;
    if (!look_at(path_, status_)) return;
    if (S_ISREG(status_.stx_mode) && status_.stx_nlink > 1)
        return note(".name", path_, true); // of a file that was there
    note(--keeper().new_files_left > 0 ? ".new" : ".more", path_, true);
}

void File::is_called(const File& place) const {
    if (!is_there_ || !place.is_ours_ || keeper().has_way_back || keeper().is_for_user()) return;
    if (has_new_name()) return note(".name", place.path_, true);
    if (is_new(status_)) return note(".new", place.path_, true);
    note_as_before(".was");
    note(".now", place.path_, true);
}

// `ln -f` gives a file another name under a passing one.
bool File::has_new_name() const {
    char name[longest_note], made[longest_path] = "";
    name_note(name, status_, ".name");
    return readlink(name, made, sizeof made - 1) > 0 && std::strcmp(made, path_) == 0;
}

void File::forget(const char* ending) const {
    char name[longest_note];
    name_note(name, status_, ending);
    syscall(SYS_unlinkat, AT_FDCWD, name, 0);
}

bool File::make_whole(int folder, const char* path) {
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
void File::make_plain() {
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

// The links that the command itself has made go first when all is undone.
void File::leave_new_links() {
    for (char* end = path_ + 1; (end = std::strchr(end, '/')); ++end) {
        struct statx around {};
        *end = 0;
        const bool is_new_link = look_at(path_, around) && S_ISLNK(around.stx_mode) && is_new(around);
        *end = '/';
        if (!is_new_link) continue;
        char name[256];
        char* last = std::strrchr(path_, '/');
        std::snprintf(name, sizeof name, "%s", last + 1);
        *last = 0;
        const int folder = int(syscall(SYS_openat, AT_FDCWD, path_, O_PATH | O_CLOEXEC, 0));
        *last = '/';
        if (folder < 0) return;
        make_whole(folder, name);
        return close_ours(folder);
    }
}

// By the name that it had when the command began: a folder around it may have got another one since.
void File::note_as_before(const char* ending) const {
    char folder[longest_path], before[longest_path], name[longest_note];
    std::strcpy(folder, path_);
    for (char* end = std::strrchr(folder, '/'); end && end > folder; end = std::strrchr(folder, '/')) {
        *end = 0;
        struct statx around {};
        if (!look_at(folder, around) || is_new(around)) continue;
        name_note(name, around, ".was");
        const ssize_t length = readlink(name, before, sizeof before);
        const char* inner = path_ + (end - folder);
        if (length <= 0 || std::size_t(length) + std::strlen(inner) >= sizeof before) continue;
        std::strcpy(before + length, inner);
        return note(ending, before, false);
    }
    note(ending, path_, false);
}

void File::note(const char* ending, const char* path, bool replaces) const {
    char name[longest_note];
    name_note(name, status_, ending);
    if (replaces) forget(ending);
    syscall(SYS_symlinkat, path, AT_FDCWD, name);
}

bool File::copy_to(const char* place) const {
    const int from = int(syscall(SYS_openat, AT_FDCWD, path_, O_RDONLY | O_CLOEXEC, 0));
    const int to = int(syscall(SYS_openat, AT_FDCWD, place, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    auto left = std::int64_t(status_.stx_size);
    while (from >= 0 && to >= 0 && left > 0) {
        const ssize_t copied = sendfile(to, from, nullptr, std::size_t(left));
        if (copied <= 0) break;
        left -= copied;
    }
    if (to >= 0) syscall(SYS_fchmod, to, status_.stx_mode & 0777);
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT},
                              {.tv_sec = status_.stx_mtime.tv_sec, .tv_nsec = status_.stx_mtime.tv_nsec}};
    if (to >= 0) futimens(to, times);
    if (from >= 0) close_ours(from);
    if (to >= 0) close_ours(to);
    return to >= 0 && left == 0;
}

} // namespace keeper

#pragma GCC visibility pop
