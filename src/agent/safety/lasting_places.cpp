/*
 * Decides whether a tool call has to be asked about because it writes something that takes effect
 * later without anyone starting it, and lists the files that already lie in such places. The paths
 * that a call changes, those its commands write to and those that interpreter code names are
 * gathered into one list. A Places object then tests them in turn until one gives a reason.
 * Settings of git and of the desktop that a command sets directly are judged by its arguments,
 * before any path is tested. The written text is read only where the path alone does not decide.
 */
#include "agent/safety/lasting_places.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/changed_paths.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/shell.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/login_environment.h"
#include "base/regular_expression.h"
#include "base/state_folder.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

// What starts with the session or a shell, or lets others in: below the home folder, among the settings, and
// among the data of programs.
constexpr std::string_view at_home =
    ".ssh/authorized_keys .ssh/authorized_keys2 .ssh/config .ssh/rc .ssh/environment .profile .login "
    ".xprofile .xsession .xsessionrc .xinitrc .pam_environment .bashrc .bash_profile .bash_login "
    ".bash_logout .bash_aliases .zshenv .zshrc .zprofile .zlogin .zlogout .kshrc .cshrc .tcshrc";
// The literals are joined without anything between them, so each but the last has to end in a
// space. Otherwise "plasma-workspace/shutdown" and "openbox/autostart" would become one name that
// matches nothing.
constexpr std::string_view among_settings =
    "autostart autostart-scripts systemd/user environment.d plasma-workspace/env plasma-workspace/shutdown "
    "openbox/autostart fish kglobalshortcutsrc "
    "xfce4/xfconf/xfce-perchannel-xml/xfce4-keyboard-shortcuts.xml";
constexpr std::string_view among_data = "applications systemd/user dbus-1/services";

// In the settings of a window manager, an editor or a terminal: "exec_always picom", "run-shell a",
// "os.execute('a')", ":!make".
bool starts_program(std::string_view line) {
    // The look-around keeps words whole: "launch" counts, "launcher" and "pre-launch" do not. Only
    // the words with an open ending, such as exec and spawn, may go on. The signs after the group,
    // such as ":!", count wherever they stand in the line.
    static const RegularExpression words(
        R"((?i)(?<![\w-])(exec\w*|exec-once|spawn\w*|run-?shell|if-shell|launch|popen|subprocess|system(list)?\s*\(|jobstart)"
        R"(|termopen|shell-command\S*|start-process\S*|call-process\S*|os\.execute)(?![\w-])|:!|#\(|<command>|on-click)");
    return words.found_in(line);
}

// "~/.local/bin/ls": from then on it runs in place of the one that is meant.
bool hides_another_program(const fs::path& file) {
    const auto path = login_environment().find("PATH");
    const std::string folders = path == login_environment().end() ? "" : path->second;
    const fs::path folder = file.parent_path(), home = home_folder().value_or("/");
    // The two folders in the home folder count even while the search path lacks them. The
    // comparison is with the folder that holds the file, so what lies deeper is not meant.
    const bool is_searched =
        folder == home / "bin" || folder == home / ".local/bin" ||
        std::ranges::any_of(split(folders, ":"), [&](std::string_view each) { return folder == each; });
    // With ls found in /usr/bin, writing ~/bin/ls hides it and gives true. A name that no program
    // has yet finds nothing and gives false, and so does writing to the very file that is already
    // found under that name.
    const auto found = is_searched ? program_for_commands(file.filename().native()) : std::nullopt;
    return found && real_path(*found) != file;
}

// With every start of Python.
bool is_run_by_python(const fs::path& file) {
    // Python goes through .pth files only in its package folders, such as site-packages or
    // dist-packages, so elsewhere the ending alone does not count.
    return is_listed(file.filename().native(), "sitecustomize.py usercustomize.py") ||
           (file.extension() == ".pth" && file.parent_path().filename().native().ends_with("-packages"));
}

