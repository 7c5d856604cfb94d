#include "platform/program_traits.h"

#include "base/files.h"
#include "base/text.h"
#include "platform/open_files.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <string_view>

namespace zizo {

ProgramTraits traits_of(std::uint32_t process) {
    const std::string map = read_file(fmt::format("/proc/{}/maps", process)).value_or("");
    std::set<std::string_view> files;
    for (const std::string_view line : split_lines(map))
        if (const std::size_t name = line.rfind('/'); name != line.npos) files.insert(line.substr(name + 1));
    const auto has = [&](std::string_view beginning) {
        const auto found = files.lower_bound(beginning);
        return found != files.end() && found->starts_with(beginning);
    };
    const bool is_gtk_3 = has("libgtk-3"), is_gtk_4 = has("libgtk-4.so"), is_chromium = has("resources.pak"),
               is_firefox = has("libxul.so");
    return {
        .shows_windows = has("libX11.so") || has("libxcb.so") || has("libwayland-client.so"),
        .is_made_of_pages = is_chromium,
        .is_silent_form = has("libtk8"),
        .tells_kinds_of_popups = is_gtk_3 || has("libQt5XcbQpa") || has("libQt6XcbQpa"),
        .hides_open_cells = is_gtk_3,
        .reads_clipboard_twice = is_chromium,
        .takes_long_text_whole = is_gtk_4 || has("libvclplug_gtk3lo.so"),
        .turns_late_to_method = is_gtk_4,
        .mixes_unanswered_keys = is_gtk_4 || (is_firefox && has("im-ibus.so")),
        .is_late_with_letters = has("libmergedlo.so") || has("libvcllo.so"),
    };
}

bool holds_pseudo_terminal(std::uint32_t process) {
    return std::ranges::any_of(open_files_of(process),
                               [](const auto& file) { return file.filename() == "ptmx"; });
}

} // namespace zizo
