#include "agent/state/paths.h"

#include "agent/state/own_scratch_dir.h"
#include "base/encoding.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/text.h"
#include "platform/folders.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <optional>
#include <string>

namespace zizo {

namespace {

thread_local std::string own_scratch_dir;

fs::path all_scratch_dirs() {
    static constexpr std::string_view name = "vedid-av-agent-scratch";
    if (const auto folder = private_temporary_folder(name)) return *folder;
    // Somebody else holds the names there, and would read along.
    return app_data_dir().value_or(temporary_folder()) / name;
}

constexpr int most_replacements = 8; // a variable may name itself

std::optional<fs::path> known_folder_for_word(std::string_view word) {
    static constexpr std::pair<std::string_view, UserFolder> words[] = {
        {"~", UserFolder::home},
        {"home", UserFolder::home},
        {"$home", UserFolder::home},
        {"documents", UserFolder::documents},
        {"my documents", UserFolder::documents},
        {"downloads", UserFolder::downloads},
        {"desktop", UserFolder::desktop},
        {"pictures", UserFolder::pictures},
        {"music", UserFolder::music},
        {"videos", UserFolder::videos},
    };
    for (const auto& [name, folder] : words)
        if (equal_ignoring_ascii_case(word, name)) return user_folder(folder);
    return std::nullopt;
}

// On a translated desktop it has a name of its own.
std::optional<fs::path> known_folder_called(const fs::path& name) {
    for (const UserFolder folder : {UserFolder::documents, UserFolder::downloads, UserFolder::desktop,
                                    UserFolder::pictures, UserFolder::music, UserFolder::videos}) {
        const auto real = user_folder(folder);
        if (real && real != user_folder(UserFolder::home) && real->filename() == name) return real;
    }
    return std::nullopt;
}

// As a listing shows it: a name may end in a quote or a blank, or hold what looks like a variable.
std::optional<fs::path> path_that_exists(std::string_view written) {
    if (written.contains('\0')) return std::nullopt;
    fs::path path = written;
    if (written.starts_with("~/"))
        if (const auto home = user_folder(UserFolder::home)) path = *home / written.substr(2);
    return path.is_absolute() && name_is_taken(path) ? std::optional(path) : std::nullopt;
}

std::string without_quotes(std::string_view written) {
    // A path ends at its first NUL for the system, so it does for whoever checks it before.
    std::string_view text = trim(written.substr(0, written.find('\0')));
    while (text.starts_with('"'))
        text.remove_prefix(1);
    while (text.ends_with('"'))
        text.remove_suffix(1);
    if (text.size() > 1 && text.starts_with('\'') && text.ends_with('\''))
        text = text.substr(1, text.size() - 2);
    return replace_all(std::string(text), "\\ ", " "); // as a shell wants it
}

std::optional<std::string> variable(const std::string& name) {
    if (const char* value = std::getenv(name.c_str())) return value;
    // Models know these from another system.
    if (equal_ignoring_ascii_case(name, "USERPROFILE")) return user_folder(UserFolder::home);
    if (equal_ignoring_ascii_case(name, "TEMP") || equal_ignoring_ascii_case(name, "TMP"))
        return temporary_folder();
    return std::nullopt;
}

// %NAME%
bool replace_percent_variable(std::string& text) {
    const std::size_t begin = text.find('%');
    if (begin == std::string::npos) return false;
    const std::size_t end = text.find('%', begin + 1);
    if (end == std::string::npos || end == begin + 1) return false;
    const auto value = variable(text.substr(begin + 1, end - begin - 1));
    if (!value || !is_valid_utf8(*value)) return false;
    text.replace(begin, end + 1 - begin, *value);
    return true;
}

// $env:NAME
bool replace_shell_variable(std::string& text) {
    static constexpr std::string_view mark = "$env:";
    const std::size_t begin = lower_case_ascii(text).find(mark);
    if (begin == std::string::npos) return false;
    std::size_t end = begin + mark.size();
    while (end < text.size() && (std::isalnum(static_cast<unsigned char>(text[end])) || text[end] == '_'))
        ++end;
    const auto value = variable(text.substr(begin + mark.size(), end - begin - mark.size()));
    if (!value || value->empty()) return false;
    text.replace(begin, end - begin, *value);
    return true;
}

void replace_variables(std::string& text) {
    for (int left = most_replacements; left > 0 && replace_percent_variable(text); --left) {
    }
    for (int left = most_replacements; left > 0 && replace_shell_variable(text); --left) {
    }
    static constexpr std::string_view home_variable = "$HOME";
    if (!text.starts_with(home_variable)) return;
    if (const auto home = user_folder(UserFolder::home))
        text.replace(0, home_variable.size(), home->string());
}

// "file:/a", "file:///a" and "file://localhost/a"
fs::path file_of_address(const std::string& address) {
    const std::size_t rest = std::string_view("file:").size();
    const std::size_t path = address.find('/', address.substr(rest, 2) == "//" ? rest + 2 : rest);
    return path == std::string::npos ? fs::path() : fs::path(address.substr(path));
}

// The part of a path behind its first components.
fs::path rest_after(const fs::path& path, std::ptrdiff_t components) {
    fs::path rest;
    for (auto component = std::next(path.begin(), components); component != path.end(); ++component)
        if (!component->empty()) rest /= *component;
    return rest;
}

// "/home/ann/Documents/x.docx", when Ann's documents lie elsewhere or under a translated name.
std::optional<fs::path> in_moved_folder(const fs::path& path) {
    const auto home = user_folder(UserFolder::home);
    if (!home) return std::nullopt;
    const auto [home_end, word] = std::ranges::mismatch(*home, path);
    if (home_end != home->end() || word == path.end()) return std::nullopt;
    const auto real = known_folder_for_word(word->string());
    if (!real || *real == *home / *word || is_there(*home / *word)) return std::nullopt;
    return *real / rest_after(path, std::distance(path.begin(), word) + 1);
}

// A folder's own time says nothing of what was written deep in it.
std::chrono::system_clock::time_point last_change_in(const fs::directory_entry& top) {
    std::error_code unknown;
    auto newest = top.last_write_time(unknown);
    if (unknown) return {}; // a link to nowhere
    for (const fs::directory_entry& entry : entries_below(top))
        if (const auto time = entry.last_write_time(unknown); !unknown) newest = std::max(newest, time);
    return std::chrono::time_point_cast<std::chrono::system_clock::duration>(
        fs::file_time_type::clock::to_sys(newest));
}

fs::path followed(fs::path reached, const fs::path& way, int& links_left) {
    for (const fs::path& name : way) {
        if (name == "..") {
            reached = reached.parent_path();
        } else if (!name.empty() && name != ".") {
            reached /= name;
            std::error_code no_link;
            const fs::path target = fs::read_symlink(reached, no_link);
            if (!no_link && links_left-- > 0) reached = followed(reached.parent_path(), target, links_left);
        }
    }
    return reached;
}

} // namespace

fs::path resolve_agent_path(std::string_view written) {
    if (auto path = path_that_exists(written)) return std::move(*path);
    std::string text = without_quotes(written);
    if (lower_case_ascii(text).starts_with("file:"))
        return resolve_agent_path(file_of_address(percent_decode(text)).native());
    if (!text.starts_with('/')) std::ranges::replace(text, '\\', '/');
    if (text.starts_with("./")) text.erase(0, 2);
    replace_variables(text);

    fs::path path(text);
    if (!path.empty() && *path.begin() == "~")
        if (const auto home = user_folder(UserFolder::home)) path = *home / rest_after(path, 1);
    if (path.is_absolute()) return path_shown_as(in_moved_folder(path).value_or(path));
    if (!path.empty()) {
        auto folder = known_folder_for_word(path.begin()->string());
        if (!folder) folder = known_folder_called(*path.begin());
        if (folder) return path_shown_as(*folder / rest_after(path, 1));
    }
    return agent_scratch_dir() / path;
}

// "Meeting 12.03.2026" has none, whatever follows its last point.
fs::path with_ending(const fs::path& path, std::string_view ending) {
    static constexpr std::string_view documents[] = {".doc", ".docm", ".dot", ".dotx", ".odt", ".rtf",
                                                     ".txt", ".md",   ".pdf", ".html", ".htm"};
    const std::string written = lower_case_ascii(path.extension().string());
    if (ending.empty() || written == ending) return path;
    return is_one_of(written, documents) ? fs::path(path).replace_extension(ending)
                                         : fs::path(path.string() + std::string(ending));
}

fs::path agent_scratch_dir() {
    const fs::path all = all_scratch_dirs();
    if (own_scratch_dir.empty()) return all;
    const fs::path own = all / own_scratch_dir;
    return make_private_folder(own) ? own : all;
}

OwnScratchDir::OwnScratchDir(std::string_view task) {
    constexpr std::size_t enough = 8; // of a random id; the model writes it again and again
    own_scratch_dir = file_name_of_run(task.substr(0, enough));
}
OwnScratchDir::~OwnScratchDir() { own_scratch_dir.clear(); }

void remove_old_scratch_files(const Clock& clock, const std::function<bool(const fs::path&)>& may_go) {
    constexpr auto kept_for = std::chrono::days(3);
    std::error_code stays;
    for (const fs::directory_entry& entry : entries_in(agent_scratch_dir()))
        if (clock.now() - last_change_in(entry) > kept_for && may_go(entry)) fs::remove_all(entry, stays);
}

void remove_old_files(const fs::path& folder, std::chrono::hours kept_for, const Clock& clock) {
    std::error_code unknown;
    for (const fs::directory_entry& entry : entries_in(folder)) {
        const auto written = fs::file_time_type::clock::to_sys(entry.last_write_time(unknown));
        if (!unknown && clock.now() - written > kept_for && !leads_to_folder(entry))
            fs::remove(entry, unknown);
    }
}

fs::path real_path(const fs::path& path) {
    if (char found[PATH_MAX]; ::realpath(path.c_str(), found)) return found;
    std::error_code unknown;
    int links_left = 40; // as the system has it
    return followed("/", fs::absolute(path, unknown), links_left);
}

fs::path real_place(const fs::path& path) {
    if (!path.has_filename()) return real_path(path);
    return real_path(path.parent_path()) / path.filename();
}

bool path_within_dir(const fs::path& path, const fs::path& folder) {
    const fs::path way = real_path(path).lexically_relative(real_path(folder));
    return !way.empty() && *way.begin() != "..";
}

bool is_temporary(const fs::path& path) {
    return (path / "").native().starts_with("/tmp/") &&
           !path_within_dir(path, user_folder(UserFolder::home).value_or("/"));
}

bool is_throw_away(const fs::path& path) {
    return (is_temporary(path) && path_within_dir(path, "/tmp")) ||
           path_within_dir(path, agent_scratch_dir());
}

std::string file_name_of_run(std::string_view run_id) {
    std::string name;
    for (const char32_t character : to_characters(run_id)) {
        const bool kept = character < 0x80 && (is_letter_or_digit(character) || character == U'-');
        name += kept ? static_cast<char>(character) : '_';
    }
    return name;
}

} // namespace zizo
