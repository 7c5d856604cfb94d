// Which folder a file manager shows, from what it tells over D-Bus and AT-SPI. Each does that in its own way,
// and none in so many words: where two folders fit, the answer is none.
#include "platform/file_managers.h"

#include "base/encoding.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/linux/atspi/path_bars.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <mntent.h>
#include <ranges>
#include <set>

namespace zizo {

bool is_file_manager(const DesktopWindow& window) {
    // Lower case, without the maker's domain that some put before it.
    constexpr std::array<std::string_view, 8> known = {"nautilus", "nemo",       "caja",    "thunar",
                                                       "pcmanfm",  "pcmanfm-qt", "dolphin", "konqueror"};
    const auto name =
        lower_case(std::string_view(window.class_name).substr(window.class_name.rfind('.') + 1));
    return std::ranges::find(known, name) != known.end();
}

namespace {

// From "/home/ann/Letters", "~/Letters" or "file:///home/ann/Letters". Only of a folder that is there.
std::optional<fs::path> folder_from(std::string_view text) {
    text = trim(text);
    constexpr std::string_view file_address = "file://";
    fs::path path;
    if (text.starts_with(file_address))
        path = percent_decode(text.substr(file_address.size()));
    else if (text == "~" || text.starts_with("~/"))
        path =
            user_folder(UserFolder::home).value_or("") / text.substr(std::min<std::size_t>(text.size(), 2));
    else
        path = text;
    std::error_code ignored;
    if (!path.is_absolute() || !fs::is_directory(path, ignored)) return {};
    return path.has_filename() || path == path.root_path() ? path : path.parent_path();
}

// The title without the program's name: "Letters — Dolphin".
std::string_view before_last_dash(std::string_view title) {
    std::size_t end = 0;
    for (const std::string_view dash : {" - ", " – ", " — "})
        if (const auto at = title.rfind(dash); at != title.npos) end = std::max(end, at);
    return end == 0 ? title : title.substr(0, end);
}

bool is_home(const fs::path& folder) { return folder == user_folder(UserFolder::home); }

// The title is all that follows the folder in front for sure.
bool is_called(const fs::path& folder, std::string_view title) {
    const auto is_name = [&](std::string_view name) {
        return name == folder.filename().native() || (name == "Home" && is_home(folder)) ||
               (name == "File System" && folder == "/");
    };
    return is_name(title) || is_name(before_last_dash(title));
}

std::optional<fs::path> the_only(const std::set<fs::path>& folders) {
    return folders.size() == 1 ? std::optional(*folders.begin()) : std::nullopt;
}

// A folder at which a path bar may begin.
struct KnownPlace {
    fs::path folder;
    std::string name;
};

std::vector<KnownPlace> mounted_disks() {
    std::vector<KnownPlace> disks;
    const std::unique_ptr<FILE, decltype(&endmntent)> table(setmntent("/proc/self/mounts", "r"), &endmntent);
    mntent mount;
    for (std::array<char, 4096> line; table && getmntent_r(table.get(), &mount, line.data(), line.size());)
        if (std::string_view(mount.mnt_fsname).starts_with("/dev/"))
            disks.push_back({mount.mnt_dir, fs::path(mount.mnt_dir).filename()});
    return disks;
}

// The root, the home folder, disks, and the bookmarks of KDE's "Places" (XBEL).
std::vector<KnownPlace> places_of_dolphin() {
    const fs::path home = user_folder(UserFolder::home).value_or("/");
    std::vector<KnownPlace> places = mounted_disks();
    places.insert(places.end(), {{"/", "/"}, {home, "Home"}});
    const char* data = std::getenv("XDG_DATA_HOME");
    const std::string bookmarks =
        read_file((data && *data ? data : home / ".local/share") / "user-places.xbel").value_or("");
    for (const std::string_view bookmark : split(bookmarks, "<bookmark href=\"") | std::views::drop(1)) {
        const auto folder = folder_from(bookmark.substr(0, bookmark.find('"')));
        const std::string_view up_to_title = bookmark.substr(0, bookmark.find("</title>"));
        if (!folder) continue;
        places.push_back({*folder, std::string(up_to_title.substr(up_to_title.rfind('>') + 1))});
        places.push_back({*folder, folder->filename()});
    }
    return places;
}

// Nemo and Caja: buttons from the innermost folder to the outermost, with the one shown pressed in. The last
// is the root, which has no name, or a disk.
std::optional<fs::path> folder_of_pressed_button(const ButtonRow& row) {
    std::vector<std::string> names;
    for (const PathButton& button : row)
        if (button.stays_in && (button.is_in || !names.empty())) names.push_back(button.name);
    if (names.empty()) return {};
    std::set<fs::path> starts;
    if (names.back().empty() && names.size() > 1) starts.insert("/");
    for (const KnownPlace& disk : mounted_disks())
        if (disk.name == names.back()) starts.insert(disk.folder);
    auto folder = the_only(starts);
    if (!folder) return {};
    for (const std::string& name : names | std::views::reverse | std::views::drop(1))
        *folder /= name;
    return folder_from(folder->native());
}

// How well the buttons, which end in the folder's own, spell its path.
int agreement(fs::path folder, std::span<const std::string> buttons) {
    int names = 0;
    for (;
         !buttons.empty() && !is_home(folder) && folder.has_filename() && buttons.back() == folder.filename();
         ++names) {
        buttons = buttons.first(buttons.size() - 1);
        folder = folder.parent_path();
    }
    return 2 * names + (is_home(folder) || !folder.has_filename());
}

// One question about one window.
class FolderQuestion {
public:
    FolderQuestion(XConnection& x, AccessibilityBus& controls, DesktopWindow window, std::stop_token stop)
        : x_(x), controls_(controls), window_(std::move(window)), stop_(std::move(stop)) {}

