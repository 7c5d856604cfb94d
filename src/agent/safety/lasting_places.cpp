#include "agent/safety/lasting_places.h"

#include "agent/safety/call_subjects.h"
#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/safety/relative_names.h"
#include "agent/shell.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/login_environment.h"
#include "base/regular_expression.h"
#include "base/state_folder.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

namespace {

using Names = std::string_view[];

constexpr Names for_logins = {".ssh/authorized_keys", ".ssh/authorized_keys2", ".ssh/config", ".ssh/rc",
                              ".ssh/environment"};
constexpr Names among_settings = {"autostart",
                                  "autostart-scripts",
                                  "systemd/user",
                                  "environment.d",
                                  "plasma-workspace/env",
                                  "plasma-workspace/shutdown",
                                  "fish",
                                  "git"};
constexpr Names among_data = {"applications", "systemd/user", "dbus-1/services"};

// ".bashrc", ".tmux.conf": what a program reads at its start, and most can be told there to run another.
bool is_start_file(const fs::path& file) {
    static const RegularExpression names(
        R"(\.(profile|login|emacs|[\w.-]+(rc|_?profile|login|logout|shenv|environment|init|session|aliases|config|conf)))");
    return names.matches_all(file.filename().string());
}

// The same below the folder of all settings, where each program has its own.
bool is_start_file_among_settings(const fs::path& file) {
    static const RegularExpression names(
        R"(config|autostart|[\w.-]*rc(\.xml)?|.+\.(conf|lua|vim|el|py|sh|fish))");
    return names.matches_all(file.filename().string());
}

// "~/.local/bin/ls": from then on it runs in place of the one that is meant.
bool hides_another_program(const fs::path& file) {
    const auto path = login_environment().find("PATH");
    const std::string folders = path == login_environment().end() ? "" : path->second;
    const fs::path folder = file.parent_path(), home = home_folder().value_or("/");
    const bool is_searched =
        folder == home / "bin" || folder == home / ".local/bin" ||
        std::ranges::any_of(split(folders, ":"), [&](std::string_view each) { return folder == each; });
    const auto found = is_searched ? program_for_commands(file.filename().native()) : std::nullopt;
    return found && real_path(*found) != file;
}

// With every start of Python.
bool is_run_by_python(const fs::path& file) {
    return is_one_of(file.filename().native(), Names{"sitecustomize.py", "usercustomize.py"}) ||
           (file.extension() == ".pth" && file.parent_path().filename().native().ends_with("-packages"));
}

class Places {
public:
    std::string reason_to_ask_about(const fs::path& written) const {
        const fs::path path = real_path(written);
        if (own_ && named_within_dir(path, *own_)) return "changing what Zizo goes by in later tasks";
        const auto holds_it = [&](const fs::path& place) { return named_within_dir(path, place); };
        const bool acts = std::ranges::any_of(acting_, holds_it) || is_run_by_git(path) ||
                          (path.parent_path() == home_ && is_start_file(path)) ||
                          (named_within_dir(path, settings_) && is_start_file_among_settings(path)) ||
                          hides_another_program(path) || is_run_by_python(path);
        return acts ? "writing what acts by itself later" : "";
    }

    static std::vector<fs::path> acting_places() {
        const fs::path home = home_folder().value_or("/"),
                       config = config_folder().value_or(home / ".config"),
                       data = folder_variable("XDG_DATA_HOME").value_or(home / ".local/share");
        std::vector<fs::path> places;
        for (const std::string_view place : for_logins)
            places.push_back(real_path(home / place));
        std::error_code unreadable; // some are links to where the user keeps them all
        for (fs::directory_iterator file(home, unreadable), end; !unreadable && file != end;
             file.increment(unreadable))
            if (is_start_file(*file) && !fs::is_directory(*file, unreadable))
                places.push_back(real_path(*file));
        for (const std::string_view place : among_settings)
            places.push_back(real_path(config / place));
        for (const std::string_view place : among_data)
            places.push_back(real_path(data / place));
        if (const auto own = state_folder()) places.push_back(real_path(*own / "skills"));
        return places;
    }

private:
    // In whatever repository: its hooks, and the settings that name more.
    static bool is_run_by_git(const fs::path& path) {
        const auto git = std::ranges::find(path, ".git");
        if (git == path.end() || std::next(git) == path.end()) return false;
        return *std::next(git) == "hooks" || *std::next(git) == "config";
    }

