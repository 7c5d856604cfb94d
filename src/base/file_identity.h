#pragma once

#include <cstdint>
#include <filesystem>

namespace zizo {

// What tells a file from another, and from itself before a change. Zeros: there is none.
struct FileIdentity {
    std::uint64_t device = 0, number = 0, size = 0;
    std::int64_t written_at = 0, changed_at = 0; // nanoseconds; the second nobody can set

    bool is_there() const { return number != 0; }
    bool operator==(const FileIdentity&) const = default;
};
// Nobody has written it in between. A new name, or other rights, leave its text as it was.
bool has_same_text(const FileIdentity& one, const FileIdentity& other);
enum class LastLink { stays, is_followed };
FileIdentity identity_of(const std::filesystem::path& path, LastLink last_link);

} // namespace zizo
