#pragma once

#include "base/files.h"
#include "base/record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Which notes of projects this program has saved. A project may come from a stranger together with a file of
// notes that looks the same, and his are none of the user's. From any thread.
class SavedNotes {
public:
    explicit SavedNotes(const std::optional<fs::path>& app_folder);

    Result<> add(std::string_view entry); // as it stands in the project's file

    struct Told {
        std::string saved, found; // by the user, and what else there is
    };
    Told told_in(std::string_view notes) const;

private:
    struct SavedNote {
        std::uint64_t bytes = 0;
        std::string hash;

        FIELDS(SavedNote, bytes, hash)
    };
    static SavedNote note_of(std::string_view text);

    StateFile<std::vector<SavedNote>> file_;
};

} // namespace zizo
