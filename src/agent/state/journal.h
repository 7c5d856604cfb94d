// What a call does to files, in the order in which it does it: src/keeper/ appends it for programs and Keeper
// for our own tools, each deed in one write, and Keeper replays it. The library brings nothing along, so
// neither does this file.
#pragma once

#include <sys/stat.h>

#include <compare>
#include <cstdint>
#include <cstdio>

namespace keeper {

constexpr const char* journal_name = "journal";

// What tells a file from all others, also from one that gets its place on the disk when it is gone.
struct Number {
    std::uint64_t device = 0, place = 0;
    std::int64_t born = 0; // in nanoseconds, where the disk tells that

    auto operator<=>(const Number&) const = default;
};

inline Number number_of(const struct statx& file) {
    const std::int64_t born =
        file.stx_mask & STATX_BTIME ? file.stx_btime.tv_sec * 1'000'000'000 + file.stx_btime.tv_nsec : 0;
    return {std::uint64_t(file.stx_dev_major) << 32 | file.stx_dev_minor, file.stx_ino, born};
}

inline std::int64_t written_at(const struct statx& file) { // in nanoseconds
    return file.stx_mtime.tv_sec * 1'000'000'000 + file.stx_mtime.tv_nsec;
}

// Beside the journal stands what a file was, if that could be kept.
using CopyName = char[64];
inline void name_copy(CopyName& name, const Number& of) {
    std::snprintf(name, sizeof name, "%llx-%llx-%llx", (unsigned long long)of.device,
                  (unsigned long long)of.place, (unsigned long long)of.born);
}

struct Deed {
    enum Kind : std::uint8_t {
        writes, // may do so from here on
        has_written,
        removes, // or replaces; it may fail
        renames,
        carries, // to another disk, where a copy of it lies already
        makes,
        names, // gives a file one more name
        sets_mode,
        stays, // where it is, since another has the name that it was to get
    };
    enum For : std::uint8_t {
        the_task,
        git,      // which has mostly committed what it replaces
        the_user, // or one who can't be watched: nobody can tell
    };

    std::uint32_t size = 0; // with two paths behind it, each of which ends with a zero
    Kind kind = writes;
    For whom = the_task;
    std::uint16_t mode = 0; // before it
    Number number;
    std::int64_t written_at = 0;
};

inline Deed deed_on(const struct statx& file, Deed::Kind kind, Deed::For whom, std::size_t length_of_paths) {
    return {.size = std::uint32_t(sizeof(Deed) + length_of_paths),
            .kind = kind,
            .whom = whom,
            .mode = file.stx_mode,
            .number = number_of(file),
            .written_at = written_at(file)};
}

} // namespace keeper