// Git's settings are names and colours every day, and now and then what it starts by itself from then on. A
// program that is called by its plain name, as in "code --wait", the user has already.
bool lets_git_run(std::string_view key, std::string_view value) {
    // The section in front is optional, because git config names "core.hooksPath" while a line of
    // the file holds only "hooksPath". The patterns are in lower case, as the name is lowered
    // before they are tried.
    static const RegularExpression leads_to_more(
        R"((.*\.)?(hookspath|templatedir|include(if)?\..*path|path))");
    static const RegularExpression names_program(
        R"(.*(command|cmd|editor|pager|helper|program|askpass|fsmonitor|gitproxy|driver|filter|external|textconv|clean|smudge|process|hook|uploadpack|receivepack))");
    // "less -R" and "code --wait" fit. "sh a.sh" does not, since a further word has to start with
    // a dash, and neither does a value with a slash, a pipe or a semicolon.
    static const RegularExpression plain_name(R"([\w.-]+( --?[\w=-]+)*)");
    const std::string name = lower_case(trim(key));
    // Hook folders and included files count whatever their value is, and so does a value with a
    // leading exclamation mark, which git hands to a shell. The other names count only if the
    // value is more than a plain program name.
    return leads_to_more.matches_all(name) || value.starts_with('!') ||
           ((names_program.matches_all(name) || name.starts_with("pager.")) &&
            !plain_name.matches_all(value));
}

// "pager = sh a.sh", as a line of the file
bool line_lets_git_run(std::string_view line) {
    // Only the first equals sign parts the line, so the value may hold more of them. A line
    // without one, such as a section heading, gives false. The value is trimmed here because the
    // tests on it start at its first character.
    const std::size_t equals = line.find('=');
    return equals != line.npos && lets_git_run(line.substr(0, equals), trim(line.substr(equals + 1)));
}

// What a call puts into a file, as far as it shows it: of an edit, the lines that are new.
std::string text_written_by(const ToolCall& call) {
    constexpr std::uint64_t longest = 64 * 1024;
    const ToolArguments arguments(call.args);
    // The tool does not tell which argument is the text, so all of them are searched together.
    if (call.tool->effect == Effect::unknown) return write_json(call.args);
    if (runs_commands(call)) {
        std::string text = line_of(call).text();
        // The line shows only the names of the files it transfers, so their contents are added, up
        // to 64 KiB of each. A file that can't be read adds nothing but an empty line.
        for (const PlainCommand& command : line_of(call).runs().commands)
            if (const auto transfer = read_transfer(command))
                for (const std::string& file : transfer->files)
                    text += "\n" + read_file(path_in(command.folder, file), longest).value_or("");
        return text;
    }
    // An edit brings its old text along. For the other tools that get here the file as it lies on
    // the disk is the old text, so this has to run before the call does. A file that can't be read
    // counts as empty, and then all lines are new.
    const bool is_edit = call.name == "edit_file";
    const std::string before =
                          is_edit
                              ? arguments.text("old_text")
                              : read_file(resolve_agent_path(arguments.text("path")), longest).value_or(""),
                      after = arguments.text(is_edit ? "new_text" : "content");
    const auto known = split_lines(before);
    auto lines = split_lines(after);
    // With "a", "b" before and "b", "c" after, only "c" is left. A line that was there already is
    // not asked about again, even if it has moved.
    std::erase_if(lines, [&](std::string_view line) { return std::ranges::count(known, line) > 0; });
    return join(std::vector<std::string>(lines.begin(), lines.end()), "\n");
}

// Holds what is the same for all paths of one call: the resolved folders and the text that the
// call writes. It keeps a reference to the call, which therefore has to outlive it.
class Places {
public:
    explicit Places(const ToolCall& call) : call_(call) {}

    std::string reason_to_ask_about(const fs::path& written) {
        // The places below are resolved in the same way, so both sides of each comparison have the
        // same form, and a path that goes through a link is judged by where it leads.
        const fs::path path = real_path(written);
        // Comes first because it has a reason of its own. The skills folder normally lies in here
        // too and gets this reason; if it is a link that leads out, the list of acting places
        // still holds it.
        if (own_ && named_within_dir(path, *own_)) return "changing what Zizo goes by in later tasks";
        const auto holds_it = [&](const fs::path& place) { return named_within_dir(path, place); };
        // The path is tested before the text in each pair, so a call that touches no settings file
        // never has its text put together.
        const bool acts = std::ranges::any_of(acting_, holds_it) || is_git_hook(path) ||
                          (is_setting(path) && writes_any(starts_program)) ||
                          (is_setting_of_git(path) && writes_any(line_lets_git_run)) ||
                          hides_another_program(path) || is_run_by_python(path);
        return acts ? "writing what acts by itself later" : "";
    }

