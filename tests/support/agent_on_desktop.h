/*
 * Lets a test call the agent's desktop tools by name on a real desktop and get back the JSON that
 * the model would see. Where a tool has to ask the user, the question comes out as an event of
 * this same object, which answers yes to it at once. A test can use when_asked to change something
 * between the question and the answer.
 */
#pragma once

#include "agent/progress.h"
#include "agent/tools/desktop/desktop_tools.h"
#include "support/hands.h"
#include "support/recorded_shell.h"
#include "support/tool_calls.h"

namespace zizo {

// The desktop tools as a run has them, on a real desktop, and a user who allows what he is asked.
class Agent : public Hands, RecordedEvents {
public:
    Agent() {
        const AgentDesktop desktop{*windows, *accessibility, capture_,       context_, *input,
                                   keyboard, *clipboard,     confirmations_, guard_};
        add_screen_tools(run_.tools, desktop);
        add_element_tools(run_.tools, desktop);
        add_input_tools(run_.tools, desktop);
    }

    // What the model is told.
    std::string call(const char* tool, Json arguments = Json::object()) {
        return write_json(run_.call(tool, std::move(arguments)).data);
    }
    std::string use(const char* action, const char* name) {
        return call("click_element", {{"name", name}, {"action", action}});
    }
    std::string fill(const char* name, std::string_view text) {
        return call("set_value", {{"name", name}, {"text", text}});
    }

    DesktopState& seen_by_run() { return run_.desktop; }

    // Does nothing by default instead of being empty, since calling an empty std::function throws.
    std::function<void()> when_asked = [] {};

private:
    void emit_json(std::string_view, std::string payload) override {
        const auto asked = read_json<AgentProgress>(payload).value();
        // Events without a request id are mere progress and need no answer.
        if (!asked.request_id) return;
        // Before the yes, so that what it changes is already there when the tool goes on. The
        // answer is given from within the call that emits the question.
        when_asked();
        confirmations_.agent_confirm(*asked.request_id, true);
    }

    std::unique_ptr<Screen> screen_ = desktop_screen();
    std::unique_ptr<FileManagers> file_managers_ = desktop_file_managers(*windows);
    // Built from what the base Hands already holds and from the members above, so the order of
    // these declarations has to stay.
    ScreenCapture capture_{*screen_, *windows};
    ScreenContext context_{*screen_, *windows, *accessibility, *file_managers_, capture_};
    Confirmations confirmations_{*this};
    GuardSettings guard_settings_{std::nullopt};
    Guard guard_{guard_settings_, confirmations_, *this};
    ToolCalls run_;
    // Which would stop it.
    Result<GlobalShortcuts::Handle> escape_ =
        shortcuts->grab({.key = "Escape"}, [] {}, [this] { return activity->take_own_escape(); });
};

} // namespace zizo
