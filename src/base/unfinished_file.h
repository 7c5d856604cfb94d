#pragma once

#include "base/descriptor.h"
#include "base/files.h"

#include <sys/types.h>

namespace zizo {

// Content on its way into a file. It lies under a name of its own until it is whole, and a note in our state
// folder says so for as long: what a killed program leaves, finish_interrupted_writes() knows by that.
class UnfinishedFile {
public:
    // In the folder, or where the notes are.
    static Result<UnfinishedFile> create(const std::optional<fs::path>& folder, mode_t mode);
    UnfinishedFile(UnfinishedFile&& other) noexcept;
    UnfinishedFile& operator=(UnfinishedFile&&) = delete;
    ~UnfinishedFile();

    Result<> append(std::string_view content);
    Result<> settle(); // on the disk, so that a power cut doesn't take it away

    // Into a file that must stay the one it is. Others may see half of it for a moment; a kill, a full disk
    // or a power cut leave the old content or the new one in the end.
    Result<> pour_into(const fs::path& target);

    const fs::path& path() const { return path_; }
    int descriptor() const { return file_.get(); }
    void moved_away() { path_.clear(); }

private:
    UnfinishedFile() = default;

    fs::path path_, note_path_;
    Descriptor file_, note_;
};

// Of programs that were killed while they wrote: takes away what they left beside the files, and brings the
// new content into a file that has half of it.
void finish_interrupted_writes();

} // namespace zizo