    // Static, since files_that_act_by_themselves needs the list without any call. Folders that the
    // environment does not name fall back to their usual places in the home folder.
    static std::vector<fs::path> acting_places() {
        const fs::path home = home_folder().value_or("/"),
                       config = config_folder().value_or(home / ".config"),
                       data = folder_variable("XDG_DATA_HOME").value_or(home / ".local/share");
        std::vector<fs::path> places;
        for (const auto& [folder, names] :
             {std::pair(home, at_home), std::pair(config, among_settings), std::pair(data, among_data)})
            for (const std::string_view name : split_words(names))
                places.push_back(real_path(folder / name)); // the user may keep them all elsewhere
        if (const auto own = state_folder()) places.push_back(real_path(*own / "skills"));
        return places;
    }

private:
    bool writes_any(bool (*is_wanted)(std::string_view)) {
        // The text belongs to the call and not to a path, so it is made once, at the first path
        // that needs it, and serves the others too.
        if (!text_) text_ = text_written_by(call_);
        return std::ranges::any_of(split_lines(*text_), is_wanted);
    }

    bool is_setting(const fs::path& path) const {
        // In the home folder itself only files with a leading dot count, such as ~/.tmux.conf.
        // What lies in a folder with such a name does not count here, unless that is the settings
        // folder.
        return named_within_dir(path, settings_) ||
               (path.parent_path() == home_ && path.filename().native().starts_with('.'));
    }
    bool is_setting_of_git(const fs::path& path) const {
        return is_within_git(path, "config") || path == home_ / ".gitconfig" ||
               path == settings_ / "git/config";
    }
    static bool is_git_hook(const fs::path& path) { return is_within_git(path, "hooks"); }
    static bool is_within_git(const fs::path& path, std::string_view name) { // in whatever repository
        const auto git = std::ranges::find(path, ".git");
        // The name has to follow .git directly, as in "a/.git/hooks/pre-commit". A path may also
        // end in .git, and then there is no next part to read.
        return git != path.end() && std::next(git) != path.end() && *std::next(git) == name;
    }

    const ToolCall& call_;
    std::optional<std::string> text_;
    // Members are set up in the order of their declaration, and settings_ falls back to a folder
    // in home_, so home_ has to stay in front.
    const fs::path home_ = real_path(home_folder().value_or("/")),
                   settings_ = real_path(config_folder().value_or(home_ / ".config"));
    // Stays empty if there is no state folder, and then the first test of reason_to_ask_about is
    // skipped.
    const std::optional<fs::path> own_ = state_folder().transform(real_path);
    const std::vector<fs::path> acting_ = acting_places();
};

// Every guide ends with it: echo 'export PATH="$HOME/.local/bin:$PATH"' >> ~/.bashrc
bool only_adds_to_search_path(const PlainCommand& command) {
    // The signs allowed leave out blanks, brackets, semicolons and backticks, so nothing else can
    // be run from within the line. "$PATH" has to be in it, or the line would replace the search
    // path instead of adding to it.
    static const RegularExpression line(R"(export PATH="?[\w/.:$~{}-]*"?)");
    return command.program == "echo" && command.empties.empty() && command.arguments.size() == 1 &&
           command.arguments[0].contains("$PATH") && line.matches_all(command.arguments[0]);
}

bool lets_git_run_more(const PlainCommand& command) {
    if (command.program != "git" || !command.has_argument("config")) return false;
    const auto words = command.operands();
    // Each word with a dot is tried as a key with the next word as its value, so it does not
    // matter what stands before them. Written as at + 1, the condition also holds when there are
    // no words, where size() - 1 would wrap around.
    for (std::size_t at = 0; at + 1 < words.size(); ++at)
        if (words[at].contains('.') && lets_git_run(words[at], words[at + 1])) return true;
    return false;
}

