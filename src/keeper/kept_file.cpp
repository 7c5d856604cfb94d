#include "kept_file.h"

#include "agent/state/made_anew.h"

#include <sys/statfs.h>
#include <sys/uio.h>
#include <sys/xattr.h>

#include <csignal>
#include <fnmatch.h>

#pragma GCC visibility push(hidden)

namespace keeper {

namespace {

constexpr std::int64_t small = 64 * 1024;
constexpr const char* needs_no_copy = "new"; // where a link leads to that stands for one

// When this thread has written the last file that it has made. That goes with its next deed, or at the end of
// the program: an archive has thousands, and each would cost the journal opened once more.
struct LastFile {
    Deed deed;
    char no_paths[2];
};
__attribute__((tls_model("initial-exec"))) thread_local LastFile last_file{};

// What a program wanted to rename, though the new name is on another disk. Several threads may be at that.
struct Move {
    char from[longest_path], to[longest_path];
    bool is_taken; // by a folder, which keeps what it holds
} moves[8];
unsigned moves_begun = 0;

// That of the file itself, or of a folder around it.
const Move* last_move_of(const char* path) {
    for (unsigned i = 1; i <= std::size(moves); ++i) {
        const Move& move = moves[(moves_begun - i) % std::size(moves)];
        const std::size_t length = std::strlen(move.from);
        if (length > 0 && std::strncmp(path, move.from, length) == 0 &&
            (!path[length] || path[length] == '/'))
            return &move;
    }
    return nullptr;
}

bool is_git() { return std::strcmp(program_invocation_short_name, "git") == 0; }

bool is_browser() { // with its crash handler
    const std::string_view name = program_invocation_short_name;
    return name.starts_with("firefox") || name.starts_with("chrom");
}

// It finds its own way back. Not so where it is told to throw work away.
bool is_git_with_a_way_back(char* const* words) {
    if (!is_git()) return false;
    bool checks_out = false;
    for (; *words; ++words) {
        for (const char* verb : {"clean", "reset", "restore", "mv", "rm"})
            if (std::strcmp(*words, verb) == 0) return false;
        if (std::strcmp(*words, "checkout") == 0) checks_out = true;
        for (const char* sign : {"--", "-f", "--force", "."})
            if (checks_out && std::strcmp(*words, sign) == 0) return false;
    }
    return true;
}

// The last but one of its folders is our own, where the user has nothing.
bool is_in_our_folder(const char* path) {
    const char* folder = keeper().folder;
    const char* end = folder + std::strlen(folder);
    for (int names = 0; end > folder && names < 2;)
        if (*--end == '/') ++names;
    return end > folder && std::strncmp(path, folder, std::size_t(end - folder) + 1) == 0;
}

bool goes_on_as_name(char letter) {
    return std::isalnum((unsigned char)letter) || std::strchr("._-", letter);
}

bool holds_name(const char* text, const char* name) {
    const std::size_t length = std::strlen(name);
    for (const char* at = text; (at = std::strstr(at, name)); ++at) {
        const char next = at[length];
        if ((at == text || !goes_on_as_name(at[-1])) && next != '/' && (!next || !goes_on_as_name(next)))
            return true;
    }
    return false;
}

// Whatever else lies there, the program was told about this one, be it within a line of code.
bool is_named(const char* path) {
    const char* name = std::strrchr(path, '/') + 1;
    for (char* const* word = keeper().words; word && *word && *++word;)
        if (holds_name(*word, name)) return true;
    return keeper().line && holds_name(keeper().line, name);
}

bool belongs_to_programs(const char* path) {
    for (const char* of_the_system : {"/proc/", "/sys/"}) // what lies there is no file
        if (std::strncmp(path, of_the_system, std::strlen(of_the_system)) == 0) return true;
    if (is_in_our_folder(path)) return true;
    if (std::strstr(path, "/.git/")) return is_git(); // whoever else writes there may destroy it
    const std::string_view folder(path, std::size_t(std::strrchr(path, '/') - path));
    if (zizo::is_made_by_tools(folder) || (is_browser() && zizo::holds_name(folder, zizo::browsers)))
        return !is_named(path);
    for (const char* hidden = std::strstr(path, "/."); hidden; hidden = std::strstr(hidden + 1, "/."))
        if (const char* cache = strcasestr(hidden, "cache"); cache && std::strchr(cache, '/'))
            return !is_named(path);
    return false;
}

bool takes_mark_away(const char* place) {
    char target[8] = "";
    const bool is_marked =
        readlink(place, target, sizeof target - 1) > 0 && std::strcmp(target, needs_no_copy) == 0;
    if (is_marked) unlink_ours(place);
    return is_marked;
}

// Of the disk, on which what a link keeps goes on taking the room that it had.
bool has_free_tenth(std::int64_t besides = 0) {
    struct statfs disk{};
    return statfs(keeper().folder, &disk) == 0 &&
           (std::int64_t(disk.f_bavail) - std::int64_t(disk.f_blocks / 10)) * disk.f_bsize >= besides;
}

} // namespace

Keeper& keeper() {
    static Keeper only;
    return only;
}

Keeper::Keeper() {
    const char *in = std::getenv("ZIZO_KEPT_IN"), *limit = std::getenv("ZIZO_KEPT_BYTES");
    if (!in || !*in || !limit || std::strlen(in) > longest_folder) return;
    folder = std::strcpy(folder_, in);
    std::snprintf(journal_, sizeof journal_, "%s/%s", in, journal_name);
    most_bytes_ = std::atoll(limit);
    whom_ = std::getenv("ZIZO_KEPT_FOR");
    line = std::getenv("ZIZO_LINE");
    if (whom_ && std::strcmp(whom_, "user") == 0) works_for = Deed::the_user;
    int count = 0;
    for (const char* name :
         {"LD_PRELOAD", "ZIZO_KEPT_IN", "ZIZO_KEPT_BYTES", "ZIZO_KEPT_FOR", "ASAN_OPTIONS", "ZIZO_FORBIDDEN"})
        if (const char* value = std::getenv(name)) {
            std::snprintf(variables[count], longest_path, "%s=%s", name, value);
            if (std::strcmp(name, "ZIZO_FORBIDDEN") == 0) forbidden = variables[count] + 15;
            ++count;
        }
}

void Keeper::begins(char* const* its_words) {
    words = its_words;
    if (works_for == Deed::the_task && is_git_with_a_way_back(words)) works_for = Deed::git;
}

int Keeper::open_journal() const { return open_ours(AT_FDCWD, journal_, O_WRONLY | O_APPEND); }

std::int64_t& Keeper::room() {
    struct statx status{};
    if (statx(AT_FDCWD, journal_, 0, STATX_INO, &status) == 0 && status.stx_ino != journal_number_) {
        journal_number_ = status.stx_ino;
        bytes_left_ = most_bytes_;
    }
    return bytes_left_;
}

void Keeper::works_for_user() {
    if (!whom_ || works_for == Deed::the_user) return;
    works_for = Deed::the_user;
    std::memcpy(whom_, "user", 4); // in place of "task", for those that it starts
    for (char* variable : variables)
        if (std::strncmp(variable, "ZIZO_KEPT_FOR=", 14) == 0) std::strcpy(variable + 14, "user");
}

namespace {

// In a rule only "*" is a wildcard, and one without it is about any path that holds it.
bool is_covered(const char* path) {
    for (const char* rule = keeper().forbidden; *rule;) {
        const std::size_t length = std::strcspn(rule, "\n");
        const char* around = std::memchr(rule, '*', length) ? "" : "*";
        char pattern[2 * longest_path + 3], *end = stpcpy(pattern, around);
        for (std::size_t i = 0; i < length; ++i) {
            if (std::strchr("?[\\", rule[i])) *end++ = '\\';
            *end++ = rule[i];
        }
        stpcpy(end, around);
        if (length > 0 && fnmatch(pattern, path, FNM_CASEFOLD) == 0) return true;
        rule += length + (rule[length] == '\n' ? 1 : 0);
    }
    return false;
}

} // namespace

bool is_forbidden(int folder, const char* path) {
    if (!keeper().forbidden || !path) return false;
    const bool is_it = is_covered(File(folder, path, File::Links::are_followed).path()) || is_covered(path);
    if (is_it) errno = EACCES;
    return is_it;
}

File::File(int folder, const char* path, Links links) : File() {
    if (!path || (!keeper().folder && !keeper().forbidden)) return;
    const SameError same;
    const int file = open_ours(folder, path, links == Links::stay ? O_PATH | O_NOFOLLOW : O_PATH);
    is_missing_ = file < 0 && errno == ENOENT;
    if (file < 0) return;
    if (look_at(file)) find_path(file);
    close_ours(file);
}

File::File(int descriptor) : File() {
    const SameError same;
    if (keeper().folder && look_at(descriptor)) find_path(descriptor);
}

bool File::look_at(int file) {
    return statx(file, "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &status_) == 0;
}

void File::find_path(int file) {
    char link[32];
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", file);
    const ssize_t length = readlink(link, path_, sizeof path_);
    path_[length > 0 && length < ssize_t(sizeof path_) && path_[0] == '/' ? length : 0] = 0;
}

bool File::is_ours() const {
    const bool is_file = S_ISREG(status_.stx_mode) || S_ISDIR(status_.stx_mode) || S_ISLNK(status_.stx_mode);
    return keeper().folder && path_[0] && is_file && !belongs_to_programs(path_);
}

bool File::note(Deed::Kind kind, Deed::For whom) const {
    const bool may_lose = kind == Deed::writes || kind == Deed::removes;
    if ((whom == Deed::the_user && !may_lose) || !is_ours() || (may_lose && zizo::is_in_trash(path_)) ||
        (kind == Deed::removes && is_folder() && zizo::is_made_anew(std::strrchr(path_, '/') + 1)))
        return false;
    const SameError same;
    const bool is_kept = may_lose && keep(kind);
    return (is_kept || whom != Deed::the_user) && append(kind, whom, "");
}

void File::note(Deed::Kind kind, const File& origin) const {
    if (kind == Deed::carries) // what gets that name later is another file
        for (Move& move : moves)
            if (std::strcmp(move.from, origin.path_) == 0) move.from[0] = 0;
    if (keeper().works_for == Deed::the_user || (!is_ours() && !origin.is_ours())) return;
    const SameError same;
    append(kind, keeper().works_for, origin.path_);
}

void File::note_end_of_writing(int descriptor, bool is_new) {
    const SameError same;
    File file;
    if (keeper().works_for == Deed::the_user || !file.look_at(descriptor)) return;
    tell_of_last_file();
    last_file.deed = deed_on(file.status_, Deed::has_written, keeper().works_for, sizeof last_file.no_paths);
    if (!is_new || keeper().goes_on()) tell_of_last_file();
    if (is_new && keeper().works_for == Deed::the_task && (file.size() > small || keeper().goes_on()))
        file.need_no_copy();
}

void File::tell_of_last_file() {
    const int journal = last_file.deed.size > 0 ? keeper().open_journal() : -1;
    if (journal < 0) return;
    (void)!write(journal, &last_file, last_file.deed.size);
    last_file.deed.size = 0;
    close_ours(journal);
}

bool File::append(Deed::Kind kind, Deed::For whom, const char* origin) const {
    const int journal = keeper().open_journal();
    if (journal < 0) return false;
    const std::size_t length = std::strlen(path_) + 1, more = std::strlen(origin) + 1;
    Deed deed = deed_on(status_, kind, whom, length + more);
    const iovec parts[] = {{&last_file, last_file.deed.size},
                           {&deed, sizeof deed},
                           {const_cast<char*>(path_), length},
                           {const_cast<char*>(origin), more}};
    (void)!writev(journal, parts, 4);
    last_file.deed.size = 0;
    close_ours(journal);
    return true;
}

void File::name_place(Place& place) const {
    CopyName name;
    name_copy(name, number_of(status_));
    std::snprintf(place, sizeof place, "%s/%s", keeper().folder, name);
}

// What the command has made is no loss, however often its programs write it anew.
void File::need_no_copy() const {
    Place place;
    name_place(place);
    syscall(SYS_symlinkat, needs_no_copy, AT_FDCWD, place);
}

void File::is_to_move(int folder, const char* path, bool is_taken) const {
    if (!keeper().folder || !is_found() || keeper().works_for != Deed::the_task) return;
    const SameError same;
    int length = int(std::strlen(path));
    while (length > 1 && path[length - 1] == '/')
        --length;
    const auto* slash = static_cast<const char*>(memrchr(path, '/', std::size_t(length)));
    const int name = slash ? int(slash - path) + 1 : 0;
    Move& move = moves[moves_begun++ % std::size(moves)];
    move.from[0] = 0;
    move.is_taken = is_taken;
    std::snprintf(move.to, sizeof move.to, "%.*s.", name, path);
    const File into(folder, move.to, Links::are_followed);
    const int needed =
        std::snprintf(move.to, sizeof move.to, "%s/%.*s", into.path_, length - name, path + name);
    if (needed < longest_path) std::strcpy(move.from, path_);
}

File File::copy_on_another_disk() const {
    const Move* move = is_found() ? last_move_of(path_) : nullptr;
    char path[longest_path];
    if (!move || (move->is_taken && is_folder()) ||
        std::snprintf(path, sizeof path, "%s%s", move->to, path_ + std::strlen(move->from)) >= longest_path)
        return File();
    const SameError same;
    File copy(AT_FDCWD, path, Links::stay);
    const bool is_whole = copy.is_found() &&
                          (copy.status_.stx_mode & S_IFMT) == (status_.stx_mode & S_IFMT) &&
                          (is_folder() || copy.size() == size());
    return is_whole ? copy : File();
}

// Under its number there may be kept already what it was written over, and only one fits there.
void File::is_only_copy_of(const File& deleted) const {
    const SameError same;
    Place place;
    name_place(place);
    if (!takes_mark_away(place) && access(place, F_OK) == 0) deleted.note(Deed::writes);
}

bool File::keep(Deed::Kind kind) const {
    if (is_folder()) return false;
    std::int64_t& left = keeper().room();
    const bool can_be_copied = size() <= left;
    if (!can_be_copied && (kind != Deed::removes || !has_free_tenth())) return false;
    Place place;
    name_place(place);
    if (S_ISLNK(status_.stx_mode)) {
        char target[longest_path] = "";
        return readlink(path_, target, sizeof target - 1) > 0 &&
               syscall(SYS_symlinkat, target, AT_FDCWD, place) == 0;
    }
    // Its number may come back for a file of the user's.
    if (kind == Deed::removes && takes_mark_away(place)) return false;
    // Under another name somebody may go on writing into it, as may whoever has just made it.
    const bool can_be_linked = kind == Deed::removes && status_.stx_nlink == 1 && size() > 0;
    const bool is_kept = (can_be_linked && syscall(SYS_linkat, AT_FDCWD, path_, AT_FDCWD, place, 0) == 0) ||
                         (can_be_copied && copy_to(place));
    if (is_kept && can_be_copied) left -= size();
    return is_kept;
}

bool File::steps_aside() const {
    const SameError same;
    if (keeper().works_for == Deed::the_user || !is_ours() || zizo::is_in_trash(path_) ||
        size() <= keeper().room() || status_.stx_nlink != 1 ||
        listxattr(path_, nullptr, 0) > 0 || // an access list, or other things that an empty one lacks
        !has_free_tenth(std::int64_t(status_.stx_blocks) * 512))
        return false;
    // A lease: only its owner gets one, and only while nobody writes there, who would go on with the old one.
    // Whoever opens it meanwhile has a signal sent here, which programs ignore.
    const int old = access(path_, W_OK) == 0 ? open_ours(AT_FDCWD, path_, O_RDONLY) : -1;
    const bool is_free = old >= 0 && syscall(SYS_fcntl, old, F_SETSIG, SIGURG) == 0 &&
                         syscall(SYS_fcntl, old, F_SETLEASE, F_RDLCK) == 0;
    if (is_free) syscall(SYS_fcntl, old, F_SETLEASE, F_UNLCK);
    if (old >= 0) close_ours(old);
    char empty[longest_path];
    Place place;
    name_place(place);
    if (!is_free || std::snprintf(empty, sizeof empty, "%s.%d~", path_, getpid()) >= int(sizeof empty) ||
        syscall(SYS_linkat, AT_FDCWD, path_, AT_FDCWD, place, 0) != 0)
        return false;
    const int anew = open_ours(AT_FDCWD, empty, O_WRONLY | O_CREAT | O_EXCL, 0600);
    const bool is_replaced = anew >= 0 && syscall(SYS_fchown, anew, status_.stx_uid, status_.stx_gid) == 0 &&
                             syscall(SYS_fchmod, anew, status_.stx_mode & 07777) == 0 &&
                             append(Deed::removes, keeper().works_for, "") && // it may fail
                             syscall(SYS_renameat2, AT_FDCWD, empty, AT_FDCWD, path_, 0) == 0;
    if (anew >= 0) close_ours(anew);
    if (!is_replaced) {
        if (anew >= 0) unlink_ours(empty);
        unlink_ours(place);
    }
    return is_replaced;
}

void File::comes_back() const {
    const SameError same;
    Place place;
    name_place(place);
    syscall(SYS_renameat2, AT_FDCWD, place, AT_FDCWD, path_, 0);
}

bool File::copy_to(const char* place) const {
    constexpr int anew = O_WRONLY | O_CREAT | O_EXCL;
    int to = open_ours(AT_FDCWD, place, anew, 0600);
    // What was kept for its name, which it still has, is the same file, and would change with it.
    struct statx copy{};
    if (to < 0 && errno == EEXIST && statx(AT_FDCWD, place, AT_SYMLINK_NOFOLLOW, STATX_INO, &copy) == 0 &&
        copy.stx_ino == status_.stx_ino) {
        unlink_ours(place);
        to = open_ours(AT_FDCWD, place, anew, 0600);
    }
    if (to < 0) return false;
    const int from = open_ours(AT_FDCWD, path_, O_RDONLY);
    std::int64_t left = size();
    while (from >= 0 && left > 0) {
        const ssize_t copied = sendfile(to, from, nullptr, std::size_t(left));
        if (copied <= 0) break;
        left -= copied;
    }
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT},
                              {.tv_sec = status_.stx_mtime.tv_sec, .tv_nsec = status_.stx_mtime.tv_nsec}};
    syscall(SYS_fchmod, to, status_.stx_mode & 0777);
    syscall(SYS_utimensat, to, nullptr, times, 0);
    if (from >= 0) close_ours(from);
    close_ours(to);
    if (left > 0) unlink_ours(place);
    return left == 0;
}

} // namespace keeper

#pragma GCC visibility pop
