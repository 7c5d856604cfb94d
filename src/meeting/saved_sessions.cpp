/*
 * Keeps saved calls as JSON files named by their id, and shows a user his own and those without an
 * owner. An id becomes a path through session_file_path, which checks it and sees to the folder. A
 * write replaces the file and then prunes the oldest ones of its owner; writes and deletions
 * exclude each other by writing_, while reading and listing take no lock. owners_ remembers whose
 * file is whose, so that pruning needn't parse each file again.
 */
#include "meeting/saved_sessions.h"

#include "base/files.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t largest_session = 8 * 1024 * 1024, most_sessions = 300;

// The id becomes a file name, so dots and slashes are refused: "../x" can't lead out of the
// folder.
bool is_session_id(std::string_view id) {
    const auto is_allowed = [](unsigned char letter) {
        return letter < 0x80 && (is_letter_or_digit(letter) || letter == '_' || letter == '-');
    };
    return !id.empty() && id.size() <= 64 && std::ranges::all_of(id, is_allowed);
}

Result<std::vector<fs::path>> session_files(const fs::path& folder) {
    std::error_code error;
    fs::directory_iterator entry(folder, error);
    if (error) return fail(system_error_text(error.value()));
    std::vector<fs::path> files;
    // An error on the way ends the walk, and what was found until then is returned as a success.
    for (; !error && entry != fs::directory_iterator(); entry.increment(error))
        if (entry->path().extension() == ".json") files.push_back(entry->path());
    return files;
}

Result<Json> read_session(const fs::path& file) { return read_json<Json>(TRY(read_file(file))); }

std::string owner_of(const Json& session) { return text_member(session, "user").value_or(""); }

bool is_for(const Json& session, std::string_view user) {
    const std::string owner = owner_of(session);
    return owner.empty() || owner == user;
}

// The preview is the first line of the other side. A session without updated_ms gets 0 here.
Json summary_of(const Json& session) {
    const Json& transcript = list_member(session, "transcript");
    const auto theirs = std::ranges::find_if(
        transcript, [](const Json& line) { return text_member(line, "speaker") == "them"; });
    const std::string said = theirs == transcript.end() ? "" : text_member(*theirs, "text").value_or("");
    const Json *started = member(session, "started_ms"), *updated = member(session, "updated_ms");
    return {{"answers", list_member(session, "cards").size()},
            {"ended", bool_member(session, "ended").value_or(true)},
            {"id", text_member(session, "id").value_or("")},
            {"lines", transcript.size()},
            {"mode", text_member(session, "mode").value_or("")},
            {"preview", first_characters(said, 140)},
            {"started_ms", started ? *started : Json()},
            {"title", text_member(session, "title").value_or("")},
            {"updated_ms", updated ? *updated : Json(0)}};
}

} // namespace

Result<> SavedSessions::write_session_file(const std::string& id, const Json& session) {
    const fs::path file = TRY(session_file_path(id));
    const std::string text = write_json(session);
    // Before anything is written, so the file of an earlier save stays as it was.
    if (text.size() > largest_session) return fail("This session is too large to save.");
    const std::lock_guard held(writing_);
    if (const auto written = replace_file(file, text, Access::only_the_owner); !written)
        return fail("Failed to save the session: " + written.error().sentence);
    prune(file.parent_path(), owners_[file] = owner_of(session));
    return {};
}

// The caller holds writing_, which guards owners_ as well. With up to 300 files in all, no file
// has to be read.
void SavedSessions::prune(const fs::path& folder, const std::string& user) {
    const auto files = session_files(folder);
    if (!files || files->size() <= most_sessions) return;
    std::error_code ignored;
    std::vector<std::pair<fs::file_time_type, fs::path>> by_age;
    for (const fs::path& file : *files) {
        auto owner = owners_.find(file);
        // An unreadable file counts as one without an owner. An entry may outlive its file, but
        // look-ups start from the files that are there, and a new write sets it anew.
        if (owner == owners_.end())
            owner = owners_.emplace(file, owner_of(read_session(file).value_or(Json()))).first;
        if (owner->second == user) by_age.emplace_back(fs::last_write_time(file, ignored), file);
    }
    if (by_age.size() <= most_sessions) return;
    std::ranges::sort(by_age);
    // Sorted from the oldest, so what remains is the surplus to remove: of 303 files of this user
    // the first 3.
    by_age.resize(by_age.size() - most_sessions);
    for (const auto& [written, file] : by_age)
        fs::remove(file, ignored);
}

Result<Json> SavedSessions::read_session_file(std::string_view user, const std::string& id) const {
    auto session = read_session(TRY(session_file_path(id)));
    // The same answer for a missing, a broken and somebody else's session, so the caller can't
    // tell that another user has one by this id.
    if (!session || !is_for(*session, user)) return fail("That session could not be found.");
    return session;
}

Result<> SavedSessions::session_delete_file(std::string_view user, const std::string& id) {
    const fs::path file = TRY(session_file_path(id));
    const std::lock_guard held(writing_);
    // Somebody else's file stays, and the caller is told success, as for a file that isn't there.
    // One that can't be read is removed.
    if (const auto session = read_session(file); session && !is_for(*session, user)) return {};
    std::error_code error;
    fs::remove(file, error);
    if (error) return fail("Failed to delete the session: " + system_error_text(error.value()));
    return {};
}

Result<Json> SavedSessions::session_list(std::string_view user) const {
    const fs::path folder = TRY(sessions_dir());
    const auto files = TRY(session_files(folder));
    std::vector<Json> summaries;
    for (const fs::path& file : files)
        if (const auto session = read_session(file); session && is_for(*session, user))
            summaries.push_back(summary_of(*session));
    std::ranges::stable_sort(summaries, std::greater(), [](const Json& summary) {
        return integer_member(summary, "updated_ms").value_or(0);
    });
    return Json(std::move(summaries));
}

Result<fs::path> SavedSessions::sessions_dir() const {
    if (!data_folder_) return fail("No config directory available");
    fs::path folder = *data_folder_ / "sessions";
    std::error_code ignored;
    if (fs::is_directory(folder, ignored)) return folder; // the user may have linked it elsewhere
    if (const auto made = make_private_folder(folder); !made)
        return fail("Cannot create the sessions folder: " + made.error().sentence);
    return folder;
}

Result<fs::path> SavedSessions::session_file_path(const std::string& id) const {
    // Checked first, so a wrong id doesn't create the folder.
    if (!is_session_id(id)) return fail("Invalid session id.");
    return TRY(sessions_dir()) / (id + ".json");
}

} // namespace zizo