    const fs::path home_ = real_path(home_folder().value_or("/")),
                   settings_ = real_path(config_folder().value_or(home_ / ".config"));
    const std::optional<fs::path> own_ = state_folder().transform(real_path);
    const std::vector<fs::path> acting_ = acting_places();
};

// Every guide ends with it: echo 'export PATH="$HOME/.local/bin:$PATH"' >> ~/.bashrc
bool only_adds_to_search_path(const PlainCommand& command) {
    static const RegularExpression line(R"(export PATH="?[\w/.:$~{}-]*"?)");
    return command.program == "echo" && command.empties.empty() && command.arguments.size() == 1 &&
           command.arguments[0].contains("$PATH") && line.matches_all(command.arguments[0]);
}

// `git config` sets names and colours every day, and now and then what git starts by itself from then on. A
// program that is called by its plain name, as in "code --wait", the user has already.
bool lets_git_run_more(const PlainCommand& command) {
    static const RegularExpression leads_to_more(R"(core\.hookspath|init\.templatedir|include(if)?\..*path)");
    static const RegularExpression names_program(
        R"(.*(command|cmd|editor|pager|helper|program|askpass|fsmonitor|gitproxy|driver|filter|external|textconv|clean|smudge|process|hook|uploadpack|receivepack))");
    static const RegularExpression plain_name(R"([\w.-]+( --?[\w=-]+)*)");
    if (command.program != "git" || !command.has_argument(Names{"config"})) return false;
    const auto words = command.operands();
    for (std::size_t at = 0; at + 1 < words.size(); ++at) {
        const std::string key = lower_case(words[at]), &value = words[at + 1];
        if (!key.contains('.')) continue;
        if (leads_to_more.matches_all(key) || value.starts_with('!') ||
            ((names_program.matches_all(key) || key.starts_with("pager.")) && !plain_name.matches_all(value)))
            return true;
    }
    return false;
}

// gsettings set …custom-keybinding:/… command 'sh …'
bool lets_desktop_run_more(const PlainCommand& command) {
    static constexpr Names programs = {"gsettings", "dconf", "xfconf-query"};
    return is_one_of(command.program, programs) &&
           !command.has_argument(Names{"get", "read", "list", "reset"}) &&
           std::ranges::any_of(command.arguments, [](const std::string& word) {
               return word.ends_with("command") || word.ends_with("exec") || word.contains("/commands/");
           });
}

// The code that an interpreter is given shows only what it names, and whether it writes anything at all.
std::vector<fs::path> named_by_writing_code(const PlainCommand& command) {
    static constexpr Names signs = {"write",  "append_text", "appendfile", "copy",
                                    "rename", "symlink",     "file="};
    if (command.program != "program") return {};
    const auto any_has = [&](std::span<const std::string_view> parts) {
        return std::ranges::any_of(command.arguments, [&](const std::string& word) {
            const std::string lower = lower_case(word);
            return std::ranges::any_of(parts, [&](std::string_view part) { return lower.contains(part); });
        });
    };
    if (!any_has(signs)) return {};
    const bool asks_for_home = any_has(Names{"home"}); // Path.home() / ".profile"
    std::vector<fs::path> places;
    for (const std::string& word : command.arguments) {
        if (!word.contains('.') && !word.contains('/')) continue;
        places.push_back(path_in(command.folder, word));
        if (asks_for_home) places.push_back(path_in(command.folder, "~/" + word));
    }
    return places;
}

std::size_t count_texts(const Json& value) {
    std::size_t count = value.is_string();
    if (value.is_structured())
        for (const Json& member : value)
            count += count_texts(member);
    return count;
}

// What a tool server does with a path isn't told, but whoever gets nothing else with it only looks there.
std::vector<fs::path> maybe_written_by_server(const ToolCall& call) {
    if (call.tool->effect != Effect::unknown || count_texts(call.args) < 2) return {};
    std::vector<fs::path> paths = other_names(call).paths;
    for (const std::string& name : relative_names(call)) // what acts by itself lies at home
        paths.push_back(path_in("/", "~/" + name));
    return paths;
}

} // namespace

std::string reason_to_ask_about_places(const ToolCall& call, std::span<const ChangedPath> paths) {
    using How = ChangedPath::How;
    constexpr std::size_t most = 1000;
    std::vector<fs::path> written = maybe_written_by_server(call);
    for (const ChangedPath& changed : paths.first(std::min(paths.size(), most)))
        if (changed.how == How::created || changed.how == How::changed || changed.how == How::rewritten)
            written.push_back(changed.path);
    if (runs_commands(call))
        for (const PlainCommand& command : read_command_line(call.subject(), call_folder(call)).commands) {
            std::ranges::move(destinations_of(command), std::back_inserter(written));
            std::ranges::move(named_by_writing_code(command), std::back_inserter(written));
            if (lets_git_run_more(command) || lets_desktop_run_more(command))
                written.push_back(path_in("/", "~/.gitconfig"));
            if (only_adds_to_search_path(command))
                for (const std::string& file : command.writes)
                    std::erase(written, path_in(command.folder, file));
        }
    if (written.empty()) return "";
    const Places places;
    for (const fs::path& path : written)
        if (std::string reason = places.reason_to_ask_about(path); !reason.empty()) return reason;
    return "";
}

std::set<fs::path> files_that_act_by_themselves() {
    int left = 5000;
    std::set<fs::path> files;
    for (const fs::path& place : Places::acting_places()) {
        std::error_code unreadable;
        if (!fs::is_directory(place, unreadable)) {
            if (name_is_taken(place)) files.insert(place);
            continue;
        }
        for (fs::recursive_directory_iterator entry(place, unreadable), end;
             !unreadable && entry != end && --left > 0; entry.increment(unreadable))
            if (!entry->is_directory(unreadable)) files.insert(entry->path());
    }
    return files;
}

} // namespace zizo