// gsettings set …custom-keybinding:/… command 'sh …'
bool lets_desktop_run_more(const PlainCommand& command) {
    constexpr std::string_view programs = "gsettings dconf xfconf-query";
    // Reading, listing and resetting set no new command and are let through. The setting is known
    // by the end of its name, or by the folder of shortcuts it lies in.
    return is_listed(command.program, programs) && !command.has_argument("get read list reset") &&
           std::ranges::any_of(command.arguments, [](const std::string& word) {
               return word.ends_with("command") || word.ends_with("exec") || word.contains("/commands/");
           });
}

// The code that an interpreter is given shows only what it names, and whether it writes anything at all.
std::vector<fs::path> named_by_writing_code(const PlainCommand& command) {
    if (command.program != "program") return {};
    const auto any_has = [&](std::string_view parts) {
        return std::ranges::any_of(command.arguments, [&](const std::string& word) {
            return contains_any(lower_case(word), parts);
        });
    };
    // A single word that hints at writing is enough, in any argument and in any case of letters.
    // Without one the code is taken to read only, and the paths in it are left alone.
    if (!any_has("write append_text appendfile copy rename symlink file=")) return {};
    const bool asks_for_home = any_has("home"); // Path.home() / ".profile"
    std::vector<fs::path> places;
    for (const std::string& word : command.arguments) {
        // A word with neither a dot nor a slash is hardly a path. For ".profile", next to a word
        // with "home" in it, both the command's folder and the home folder are tried.
        if (!word.contains('.') && !word.contains('/')) continue;
        places.push_back(path_in(command.folder, word));
        if (asks_for_home) places.push_back(path_in(command.folder, "~/" + word));
    }
    return places;
}

std::size_t count_texts(const Json& value) {
    // A text counts as one, a number or a truth value as none, and lists and objects as the sum of
    // what they hold. {"path": "a", "content": "b"} gives 2, since the names of members are not
    // counted.
    std::size_t count = value.is_string();
    if (value.is_structured())
        for (const Json& member : value)
            count += count_texts(member);
    return count;
}

// What a tool server does with a path isn't told, but whoever gets nothing else with it only looks there.
std::vector<fs::path> maybe_written_by_server(const ToolCall& call) {
    if (call.tool->effect != Effect::unknown || count_texts(call.args) < 2) return {};
    return other_names(call).paths;
}

} // namespace

std::string reason_to_ask_about_places(const ToolCall& call, std::span<const ChangedPath> paths) {
    using How = ChangedPath::How;
    constexpr const char* acts = "writing what acts by itself later";
    constexpr std::size_t most = 1000;
    std::vector<fs::path> written = maybe_written_by_server(call);
    // Limits the work for a call that changes a great many paths. first() must not be asked for
    // more than there is, hence the smaller of the two numbers.
    for (const ChangedPath& changed : paths.first(std::min(paths.size(), most)))
        if (changed.how == How::created || changed.how == How::changed || changed.how == How::rewritten)
            written.push_back(changed.path);
    if (runs_commands(call))
        for (const PlainCommand& command : line_of(call).runs().commands) {
            std::ranges::move(destinations_of(command), std::back_inserter(written));
            std::ranges::move(named_by_writing_code(command), std::back_inserter(written));
            // Such a command changes a setting through a program, so the file behind it need not
            // show up among the paths. It is therefore answered at once.
            if (lets_git_run_more(command) || lets_desktop_run_more(command)) return acts;
            // Has to come after the destinations of this command were added, as it takes them out
            // of the list again.
            if (only_adds_to_search_path(command))
                for (const std::string& file : command.writes)
                    std::erase(written, path_in(command.folder, file));
        }
    if (written.empty()) return "";
    // Made only when there is something to test, since it resolves all the folders and places at
    // once.
    Places places(call);
    for (const fs::path& path : written)
        if (std::string reason = places.reason_to_ask_about(path); !reason.empty()) return reason;
    return "";
}

std::set<fs::path> files_that_act_by_themselves() {
    std::set<fs::path> files;
    for (const fs::path& place : Places::acting_places()) {
        // A place may be a file, a folder or not there at all. A file goes in itself, a folder
        // only through the files below it, up to the given number of entries. The set keeps a file
        // that is reached twice from being listed twice.
        if (name_is_taken(place) && !leads_to_folder(place)) files.insert(place);
        for (const fs::directory_entry& entry : entries_below(place, 5000))
            if (!leads_to_folder(entry)) files.insert(entry);
    }
    return files;
}

} // namespace zizo
