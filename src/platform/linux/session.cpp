// Tells a Wayland session from one of X11.

#include "platform/session.h"

#include <cstdlib>
#include <string_view>

namespace zizo {
namespace {

std::string_view variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// The login manager's word comes first: under X11, WAYLAND_DISPLAY may be left from an earlier session. A
// compositor that was started from a console has only that.
bool is_wayland() {
    const auto type = variable("XDG_SESSION_TYPE");
    return type == "wayland" || (type != "x11" && !variable("WAYLAND_DISPLAY").empty());
}

} // namespace

Result<> reach_other_windows() {
    if (!is_wayland()) return {};
    return fail(
        "This is a Wayland session, where Zizo can't see or use other programs' windows; that takes an "
        "X11 session, which can be chosen on the login screen.",
        FailureKind::refused);
}

} // namespace zizo
