/*
 * Writes content so that a write cut short by a kill can be completed or cleared up later.
 * create() makes a locked note and the unfinished file it names; append() and settle() fill that
 * file, which then is either given up with moved_away() or copied over an existing target by
 * pour_into(). The destructor removes the paths that are still set. finish_interrupted_writes()
 * takes the notes whose lock is free, completes a pouring if the note has a second path, and
 * clears up.
 */
#include "base/unfinished_file.h"

#include "base/file_steps.h"
#include "base/folder_entries.h"
#include "base/log.h"
#include "base/state_folder.h"
#include "base/text.h"

#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <fcntl.h>
#include <random>

namespace zizo {

namespace {

constexpr mode_t private_mode = 0600;

// A note is a file with the path of the unfinished content and, while that goes into a file in place, the
// path of that one; each ends with a NUL. The old content then lies beside the note. A lock (flock) on the
// note ends with us.
Result<fs::path> folder_of_notes() {
    const auto state = state_folder();
    if (!state) return system_failure(ENOENT);
    fs::path folder = *state / "writing";
    TRY(make_private_folder(folder));
    return folder;
}

fs::path old_content_of(const fs::path& note) { return note.string() + ".before"; }

std::string random_name() {
    std::random_device random;
    return fmt::format("{:08x}{:08x}", random(), random());
}

Descriptor open_new(const fs::path& path, mode_t mode) {
    return Descriptor(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
}

// O_NONBLOCK keeps a named pipe from holding up the open, and the type is asked of the open
// descriptor, so the path can't change in between.
Descriptor open_regular(const fs::path& path, int access) {
    Descriptor file(::open(path.c_str(), access | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    struct stat found;
    const bool is_regular = file && ::fstat(file.get(), &found) == 0 && S_ISREG(found.st_mode);
    return is_regular ? std::move(file) : Descriptor();
}

Result<> settle(int file) { return ::fsync(file) == 0 ? Result<>{} : system_failure(); }

// The whole content, over whatever is there.
Result<> copy_content(int from, int to) {
    std::string piece(1024 * 1024, '\0');
    off_t length = 0;
    // pour_into() may write the same target twice, so writing starts over at 0; pread() leaves the
    // source's own position alone.
    if (::lseek(to, 0, SEEK_SET) != 0) return system_failure();
    while (const auto count = ::pread(from, piece.data(), piece.size(), length)) {
        if (count < 0) return system_failure();
        TRY(write_all(to, std::string_view(piece).substr(0, count)));
        length += count;
    }
    // Last, so that a copy cut short is new at the front and old behind, as is_half_written()
    // expects; it takes off the tail of a longer old content.
    if (::ftruncate(to, length) != 0) return system_failure();
    return settle(to);
}

// So that a full disk refuses before the old content is touched.
Result<> take_room(int file, std::uint64_t size) {
    // KEEP_SIZE leaves the length as it is, so the old content is copied without added zeros. A
    // file system that can't reserve is let through.
    if (size == 0 || ::fallocate(file, FALLOC_FL_KEEP_SIZE, 0, size) == 0 || errno == EOPNOTSUPP) return {};
    return system_failure();
}

// Every byte is still the old one or already the new one, so nobody else has written since.
bool is_half_written(std::string_view found, std::string_view before, std::string_view after) {
    const auto [shorter, longer] = std::minmax({before.size(), after.size()});
    const auto holds = [&](std::string_view content, std::size_t at) {
        return at < content.size() && content[at] == found[at];
    };
    std::size_t at = 0;
    // From "aaaa" to "bb", "bbaa" passes; "bbca" stops at 2, where the c is in neither.
    while (at < found.size() && (holds(before, at) || holds(after, at)))
        ++at;
    return at == found.size() && shorter <= at && at <= longer;
}

Result<> finish_pouring(const fs::path& content, const fs::path& before, const fs::path& target) {
    const std::string after = TRY(read_file(content)), found = TRY(read_file(target));
    // Comes before the old content is read, because pour_into() may have removed that already.
    if (found == after) return {};
    if (!is_half_written(found, TRY(read_file(before)), after))
        return fail("somebody has changed it since; " + content.string() + " has what was being saved");
    const Descriptor from = open_regular(content, O_RDONLY), to = open_regular(target, O_WRONLY);
    if (!from || !to) return system_failure();
    return copy_content(from.get(), to.get());
}

// What the note tells is ours, whoever could have put something else there.
void clear_up(const fs::path& note) {
    const std::string text = read_file(note).value_or("");
    const auto paths = split(text, std::string_view("\0", 1));
    const fs::path content(paths.front());
    // The second path counts once its NUL is written: "a\0b" makes two pieces, "a\0b\0" three.
    if (paths.size() > 2) {
        const fs::path target(paths[1]);
        if (const auto done = finish_pouring(content, old_content_of(note), target); !done)
            return log("files", target.string() + " was only half saved: " + done.error().sentence);
        ::unlink(old_content_of(note).c_str());
    }
    // An empty or torn note yields a name that doesn't match, and then no content is removed.
    if (content.filename().string() == std::string(unfinished_mark) + note.filename().string())
        ::unlink(content.c_str());
    ::unlink(note.c_str());
}

} // namespace

Result<UnfinishedFile> UnfinishedFile::create(const std::optional<fs::path>& folder, mode_t mode) {
    UnfinishedFile made;
    const std::string name = random_name();
    const auto notes = folder_of_notes();
    const fs::path path = (folder ? *folder : TRY(notes)) / (std::string(unfinished_mark) + name);
    // Where it can't be written there is none, and a kill leaves the copy.
    if (notes && (made.note_ = open_new(*notes / name, private_mode))) {
        made.note_path_ = *notes / name;
        ::flock(made.note_.get(), LOCK_EX | LOCK_NB);
        (void)write_all(made.note_.get(), path.string() + '\0');
    }
    // After the note, so that a kill in between leaves a note without a file. path_ is set only on
    // success, or the destructor would remove a file that isn't ours.
    made.file_ = open_new(path, mode);
    if (!made.file_) return system_failure();
    made.path_ = path;
    return made;
}

UnfinishedFile::UnfinishedFile(UnfinishedFile&& other) noexcept
    : path_(std::exchange(other.path_, fs::path())), note_path_(std::exchange(other.note_path_, fs::path())),
      file_(std::move(other.file_)), note_(std::move(other.note_)) {}

UnfinishedFile::~UnfinishedFile() {
    if (!path_.empty()) ::unlink(path_.c_str());
    if (!note_path_.empty()) ::unlink(note_path_.c_str());
}

Result<> UnfinishedFile::append(std::string_view content) { return write_all(file_.get(), content); }

Result<> UnfinishedFile::settle() { return zizo::settle(file_.get()); }

Result<> UnfinishedFile::pour_into(const fs::path& target) {
    const Descriptor from = open_regular(target, O_RDONLY), to = open_regular(target, O_WRONLY);
    if (!from || !to) return system_failure();
    struct stat ours;
    if (::fstat(file_.get(), &ours) != 0) return system_failure();
    TRY(take_room(to.get(), ours.st_size));

    if (note_path_.empty()) return fail("No copy of it could be kept meanwhile");
    const fs::path old_content = old_content_of(note_path_);
    const Descriptor before = open_new(old_content, private_mode);
    Result<> poured = before ? copy_content(from.get(), before.get()) : system_failure();
    if (poured) poured = settle();
    // Only now may the note name the target: both contents are on the disk, and the target's
    // content is untouched until the note is there too.
    if (poured) poured = write_all(note_.get(), target.string() + '\0');
    if (poured) poured = zizo::settle(note_.get());
    if (poured) {
        poured = copy_content(file_.get(), to.get());
        // With neither content whole in the target, the paths are forgotten so that the destructor
        // leaves what finish_interrupted_writes() needs.
        if (!poured && !copy_content(before.get(), to.get())) {
            // The next start tries again.
            note_path_.clear();
            path_.clear();
            return poured;
        }
    }
    ::unlink(old_content.c_str());
    return poured;
}

void finish_interrupted_writes() {
    const auto notes = folder_of_notes();
    if (!notes) return;
    for (const fs::path& note : entries_in(*notes)) {
        // An old content has the extension .before and is no note.
        if (note.has_extension() || note.filename().string().starts_with('.')) continue;
        const Descriptor file = open_regular(note, O_RDWR);
        // The lock is refused while the writer lives; the kernel drops it when that process ends.
        if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) == 0) clear_up(note);
    }
}

} // namespace zizo
