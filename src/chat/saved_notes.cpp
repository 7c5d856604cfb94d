#include "chat/saved_notes.h"

#include "base/encoding.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::string_view heading = "\n\n## ";

} // namespace

SavedNotes::SavedNotes(const std::optional<fs::path>& app_folder) : file_(app_folder, "saved-notes.json") {}

SavedNotes::SavedNote SavedNotes::note_of(std::string_view text) {
    return {text.size(), base64_encode(sha256(text))};
}

Result<> SavedNotes::add(std::string_view entry) {
    const auto saved =
        file_.change([&](std::vector<SavedNote>& entries) { entries.push_back(note_of(entry)); });
    return saved ? Result<>() : std::unexpected(saved.error());
}

SavedNotes::Told SavedNotes::told_in(std::string_view notes) const {
    const auto entries = file_.get();
    const auto length_of_saved = [&](std::string_view rest) -> std::size_t {
        for (const auto& [bytes, hash] : entries) {
            const bool may_end_there =
                bytes == rest.size() || (bytes < rest.size() && rest.substr(bytes).starts_with(heading));
            if (may_end_there && note_of(rest.substr(0, bytes)).hash == hash) return bytes;
        }
        return 0;
    };
    Told told;
    while (!notes.empty()) {
        const std::size_t saved = notes.starts_with(heading) ? length_of_saved(notes) : 0;
        const std::size_t length = saved > 0 ? saved : std::min(notes.find(heading, 1), notes.size());
        (saved > 0 ? told.saved : told.found).append(notes.substr(0, length));
        notes.remove_prefix(length);
    }
    return told;
}

} // namespace zizo