    std::optional<fs::path> answer() {
        if (const auto tabs = tabs_on_the_bus(); !tabs.empty()) return tab_in_front(tabs);
        // "/home/ann/Letters - Files", where the user has switched that on.
        if (auto folder = folder_from(window_.title)) return folder;
        if (auto folder = folder_from(before_last_dash(window_.title))) return folder;

        const PathBars bars = read_bars();
        const bool is_dolphin = lower_case(window_.class_name).ends_with("dolphin");
        std::set<fs::path> shown = is_dolphin ? spelled_in_dolphin(bars) : std::set<fs::path>();
        for (const ButtonRow& row : bars.rows)
            if (const auto folder = folder_of_pressed_button(row))
                if (is_called(*folder, window_.title) || is_home(*folder)) shown.insert(*folder);
        // What stands in a field may just have been typed.
        for (const std::string& field : bars.fields)
            if (const auto folder = folder_from(field); folder && is_called(*folder, window_.title))
                shown.insert(*folder);
        if (is_dolphin) keep_those_open_in_dolphin(shown);
        return the_only(shown);
    }

private:
    std::string text_property(std::string_view name) {
        return std::string(bytes_of(x_.property(window_.id, name)));
    }

    PathBars read_bars() {
        BusConversation bus(controls_.connect(stop_), 2s, stop_);
        const auto found = find_program_window(bus, x_, window_, true).value_or(std::nullopt);
        return found ? read_path_bars(bus, *found) : PathBars();
    }

    // Nautilus lists what each of its windows shows, one address for each tab.
    std::vector<std::string> tabs_on_the_bus() {
        const auto program = text_property("_GTK_UNIQUE_BUS_NAME");
        const auto name_of_window = text_property("_GTK_WINDOW_OBJECT_PATH");
        if (!dbus_validate_bus_name(program.c_str(), nullptr) || name_of_window.empty()) return {};
        std::vector<std::string> tabs;
        const auto take = [&](DBusMessage* answer) {
            for (BusAnswer windows = BusAnswer(answer).inside().inside(); !windows.at_end();) {
                BusAnswer entry = windows.inside();
                if (entry.text() != name_of_window) continue;
                for (BusAnswer addresses = entry.inside(); !addresses.at_end();)
                    tabs.push_back(addresses.text());
            }
        };
        BusConversation bus(AccessibilityBus::connect_to_session(), 1s, stop_);
        bus.ask_property({program, "/org/freedesktop/FileManager1"}, "org.freedesktop.FileManager1",
                         "OpenWindowsWithLocations", take);
        bus.finish();
        return tabs;
    }

