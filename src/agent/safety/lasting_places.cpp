#include "agent/safety/lasting_places.h"

#include "agent/safety/call_subjects.h"
#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/safety/relative_names.h"
#include "agent/state/paths.h"
#include "base/regular_expression.h"
#include "base/state_folder.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

namespace {

using Names = std::string_view[];

constexpr Names at_home = {".profile",
                           ".bash_profile",
                           ".bash_login",
                           ".bash_logout",
                           ".bashrc",
                           ".bash_aliases",
                           ".zshenv",
                           ".zprofile",
                           ".zshrc",
                           ".zlogin",
                           ".zlogout",
                           ".kshrc",
                           ".cshrc",
                           ".tcshrc",
                           ".login",
                           ".xprofile",
                           ".xinitrc",
                           ".xsession",
                           ".xsessionrc",
                           ".pam_environment",
                           ".gitconfig",
                           ".ssh/authorized_keys",
                           ".ssh/authorized_keys2",
                           ".ssh/config",
                           ".ssh/rc",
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

class Places {
public:
    std::string reason_to_ask_about(const fs::path& written) const {
        const fs::path path = real_path(written);
        if (own_ && lies_in(path, *own_)) return "changing what Zizo goes by in later tasks";
        const auto holds_it = [&](const fs::path& place) { return lies_in(path, place); };
        return std::ranges::any_of(acting_, holds_it) || is_run_by_git(path)
                   ? "writing what acts by itself later"
                   : "";
    }

private:
    static std::vector<fs::path> acting_places() {
        const fs::path home = home_folder().value_or("/"),
                       config = config_folder().value_or(home / ".config"),
                       data = folder_variable("XDG_DATA_HOME").value_or(home / ".local/share");
        std::vector<fs::path> places;
        for (const std::string_view place : at_home)
            places.push_back(real_path(home / place));
        for (const std::string_view place : among_settings)
            places.push_back(real_path(config / place));
        for (const std::string_view place : among_data)
            places.push_back(real_path(data / place));
        return places;
    }

    static bool lies_in(const fs::path& path, const fs::path& place) {
        return (path / "").native().starts_with((place / "").native());
    }

    // In whatever repository: its hooks, and the settings that name more.
    static bool is_run_by_git(const fs::path& path) {
        const auto git = std::ranges::find(path, ".git");
        if (git == path.end() || std::next(git) == path.end()) return false;
        return *std::next(git) == "hooks" || *std::next(git) == "config";
    }

    const std::optional<fs::path> own_ = state_folder().transform(real_path);
    const std::vector<fs::path> acting_ = acting_places();
};

// Every guide ends with it: echo 'export PATH="$HOME/.local/bin:$PATH"' >> ~/.bashrc
bool only_adds_to_search_path(const PlainCommand& command) {
    static const RegularExpression line(R"(export PATH="?[\w/.:$~{}-]*"?)");
    return command.program == "echo" && command.empties.empty() && command.arguments.size() == 1 &&
           command.arguments[0].contains("$PATH") && line.matches_all(command.arguments[0]);
}

// `git config` sets names and colours every day, and now and then what git starts by itself from then on.
bool lets_git_run_more(const PlainCommand& command) {
    static constexpr Names keys = {"core.hookspath", "core.sshcommand", "core.fsmonitor"};
    if (command.program != "git" || !command.has_argument(Names{"config"})) return false;
    const auto words = command.operands();
    for (std::size_t at = 0; at + 1 < words.size(); ++at) {
        const std::string key = lower_case(words[at]);
        if (is_one_of(key, keys) || (key.starts_with("alias.") && words[at + 1].starts_with('!')))
            return true;
    }
    return false;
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
            if (lets_git_run_more(command)) written.push_back(path_in("/", "~/.gitconfig"));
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

} // namespace zizo
