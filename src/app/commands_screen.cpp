#include "app/commands.h"
#include "desktop/clipboard_text.h"
#include "desktop/cursor_context.h"
#include "desktop/screen_capture.h"
#include "platform/session.h"

#include <algorithm>

namespace zizo {

void add_screen_commands(CommandTable& table, Services& services) {
    auto& capture = services.capture;
    table.add(
        "screen",
        {
            command("capture_at_cursor", Runs::on_workers, {"radius"}, capture,
                    &ScreenCapture::capture_at_cursor),
            command("capture_region", Runs::on_workers, {"x", "y", "width", "height"},
                    [&](std::int32_t x, std::int32_t y, std::uint32_t width, std::uint32_t height) {
                        constexpr std::uint32_t longest = INT32_MAX;
                        return capture.capture_area_png({x, y, std::int32_t(std::min(width, longest)),
                                                         std::int32_t(std::min(height, longest))});
                    }),
            command("capture_screen", Runs::on_workers, {}, capture,
                    &ScreenCapture::capture_cursor_screen_png),
            command("copied_files", Runs::on_workers, {}, [&] { return copied_files(*services.clipboard); }),
            command("get_cursor_context", Runs::on_workers, {},
                    [&]() -> Result<CursorContext> {
                        TRY(reach_other_windows());
                        return cursor_context_at(*services.windows, services.screen->pointer());
                    }),
        });
}

} // namespace zizo