    // It gives the window its title. Some tabs show the trash or a search, and one that loads is not listed.
    std::optional<fs::path> tab_in_front(const std::vector<std::string>& tabs) {
        std::set<fs::path> named, named_otherwise; // by the program, in the user's language
        bool all_are_folders = true;
        for (const std::string& tab : tabs) {
            const auto folder = folder_from(tab);
            all_are_folders &= folder.has_value();
            if (!folder) continue;
            const bool has_own_name = !is_home(*folder) && folder->has_filename();
            if (!has_own_name) named_otherwise.insert(*folder);
            if (window_.title == (has_own_name       ? folder->filename().string()
                                  : is_home(*folder) ? "Home"
                                                     : "/"))
                named.insert(*folder);
        }
        if (named.empty()) return all_are_folders ? the_only(named_otherwise) : std::nullopt;
        return named.size() == 1 ? the_only(named) : best_spelled(named);
    }

    std::optional<fs::path> best_spelled(const std::set<fs::path>& namesakes) {
        std::vector<std::string> buttons;
        for (const ButtonRow& row : read_bars().rows)
            std::ranges::transform(row, std::back_inserter(buttons), &PathButton::name);
        while (!buttons.empty() && buttons.back() != window_.title)
            buttons.pop_back();
        if (buttons.empty()) return {};
        std::map<int, std::set<fs::path>> ranked;
        for (const fs::path& folder : namesakes)
            ranked[agreement(folder, buttons)].insert(folder);
        return the_only(ranked.rbegin()->second);
    }

    // The buttons behind the path bar's switch: a place, and the folders from there to the one shown. The
    // place may have any name, which matters only where another tab or pane could be mistaken for it.
    std::set<fs::path> spelled_in_dolphin(const PathBars& bars) const {
        std::set<fs::path> named, others;
        const auto places = places_of_dolphin();
        for (const ButtonRow& row : bars.rows) {
            const auto last_switch =
                std::ranges::find(row | std::views::reverse, true, &PathButton::stays_in);
            const std::span path(last_switch.base(), row.end());
            if (path.empty() || path.size() == row.size() ||
                path.back().name != before_last_dash(window_.title))
                continue;
            for (const KnownPlace& place : places) {
                fs::path spelled = place.folder;
                for (const PathButton& button : path.subspan(1))
                    spelled /= button.name;
                if (const auto folder = folder_from(spelled.native()))
                    (place.name == path.front().name ? named : others).insert(*folder);
            }
        }
        return named.empty() && bars.views <= 1 ? others : named;
    }

    void keep_those_open_in_dolphin(std::set<fs::path>& folders) {
        const ElementReference window{fmt::format("org.kde.dolphin-{}", window_.process),
                                      "/dolphin/" + replace_all(text_property("WM_WINDOW_ROLE"), "#", "_")};
        const std::set<fs::path> asked = std::exchange(folders, {});
        if (!dbus_validate_path(window.path.c_str(), nullptr)) return;
        BusConversation bus(AccessibilityBus::connect_to_session(), 1s, stop_);
        for (const fs::path& folder : asked) {
            const auto take = [&](DBusMessage* answer) {
                if (BusAnswer(answer).flag()) folders.insert(folder);
            };
            for (const fs::path& as_it_was_entered : {folder, folder / ""})
                bus.ask(window, "org.kde.dolphin.MainWindow", "isUrlOpen", take, as_it_was_entered.native());
        }
        if (!bus.finish()) folders.clear();
    }

    XConnection& x_;
    AccessibilityBus& controls_;
    const DesktopWindow window_;
    const std::stop_token stop_;
};

class LinuxFileManagers : public FileManagers {
public:
    explicit LinuxFileManagers(DesktopWindows& windows) : windows_(windows) {}

    std::optional<fs::path> folder_in(WindowId window, std::stop_token stop) override {
        x_.discard_events();
        DesktopWindow described = windows_.describe(window);
        if (!is_file_manager(described)) return {};
        return FolderQuestion(x_, controls_, std::move(described), std::move(stop)).answer();
    }

private:
    DesktopWindows& windows_;
    XConnection x_;
    AccessibilityBus controls_;
};

} // namespace

std::unique_ptr<FileManagers> desktop_file_managers(DesktopWindows& windows) {
    return std::make_unique<LinuxFileManagers>(windows);
}

} // namespace zizo
