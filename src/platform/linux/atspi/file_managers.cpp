// What file managers show, through AT-SPI and org.freedesktop.FileManager1 on D-Bus.
#include "platform/file_managers.h"

#include "base/encoding.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/linux/atspi/accessibility_bus.h"
#include "platform/linux/x11/x_connection.h"

#include <algorithm>
#include <array>

namespace zizo {

namespace {

namespace fs = std::filesystem;

bool is_file_manager(std::string_view class_name) {
    // Lower case, without the maker's domain that some put before it.
    constexpr std::array<std::string_view, 8> known = {"nautilus", "nemo",       "caja",    "thunar",
                                                       "pcmanfm",  "pcmanfm-qt", "dolphin", "konqueror"};
    const auto name = lower_case(class_name.substr(class_name.rfind('.') + 1));
    return std::ranges::find(known, name) != known.end();
}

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

class LinuxFileManagers : public FileManagers {
public:
    LinuxFileManagers(DesktopWindows& windows, Accessibility& accessibility)
        : windows_(windows), accessibility_(accessibility) {}

    std::optional<fs::path> folder_in(WindowId window, std::stop_token stop) override {
        x_.discard_events();
        const auto described = windows_.describe(window);
        if (!is_file_manager(described.class_name)) return {};
        if (auto folder = told_on_the_bus(xcb_window_t(window), described.title, stop)) return folder;
        if (auto folder = in_title(described.title)) return folder;
        return in_location_bar(window, stop);
    }

private:
    std::string text_property(xcb_window_t window, std::string_view name) {
        const auto asked = xcb_get_property(x_, 0, window, x_.atom(name), XCB_ATOM_ANY, 0, 256);
        return std::string(
            bytes_of(Reply<xcb_get_property_reply_t>(xcb_get_property_reply(x_, asked, nullptr))));
    }

    // Some list what each of their windows shows, one address for each tab.
    std::optional<fs::path> told_on_the_bus(xcb_window_t window, std::string_view title,
                                            std::stop_token stop) {
        const auto program = text_property(window, "_GTK_UNIQUE_BUS_NAME");
        const auto name_of_window = text_property(window, "_GTK_WINDOW_OBJECT_PATH");
        if (!dbus_validate_bus_name(program.c_str(), nullptr) || name_of_window.empty()) return {};
        const auto session = AccessibilityBus::connect_to_session();
        if (!session) return {};

        std::vector<fs::path> shown;
        BusConversation bus(session.get(), 1s, stop);
        bus.ask_property({program, "/org/freedesktop/FileManager1"}, "org.freedesktop.FileManager1",
                         "OpenWindowsWithLocations", [&](DBusMessage* answer) {
                             shown = folders_of(name_of_window, BusAnswer(answer).inside().inside());
                         });
        bus.finish();
        // The tab in front gives the window its title.
        const auto in_front = std::ranges::find_if(
            shown, [&](const fs::path& folder) { return title.starts_with(folder.filename().string()); });
        if (in_front != shown.end()) return *in_front;
        return shown.empty() ? std::nullopt : std::optional(shown.front());
    }

    static std::vector<fs::path> folders_of(std::string_view window, BusAnswer windows) {
        std::vector<fs::path> folders;
        while (!windows.at_end()) {
            auto entry = windows.inside();
            if (entry.text() != window) continue;
            for (auto addresses = entry.inside(); !addresses.at_end();)
                if (auto folder = folder_from(addresses.text())) folders.push_back(*folder);
        }
        return folders;
    }

    // "/home/ann/Letters - Files", where the user has switched that on.
    static std::optional<fs::path> in_title(std::string_view title) {
        if (auto folder = folder_from(title)) return folder;
        for (std::string_view before_program : {" - ", " – ", " — "})
            if (const auto end = title.rfind(before_program); end != std::string_view::npos)
                if (auto folder = folder_from(title.substr(0, end))) return folder;
        return {};
    }

    std::optional<fs::path> in_location_bar(WindowId window, std::stop_token stop) {
        const auto fields =
            accessibility_.descendants(window, {.types = {ControlType::edit}, .limit = 2s}, stop);
        if (!fields) return {};
        for (const auto& field : *fields)
            if (auto folder = folder_from(field.value)) return folder;
        return {};
    }

    DesktopWindows& windows_;
    Accessibility& accessibility_;
    XConnection x_;
};

} // namespace

std::unique_ptr<FileManagers> desktop_file_managers(DesktopWindows& windows, Accessibility& accessibility) {
    return std::make_unique<LinuxFileManagers>(windows, accessibility);
}

} // namespace zizo
