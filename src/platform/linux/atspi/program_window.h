#pragma once

#include "platform/accessibility.h"
#include "platform/linux/atspi/accessibility_bus.h"
#include "platform/linux/atspi/placement.h"
#include "platform/linux/x11/x_connection.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

struct Programs {
    std::vector<ElementReference> of_process;
    std::vector<ElementReference> in_sandboxes; // they speak through a go-between, so it may be any of them
};

// The bus itself knows which process is behind a name, so a program that hangs is not asked.
Programs programs_on(BusConversation& bus, std::uint32_t process);

// Of GTK 3, which shows it within the window.
struct Popover {
    ElementReference reference, opener;
    bool is_open = false;
    bool takes_clicks_beside = false; // the first one only closes it
};

// A top-level window as its program describes it.
struct ProgramWindow {
    ElementReference reference;
    Rect told; // where the program says that it is
    Placement placement;
    Rect screen;
    std::vector<ElementReference> menus; // the open ones that belong to no element, as after a right click
    bool has_unlisted_menu = false;      // such a one of Qt, which lists it nowhere
    std::vector<Rect> popups;            // on the screen; not of GTK 3
    std::vector<Popover> popovers;
    bool tells_all_at_once = false; // others may crash when asked for all properties
    std::string toolkit;

    bool is_on(std::string_view wanted) const { return toolkit == wanted; }
};

// None: the program says nothing about itself, or only about other windows.
Result<std::optional<ProgramWindow>> find_program_window(BusConversation& bus, XConnection& x,
                                                         const DesktopWindow& window, bool is_in_front);

} // namespace zizo
