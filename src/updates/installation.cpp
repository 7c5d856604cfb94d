// Two folders change places in one step by renameat2(RENAME_EXCHANGE).
#include "updates/installation.h"

#include "base/descriptor.h"
#include "base/json.h"
#include "base/text.h"
#include "base/zip_archive.h"

#include <fmt/format.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>

namespace zizo {

namespace {

constexpr char description_file[] = "release.json";
// The limit is for one unpacked entry, 1 GiB, not for the whole archive.
constexpr std::uint64_t largest_file = 1024 * 1024 * 1024;

std::unexpected<Failure> cannot_write(const fs::path& folder, std::string_view reason) {
    return fail(fmt::format("Cannot write to {}: {}.", folder.string(), reason));
}

// O_DIRECTORY makes this fail for anything but a folder. The one descriptor serves
// replace_installation twice, for the lock and for the fsync.
Descriptor open_folder(const fs::path& folder) {
    return Descriptor(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// The old folder is deleted in the end, and must take nothing of the user's with it.
Result<> holds_only_the_program(const fs::path& folder) {
    const auto installed = installation_in(folder);
    if (!installed) return fail("This copy was not installed from a release.");
    std::error_code failure;
    for (const auto& entry : fs::directory_iterator(folder, failure)) {
        const std::string name = entry.path().filename();
        // The list leaves release.json itself out, hence the separate test. A subfolder is an
        // entry like any other and is refused unless its name is listed.
        if (name != description_file && std::ranges::count(installed->files, name) == 0)
            return fail(fmt::format("An update replaces all of {}. Move \"{}\" out of it first.",
                                    folder.string(), name));
    }
    // When the folder can't be opened, the iterator starts at its end and the loop runs zero
    // times. Without this test such a folder would pass as holding nothing foreign.
    if (failure) return cannot_write(folder, system_error_text(failure.value()));
    return {};
}

Result<ZipArchive> open_archive(std::string_view bytes) {
    Descriptor memory(::memfd_create("update", MFD_CLOEXEC));
    // A short write counts as a failure too. Unlike write(), pwrite() leaves the file offset at 0
    // for whoever reads the descriptor next.
    if (!memory || ::pwrite(memory.get(), bytes.data(), bytes.size(), 0) != std::ssize(bytes))
        return fail("There is not enough memory to unpack it.");
    auto archive = ZipArchive::open(std::move(memory));
    if (!archive) return fail("Its archive is damaged.");
    return archive;
}

// "folder/name" is the name, and "folder/" an empty one. No other path is part of a release.
Result<std::string> file_name_of(const std::string& entry) {
    // "release/program" gives two steps and so "program"; "program" alone gives one,
    // "release/lib/x" three, and "/program" an empty first step: all three are refused. Nothing
    // can therefore be unpacked outside the target folder or below a subfolder of it.
    const auto steps = split(entry, "/");
    const auto leads_away = [](std::string_view step) { return step == "." || step == ".."; };
    if (steps.size() != 2 || steps[0].empty() || std::ranges::any_of(steps, leads_away))
        return fail(fmt::format("Its archive holds a path that doesn't belong there: {}", entry));
    return std::string(steps[1]);
}

Result<> unpack(const ZipArchive& archive, const fs::path& folder) {
    for (const std::string& entry : archive.names()) {
        const fs::path name = TRY(file_name_of(entry));
        // This is the entry of the folder itself, which unpack_and_exchange has already made.
        if (name.empty()) continue;
        const auto content = archive.read(entry, largest_file);
        if (!content) return fail("Its archive is damaged.");
        // The mode comes first, so that it reaches the disk with the content. Only programs have no ending.
        const fs::path file = folder / name;
        // O_EXCL refuses a second entry with the same name: "a/x" and "b/x" would both become x,
        // and the later one must not replace the earlier.
        const Descriptor made(
            ::open(file.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, name.has_extension() ? 0644 : 0755));
        if (!made) return cannot_write(folder, system_error_text(errno));
        if (const auto written = replace_file(file, *content); !written)
            return cannot_write(folder, written.error().sentence);
    }
    return {};
}

Result<> unpack_and_exchange(const fs::path& folder, const fs::path& beside, std::string_view bytes,
                             const AcceptRelease& accept) {
    const ZipArchive archive = TRY(open_archive(bytes));
    // This also fails when the folder is still there because replace_installation could not clear
    // it away, so a release is never unpacked among leftovers.
    if (::mkdir(beside.c_str(), 0755) != 0)
        return cannot_write(folder.parent_path(), system_error_text(errno));
    TRY(unpack(archive, beside));

    const auto release = installation_in(beside);
    const auto came = [&](const std::string& name) { return is_there(beside / name); };
    // The new release is held to its own list: each file that its release.json names must have
    // arrived.
    if (!release || !std::ranges::all_of(release->files, came))
        return fail("Its archive is no whole release.");
    // The last chance to refuse. Up to here only the folder beside has been touched, so a failure
    // leaves the installed release as it was.
    TRY(accept(beside, *release));

    // Afterwards the new release stands at `folder` and the old one at `beside`. There is no
    // moment at which `folder` is missing, as there would be between two plain renames.
    if (::renameat2(AT_FDCWD, beside.c_str(), AT_FDCWD, folder.c_str(), RENAME_EXCHANGE) != 0)
        return cannot_write(folder.parent_path(), system_error_text(errno));
    return {};
}

} // namespace

// A file that can't be read and one that can't be parsed both end as none; callers can't tell them
// apart.
std::optional<Installation> installation_in(const fs::path& folder) {
    auto installation = read_json<Installation>(read_file(folder / description_file).value_or(""));
    return installation ? std::optional(std::move(*installation)) : std::nullopt;
}

Result<> replace_installation(const fs::path& folder, std::string_view archive, const AcceptRelease& accept) {
    const Descriptor parent = open_folder(folder.parent_path());
    if (!parent) return cannot_write(folder.parent_path(), system_error_text(errno));
    // The lock is on the parent because the folder itself changes places. It doesn't wait, and it
    // lasts as long as `parent` is open, so through the final clean-up.
    if (::flock(parent.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
        return fail("Another update is being installed.");
    TRY(holds_only_the_program(folder));

    // A sibling of the folder, since renameat2 can't work across file systems. For a folder "app"
    // it is ".app.update".
    const fs::path beside = folder.parent_path() / fmt::format(".{}.update", folder.filename().string());
    std::error_code ignored;
    fs::remove_all(beside, ignored); // left by an update that was killed
    const Result<> exchanged = unpack_and_exchange(folder, beside, archive, accept);
    ::fsync(parent.get()); // before the old release goes
    // What is deleted depends on how it went: after an exchange the old release stands here, after
    // a failure whatever was unpacked of the new one. Errors are ignored, as the outcome is
    // already settled.
    fs::remove_all(beside, ignored);
    return exchanged;
}

} // namespace zizo
