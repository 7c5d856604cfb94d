#include "app/window_table.h"

#include "platform/session.h"

namespace zizo {

std::vector<WindowSpec> window_table() {
    return {
        {.label = "main",
         .page = "index.html",
         .title = "Zuze Vuvurar",
         .width = 960,
         .height = 700,
         .minimum = {{680, 460}},
         .seen_first = true,
         .stays_on_top = reach_other_windows().has_value(), // else nothing tells us what it hides
         .centred = true,
         .transparent = true,
         .shadow = true,
         .resizable = true,
         .maximizable = true,
         .minimizable = true,
         .in_taskbar = true},
        {.label = "overlay",
         .page = "overlay.html",
         .title = "Zizo Lens",
         .width = 380,
         .height = 64,
         .minimum = {{200, 40}},
         .maximum = {{900, 900}},
         .floats = true,
         .transparent = true,
         .resizable = true},
        {.label = "copilot",
         .page = "copilot.html",
         .title = "Zizo Pilot",
         .width = 680,
         .height = 60,
         .floats = true,
         .transparent = true},
        {.label = "quill",
         .page = "quill.html",
         .title = "Zizo Quill",
         .width = 460,
         .height = 540,
         .minimum = {{360, 320}},
         .shadow = true,
         .resizable = true,
         .maximizable = true,
         .minimizable = true},
        {.label = "shield",
         .page = "shield.html",
         .title = "Zuze Vuvurar Working",
         .width = 460,
         .height = 48,
         .floats = true,
         .transparent = true,
         .maximizable = true,
         .minimizable = true},
    };
}

} // namespace zizo
