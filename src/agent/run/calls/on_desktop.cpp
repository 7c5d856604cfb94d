#include "agent/run/calls/on_desktop.h"

#include "agent/run/calls/desktop_gate.h"
#include "desktop/agent_window.h"
#include "desktop/app_text.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>
#include <utility>

namespace zizo {

namespace {

// For the model's next step, which begins in some seconds.
void read_page_address(const RunServices& services, DesktopState& desktop) {
    if (!desktop.target) return;
    const WindowId window = desktop.target->window;
    const auto is_unheard_of = [&](const SeenWindow& seen) {
        return seen.id == window && seen.turned_by_user;
    };
    if (std::ranges::any_of(desktop.windows, is_unheard_of)) return;
    desktop.page = {};
    if (app_kind_for_exe(services.windows.describe(window).program) != AppKind::browser) return;
    desktop.page = {window, std::make_shared<std::atomic<std::shared_ptr<const std::string>>>()};
    services.workers.run(
        [&screen = services.screen_context, window, address = desktop.page.address](std::stop_token) {
            address->store(std::make_shared<const std::string>(screen.browser_address(window)));
        });
}

// Nothing is wrong with such a call.
ToolOutcome has_waited_in_vain(const Failure& why) {
    ToolOutcome outcome = tool_error(why);
    outcome.still_waiting = true;
    outcome.data["hint"] =
        "Whoever is busy there will pause. When the rest is done, send the same step again "
        "before you stop: it waits for its turn each time.";
    return outcome;
}

} // namespace

ToolOutcome execute_on_desktop(const RunServices& services, const ToolCallContext& context, const Tool& tool,
                               const Json& args, const Performing& how) {
    DesktopState& desktop = context.desktop;
    AgentWindow window(services.windows, desktop);
    desktop.history = [&notice = services.notice] { return notice.history(); };
    desktop.page_address = [&screen = services.screen_context](WindowId id) {
        return screen.browser_address(id);
    };
    desktop.control_at = [&screen = services.screen_context](WindowId id, Point place) {
        return screen.control_at(id, place);
    };
    desktop.press_escape = services.press_escape;
    desktop.hold_users_keys = services.hold_users_keys;
    desktop.keep_caret = [&services](const DesktopWindow& users) -> KeyboardLoan::PutBack {
        auto put_back = services.keep_caret(users);
        if (!put_back) return [](const std::function<void()>& then) { then(); };
        return [&workers = services.workers, put_back](const std::function<void()>& then) {
            workers.run([put_back, then](const std::stop_token& stop) {
                put_back(stop);
                then();
            });
        };
    };
    const auto see_who_acted = [&] {
        desktop.others_acted = services.input.have_others_acted(context.run_id);
    };
    see_who_acted();
    const auto looked_at = [&](ToolOutcome outcome) {
        if (how.look_afterwards) how.look_afterwards(outcome);
        // Between the actions of one reply the model sees nothing, and the user goes on.
        const bool is_told = outcome.image || tool.record.effect != Effect::desktop;
        if (outcome.image || tool.record.needs_windows || tool.record.effect == Effect::desktop)
            window.look_around(is_told ? AgentWindow::Shown::all : AgentWindow::Shown::nothing);
        if (outcome.image) desktop.pictured_windows = desktop.windows;
        if (outcome.image) read_page_address(services, desktop);
        if (const auto note = window.note_on_front(); note && outcome.data.is_object())
            outcome.data["in_front"] = *note;
        if (const auto note = window.note_on_users_keys(); note && outcome.data.is_object())
            outcome.data["users_keys"] = *note;
        return outcome;
    };
    std::optional<InputLease::Hold> input;
    const auto take_input = [&]() -> Result<> {
        input.emplace(TRY(wait_for_input(services, context, how.patience_with_user, how.when_user_is_busy)));
        see_who_acted();
        window.begin_to_act();
        return {};
    };
    if (tool.record.effect != Effect::desktop) {
        const auto as_before =
            std::exchange(desktop.with_input, [&](const DesktopState::Ask& act) -> Result<> {
                TRY(take_input());
                auto done = act();
                window.end_action(); // it may take seconds until all is seen that has come of it
                input.reset();
                return done;
            });
        ToolOutcome outcome = tool.execute_tool(context, args);
        desktop.with_input = as_before;
        see_who_acted(); // it may have waited
        return looked_at(std::move(outcome));
    }
    if (const auto taken = take_input(); !taken) return looked_at(has_waited_in_vain(taken.error()));
    if (how.look_beforehand)
        if (const auto seen = how.look_beforehand(); !seen) {
            window.end_action();
            return looked_at(tool_error(seen.error()));
        }
    std::stop_source any_stop; // the run's, or for the user's keys
    const std::stop_callback pass_on(context.stop, [&] { any_stop.request_stop(); });
    ToolCallContext interruptible = context;
    interruptible.stop = any_stop.get_token();
    const auto hear_first_key = [&] {
        desktop.loan->break_off_at_first_key([&any_stop] { any_stop.request_stop(); });
    };
    hear_first_key();
    const auto as_before =
        std::exchange(desktop.without_input, [&](const DesktopState::Ask& ask) -> Result<> {
            window.give_keyboard_back();
            input.reset();
            TRY(ask());
            TRY(take_input());
            hear_first_key();
            return {};
        });
    ToolOutcome outcome = tool.execute_tool(interruptible, args);
    desktop.without_input = as_before;
    window.end_action();
    const bool is_broken_off = any_stop.stop_requested() && !context.stop.stop_requested();
    if (is_broken_off && outcome.failure_kind == FailureKind::stopped)
        outcome =
            tool_error("The user has gone on typing, so this was broken off: a part of it may be done.");
    return looked_at(std::move(outcome));
}

} // namespace zizo
