#include "agent/tools/desktop/desktop_tools.h"
#include "agent/tools/output_spill.h"
#include "base/text.h"
#include "desktop/clipboard_text.h"
#include "desktop/open_windows.h"
#include "desktop/screenshots.h"

#include <fmt/format.h>

namespace zizo {

namespace {

Result<ToolOutcome> capture_screen(const AgentDesktop& desktop, const ToolCallContext&,
                                   const ToolArguments&) {
    Screenshot screenshot = TRY(desktop.capture.capture_screen());
    return ToolOutcome{
        .text = "captured screenshot",
        .screenshot = std::move(screenshot),
        .data = {{"result", "screenshot captured - use normalized 0-1000 x/y relative to this image for "
                            "the next click/scroll"}}};
}

Result<ToolOutcome> get_screen_context(const AgentDesktop& desktop, const ToolCallContext& context,
                                       const ToolArguments&) {
    return ToolOutcome{.text = "read screen context", .data = desktop.context.screen_facts(context.stop)};
}

Result<ToolOutcome> list_open_windows(const AgentDesktop& desktop, const ToolCallContext&,
                                      const ToolArguments&) {
    Json list = list_windows(desktop.windows);
    const std::size_t count = list["count"];
    return ToolOutcome{.text = fmt::format("{} open window(s)", count),
                       .data = std::move(list),
                       .amount = counted(count, "open window")};
}

Result<ToolOutcome> focus_window(const AgentDesktop& desktop, const ToolCallContext& context,
                                 const ToolArguments& arguments) {
    AgentWindow window = desktop.window_of(context);
    const WindowId before = desktop.windows.foreground();
    const std::string title =
        TRY(focus_window_by_title(desktop.windows, window, arguments.text("title_contains")));
    context.desktop.launcher_may_be_open = false;
    ToolOutcome outcome = tool_ok(fmt::format("Focused \"{}\".", title));
    outcome.changed = desktop.windows.foreground() != before;
    if (const auto others = namesakes_of(desktop.windows, context.desktop.target->window))
        outcome.data["others"] = *others;
    return outcome;
}

Result<ToolOutcome> read_app_content(const AgentDesktop& desktop, const ToolCallContext& context,
                                     const ToolArguments&) {
    constexpr std::size_t kept_inline = 6000;
    constexpr Milliseconds longest_wait = 20s; // for a program that is calculating or saving
    const WindowId read = TRY(desktop.window_to_read(context));
    const AppContent content = desktop.context.read_app_content(read, context.stop, longest_wait);
    const CursorContext& window = content.window;
    if (content.items.empty() && content.is_incomplete)
        return fail(fmt::format("\"{}\" ({}) is busy and does not tell what it shows", window.window_title,
                                window.process_name),
                    "- wait, and read it again.");
    if (content.items.empty())
        return tool_ok(fmt::format("No readable accessible content found in \"{}\" ({}) - it may not expose "
                                   "accessible content, could be empty, or you may need to click into it "
                                   "first.",
                                   window.window_title, window.process_name));
    Json data = {{"result", spill_large_output("appcontent", app_content_text(content), kept_inline)}};
    if (content.goes_on)
        data["goes_on"] =
            "The window holds more than it shows now: scroll and read it again, or read its file.";
    if (content.is_incomplete)
        data["incomplete"] =
            "The program was busy and has not told all that it shows: rows and columns may be missing. Read "
            "it again before you rely on this, or read its file.";
    return ToolOutcome{
        .text = fmt::format("read {} content node(s) from {}", content.items.size(), window.process_name),
        .data = std::move(data)};
}

} // namespace

Result<WindowId> AgentDesktop::window_to_read(const ToolCallContext& context) const {
    AgentWindow own = window_of(context);
    const WindowId window = TRY(own.window_to_read());
    if (own.has_twin(window))
        TRY(context.turn->with_input([&]() -> Result<> {
            TRY(own.come_to_front(context.stop, AgentWindow::Aim::control));
            return {};
        }));
    return window;
}

void add_screen_tools(ToolSet& tools, const AgentDesktop& desktop) {
    tools.add("capture_screen", desktop.tool(capture_screen));
    tools.add("get_screen_context", desktop.tool(get_screen_context));
    tools.add("list_windows", desktop.tool(list_open_windows));
    tools.add("focus_window", desktop.tool(focus_window));
    tools.add("read_app_content", desktop.tool(read_app_content));
}

void add_clipboard_tools(ToolSet& tools, Clipboard& clipboard) {
    tools.add("get_clipboard", [&](const ToolCallContext&, const ToolArguments&) {
        return tool_outcome(clipboard_text_for_model(clipboard));
    });
    tools.add("set_clipboard", [&](const ToolCallContext&, const ToolArguments& arguments) {
        return tool_outcome(copy_for_model(clipboard, arguments.text("text")));
    });
}

} // namespace zizo
