#pragma once

#include "agent/safety/confirmations.h"
#include "agent/safety/guard.h"
#include "agent/tool.h"
#include "base/clock.h"
#include "desktop/elements.h"
#include "desktop/screen_context.h"

namespace zizo {

// What the agent uses the desktop with, as a person does.
struct AgentDesktop {
    DesktopWindows& windows;
    Accessibility& accessibility;
    ScreenCapture& capture;
    ScreenContext& context;
    Input& input;
    Keyboard& keyboard;
    Clipboard& clipboard;
    Confirmations& confirmations;
    Guard& guard;
    Clock& clock = system_clock();

    // As the run that calls knows them.
    AgentWindow window_of(const ToolCallContext& context) const {
        return {windows, context.desktop, *context.turn};
    }
    Elements elements(const ToolCallContext& context, const DesktopWindow& window) const {
        return {windows,         accessibility, keyboard,     input,
                context.desktop, window,        context.stop, *context.turn};
    }

    // Before mouse and keyboard are used. They fail where the user keeps that program for himself.
    Result<AgentWindow::Way> allow_point(const ToolCallContext& context, Point place) const;
    struct Focus {
        DesktopWindow window;            // none: the keys go to the desktop itself
        std::optional<std::string> note; // for the model: the keyboard had to be brought back first
    };
    Result<Focus> allow_keys(const ToolCallContext& context,
                             AgentWindow::Aim aim = AgentWindow::Aim::focus) const;
    // The same right before keys go, which are checked for the window that gets them. Another one may have
    // got the keyboard meanwhile, such as a dialog that they would answer.
    struct Keys {
        std::string names;               // "ctrl+v"; of a text itself
        std::optional<std::string> text; // that they write; none: it has been checked
    };
    using KeysFor = std::function<Keys(const DesktopWindow&)>;
    Result<Focus> keep_keyboard(const ToolCallContext& context, Focus focus, const KeysFor& keys_for) const;

    // The one that the run means, in front if it could be taken for another there.
    Result<WindowId> window_to_read(const ToolCallContext& context) const;

    // What is written into a terminal is a command, by whichever tool it gets there.
    Result<> check_text_for(const DesktopWindow& window, const ToolCallContext& context,
                            const std::string& text) const;

    // Asks the user before the run answers a program's question whether his work may go. The answer is only
    // looked for where there is such a question.
    struct Answer {
        std::string name;             // of a control, or keys
        std::optional<Point> place{}; // of the control
    };
    Result<> check_answer(const ToolCallContext& context, WindowId asking,
                          const std::function<Result<Answer>()>& find_answer) const;

    using Action = Result<ToolOutcome>(const AgentDesktop&, const ToolCallContext&, const ToolArguments&);
    ToolExecutor tool(Action* action) const {
        return [desktop = *this, action](const ToolCallContext& context, const ToolArguments& arguments) {
            auto outcome = action(desktop, context, arguments);
            return outcome ? std::move(*outcome) : tool_error(std::move(outcome.error()));
        };
    }
};

// The argument `text` as it reads well in this window; none when it goes in as it is.
std::optional<std::string> formatted_for(const DesktopWindow& window, const ToolArguments& arguments);

// capture_screen, get_screen_context, list_windows, focus_window and read_app_content: how it looks around.
void add_screen_tools(ToolSet& tools, const AgentDesktop& desktop);
// find_elements, click_element and set_value: controls by their names.
void add_element_tools(ToolSet& tools, const AgentDesktop& desktop);
// click, double_click, scroll, type_text and press_key.
void add_input_tools(ToolSet& tools, const AgentDesktop& desktop);

void add_clipboard_tools(ToolSet& tools, Clipboard& clipboard);

} // namespace zizo
