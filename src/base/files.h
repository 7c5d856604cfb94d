#pragma once

#include "base/result.h"

#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

// A failure's sentence here is the system's reason alone ("Permission denied"): the caller says what he was
// about to do.
namespace zizo {

namespace fs = std::filesystem;

bool is_there(const fs::path& path); // with links followed; false when it cannot be told

// The whole file, or its first `most_bytes`. Regular files only: a pipe or a device would never end.
Result<std::string> read_file(const fs::path& path, std::uint64_t most_bytes = UINT64_MAX);

enum class Access { as_it_was, only_the_owner }; // only_the_owner: new folders 0700, the file 0600
// The disk takes a while to make a file safe from power cuts; from crashes of programs it is safe at once.
enum class SafeFrom { power_cuts, crashes };

// The file has its old content or the new one, never half of it, whatever happens. All else of it stays:
// owner, mode, access list, other names. Follows links; creates missing folders.
Result<> replace_file(const fs::path& path, std::string_view content, Access access = Access::as_it_was,
                      SafeFrom safe_from = SafeFrom::power_cuts);

// The same into the very file that is there: who watches it, or has it mounted, sees this change and the
// next. He may also see half of it for a moment, so a shell script, in which a shell reads on while it runs,
// is replaced; and so is what can't be written into.
Result<> write_into_file(const fs::path& path, std::string_view content);

// The same for content that comes piece by piece. The old one stays until finish(), or for good without it.
class FileReplacement {
public:
    static Result<FileReplacement> begin(const fs::path& path, Access access = Access::as_it_was);
    FileReplacement(FileReplacement&&) noexcept;
    FileReplacement& operator=(FileReplacement&&) noexcept;
    ~FileReplacement();

    Result<> append(std::string_view content);
    Result<> finish(SafeFrom safe_from = SafeFrom::power_cuts);

private:
    struct State;
    explicit FileReplacement(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

// All of the content comes to the end of the file, or none of it. Creates a missing file and missing folders.
Result<> append_to_file(const fs::path& path, std::string_view content);

// Fail, and change nothing, when the new name is taken. The first two create missing folders.
Result<> create_file(const fs::path& path, std::string_view content = {});
Result<> create_folder(const fs::path& path);
Result<> rename_without_replacing(const fs::path& from, const fs::path& to);

Result<> make_private_folder(const fs::path& path); // 0700, ours, no link; with missing parents
// In the folder and below it: what a program that was killed while it wrote left beside the file. What is
// younger than an hour may still become one.
void remove_unfinished_files(const fs::path& folder);
std::string system_error_text(int error_number); // "Permission denied", in English whatever the locale
std::unexpected<Failure> system_failure(int error_number = errno);

// A state file: one JSON record (or a vector of them), replaced whole, under one lock that covers load,
// change and save. A file that cannot be read as the record counts as absent, and is put aside
// (name.unreadable-<time>) before it is first replaced.
template<class Record>
class StateFile {
public:
    // Without a path or folder: memory only, saving fails.
    explicit StateFile(fs::path path, SafeFrom safe_from = SafeFrom::power_cuts);
    StateFile(const std::optional<fs::path>& folder, std::string_view name,
              SafeFrom safe_from = SafeFrom::power_cuts)
        : StateFile(folder ? *folder / name : fs::path(), safe_from) {}

    Record get() const; // the file is read once
    // The new record, or why it could not be saved; then the old one stands.
    Result<Record> change(const std::function<void(Record&)>& edit);
    const fs::path& path() const { return path_; }
    // After a get(): the file holds something else, and the record is as if there were none.
    bool was_unreadable() const;

private:
    const Record& loaded() const;
    Result<Record> read() const;
    Result<> save(const Record& record);

    mutable std::mutex lock_;
    mutable std::optional<Record> record_;
    mutable bool found_unreadable_ = false;
    fs::path path_;
    SafeFrom safe_from_;
};

} // namespace zizo

#include "base/state_file.inl"
